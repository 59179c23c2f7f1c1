"""Clients in another network: what the system's packet filter steers to the core, and proxy ports."""
import socket
import subprocess
import threading
import unittest

import datagrams
from core_program import Core, free_port
from networks import another_network, inside, needs_networks, shell


def serve(address):
    """Says hello to everybody who comes to this address."""
    family = socket.AF_INET6 if ":" in address else socket.AF_INET
    listener = socket.create_server((address, 80), family=family)

    def accept():
        while True:
            connection, _ = listener.accept()
            with connection:
                connection.recv(65536)
                connection.sendall(b"HTTP/1.0 200 OK\r\n\r\nhello")

    threading.Thread(target=accept, daemon=True).start()


@needs_networks
class Redirection(unittest.TestCase):
    """This process stands between a client and the servers 10.0.2.1 and fd02::1."""

    @classmethod
    def setUpClass(cls):
        cls.client = another_network(cls.addClassCleanup)
        shell(f"""
            ip link set lo up
            ip addr add 10.0.2.1 dev lo && ip addr add fd02::1 dev lo
            ip link add near type veth peer name far netns {cls.client.split('/')[2]} && ip link set near up
            ip addr add 10.0.1.1/24 dev near && ip addr add fd01::1/64 dev near nodad
            ip rule add fwmark 1 lookup 100 && ip route add local default dev lo table 100
            ip -6 rule add fwmark 1 lookup 100 && ip -6 route add local default dev lo table 100
            """)
        cls.in_client("""
            ip link set far up
            ip addr add 10.0.1.2/24 dev far && ip addr add fd01::2/64 dev far nodad
            ip route add default via 10.0.1.1 && ip -6 route add default via fd01::1
            """)
        serve("10.0.2.1")
        serve("fd02::1")

    @classmethod
    def in_client(cls, command):
        with inside(cls.client):
            return shell(command)

    def steer(self, rule):
        rules = f"flush ruleset\ntable inet t {{ chain c {{\n{rule}\n}}\n}}\n"
        subprocess.run(["nft", "-f", "-"], input=rules, text=True, check=True)

    def check(self, profile, rule):
        self.steer(rule)
        with Core(f"allow-lan: true\n{profile}\n") as core:
            for server, client in (("10.0.2.1", "10.0.1.2"), ("[fd02::1]", "[fd01::2]")):
                with self.subTest(server):
                    answer = self.in_client(f"curl --silent --max-time 10 --globoff http://{server}/")
                    self.assertEqual(answer, "hello")
                    core.wait_for_log(f"--> {server}:80")
                    self.assertRegex(core.log, rf"{client}:\d+ --> {server}:80".replace("[", r"\["))

    def test_redirected(self):
        self.check("redir-port: 1001", """
            type nat hook prerouting priority dstnat
            iifname "near" tcp dport 80 redirect to :1001""")

    def test_transparent(self):
        self.check("tproxy-port: 1002", """
            type filter hook prerouting priority mangle
            iifname "near" tcp dport 80 meta mark set 1 tproxy to :1002""")

    def test_datagrams(self):
        for profile in ("tproxy-port: 1003", "redir-port: 1003"):
            with Core(f"allow-lan: true\n{profile}\n") as core:
                for server in ("10.0.2.1", "fd02::1"):
                    with self.subTest(profile=profile, server=server), datagrams.udp_echo(server) as port:
                        self.steer(f"""
                            type filter hook prerouting priority mangle
                            iifname "near" udp dport {port} meta mark set 1 tproxy to :1003""")
                        self.in_client(f"python3 {datagrams.__file__} {server} {port}")
                        core.wait_for_log(f":{port} ")

    def test_datagrams_from_a_port_that_the_core_serves_too(self):
        profile = "allow-lan: true\ntproxy-port: 1004\ndns: {enable: true, listen: '0.0.0.0:53'}\n"
        self.steer("""
            type filter hook prerouting priority mangle
            iifname "near" udp dport 53 meta mark set 1 tproxy to :1004""")
        with Core(profile), datagrams.udp_echo("10.0.2.1", 53):
            self.in_client(f"python3 {datagrams.__file__} 10.0.2.1 53")

    def test_datagrams_to_each_own_address(self):
        """Clients take no answer from another one."""
        port = free_port()
        with datagrams.udp_echo() as echo, \
                Core(f"tunnels: ['udp,0.0.0.0:{port},127.0.0.1:{echo},DIRECT']\n"):
            for own in ("10.0.1.1", "10.0.2.1", "fd01::1", "fd02::1"):
                with self.subTest(own):
                    self.in_client(f"python3 {datagrams.__file__} {own} {port}")

    def test_strangers_reach_nothing_that_is_for_this_machine(self):
        """At 127.0.0.1, however they spell it. Whoever has logged in is no stranger."""
        serve("127.0.0.1")
        port = free_port()
        profile = f"allow-lan: true\nmixed-port: {port}\nhosts: {{inner.example: 127.0.0.1}}\n"
        for login, is_served in (("", False), ("authentication: ['own:secret']", True)):
            with Core(profile + login):
                for host in ("127.0.0.1", "0.0.0.0", "[::ffff:127.0.0.1]", "inner.example"):
                    for proxy in ("http", "socks5h"):
                        with self.subTest(host=host, proxy=proxy, login=login):
                            answer = self.in_client("curl --silent --max-time 10 --globoff --proxytunnel --proxy"
                                                    f" {proxy}://own:secret@10.0.1.1:{port} http://{host}/ || true")
                            self.assertEqual(answer == "hello", is_served)
        with Core(profile), datagrams.udp_echo("0.0.0.0") as echo, \
                inside(self.client), datagrams.socks_association(port, "10.0.1.1") as client:
            for address in ("127.0.0.1", "10.0.2.1"):
                client.send(b"\0\0\0\1" + socket.inet_aton(address) + echo.to_bytes(2) + b"hello")
            self.assertEqual(client.recv(100)[4:8], socket.inet_aton("10.0.2.1"))


if __name__ == "__main__":
    unittest.main()
