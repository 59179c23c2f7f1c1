"""Nodes of a core, whose servers are other cores."""
import socket
import subprocess
import unittest

from core_program import Core, answer_with, curl, free_port, tcp_server
from datagrams import check_bursts, socks_association, udp_echo
from dns_test import dig, dnsmasq


def entry(port, servers, password="b:c"):
    login, second = (f"server: 127.0.0.1, port: {server}, username: a, password: '{password}'"
                     for server in servers)
    return f"""
mixed-port: {port}
proxies:
  - {{name: socks, type: socks5, udp: true, {login}}}
  - {{name: http, type: http, {login}}}
  - {{name: both, type: http, dialer-proxy: socks, {second}}}
  - {{name: itself, type: http, dialer-proxy: circle, {login}}}
proxy-groups: [{{name: circle, type: select, proxies: [itself]}}]
rules: ["DOMAIN,http.test,http", "DOMAIN,both.test,both", "DOMAIN,circle.test,circle",
        "DOMAIN,direct.test,DIRECT", "MATCH,socks"]
"""


class Nodes(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.servers = free_port(), free_port()
        for port in cls.servers:
            cls.enterClassContext(Core(f"""
mixed-port: {port}
authentication: ["a:b:c"]
hosts: {{"*.test": 127.0.0.1}}
"""))

    def test_connections_reach_their_destination(self):
        port = free_port()
        with tcp_server(answer_with(b"hello")) as server, Core(entry(port, self.servers)) as core:
            def get(host):
                return curl("--proxy", f"socks5h://127.0.0.1:{port}", f"http://{host}:{server}/")

            for host in ("127.0.0.1", "socks.test", "http.test", "both.test"):
                with self.subTest(host):
                    self.assertEqual(get(host), b"hello")
            with self.assertRaises(subprocess.CalledProcessError):
                get("circle.test")
            core.wait_for_log("dialer proxy loop through itself")

    def test_nobody_here_is_asked_for_names_that_the_node_resolves(self):
        port = free_port()
        with tcp_server(answer_with(b"hello")) as server, socket.socket(type=socket.SOCK_DGRAM) as asked, \
                dnsmasq("--host-record=direct.test,127.0.0.1") as (_, direct):
            asked.bind(("127.0.0.1", 0))
            with Core(entry(port, self.servers) + f"""
dns:
  enable: true
  default-nameserver: [127.0.0.1]
  nameserver: ['127.0.0.1:{asked.getsockname()[1]}']
  direct-nameserver: ['127.0.0.1:{direct}']
"""):
                for proxy in ("http", "socks5h"):
                    for host in ("socks.test", "http.test", "direct.test"):
                        url = f"http://{host}:{server}/"
                        self.assertEqual(curl("--proxy", f"{proxy}://127.0.0.1:{port}", url),
                                         b"hello")
            with self.assertRaises(BlockingIOError):
                asked.recv(1, socket.MSG_DONTWAIT)

    def test_a_wrong_password_is_told(self):
        port = free_port()
        with Core(entry(port, self.servers, "wrong")) as core:
            for host, error in (("socks.test", "SOCKS5 authentication failed"),
                                ("http.test", "remote err code: 403")):
                with self.subTest(host), self.assertRaises(subprocess.CalledProcessError):
                    curl("--proxy", f"socks5h://127.0.0.1:{port}", f"http://{host}/")
                core.wait_for_log(error)

    def test_datagrams_go_both_ways(self):
        port = free_port()
        with udp_echo() as echo, Core(entry(port, self.servers)), socks_association(port) as client:
            check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))

    def test_nodes_without_a_server_ignore_that_all_are_to_multiplex(self):
        port, names = free_port(), free_port()
        with tcp_server(answer_with(b"hello")) as server, Core(f"""
mixed-port: {port}
hosts: {{"*.test": 127.0.0.1}}
dns: {{enable: true, nameserver: [127.0.0.1]}}
proxies:
  - {{name: out, type: direct, smux: &many {{enabled: true}}}}
  - {{name: again, type: rematch, target-rematch-name: second, smux: *many}}
  - {{name: names, type: dns, smux: *many}}
tunnels: ["tcp/udp,127.0.0.1:{names},192.0.2.1:53,names"]
rules: ["REMATCH-NAME,second,out", "MATCH,again"]
"""):
            url = f"http://127.0.0.1:{server}/"
            self.assertEqual(curl("--proxy", f"socks5h://127.0.0.1:{port}", url), b"hello")
            for way in ("+tcp", "+notcp"):
                with self.subTest(way):
                    self.assertEqual(dig(names, "a.test", way), "127.0.0.1")


if __name__ == "__main__":
    unittest.main()
