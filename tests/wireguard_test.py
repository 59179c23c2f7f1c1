"""WireGuard nodes, with a server written for these tests in another network."""
import base64
import concurrent.futures
import signal
import socket
import unittest

from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey
from cryptography.hazmat.primitives.serialization import (Encoding, NoEncryption, PrivateFormat,
                                                          PublicFormat)

from core_program import Core, free_port, until
from gui_client import HostedCore
from networks import shell
from tunnels import BehindTunnels, TunnelServer

SERVER = 51820


def key_pair():
    key = X25519PrivateKey.generate()
    return key.private_bytes(Encoding.Raw, PrivateFormat.Raw, NoEncryption()), \
        key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)


OWN, OWN_PUBLIC = key_pair()
KEY, PUBLIC = key_pair()
PRESHARED = b"p" * 32


def text(key):
    return base64.b64encode(key).decode()


def profile(port, more="", server="10.77.0.1"):
    return f"""
socks-port: {port}
ipv6: true
log-level: debug
dns: {{enable: true, ipv6: true, nameserver: [203.0.113.53]}}
proxies:
  - name: wg
    type: wireguard
    server: '{server}'
    port: {SERVER}
    ip: 10.8.0.2
    ipv6: fd08::2
    private-key: {text(OWN)}
    public-key: {text(PUBLIC)}
    pre-shared-key: {text(PRESHARED)}
    udp: true
    {more}
rules: ['MATCH,wg']
"""


class WireGuard(BehindTunnels):
    def server(self, **more):
        return TunnelServer(self.its_network, "wireguard_peer.py", {
            "key": KEY.hex(), "client": OWN_PUBLIC.hex(), "preshared": PRESHARED.hex(),
            "reserved": "000000", "device": "wg0", "addresses": ["10.8.0.1/24", "fd08::1/64"],
            "port": SERVER} | more)

    def test_carries_connections_and_datagrams(self):
        port = free_port()
        with self.server(reserved="010203") as server, Core(profile(port, "reserved: [1, 2, 3]")):
            with concurrent.futures.ThreadPoolExecutor(50) as many:
                answers = list(many.map(lambda _: self.ask(port, b"who"), range(50)))
            self.assertEqual(answers, [b"10.8.0.2"] * 50)
            first = server.count("handshake")
            self.assertLessEqual(first, 2)  # a busy machine may answer late
            self.assertEqual(self.ask(port, b"who", host="2001:db8::7"), b"fd08::2")
            self.check_megabytes(port, 20)
            self.check_datagrams(port, b"long" * 2000)
            self.assertEqual(server.count("handshake"), first)

    def test_leaves_everybody_a_turn(self):
        port = free_port()
        with self.server(), Core(profile(port)):
            self.check_turns(port)

    def test_asks_for_names_inside_alone(self):
        port = free_port()
        with self.outside():
            wire = socket.socket(socket.AF_PACKET, socket.SOCK_RAW, socket.htons(3))
        wire.bind(("far", 3))
        with self.server(), wire, Core(profile(port, "remote-dns-resolve: true\n    dns: [203.0.113.53]")):
            self.assertEqual(self.ask(port, b"who", host="web.example"), b"10.8.0.2")
            self.assert_out_of_reach(port, host="missing.test")
            wire.setblocking(False)
            with self.assertRaises(BlockingIOError):
                while frame := wire.recv(65536):
                    self.assertNotIn(b"\3web\7example", frame)
                    self.assertNotIn(b"\7missing", frame)

    def test_stays_up_through_moves_and_restarts(self):
        port = free_port()
        with self.server() as server, HostedCore() as core:
            core.run(profile(port))
            core.call("engine.start")
            self.check_megabytes(port, 5)
            first = server.count("handshake")
            with self.connect(port) as download:
                download.sendall(b"send 5\n")
                taken = len(download.recv(1000))
                # As when a laptop changes its network: the old address is gone.
                shell("ip addr del 10.77.0.2/24 dev cable && ip addr add 10.77.0.3/24 dev cable && "
                      "ip route replace default via 10.77.0.1")
                core.call("network.update", interfaceChanged=True)
                core.call("config.apply")  # new connections share the tunnel with old ones
                core.call("core.releaseMemory")
                self.assertEqual(self.ask(port, b"who"), b"10.8.0.2")
                while data := download.recv(65536):
                    taken += len(data)
                self.assertEqual(taken, 5 << 20)
            self.assertEqual(server.count("handshake"), first)
            until(lambda: core.call("core.stats", view="detail")["connections"]["open"] == 0)
            core.call("core.releaseMemory")  # nobody uses the tunnel now
            self.assertEqual(self.ask(port, b"who"), b"10.8.0.2")
            self.assertEqual(server.count("handshake"), first + 1)
            first += 1
            server.process.send_signal(signal.SIGUSR1)
            until(lambda: self.answers(port, b"10.8.0.2"), 14)  # sooner than by the protocol's timers
            self.assertGreater(server.count("handshake"), first)

    def test_looks_like_noise(self):
        common = {"prefix": [20, 30, 40, 12], "headers": [[100, 200], [300, 400], [500, 600], [700, 900]]}
        options = "jc: 3, jmin: 40, jmax: 70, s1: 20, s2: 30, s3: 40, s4: 12, " \
                  "h1: 100-200, h2: 300-400, h3: 500-600, h4: 700-900"
        key = b"k" * 32
        for more, disguise in (
                ("i1: '<b 0xf00d><c><t><r 8>'", {"last": False}),
                (f"version: 3, random-trailers: true, header-protection-key: {text(key)}",
                 {"key": key.hex(), "trailers": True})):
            port = free_port()
            node = f"amnezia-wg-option: {{{options}, {more}}}"
            with self.subTest(more), self.server(disguise=common | disguise, loss=0.02) as server, \
                    Core(profile(port, node)):
                self.check_megabytes(port, 2)
                self.assertGreater(server.count("handshake"), 0)


if __name__ == "__main__":
    unittest.main()
