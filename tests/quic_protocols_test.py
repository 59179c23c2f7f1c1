"""Protocols over QUIC against other ends that share no code with the core."""
import contextlib
import gzip
import hashlib
import itertools
import os
import pathlib
import socket
import struct
import subprocess
import tempfile
import threading
import time
import unittest

from cryptography.hazmat.primitives.ciphers.aead import AESGCM

import http3_peer
import quic_peer
from core_program import Core, Site, free_port, tcp_server, until, web_server
from datagrams import socks_association, udp_echo
from https_test import make_certificate
from primitives import blake3
from protocols_test import connect, download, greet, read_all, receive, serve, upload
from quic_peer import Closed, number, sized


def certificate_files():
    """For the home of a core whose listeners name them."""
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        make_certificate(folder)
        return {path.name: path.read_bytes() for path in folder.iterdir()}


def salted(password):
    """Both ways of the disguise of Hysteria's packets."""
    def mask(data, salt):
        key = hashlib.sha256(password + salt).digest()
        return bytes(a ^ b for a, b in zip(data, itertools.cycle(key)))

    def disguise(data):
        salt = os.urandom(16)
        return salt + mask(data, salt)

    return {"disguise": disguise,
            "undisguise": lambda data: data and mask(data[16:], data[:16])}


def relay(connection, stream, target):
    """Between a stream and a TCP connection, to the end of both."""
    def send_back():
        with contextlib.suppress(Closed):
            while data := target.recv(1 << 16):
                connection.send(stream, data)
            connection.send(stream, end=True)

    thread = threading.Thread(target=send_back)
    thread.start()
    while data := connection.receive_some(stream):
        target.sendall(data)
    target.shutdown(socket.SHUT_WR)
    thread.join()


class HysteriaServer:
    """Of the first version."""

    def __init__(self):
        self.logins, self.flows = [], itertools.count(7)

    def serve(self, connection):
        stream = connection.accept()
        version, up, down, size = struct.unpack(">BQQH", connection.receive(stream, 19))
        proof = connection.receive(stream, size)
        self.logins.append((version, up, down, proof))
        is_user = proof == b"secret"
        text = b"" if is_user else b"nobody"
        connection.send(stream, struct.pack(">BQQ", is_user, 1 << 20, 50 << 20) + sized(text, 2))
        threading.Thread(target=self.answer_datagrams, args=(connection,)).start()
        while True:
            threading.Thread(target=self.take_stream,
                             args=(connection, connection.accept())).start()

    def take_stream(self, connection, stream):
        with contextlib.suppress(Closed):
            is_flow, size = struct.unpack(">BH", connection.receive(stream, 3))
            host = connection.receive(stream, size).decode()
            port, = struct.unpack(">H", connection.receive(stream, 2))
            if is_flow:
                assert (host, port) == ("", 0)
                answer = struct.pack(">BI", 1, next(self.flows)) + sized(b"hello", 2)
                for byte in answer:  # it may come in any pieces
                    connection.send(stream, bytes([byte]))
            elif port == 1:
                connection.send(stream, b"\0\0\0\0\0" + sized(b"not there", 2), end=True)
            else:
                with socket.create_connection((host, port)) as target:
                    connection.send(stream, b"\1\0\0\0\0" + sized(b"", 2))
                    relay(connection, stream, target)

    @staticmethod
    def answer_datagrams(connection):
        """Says each back, the pieces of those in several in the wrong order."""
        arrived = {}
        with contextlib.suppress(Closed):
            while True:
                message = connection.datagram()
                size = 8 + int.from_bytes(message[4:6], "big")
                number, index, count, length = struct.unpack(">HBBH", message[size:6 + size])
                payload = message[6 + size:]
                assert length == len(payload), message
                assert (number == 0) == (count == 1), message
                pieces = arrived.setdefault(number, {})
                pieces[index] = payload
                if len(pieces) < count:
                    continue
                del arrived[number]
                whole = b"".join(pieces[i] for i in range(count))
                parts = [whole[at:at + 900] for at in range(0, len(whole), 900)]
                for i in reversed(range(len(parts))):
                    connection.send_datagram(message[:size] + struct.pack(
                        ">HBB", 9 * (len(parts) > 1), i, len(parts)) + sized(parts[i], 2))


class Hysteria(unittest.TestCase):
    def test_a_server_of_another_maker(self):
        for name, disguise, options in (
                ("plain", {}, "auth-str: secret"),
                ("hasty and salted", salted(b"hidden"),
                 "auth: c2VjcmV0, obfs: hidden, fast-open: true, up-speed: 4")):
            server = HysteriaServer()
            with self.subTest(name), tcp_server(serve) as web, tcp_server(greet) as greeter, \
                    quic_peer.listen(server.serve, "hysteria", **disguise) as port, \
                    udp_echo() as echo:
                proxy = free_port()
                with Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: hysteria, server: 127.0.0.1, port: {port}, up: 8 Mbps, down: 80 Mbps,
           skip-cert-verify: true, {options}}}]
rules: ["MATCH,node"]
"""):
                    with connect(proxy, greeter) as silent:  # the server speaks first
                        self.assertEqual(receive(silent, 100), b"welcome")
                    self.assertTrue(upload(proxy, web, 1 << 20))
                    self.assertTrue(download(proxy, web, 1 << 20))
                    with socks_association(proxy) as client:
                        client.settimeout(60)
                        for size in (1, 1100, 4000):
                            datagram = (b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big") +
                                        os.urandom(size))
                            client.send(datagram)
                            self.assertEqual(client.recv(5000), datagram)
                    with connect(proxy, 1) as refused, contextlib.suppress(ConnectionError):
                        self.assertEqual(refused.recv(1), b"")
                up = 500_000 if "up-speed" in options else 1_000_000
                self.assertEqual(server.logins, [(3, up, 10_000_000, b"secret")])


USER = "8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11"


class Tuic(unittest.TestCase):
    """Clients of another maker."""

    def setUp(self):
        self.port = free_port()
        self.enterContext(Core(f"""
listeners:
  - name: server
    type: tuic
    listen: 127.0.0.1
    port: {self.port}
    users: {{{USER}: secret}}
    token: [word]
    certificate: certificate.pem
    private-key: key.pem
""", certificate_files()))

    @staticmethod
    def log_in(client, password=b"secret"):
        user = bytes.fromhex(USER.replace("-", ""))
        proof = client.export(user, password, 32)
        client.send(client.open(one_way=True), b"\5\0" + user + proof, end=True)

    def test_a_client_may_say_things_in_any_order(self):
        with tcp_server(serve) as web, udp_echo() as echo, \
                quic_peer.connect(self.port) as client:
            early = client.open()
            client.send(early, b"\5\1\1\x7f\0\0\1" + web.to_bytes(2, "big") + b"uabc", end=True)
            address = b"\1\x7f\0\0\1" + echo.to_bytes(2, "big")
            client.send_datagram(b"\5\2\0\7\0\1\1\0\0\1" + address + b"x")
            client.send_datagram(b"\5\4")
            self.log_in(client)
            self.assertEqual(client.receive(early).split()[0], b"3")
            self.assertEqual(client.datagram()[:4], b"\5\2\0\7")

            # In pieces, the last one first; the answer comes in pieces too.
            payload = os.urandom(3000)
            for index, part in ((1, payload[1100:2200]), (2, payload[2200:]), (0, payload[:1100])):
                client.send_datagram(b"\5\2\0\7\0\2\3" + bytes([index]) + sized(part, 2)[:2] +
                                     (address if index == 0 else b"\xff") + part)
            answers = sorted((client.datagram() for _ in range(3)), key=lambda piece: piece[7])
            self.assertEqual([piece[6:8] for piece in answers], [b"\3\0", b"\3\1", b"\3\2"])
            self.assertEqual(b"".join(piece[17 if piece[7] == 0 else 11:] for piece in answers),
                             payload)

            # A flow whose first datagram came on a stream is answered on streams.
            stream = client.open(one_way=True)
            client.send(stream, b"\5\2\0\x08\0\1\1\0" + sized(b"hello", 2)[:2] + address + b"hello",
                        end=True)
            answer = client.receive(client.accept())
            self.assertEqual((answer[:4], answer[-5:]), (b"\5\2\0\x08", b"hello"))

            # A later, wrong login changes nothing.
            self.log_in(client, b"wrong")
            again = client.open()
            client.send(again, b"\5\1\0\x09localhost" + web.to_bytes(2, "big") + b"uabc", end=True)
            self.assertEqual(client.receive(again).split()[0], b"3")

    def test_version_4(self):
        with tcp_server(serve) as web, udp_echo() as echo, \
                quic_peer.connect(self.port) as client:
            client.send(client.open(one_way=True), b"\4\0" + blake3(b"word")[:32], end=True)
            stream = client.open()
            client.send(stream, b"\4\1\1\x7f\0\0\1" + web.to_bytes(2, "big") + b"uabc", end=True)
            self.assertTrue(client.receive(stream).startswith(b"\4\xff\0" + b"3 "))
            client.send_datagram(b"\4\2\0\0\0\7\0\5\1\x7f\0\0\1" + echo.to_bytes(2, "big") +
                                 b"hello")
            self.assertTrue(client.datagram().endswith(b"hello"))

    def test_a_client_that_comes_back_may_speak_at_once(self):
        with tempfile.TemporaryDirectory() as folder:
            for _ in range(2):
                said = subprocess.run(
                    ["gtlsclient", "--exit-on-first-stream-close", "--no-quic-dump",
                     f"--session-file={folder}/session", f"--tp-file={folder}/limits",
                     "127.0.0.1", str(self.port), "https://site.test/"],
                    stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, timeout=60).stdout
        self.assertIn("0RTT STREAM", said)
        self.assertNotIn("rejected", said)

    def test_connection_ids_that_are_taken_back(self):
        def new_id(number, retired=0):
            return b"\x18" + bytes([number, retired]) + sized(os.urandom(8), 1) + os.urandom(16)

        def ask(client):
            stream = client.open()
            client.send(stream, b"\5\1\1\x7f\0\0\1" + web.to_bytes(2, "big") + b"uabc", end=True)
            self.assertEqual(client.receive(stream).split()[0], b"3")

        with tcp_server(serve) as web, quic_peer.connect(self.port) as client:
            again = new_id(1)
            client.say(new_id(2, retired=2) + again + again)
            self.log_in(client)
            ask(client)

            # A stranger who drives it too far ends his own connection alone.
            with quic_peer.connect(self.port) as stranger, contextlib.ExitStack() as wires:
                def way():
                    wire = wires.enter_context(socket.socket(type=socket.SOCK_DGRAM))
                    wire.connect(("127.0.0.1", self.port))
                    return wire.send

                stranger.acknowledges, home = False, way()
                for number in range(1, 40):
                    stranger.say(new_id(number), home)
                    stranger.say(b"\x1a" + os.urandom(8) + bytes(1150), way())
                    time.sleep(0.01)
            ask(client)

    def test_who_does_not_log_in_is_told_so(self):
        with quic_peer.connect(self.port) as client:
            self.log_in(client, b"wrong")
            self.assertEqual(client.why_closed(), (0xfffffff1, "AuthenticationFailed"))
        with quic_peer.connect(self.port) as client:
            client.send(client.open(), b"\5\1\1\x7f\0\0\1\0\x50")
            self.assertEqual(client.why_closed(), (0xfffffff2, "AuthenticationTimeout"))


class Hysteria2(unittest.TestCase):
    """A client of another maker, which waits for each answer before it goes on."""

    def test_login_streams_and_datagrams(self):
        port = free_port()
        with tcp_server(serve) as web, udp_echo() as echo, Core(f"""
listeners:
  - name: server
    type: hysteria2
    listen: 127.0.0.1
    port: {port}
    users: {{a: secret}}
    certificate: certificate.pem
    private-key: key.pem
""", certificate_files()):
            with quic_peer.connect(port) as client:
                client.send(client.open(one_way=True), http3_peer.CONTROL_STREAM)
                target = b"127.0.0.1:%d" % web

                def log_in(password):
                    return http3_peer.ask(client, _method="POST", _scheme="https",
                                          _authority="hysteria", _path="/auth?x=1",
                                          hysteria_auth=password, hysteria_cc_rx=0,
                                          hysteria_padding="x" * 300)

                stranger = http3_peer.ask(client, _method="GET", _scheme="https",
                                          _authority="hysteria", _path="/auth")
                self.assertEqual(stranger[0][":status"], "404")
                refused = log_in("wrong")
                for answer, _ in (stranger, refused):
                    del answer["date"]
                self.assertEqual(refused, stranger)
                answer, _ = log_in("secret")
                self.assertEqual((answer[":status"], answer["hysteria-udp"],
                                  answer["hysteria-cc-rx"]), ("233", "true", "auto"))
                self.assertEqual(log_in("again")[0]["hysteria-cc-rx"], "0")

                for kind in (b"\x44\x01", b"\x80\0\4\1", b"\xc0\0\0\0\0\0\4\1"):
                    stream = client.open()
                    client.send(stream, kind + b"\x40" + sized(target, 1) + b"\x05other")
                    self.assertEqual(client.receive(stream, 2), b"\0\0")
                    padding = client.receive(stream, 2)
                    client.receive(stream, int.from_bytes(padding, "big") & 0x3fff)
                    client.send(stream, b"uabc", end=True)
                    self.assertEqual(client.receive(stream).split()[0], b"3")

                to = sized(b"127.0.0.1:%d" % echo, 1)
                for index, part in ((1, b"lo"), (0, b"hel")):
                    client.send_datagram(b"\0\0\0\1\0\1" + bytes([index, 2]) + to + part)
                self.assertTrue(client.datagram().endswith(to + b"hello"))


class WebSite(unittest.TestCase):
    """What people see who come to a listener of Hysteria2 without a password."""

    def start(self, masquerade):
        core = self.enterContext(Core("mode: rule", certificate_files()))
        port = free_port()
        (core.home / "site" / "a folder").mkdir(parents=True)
        (core.home / "profile.yaml").write_text(f"""
listeners:
  - name: server
    type: hysteria2
    listen: 127.0.0.1
    port: {port}
    users: {{a: secret}}
    masquerade: '{masquerade.format(home=core.home)}'
    certificate: certificate.pem
    private-key: key.pem
""")
        core.reload()
        return core, self.enterContext(quic_peer.connect(port))

    @staticmethod
    def ask(client, path, method="GET", **headers):
        return http3_peer.ask(client, _method=method, _scheme="https", _authority="site.test",
                              _path=path, **headers)

    def test_files(self):
        core, client = self.start("file://{home}/site")
        site, content = core.home / "site", os.urandom(100_000)
        (site / "data.bin").write_bytes(content)
        (site / "a folder" / "b<c").write_text("text")
        (site / "index").symlink_to(core.home / "profile.yaml")
        fields, body = self.ask(client, "/data.bin")
        self.assertEqual((fields[":status"], fields["content-type"], body),
                         ("200", "application/octet-stream", content))
        changed = fields["last-modified"]
        for path, headers, status, length in (
                ("/data.bin", {"range": "bytes=-1000"}, "206", 1000),
                ("/data.bin", {"range": "bytes=200000-"}, "416", 33),
                ("/data.bin", {"if_modified_since": changed}, "304", 0),
                ("/data.bin", {"method": "HEAD"}, "200", 0),
                ("/%2e%2e/profile.yaml", {}, "404", 19),
                ("/nothing", {}, "404", 19),
                ("/index", {}, "403", 14),
                ("/nul.txt", {}, "404", 19)):
            with self.subTest(path, **headers):
                fields, body = self.ask(client, path, **headers)
                self.assertEqual((fields[":status"], len(body)), (status, length))
                self.assertIn("date", fields)
                self.assertEqual("content-length" in fields, status != "304")
        fields, _ = self.ask(client, "/a%20folder?x=1")
        self.assertEqual((fields[":status"], fields["location"]), ("301", "a%20folder/?x=1"))
        fields, page = self.ask(client, "/a%20folder/")
        self.assertIn(b'<a href="b%3Cc">b&lt;c</a>\n', page)
        (site / "a folder" / "index.html").write_text("<html >")
        self.assertEqual(self.ask(client, "/a%20folder/")[1], b"<html >")

    def test_whoever_breaks_the_protocol_is_told_so_as_by_other_servers(self):
        core, client = self.start("file://{home}/site")
        announced = number(0) + http3_peer.frame(4, number(6) + number(1 << 20))
        self.assertEqual(client.receive(client.accept(), len(announced)), announced)
        port = int(core.home.joinpath("profile.yaml").read_text().split("port: ")[1].split()[0])
        control, frame = http3_peer.CONTROL_STREAM, http3_peer.frame
        for name, one_way, says, code in (
                ("two control streams", True, [control, control], 0x103),
                ("a push", True, [number(1)], 0x103),
                ("no control stream any more", True, [control + b"end"], 0x104),
                ("no settings", True, [number(0) + frame(7, number(0))], 0x10a),
                ("settings twice", True, [control + control[1:]], 0x105),
                ("a setting of HTTP/2", True, [number(0) + frame(4, b"\2\0")], 0x109),
                ("half a setting", True, [number(0) + frame(4, b"\6")], 0x106),
                ("an entry for a table without room", True, [number(2) + b"\xc0\0"], 0x201),
                ("thanks for no entry", True, [number(3) + b"\x80"], 0x202),
                ("a body before the head", False, [frame(0, b"x")], 0x105),
                ("settings in a request", False, [frame(4, b"")], 0x105),
                ("an unreadable head", False, [frame(1, b"\0\0\xff\x7f")], 0x200),
                ("half a head", False, [frame(1, b"\0\0")[:-1] + b"end"], 0x106)):
            with self.subTest(name), quic_peer.connect(port) as stranger:
                for data in says:
                    stranger.send(stranger.open(one_way), data.removesuffix(b"end"),
                                  end=data.endswith(b"end"))
                self.assertEqual(stranger.why_closed()[0], code)
        with quic_peer.connect(port) as stranger:  # who sends what nobody knows
            stranger.send(stranger.open(True), control + frame(0x21, b"grease"))
            stranger.send(stranger.open(True), number(0x21) + b"grease", end=True)
            stranger.send(stranger.open(True), number(2) + b"\x20")
            stranger.send(stranger.open(True), number(3) + b"\x40")
            long = {"x": "x" * 60_000, "y": "y" * 60_000}
            self.assertEqual(self.ask(stranger, "/nothing", **long)[0][":status"], "404")

    def test_another_site(self):
        seen, at_once, most_at_once = [], [], [0]

        class Pages(Site):
            protocol_version = "HTTP/1.1"

            def do_POST(self):
                if "early" in self.path:  # before it has the question
                    self.wfile.write(b"HTTP/1.1 200 OK\r\n\r\nhalf an answer")
                    self.rfile.read()
                    return
                size = self.headers["content-length"]
                if size is None:
                    while (size := int(self.rfile.readline(), 16)):
                        seen.append(self.rfile.read(size + 2)[:-2])
                    self.rfile.readline()
                else:
                    seen.append(self.rfile.read(int(size)))
                self.do_GET()

            def do_GET(self):
                seen.append((self.command, self.path, dict(self.headers)))
                if "sum" in self.path:
                    self.wfile.write(b"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n"
                                     b"Trailer: X-Sum\r\n\r\n4\r\npage\r\n0\r\nX-Sum: 7\r\n\r\n")
                    return
                if "slow" in self.path:
                    at_once.append(self)
                    most_at_once[0] = max(most_at_once[0], len(at_once))
                    time.sleep(0.3)
                    at_once.remove(self)
                page = gzip.compress(b"page " * 10_000)
                self.send_response(200)
                self.send_header("Content-Encoding", "gzip")
                self.send_header("Content-Length", str(len(page) + 9 * ("short" in self.path)))
                self.send_header("Connection", "close, X-Secret")
                self.send_header("X-Secret", "1")
                self.end_headers()
                self.wfile.write(page)
                self.close_connection = True

        with web_server(Pages) as web:
            _, client = self.start(f"http://127.0.0.1:{web.server_address[1]}/base?k=v")
            fields, page = self.ask(client, "/a?b", hysteria_auth="wrong", x_forwarded_for="1.1.1.1",
                                    X_Forwarded_For="1.1.1.1", Host="other.test", TE="x")
            self.assertEqual((fields[":status"], page), ("200", b"page " * 10_000))
            self.assertFalse({"x-secret", "content-encoding", "connection"} & fields.keys())
            self.assertEqual(seen.pop(), ("GET", "/base/a?k=v&b", {
                "Host": "site.test", "accept-encoding": "gzip"}))
            # Before a login, one request after the other.
            both = [client.open(), client.open()]
            for stream in both:
                client.send(stream, http3_peer.head(_method="GET", _scheme="https", _path="/slow"),
                            end=True)
            for stream in both:
                client.receive(stream)
            self.assertEqual(most_at_once, [1])
            fields, page = self.ask(client, "/", accept_encoding="gzip")
            self.assertEqual((fields["content-encoding"], gzip.decompress(page)),
                             ("gzip", b"page " * 10_000))
            seen.clear()
            self.assertEqual(self.ask(client, "/ HTTP/1.1\r\nHost: a\r\n\r\nGET /hidden")[0][":status"],
                             "502")
            self.assertEqual(seen, [])
            fields, page = self.ask(client, "/sum")
            self.assertEqual((fields["x-sum"], page), ("7", b"page"))
            seen.clear()
            http3_peer.ask(client, b"news", _method="POST", _scheme="https", _path="/")
            self.assertEqual((seen[0], seen[1][0]), (b"news", "POST"))
            self.ask(client, "/", "POST", content_length=0)
            self.assertEqual(seen[-1][2]["Content-Length"], "0")
            hidden = client.open()
            client.send(hidden, http3_peer.head(_method="POST", _scheme="https", _path="/",
                                                content_length=3) +
                        http3_peer.frame(0, b"abcGET /hidden HTTP/1.1\r\n\r\n"), end=True)
            client.wait(lambda: client.given_up.get(hidden) == 0x102)

            # Names that go no further take no time, however many they are.
            many = {f"x{i}": "" for i in range(10_000)}
            named = {"connection"[:i].upper() + "connection"[i:]: "z," * 30_000 for i in range(8)}
            question = http3_peer.head(_method="GET", _scheme="https", _path="/", **many, **named,
                                       CONNECTION=",".join(many))
            stream = client.open()
            for at in range(0, len(question), 50_000):
                client.send(stream, question[at:at + 50_000], end=at + 50_000 >= len(question))
                time.sleep(0.01)
            self.assertEqual(http3_peer.read_message(client.receive(stream))[0][":status"], "200")

            stream = client.open()
            client.send(stream, http3_peer.head(_method="GET", _scheme="https", _path="/short",
                                                accept_encoding="gzip"), end=True)
            client.wait(lambda: client.given_up.get(stream) == 0x102)

            broken_off = client.open()
            client.send(broken_off, http3_peer.head(_method="POST", _scheme="https", _path="/early"))
            answer = b""
            while not answer.endswith(b"half an answer"):
                answer += client.receive_some(broken_off)
            client.break_off(broken_off)
            client.wait(lambda: client.given_up.get(broken_off) == 0x102)
            web.shutdown()
            web.server_close()
            self.assertEqual(self.ask(client, "/")[0][":status"], "502")


    def test_a_site_that_says_nothing_to_who_has_left(self):
        with socket.create_server(("127.0.0.1", 0)) as site:
            site.settimeout(20)
            _, client = self.start(f"http://127.0.0.1:{site.getsockname()[1]}")
            stream = client.open()
            client.send(stream, http3_peer.head(_method="GET", _scheme="https", _path="/"), end=True)
            with site.accept()[0] as asked:
                asked.settimeout(5)
                self.assertTrue(asked.recv(10_000).endswith(b"\r\n\r\n"))
                asked.sendall(b"HTTP/1.1 200 OK\r\n\r\n")
                client.receive(stream, 1)
                client.close()
                self.assertEqual(asked.recv(1), b"")


def proof(user, password):
    """Writes into a hello that its sender knows a password."""
    def patch(hello):
        blank = hello[:6] + bytes(32) + hello[38:]
        key, nonce = (hashlib.sha256(text + blank).digest() for text in (password, user))
        return hello[:6] + AESGCM(key).encrypt(nonce, os.urandom(16), None) + hello[38:]
    return patch


class ShadowQuic(unittest.TestCase):
    def start_server(self, cover):
        port = free_port()
        self.core = self.enterContext(Core(f"""
listeners:
  - name: server
    type: shadowquic
    listen: 127.0.0.1
    port: {port}
    users: [{{username: a, password: secret}}]
    jls-upstream: {{addr: '127.0.0.1:{cover}', sni: site.test}}
"""))
        return port

    def test_a_listener_that_moves_or_goes_holds_nothing_up(self):
        port, moved = self.start_server(9), free_port()
        profile = self.core.home / "profile.yaml"
        with socket.socket(type=socket.SOCK_DGRAM) as stranger:
            stranger.sendto(b"\x40" + bytes(100), ("127.0.0.1", port))
            time.sleep(0.1)
        profile.write_text(self.core.profile.replace("name: server", "name: other"))
        self.core.reload()
        with quic_peer.connect(port, name="site.test", patch_hello=proof(b"a", b"secret")) as client:
            self.assertEqual(self.count_statistics(client), 31)
        profile.write_text(self.core.profile.replace(str(port), str(moved)))
        self.core.reload()
        with quic_peer.connect(moved, name="site.test", patch_hello=proof(b"a", b"secret")) as client:
            self.assertEqual(self.count_statistics(client), 31)
        profile.write_text("{}")
        self.core.reload()
        self.assertEqual(self.core.stop(), 0)

    def test_a_stranger_sees_the_cover_site(self):
        sites = []

        def site(connection):
            sites.append(connection)
            connection.send(connection.open(one_way=True), http3_peer.CONTROL_STREAM)
            while True:
                stream = connection.accept()
                if stream % 4 == 0:
                    fields, _ = http3_peer.read_message(connection.receive(stream))
                    page = fields[":path"].encode() * 2000
                    connection.send(stream, http3_peer.head(_status=200) +
                                    http3_peer.frame(0, page), end=True)

        hellos = []

        def count(hello):
            hellos.append(hello)
            return hello

        with quic_peer.listen(site, patch_hello=count) as cover:
            port = self.start_server(cover)
            for patch in (None, proof(b"a", b"wrong")):
                with quic_peer.connect(port, name="site.test", patch_hello=patch) as stranger:
                    answer = http3_peer.ask(stranger, _method="GET", _scheme="https",
                                            _authority="site.test", _path="/page")
                    self.assertEqual(answer, ({":status": "200"}, b"/page" * 2000))
                    self.assertEqual(stranger.certificate, sites[-1].certificate)
            self.assertEqual(len(sites), 2)

            # A recorded beginning gets the site too.
            hello = []

            def record(patch):
                def patch_and_record(fresh):
                    hello.append(patch(fresh))
                    return hello[-1]
                return patch_and_record

            with quic_peer.connect(port, name="site.test",
                                   patch_hello=record(proof(b"a", b"secret"))) as user:
                self.assertNotEqual(user.certificate, sites[-1].certificate)
            self.assertEqual(len(hellos), 2)
            with quic_peer.connect(port, name="site.test", patch_hello=lambda _: hello[0],
                                   waits=False):
                until(lambda: len(hellos) == 3, 10)

    def test_a_user_hears_that_he_speaks_another_protocol(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as cover:
            cover.bind(("127.0.0.1", 0))
            cover.settimeout(1)
            port = self.start_server(cover.getsockname()[1])
            with quic_peer.connect(port, "other", name="site.test", waits=False,
                                   patch_hello=proof(b"a", b"secret")) as client:
                self.assertEqual(client.why_closed()[0], 0x100 + 120)
            with self.assertRaises(TimeoutError):
                cover.recv(1)

    def test_half_a_beginning_from_everywhere_keeps_no_user_out(self):
        port, half = self.start_server(9), []
        quic_peer.Connection(half.append, "h3", patch_hello=lambda hello: hello[:100])
        for stranger in range(17 * 16):
            with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as wire:
                wire.bind((f"127.1.0.{stranger % 17 + 1}", 0))
                wire.sendto(half[0], ("127.0.0.1", port))
        with quic_peer.connect(port, name="site.test", patch_hello=proof(b"a", b"secret")) as client:
            self.assertEqual(self.count_statistics(client), 31)

    def test_a_client_of_another_maker(self):
        with tcp_server(serve) as web, udp_echo() as echo, \
                quic_peer.connect(self.start_server(9), name="site.test",
                                  patch_hello=proof(b"a", b"secret")) as client:
            address = b"\1\x7f\0\0\1"
            stream = client.open()
            client.send(stream, b"\1" + address + web.to_bytes(2, "big") + b"uabc", end=True)
            self.assertEqual(client.receive(stream).split()[0], b"3")

            to = address + echo.to_bytes(2, "big")
            association = client.open()
            client.send_datagram(b"\0\7hello")  # before anybody knows whom 7 stands for
            client.send(association, b"\3\1\0\0\0\0\0\0" + to + b"\0\7")
            announced = client.receive(association, 9)
            self.assertEqual(announced[:7], to)
            self.assertEqual(client.datagram(), announced[7:] + b"hello")

            streamed = client.open()
            client.send(streamed, b"\4\1\0\0\0\0\0\0" + to + b"\0\x08")
            client.send(client.open(one_way=True), b"\0\x08" + sized(b"one", 2) + sized(b"two", 2))
            number = client.receive(streamed, 9)[7:]
            self.assertEqual(client.receive(client.accept(), 12),
                             number + sized(b"one", 2) + sized(b"two", 2))

            rates = client.open()
            client.send(rates, b"\xfftalvok\0\1\1\0\0\x08" + (10 ** 6).to_bytes(8, "big"))
            self.assertEqual(client.receive(rates), b"\1\0\0\x08" + bytes(8))
            self.assertEqual(self.count_statistics(client), 31)

    def test_a_client_that_hears_of_no_more_addresses(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as first, \
                socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as second, \
                quic_peer.connect(self.start_server(9), name="site.test",
                                  patch_hello=proof(b"a", b"secret")) as client:
            association = client.open()
            client.send(association, b"\4\1\0\0\0\0\0\0")
            for number, target in enumerate((first, second)):
                target.settimeout(60)
                target.bind(("127.0.0.1", 0))
                client.send(association, b"\1\x7f\0\0\1" +
                            target.getsockname()[1].to_bytes(2, "big") + bytes([0, number]))
            client.stop_reading(association)
            for number, target in ((0, first), (1, second), (1, second), (1, second)):
                client.send(client.open(one_way=True), bytes([0, number]) + sized(b"hello", 2))
                target.sendto(b"answer", target.recvfrom(100)[1])
                self.assertEqual(self.count_statistics(client), 31)  # it still lives

    @staticmethod
    def count_statistics(client):
        stream = client.open()
        client.send(stream, b"\xff\0\0\0\0\0\0\0\1\0")
        return len(client.receive(stream))


if __name__ == "__main__":
    unittest.main()
