"""Listeners that look like another site: what strangers get to see, and what members can do."""
import base64
import concurrent.futures
import contextlib
import pathlib
import re
import socket
import subprocess
import tempfile
import threading
import time
import unittest

from core_program import Core, curl, free_port, nginx, tcp_server, until
from protocols_test import connect, download, receive, serve, upload

SITE = """
ssl_protocols TLSv1.2 TLSv1.3;
client_header_timeout 2s;
location / { return 200 "the site\\n"; }
"""


def run(*command, **options):
    return subprocess.run(command, check=True, capture_output=True, **options).stdout


def key_pair():
    """Of X25519, as profiles write it."""
    private = run("openssl", "genpkey", "-algorithm", "X25519", "-outform", "DER")
    public = run("openssl", "pkey", "-inform", "DER", "-pubout", "-outform", "DER", input=private)
    return [base64.urlsafe_b64encode(key[-32:]).decode().rstrip("=") for key in (private, public)]


@contextlib.contextmanager
def site(folder):
    """A web server with an RSA key, whose signatures are all of one length."""
    run("openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj",
        "/CN=site.test", "-addext", "subjectAltName=DNS:site.test",
        "-keyout", folder / "key.pem", "-out", folder / "certificate.pem")
    with nginx(folder, SITE) as port:
        yield port


class Wire:
    """Passes bytes on to a server and notes them; use its port."""

    def __init__(self, port):
        self.port_behind = port
        self.sent, self.received = b"", b""

    def __call__(self, client):
        with socket.create_connection(("127.0.0.1", self.port_behind)) as server:
            back = threading.Thread(target=self.copy, args=(server, client, "received"))
            back.start()
            self.copy(client, server, "sent")
            back.join()

    def copy(self, source, target, name):
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 16):
                setattr(self, name, getattr(self, name) + data)
                target.sendall(data)
            target.shutdown(socket.SHUT_WR)

    @staticmethod
    def records(data):
        """Type and length of each whole record."""
        found = []
        while len(data) >= 5 and len(data) >= 5 + (size := int.from_bytes(data[3:5], "big")):
            found.append((data[0], size))
            data = data[5 + size:]
        return found


def ask_raw(port, data, ends=False):
    """What a server says to these bytes until it hangs up, but for the time of day, and how long
    that takes."""
    began = time.monotonic()
    answer = b""
    with socket.create_connection(("127.0.0.1", port), timeout=60) as client:
        client.sendall(data)
        if ends:
            client.shutdown(socket.SHUT_WR)
        with contextlib.suppress(ConnectionResetError):
            answer = receive(client, 1 << 20)
    return re.sub(rb"Date: [^\r]*", b"", answer), time.monotonic() - began


TROJAN_SERVER = "type: trojan, users: [{username: a, password: secret}]"
TROJAN_NODE = "type: trojan, password: secret, sni: site.test"


class Camouflage(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.site = self.enterContext(site(self.folder))
        self.certificate = (self.folder / "certificate.pem").read_text()

    def listen(self, block, protocol=TROJAN_SERVER):
        """The port of a listener with this block."""
        port = free_port()
        self.listener = self.enterContext(Core(f"""
log-level: debug
listeners:
  - {{name: in, listen: 127.0.0.1, port: {port}, {protocol}, {block}}}
"""))
        return port

    def node(self, port, options, protocol=TROJAN_NODE):
        """The proxy port of a core that goes through a node at this port."""
        proxy = free_port()
        indented = self.certificate.replace("\n", "\n      ")
        core = self.enterContext(Core(f"""
mixed-port: {proxy}
tls:
  custom-certifactes:
    - |
      {indented}
proxies: [{{name: node, server: 127.0.0.1, port: {port}, {protocol}, {options}}}]
rules: ["MATCH,node"]
"""))
        return proxy, core

    def check_strangers(self, port):
        """They see at the listener what they see at the site."""
        for arguments in (["--http2"], ["--http1.1"], ["--tls-max", "1.2"]):
            answer = curl("--cacert", self.folder / "certificate.pem", *arguments, "--connect-to",
                          f"::127.0.0.1:{port}", "https://site.test/")
            self.assertEqual(answer, b"the site\n")
        shown = [run("openssl", "s_client", "-connect", f"127.0.0.1:{at}", "-servername",
                     "site.test", "-showcerts", stdin=subprocess.DEVNULL).partition(b"---\nSSL")[0]
                 for at in (port, self.site)]
        self.assertEqual(*shown)

        hello = self.hello()
        cases = [(data, ends) for data in (b"GET / HTTP/1.0\r\n\r\n", b"\x16\3\1\0\0", hello[:3],
                                           hello[:50], hello[:-1], hello[:60] + b"x" * 600)
                 for ends in (False, True)]
        with concurrent.futures.ThreadPoolExecutor(2 * len(cases)) as pool:
            answers = [[pool.submit(ask_raw, at, *case) for at in (self.site, port)]
                       for case in cases]
            for (data, ends), both in zip(cases, answers):
                with self.subTest(data=data[:20], size=len(data), ends=ends):
                    theirs, ours = (one.result() for one in both)
                    self.assertEqual(ours[0], theirs[0])
                    self.assertAlmostEqual(ours[1], theirs[1], delta=5)

    def hello(self):
        """Of some client."""
        with tcp_server(wire := Wire(self.site)) as port:
            curl("--insecure", f"https://127.0.0.1:{port}/")
        return wire.sent[:5 + int.from_bytes(wire.sent[3:5], "big")]

    def check_members(self, port, options, protocol=TROJAN_NODE):
        """Nodes with these options reach what they want through the listener."""
        proxy, _ = self.node(port, options, protocol)
        with tcp_server(serve) as server:
            self.assertTrue(download(proxy, server, 16 << 20))
            self.assertTrue(upload(proxy, server, 16 << 20))

    def test_reality(self):
        private, public = key_pair()
        port = self.listen(f"""reality-config: {{dest: "127.0.0.1:{self.site}",
            private-key: {private}, short-id: ["0102"], server-names: [site.test]}}""")
        self.check_strangers(port)
        (self.folder / "access.log").write_bytes(b"")

        for browser in "chrome", "firefox", "safari":
            with self.subTest(browser), tcp_server(serve) as server, \
                    tcp_server(wire := Wire(port)) as tapped, \
                    tcp_server(site_wire := Wire(self.site)) as tapped_site:
                options = f"""client-fingerprint: {browser},
                    reality-opts: {{public-key: {public}, short-id: "0102"}}"""
                proxy, _ = self.node(tapped, options)
                self.assertTrue(download(proxy, server, 1 << 20))

                # A client that finds the site behaves like a browser, and looks like one.
                lost, _ = self.node(tapped_site, options)
                with contextlib.suppress(AssertionError, OSError), connect(lost, server):
                    pass
                until(lambda: b"GET / HTTP/2" in (self.folder / "access.log").read_bytes())
                (self.folder / "access.log").write_bytes(b"")
                ours, theirs = (Wire.records(w.received)[:6] for w in (wire, site_wire))
                self.assertEqual(ours, theirs)  # up to the end of the handshake
                ours, theirs = ([kind for kind, _ in Wire.records(w.sent)[:3]]
                                for w in (wire, site_wire))
                self.assertEqual(ours, theirs)

                # A recorded hello gets the site's answer.
                answer, _ = ask_raw(port, wire.sent)
                self.assertEqual(Wire.records(answer)[:2], Wire.records(site_wire.received)[:2])
        self.check_members(port, options)

    def test_jls(self):
        port = self.listen(f"""jls-config: {{enable: true, dest: "127.0.0.1:{self.site}",
            sni: site.test, users: [{{username: b, password: other}},
                                    {{username: a, password: secret}}]}}""")
        self.check_strangers(port)
        for browser in "", "client-fingerprint: chrome, ":
            self.check_members(port, browser + "jls-opts: {username: a, password: secret}")

    def test_shadow_tls(self):
        for version in 1, 2, 3:
            with self.subTest(version):
                port = self.listen(f"""shadow-tls: {{enable: true, version: {version},
                    password: secret, users: [{{name: a, password: secret}}],
                    handshake: {{dest: "127.0.0.1:{self.site}"}}}}""")
                if version > 1:  # which takes everybody for a member
                    self.check_strangers(port)
                    self.listener.wait_for_log(["no client hash, relaying",
                                                "client hello verify failed, relaying"][version - 2])
                self.check_members(port, f"""client-fingerprint: chrome,
                    shadow-tls-opts: {{password: secret, version: {version}}}""")

    def test_snell_knows_the_users_of_shadow_tls(self):
        port = free_port()
        self.enterContext(Core(f"""
listeners:
  - {{name: in, type: snell, psk: secret of both, version: 4, listen: 127.0.0.1, port: {port},
     shadow-tls: {{enable: true, version: 3, users: [{{name: member, password: hidden}}],
                  handshake: {{dest: "127.0.0.1:{self.site}", proxy: DIRECT}}}}}}
rules: ["IN-USER,member,DIRECT", "MATCH,REJECT"]
"""))
        self.check_members(port, """obfs-opts: {mode: shadow-tls, host: site.test, password: hidden,
                                                version: 3}, client-fingerprint: chrome""",
                           "type: snell, psk: secret of both, version: 4")

    def test_what_brings_its_own_encryption(self):
        shadow_tls = f"""shadow-tls: {{enable: true, version: 3, users: [{{name: a, password: hidden}}],
            handshake: {{dest: "127.0.0.1:{self.site}"}}}}"""
        jls = f"""jls-config: {{enable: true, dest: "127.0.0.1:{self.site}", sni: site.test,
            users: [{{username: a, password: hidden}}]}}"""
        behind_tls = "host: site.test, password: hidden, version: 3"
        behind_jls = "host: site.test, username: a, password: hidden"
        shadowsocks = "cipher: aes-128-gcm, password: secret"
        snell = "psk: secret of both, version: 4"
        for server, node, block, plugin in (
                (f"type: shadowsocks, {shadowsocks}", f"type: ss, {shadowsocks}", shadow_tls,
                 f"plugin: shadow-tls, plugin-opts: {{{behind_tls}}}"),
                (f"type: shadowsocks, {shadowsocks}", f"type: ss, {shadowsocks}", jls,
                 f"plugin: jls, plugin-opts: {{{behind_jls}}}"),
                (f"type: snell, {snell}", f"type: snell, {snell}", shadow_tls,
                 f"obfs-opts: {{mode: shadow-tls, {behind_tls}}}"),
                (f"type: snell, {snell}", f"type: snell, {snell}", jls,
                 f"obfs-opts: {{mode: jls, {behind_jls}}}")):
            with self.subTest(node, plugin=plugin):
                self.check_members(self.listen(block, server), plugin + ", client-fingerprint: chrome",
                                   node)


if __name__ == "__main__":
    unittest.main()
