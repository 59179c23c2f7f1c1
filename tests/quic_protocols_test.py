"""Protocols over QUIC against other ends that share no code with the core."""
import contextlib
import hashlib
import itertools
import os
import pathlib
import socket
import struct
import tempfile
import threading
import unittest

import http3_peer
import quic_peer
from core_program import Core, free_port, tcp_server
from datagrams import socks_association, udp_echo
from https_test import make_certificate
from primitives import blake3
from protocols_test import connect, download, greet, read_all, receive, serve, upload
from quic_peer import Closed, sized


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
                        client.settimeout(10)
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
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(folder)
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
""", {path.name: path.read_bytes() for path in folder.iterdir()}))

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
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(folder)
        port = free_port()
        files = {path.name: path.read_bytes() for path in folder.iterdir()}
        with tcp_server(serve) as web, udp_echo() as echo, Core(f"""
listeners:
  - name: server
    type: hysteria2
    listen: 127.0.0.1
    port: {port}
    users: {{a: secret}}
    certificate: certificate.pem
    private-key: key.pem
""", files):
            with quic_peer.connect(port) as client:
                client.send(client.open(one_way=True), http3_peer.CONTROL_STREAM)
                target = b"127.0.0.1:%d" % web

                def log_in(password):
                    return http3_peer.ask(client, _method="POST", _scheme="https",
                                          _authority="hysteria", _path="/auth",
                                          hysteria_auth=password, hysteria_cc_rx=0,
                                          hysteria_padding="x" * 300)

                stranger = http3_peer.ask(client, _method="GET", _scheme="https",
                                          _authority="hysteria", _path="/auth")
                self.assertEqual(stranger[0][":status"], "404")
                self.assertEqual(log_in("wrong"), stranger)
                answer, _ = log_in("secret")
                self.assertEqual((answer[":status"], answer["hysteria-udp"],
                                  answer["hysteria-cc-rx"]), ("233", "true", "auto"))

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


if __name__ == "__main__":
    unittest.main()
