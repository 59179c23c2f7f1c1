"""Servers behind a NAT, which clients behind another one find over a rendezvous service."""
import contextlib
import hashlib
import os
import pathlib
import socket
import struct
import subprocess
import tempfile
import threading
import unittest

from core_program import Core, curl
from https_test import make_certificate
from networks import another_network, inside, needs_networks, shell

SERVICE = "203.0.113.7"


def stun_server():
    """Answers as many of them do: with the plain address and one of its own before the masked one."""
    port = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    port.bind((SERVICE, 3478))

    def answer():
        with contextlib.suppress(OSError):
            while True:
                request, (ip, number) = port.recvfrom(100)
                packed, cookie = socket.inet_aton(ip), request[4:8]
                masked = bytes(a ^ b for a, b in zip(packed, cookie))
                attributes = struct.pack(">HHHH4s", 1, 8, 1, number, packed)
                attributes += struct.pack(">HH4s", 0x8022, 3, b"own\0")
                attributes += struct.pack(">HHHH4s", 0x20, 8, 1, number ^ 0x2112, masked)
                port.sendto(struct.pack(">HH", 0x101, len(attributes)) + request[4:20] + attributes,
                            (ip, number))

    threading.Thread(target=answer, daemon=True).start()
    return port


@needs_networks
class Realm(unittest.TestCase):
    def setUp(self):
        self.internet, self.ours, self.theirs = (
            another_network(self.addCleanup) for _ in range(3))
        shell(f"""nsenter --net={self.internet} sh -ec '
                      ip link set lo up && ip addr add {SERVICE} dev lo
                      sysctl -q net.ipv4.ip_forward=1'""")
        self.routers = [self.connect(self.ours, 1), self.connect(self.theirs, 2)]
        with inside(self.internet):
            self.addCleanup(stun_server().close)

    def connect(self, home, number):
        """Puts a router between a home and the internet."""
        router = another_network(self.addCleanup)
        pids = {name: path.split("/")[2] for name, path in
                (("home", home), ("internet", self.internet))}
        shell(f"""
            nsenter --net={router} sh -ec '
                sysctl -q net.ipv4.ip_forward=1
                ip link add lan type veth peer name eth0 netns {pids["home"]}
                ip link add wan type veth peer name line{number} netns {pids["internet"]}
                ip addr add 10.0.{number}.1/24 dev lan && ip link set lan up
                ip addr add 198.51.100.{4 * number + 1}/30 dev wan && ip link set wan up
                ip route add default via 198.51.100.{4 * number + 2}'
            nsenter --net={self.internet} sh -ec '
                ip addr add 198.51.100.{4 * number + 2}/30 dev line{number}
                ip link set line{number} up'
            nsenter --net={home} sh -ec '
                ip link set lo up && ip addr add 10.0.{number}.2/24 dev eth0 && ip link set eth0 up
                ip route add default via 10.0.{number}.1'""")
        self.masquerade(router, "")
        return router

    @staticmethod
    def masquerade(router, how):
        """Lets nobody in whom the home hasn't spoken to."""
        rules = f"""
            table ip home
            delete table ip home
            table ip home {{
                chain leave {{
                    type nat hook postrouting priority srcnat
                    oifname "wan" masquerade {how}
                }}
                chain enter {{
                    type filter hook forward priority filter
                    iifname "wan" ct state new drop
                }}
                chain own {{
                    type filter hook input priority filter
                    iifname "wan" drop
                }}
            }}"""
        subprocess.run(["nsenter", f"--net={router}", "nft", "-f", "-"], input=rules, text=True,
                       check=True)

    def start(self, network, profile, files=None):
        with inside(network):
            return self.enterContext(Core(profile, files))

    def start_service(self):
        with tempfile.TemporaryDirectory() as name:
            make_certificate(pathlib.Path(name))
            files = {path.name: path.read_bytes() for path in pathlib.Path(name).iterdir()}
        return self.start(self.internet, f"""
listeners:
  - {{name: realms, type: hysteria2-realm, listen: {SERVICE}, port: 443, token: word,
     certificate: certificate.pem, private-key: key.pem}}
""", files)

    REALM = f"""{{enable: true, server-url: 'https://{SERVICE}', token: word, realm-id: home,
                 stun-servers: [{SERVICE}], skip-cert-verify: true}}"""

    def start_client(self):
        return self.start(self.ours, f"""
mixed-port: 7890
proxies: [{{name: node, type: hysteria2, password: secret, skip-cert-verify: true,
           realm-opts: {self.REALM}}}]
rules: ["MATCH,node"]
""")

    def fetch(self, *arguments):
        with inside(self.ours):
            return curl("--fail", "--proxy", "http://127.0.0.1:7890", *arguments,
                        "http://10.0.2.2:8000/data")

    def test_both_ends_behind_a_nat(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        content = os.urandom(int(os.environ.get("REALM_BYTES", 10 << 20)))
        (pathlib.Path(folder) / "data").write_bytes(content)
        with inside(self.theirs):
            web = subprocess.Popen(["python3", "-m", "http.server", "8000", "--directory", folder],
                                   stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(web.wait)
        self.addCleanup(web.kill)

        service = self.start_service()
        profile = f"""
listeners:
  - {{name: node, type: hysteria2, listen: 0.0.0.0, port: 4433/4434, users: {{a: secret}},
     realm-opts: {self.REALM}}}
"""
        server = self.start(self.theirs, profile)
        client = self.start_client()
        again = ("--retry", "20", "--retry-all-errors", "--retry-delay", "1")  # until it is known
        self.assertEqual(hashlib.sha256(self.fetch(*again)).digest(),
                         hashlib.sha256(content).digest())
        self.assertNotIn("register failed", server.log)  # as it would by a second port
        client.stop()

        (server.home / "profile.yaml").write_text(profile.replace("4433/", ""))
        server.reload()  # without the port that the service knows
        client = self.start_client()
        self.assertEqual(len(self.fetch(*again)), len(content))
        client.stop()

        service.stop()  # which takes what it knew with it
        self.start_service()
        server.wait_for_log("re-registering")
        client = self.start_client()
        self.assertEqual(len(self.fetch(*again)), len(content))
        client.stop()

        for router in self.routers:
            self.masquerade(router, "random,fully-random")
        client = self.start_client()
        with self.assertRaises(subprocess.CalledProcessError):
            self.fetch()
        client.wait_for_log("[Hysteria2] node: realm punch: v4: punch timeout")
        with inside(self.ours):
            self.assertNotIn("QuillmontCore", shell("ss --udp --all --processes"))


if __name__ == "__main__":
    unittest.main()
