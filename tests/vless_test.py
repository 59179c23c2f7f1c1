"""VLESS against peers that share no code with the core."""
import base64
import contextlib
import os
import pathlib
import socket
import ssl
import tempfile
import threading
import unittest
import uuid

from cryptography.hazmat.primitives.asymmetric import x25519
from cryptography.hazmat.primitives.serialization import (Encoding, NoEncryption, PrivateFormat,
                                                          PublicFormat)

from core_program import Core, free_port, tcp_server
from datagrams import socks_association, udp_echo
from https_test import make_certificate
from protocols_test import connect, read_all, receive

USER = uuid.UUID("8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11")
PACKETS = b"packets.quillmont.invalid"
LOOPBACK = b"\x7f\0\0\1"


def number(value):
    return value.to_bytes(2, "big")


def request(port, command=b"\1", additions=b"", user=USER.bytes, version=b"\0"):
    return (version + user + bytes([len(additions)]) + additions + command + number(port) + b"\1" +
            LOOPBACK)


def echo(connection):
    connection.sendall(b"hello")
    while data := connection.recv(1 << 16):
        connection.sendall(data)


class Server(unittest.TestCase):
    """The core's server and strange clients."""

    def setUp(self):
        self.port = free_port()
        self.enterContext(Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {self.port}, allow-insecure: true,
     users: [{{uuid: {USER}}}]}}
"""))

    def ask(self, data, ends=False):
        client = self.enterContext(socket.create_connection(("127.0.0.1", self.port), timeout=60))
        client.sendall(data)
        if ends:
            client.shutdown(socket.SHUT_WR)
        return client

    def test_connections(self):
        with tcp_server(echo) as port:
            for additions in b"", b"\x12\3abc", b"\x0a\0":
                client = self.ask(request(port, additions=additions) + b"at once", ends=True)
                self.assertEqual(receive(client, 100), b"\0\0helloat once")
            silent = self.ask(request(port))  # the server speaks first
            self.assertEqual(receive(silent, 7), b"\0\0hello")

    def test_datagrams(self):
        with udp_echo() as port:
            bound = self.ask(request(port, b"\2") + b"\0\3one" + b"\0\3two")
            self.assertEqual(receive(bound, 12), b"\0\0" b"\0\3one" b"\0\3two")

            packet = b"\0\x0a\1" + LOOPBACK + number(port) + b"one"
            addressed = self.ask(request(0, b"\2")[:-7] + b"\x01\xbb\2" + bytes([len(PACKETS)]) +
                                 PACKETS + packet)
            self.assertEqual(receive(addressed, 2 + len(packet)), b"\0\0" + packet)

            to = number(port) + b"\1" + LOOPBACK
            frames = self.ask(request(0, b"\3")[:-7] +
                              b"\0\x14\0\0\1\1\2" + to + b"flow key" + b"\0\3one" +  # new
                              b"\0\4\0\0\4\1\0\2??" +  # to keep it alive
                              b"\0\4\0\0\2\1\0\3two" +  # to the same
                              b"\0\x0c\0\0\2\1\2" + to + b"\0\5three")
            self.assertEqual(receive(frames, 61), b"\0\0" + b"".join(
                b"\0\x0c\0\0\2\1\2" + to + number(len(data)) + data
                for data in (b"one", b"two", b"three")))

    def test_datagrams_from_a_port_whose_number_the_core_uses(self):
        with socket.socket(type=socket.SOCK_DGRAM) as site:
            site.bind(("127.0.0.1", 0))
            site.settimeout(60)
            port, used = site.getsockname()[1], 0
            to = number(port) + b"\1" + LOOPBACK
            for words in (request(port, b"\2") + b"\0\3one", request(port, b"\2") + b"\0\3one",
                          request(0, b"\3")[:-7] + b"\0\x0c\0\0\1\1\2" + to + b"\0\3one"):
                client = self.enterContext(socket.socket())
                client.bind(("127.0.0.2", used))  # where nobody else takes it
                client.connect(("127.0.0.1", self.port))
                client.sendall(words)
                said, (_, used) = site.recvfrom(10)
                self.assertEqual(said, b"one")

    def test_many_requests_in_one_stream(self):
        def frame(session, status, data=None, to=b"", failed=False):
            option = (data is not None) + 2 * failed
            head = number(session) + bytes([status, option]) + to
            return number(len(head)) + head + (b"" if data is None else number(len(data)) + data)

        def read_frame(client):
            head = receive(client, int.from_bytes(receive(client, 2), "big"))
            data = receive(client, int.from_bytes(receive(client, 2), "big")) if head[3] & 1 else b""
            return int.from_bytes(head[:2], "big"), head[2], head[3] & 2, data

        def ends_at_q(connection):
            while data := connection.recv(1 << 16):
                connection.sendall(data)
                if data.endswith(b"q"):
                    return

        new, keep, end, alive = 1, 2, 3, 4
        with tcp_server(ends_at_q) as tcp, udp_echo() as udp:
            stream = b"\1" + number(tcp) + b"\1" + LOOPBACK
            flow = b"\2" + number(udp) + b"\1" + LOOPBACK
            client = self.ask(request(0, b"\3")[:-7])
            client.sendall(frame(1, new, b"one", stream) + frame(2, new, None, stream) +
                           frame(3, new, b"datagram", flow) + frame(9, alive, b"?"))
            self.assertEqual(receive(client, 2), b"\0\0")
            self.assertEqual(sorted(read_frame(client) for _ in range(2)),
                             [(1, keep, 0, b"one"), (3, keep, 0, b"datagram")])

            client.sendall(frame(2, keep, b"two") + frame(7, keep, b"nobody"))
            self.assertEqual(sorted(read_frame(client) for _ in range(2)),
                             [(2, keep, 0, b"two"), (7, end, 2, b"")])

            client.sendall(frame(1, end) + frame(2, keep, b"q"))  # each ends one
            self.assertEqual([read_frame(client) for _ in range(2)],
                             [(2, keep, 0, b"q"), (2, end, 0, b"")])
            client.sendall(frame(1, new, b"anew", stream))
            self.assertEqual(read_frame(client), (1, keep, 0, b"anew"))

            # Much at a time through all of them, in pieces of any size.
            data = {session: os.urandom(3 << 20).replace(b"q", b"") for session in (1, 4, 5)}

            def upload():
                client.sendall(frame(4, new, None, stream) + frame(5, new, None, stream))
                for at in range(0, 3 << 20, 50_000):
                    for session, sent in data.items():
                        client.sendall(frame(session, keep, sent[at:at + 50_000]))

            thread = threading.Thread(target=upload)
            thread.start()
            heard = {session: b"" for session in data}
            while any(len(heard[session]) < len(data[session]) for session in data):
                session, status, _, piece = read_frame(client)
                self.assertEqual(status, keep)
                heard[session] += piece
            thread.join()
            self.assertTrue(heard == data)

            client.sendall(frame(1, new, b"", b"\3" + stream[1:]))  # neither stream nor datagrams
            self.assertEqual(receive(client, 1), b"")

    def test_strangers_get_no_answer(self):
        with tcp_server(echo) as port:
            vision = b"\x0a\x10xtls-rprx-vision"
            for name, data in {
                "version": request(port, version=b"\1"),
                "user": request(port, user=bytes(16)),
                "command": request(port, b"\4"),
                "a flow that the user lacks": request(port, additions=vision),
                "unknown flow": request(port, additions=vision[:-1] + b"m"),
                "unknown addition": request(port, additions=b"\x1a\0"),
                "cut addition": request(port, additions=b"\x0a"),
                "address": request(port)[:-5] + b"\4" + LOOPBACK,
            }.items():
                with self.subTest(name):
                    self.assertEqual(receive(self.ask(data, ends=True), 1), b"")


class Client(unittest.TestCase):
    """The core's client and a strange server, which takes down what it gets."""

    def start(self, serve, options=""):
        server = self.enterContext(tcp_server(serve))
        proxy = free_port()
        self.enterContext(Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, uuid: {USER}, udp: true,
           {options}}}]
rules: ["MATCH,node"]
"""))
        return proxy

    def test_connection(self):
        heard = []

        def serve(connection):
            heard.append(receive(connection, 30))
            for byte in b"\0\3abcwelcome":  # an answer with additions, in small pieces
                connection.sendall(bytes([byte]))
            heard.append(read_all(connection))

        with connect(self.start(serve), 7) as client:
            client.sendall(b"data")
            self.assertEqual(receive(client, 7), b"welcome")
            client.shutdown(socket.SHUT_WR)
            self.assertEqual(receive(client, 1), b"")
        self.assertEqual(heard[0], request(7) + b"data")

    def test_datagrams(self):
        to = b"\0\x35\1\x7f\0\0\1"
        packet = b"\1\x7f\0\0\1\0\x35"
        marker = b"\x01\xbb\2" + bytes([len(PACKETS)]) + PACKETS
        cases = {
            "xudp: true": (request(0, b"\3")[:-7],
                           [b"\0\x14\0\0\1\1\2" + to + b"????????", b"\0\x0c\0\0\2\1\2" + to],
                           b"\0\4\0\0\2\1"),
            "packet-encoding: packetaddr": (request(0, b"\2")[:-7] + marker,
                                            [b"\0\x0a" + packet, b"\0\x0a" + packet],
                                            b"\0\x0a" + packet),
        }
        for options, (head, frames, answer) in cases.items():
            heard = []

            def serve(connection):
                heard.append(receive(connection, len(head)))
                connection.sendall(b"\0\0")
                for frame in frames:
                    frame = receive(connection, len(frame))
                    payload = receive(connection, 5 if "xudp" in options else 3)[-3:]
                    heard.append((frame, payload))
                    length = number(3) if "xudp" in options else b""
                    connection.sendall(answer + length + payload)

            with self.subTest(options), socks_association(self.start(serve, options)) as client:
                client.settimeout(60)
                for payload in b"one", b"two":
                    client.send(b"\0\0\0\1\x7f\0\0\1\0\x35" + payload)
                    self.assertEqual(client.recv(100), b"\0\0\0\1\x7f\0\0\1\0\x35" + payload)
                self.assertEqual(heard[0], head)
                for (frame, payload), expected, sent in zip(heard[1:], frames, (b"one", b"two")):
                    self.assertEqual(payload, sent)
                    known = expected.rstrip(b"?")
                    self.assertEqual(frame[:len(known)], known)


class RecordTls:
    """TLS that takes one record after the other from its socket, and nothing behind."""

    def __init__(self, connection, context, **options):
        self.connection, self.come, self.go = connection, ssl.MemoryBIO(), ssl.MemoryBIO()
        self.tls = context.wrap_bio(self.come, self.go, **options)
        self.run(self.tls.do_handshake)

    def run(self, step, *arguments):
        while True:
            try:
                return step(*arguments)
            except ssl.SSLWantReadError:
                self.connection.sendall(self.go.read())
                head = receive(self.connection, 5)
                self.come.write(head + receive(self.connection, int.from_bytes(head[3:], "big")))
            finally:
                self.connection.sendall(self.go.read())

    def recv(self, size):
        return self.run(self.tls.read, size)

    def sendall(self, data):
        self.run(self.tls.write, data)


def block(command, content, user=b"", padding=b"\0" * 100):
    return user + bytes([command]) + number(len(content)) + number(len(padding)) + content + padding


def read_blocks(connection, size):
    """So much content, and the command of the last block."""
    assert receive(connection, 16) == USER.bytes
    content, command = b"", 0
    while len(content) < size and command == 0:
        head = receive(connection, 5)
        command = head[0]
        content += receive(connection, int.from_bytes(head[1:3], "big"))
        assert not any(receive(connection, int.from_bytes(head[3:], "big")))
    return content, command


class Tap:
    """Passes connections on to a port, and notes what goes either way over the last one."""

    def __init__(self, port):
        self.port = port

    def __call__(self, client):
        self.up, self.down = bytearray(), bytearray()
        with socket.create_connection(("127.0.0.1", self.port)) as server:
            upload = threading.Thread(target=self.pass_on, args=(client, server, self.up))
            upload.start()
            self.pass_on(server, client, self.down)
            upload.join()

    @staticmethod
    def pass_on(source, sink, noted):
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 16):
                noted += data
                sink.sendall(data)
            sink.shutdown(socket.SHUT_WR)


class Vision(unittest.TestCase):
    """TLS through a node: its records must come to be seen on the way to the node's server."""

    def setUp(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(folder)
        self.files = {path.name: path.read_bytes() for path in folder.iterdir()}
        self.inside = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        self.inside.load_cert_chain(folder / "certificate.pem", folder / "key.pem")
        self.trusting = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        self.trusting.check_hostname, self.trusting.verify_mode = False, ssl.CERT_NONE

    def echo(self, connection):
        with self.inside.wrap_socket(connection, server_side=True) as secured:
            while data := secured.recv(1 << 16):
                secured.sendall(data)

    def test_records_pass_unsealed(self):
        key = x25519.X25519PrivateKey.generate()
        own, public = (base64.urlsafe_b64encode(data).rstrip(b"=").decode() for data in (
            key.private_bytes(Encoding.Raw, PrivateFormat.Raw, NoEncryption()),
            key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)))
        tls = "certificate: certificate.pem, private-key: key.pem", "tls: true, skip-cert-verify: true"
        for listener, node in (tls, *((
                f"decryption: mlkem768x25519plus.{look}.600s.{own}",
                f"encryption: mlkem768x25519plus.{look}.0rtt.{public}")
                for look in ("native", "random"))):
            with self.subTest(node), tcp_server(self.echo) as server:
                self.check(listener, node, server)

    def check(self, listener, node, server):
        port, proxy = free_port(), free_port()
        inner, outer = Tap(server), Tap(port)
        with tcp_server(inner) as target, tcp_server(outer) as way, Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {port}, {listener},
     users: [{{uuid: {USER}, flow: xtls-rprx-vision}}]}}
""", self.files), Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {way}, uuid: {USER}, udp: true, {node},
           flow: xtls-rprx-vision}}]
rules: ["MATCH,node"]
"""):
            for _ in range(2):
                with self.trusting.wrap_socket(connect(proxy, target)) as client:
                    for data in b"hello", os.urandom(1 << 20):
                        client.sendall(data)
                        self.assertEqual(receive(client, len(data)), data)
                    for seen, on_the_way in (inner.up, outer.up), (inner.down, outer.down):
                        record = bytes(seen[-3000:-1000])
                        self.assertIn(record, on_the_way)
            with udp_echo() as port, socks_association(proxy) as client:
                client.settimeout(60)
                datagram = b"\0\0\0\1\x7f\0\0\1" + number(port) + b"hello"
                client.send(datagram)
                self.assertEqual(client.recv(100), datagram)

    def test_strange_client(self):
        """Each side stops when it likes, also while the other one still writes blocks."""
        server = free_port()
        with tcp_server(echo) as port, Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {server}, certificate: certificate.pem,
     private-key: key.pem, users: [{{uuid: {USER}, flow: xtls-rprx-vision}}]}}
""", self.files):
            for command in 0, 1, 2:
                with self.subTest(command=command), \
                        socket.create_connection(("127.0.0.1", server), timeout=60) as way:
                    client = RecordTls(way, self.trusting)
                    client.sendall(request(port, additions=b"\x0a\x10xtls-rprx-vision") +
                                   block(0, b"one ", USER.bytes) + block(command, b"two "))
                    rest = block(1, b"three") if command == 0 else b"three"
                    (way if command == 2 else client).sendall(rest)
                    self.assertEqual(receive(client, 2), b"\0\0")
                    self.assertEqual(read_blocks(client, 18), (b"helloone two three", 0))

    def test_vision_needs_tls_13(self):
        server = free_port()
        self.trusting.maximum_version = ssl.TLSVersion.TLSv1_2
        with tcp_server(echo) as port, Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {server}, certificate: certificate.pem,
     private-key: key.pem, users: [{{uuid: {USER}, flow: xtls-rprx-vision}}]}}
""", self.files):
            for flow, answer in (b"", b"\0\0"), (b"\x0a\x10xtls-rprx-vision", b""):
                way = socket.create_connection(("127.0.0.1", server), timeout=60)
                with self.trusting.wrap_socket(way) as client:
                    client.sendall(request(port, additions=flow) + b"hello")
                    self.assertEqual(client.recv(2), answer)

    def test_strange_server(self):
        for command in 1, 2:
            def serve(way):
                server = RecordTls(way, self.inside, server_side=True)
                head = request(7, additions=b"\x0a\x10xtls-rprx-vision")
                heard.append(receive(server, len(head)) == head)
                heard.append(read_blocks(server, 5))
                server.sendall(b"\0\0" + block(0, b"", USER.bytes) + block(command, b"wel"))
                (way if command == 2 else server).sendall(b"come")
                receive(server, 1)

            heard, proxy = [], free_port()
            with self.subTest(command=command), tcp_server(serve) as port, Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {port}, uuid: {USER}, tls: true,
           skip-cert-verify: true, flow: xtls-rprx-vision}}]
rules: ["MATCH,node"]
"""), connect(proxy, 7) as client:
                client.sendall(b"hello")
                self.assertEqual(receive(client, 7), b"welcome")
                self.assertEqual(heard, [True, (b"hello", 0)])


if __name__ == "__main__":
    unittest.main()
