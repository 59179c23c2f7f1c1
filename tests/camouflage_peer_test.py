"""The core's nodes and listeners in camouflage, against peers that share no code with them."""
import base64
import hashlib
import pathlib
import socket
import struct
import subprocess
import tempfile
import time
import unittest

from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey
from cryptography.hazmat.primitives.serialization import Encoding, NoEncryption, PrivateFormat

from camouflage_peer import Jls, Reality, Secured, ShadowTls, public_bytes
from camouflage_test import site
from core_program import Core, curl, free_port, relay, tcp_server
from protocols_test import download, receive, serve, upload

KEY = X25519PrivateKey.generate()
SIZE = 2 << 20
TROJAN = hashlib.sha224(b"secret").hexdigest().encode() + b"\r\n\1\1\x7f\0\0\1"


def text(key):
    return base64.urlsafe_b64encode(key).decode().rstrip("=")


def proxy_behind(peer):
    """A server of Trojan behind this camouflage."""
    def run(connection):
        client = peer.accept(connection)
        request = receive(client, 68)
        assert request.startswith(TROJAN), request
        with socket.create_connection(("127.0.0.1", int.from_bytes(request[64:66], "big"))) as target:
            relay(client, target)
    return run


class CamouflagePeers(unittest.TestCase):
    def setUp(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.site = self.enterContext(site(folder))

    def test_nodes(self):
        reality = f"reality-opts: {{public-key: {text(public_bytes(KEY))}, short-id: '0102'"
        jls = "jls-opts: {username: a, password: pass}"
        for peer, options in (
                (Reality(KEY, b"\1\2"), "client-fingerprint: chrome, " + reality +
                 ", support-x25519mlkem768: true}"),
                (Reality(KEY, b"\1\2"), "client-fingerprint: firefox, " + reality + "}"),
                (Jls(b"a", b"pass"), jls),
                (Jls(b"a", b"pass"), "client-fingerprint: safari, " + jls),
                (ShadowTls(b"pass", self.site),
                 "skip-cert-verify: true, shadow-tls-opts: {password: pass, version: 3}")):
            port = free_port()
            with self.subTest(options), tcp_server(serve) as target, \
                    tcp_server(proxy_behind(peer)) as node, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: trojan, server: 127.0.0.1, port: {node}, password: secret,
           sni: site.test, {options}}}]
rules: ["MATCH,node"]
"""):
                self.assertTrue(download(port, target, SIZE))
                self.assertTrue(upload(port, target, SIZE))

    def test_a_node_takes_no_protocol_that_it_did_not_offer(self):
        port = free_port()

        def serve_oddly(connection):
            with self.assertRaises(AssertionError):  # the client doesn't finish
                Jls(b"a", b"pass", b"spdy/3").accept(connection)

        with tcp_server(serve_oddly) as node, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: trojan, server: 127.0.0.1, port: {node}, password: secret,
           sni: site.test, jls-opts: {{username: a, password: pass}}}}]
rules: ["MATCH,node"]
""") as core:
            with self.assertRaises(subprocess.CalledProcessError):
                curl("--proxy", f"socks5h://127.0.0.1:{port}", "http://a.test/")
            core.wait_for_log("jls: server selected an unoffered ALPN")

    def test_listeners(self):
        private = text(KEY.private_bytes(Encoding.Raw, PrivateFormat.Raw, NoEncryption()))
        for peer, stranger, block in (
                (Reality(public_bytes(KEY), b"\1\2"), Reality(public_bytes(KEY), b"\1"),
                 f"""reality-config: {{dest: "127.0.0.1:{self.site}", private-key: {private},
                     short-id: ["0102"], server-names: [site.test]}}"""),
                (Jls(b"a", b"pass"), Jls(b"a", b"word"),
                 f"""jls-config: {{enable: true, dest: "127.0.0.1:{self.site}", sni: site.test,
                     users: [{{username: a, password: pass}}]}}"""),
                (ShadowTls(b"pass"), ShadowTls(b"word"),
                 f"""shadow-tls: {{enable: true, version: 3, users: [{{name: a, password: pass}}],
                     handshake: {{dest: "127.0.0.1:{self.site}"}}}}""")):
            port = free_port()
            with self.subTest(block[:10]), tcp_server(serve) as target, Core(f"""
listeners:
  - {{name: in, type: trojan, listen: 127.0.0.1, port: {port},
     users: [{{username: a, password: secret}}], {block}}}
"""):
                for letter in b"ds":
                    with socket.create_connection(("127.0.0.1", port), timeout=60) as connection:
                        self.use(peer.connect(connection, "site.test"), target, letter)
                with socket.create_connection(("127.0.0.1", port), timeout=60) as connection:
                    with self.assertRaises(Exception):
                        stranger.connect(connection, "site.test")

    def test_jls_members_need_no_site(self):
        port = free_port()
        with tcp_server(serve) as target, Core(f"""
listeners:
  - {{name: in, type: trojan, listen: 127.0.0.1, port: {port},
     users: [{{username: a, password: secret}}],
     jls-config: {{enable: true, dest: "127.0.0.1:{free_port()}", sni: site.test,
                  users: [{{username: a, password: pass}}]}}}}
"""), socket.create_connection(("127.0.0.1", port), timeout=60) as connection:
            time.sleep(0.3)  # until the site has been tried
            self.use(Jls(b"a", b"pass").connect(connection, "site.test"), target, ord("d"))

    def use(self, client, target, letter):
        """A download or an upload, with new keys now and then."""
        client.sendall(TROJAN + target.to_bytes(2, "big") + b"\r\n" + bytes([letter]) +
                       struct.pack(">Q", SIZE))
        digest = hashlib.sha256()
        for _ in range(SIZE >> 20):
            if isinstance(client, Secured):
                client.update_key(True)
            data = receive(client, 1 << 20) if letter == ord("d") else 1024 * bytes(range(256)) * 4
            digest.update(data)
            if letter == ord("s"):
                client.sendall(data)
        expected = digest.digest() if letter == ord("d") else f"{SIZE} {digest.hexdigest()}".encode()
        self.assertEqual(receive(client, len(expected)), expected)
        if isinstance(client, Secured):
            self.assertGreater(client.updates, 0)


if __name__ == "__main__":
    unittest.main()
