"""Both ends of AnyTLS against peers that share no code with the core."""
import collections
import contextlib
import hashlib
import os
import pathlib
import socket
import ssl
import struct
import tempfile
import time
import unittest

from core_program import Core, free_port, tcp_server, until
from https_test import make_certificate
from protocols_test import connect, greet, receive

WASTE, SYN, PSH, FIN, SETTINGS, ALERT, SCHEME, SYNACK, PING, PONG, SERVER = range(11)
PROOF = hashlib.sha256(b"secret").digest()
DEFAULT = ("stop=8\n0=30-30\n1=100-400\n2=400-500,c,500-1000,c,500-1000,c,500-1000,c,500-1000\n"
           "3=9-9,500-1000\n" + "\n".join(f"{i}=500-1000" for i in range(4, 8))).encode()


def frame(command, stream=0, data=b""):
    return struct.pack(">BIH", command, stream, len(data)) + data


def target(port):
    return b"\1\x7f\0\0\1" + port.to_bytes(2, "big")


class Frames:
    """Those that a peer sends, without the waste. `records` are the sizes of its first writes."""

    def __init__(self, connection):
        self.connection, self.data, self.records = connection, b"", []

    def more(self):
        data = self.connection.recv(1 << 16)
        self.records.append(len(data))
        self.data += data
        return data

    def exactly(self, size):
        while len(self.data) < size:
            if not self.more():
                raise EOFError
        data, self.data = self.data[:size], self.data[size:]
        return data

    def next(self):
        while True:
            command, stream, size = struct.unpack(">BIH", self.exactly(7))
            data = self.exactly(size)
            if command != WASTE:
                return command, stream, data


class Ends(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(self.folder)


class Client(Ends):
    def start(self, scheme=None):
        """The port of a core whose node is a server that serves each stream with an echo up to the
        end of a line, and what that server has seen. It falls silent where `silent` says so, and
        goes on by itself where `endless` does."""
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(self.folder / "certificate.pem", self.folder / "key.pem")
        seen = collections.defaultdict(list)

        def serve(raw):
            with tls.wrap_socket(raw, server_side=True, suppress_ragged_eofs=True) as connection, \
                    contextlib.suppress(EOFError, ConnectionResetError, BrokenPipeError):
                frames = Frames(connection)
                start = frames.exactly(34)
                assert start[:32] == PROOF, "wrong proof"
                frames.exactly(int.from_bytes(start[32:], "big"))
                seen["sessions"].append(frames)
                opened = set()
                while True:
                    command, stream, data = frames.next()
                    seen["commands"].append(command)
                    if frames in seen["silent"]:
                        continue
                    if command == SETTINGS:
                        seen["settings"].append(data)
                        new = frame(SCHEME, 0, scheme) if scheme else b""
                        connection.sendall(new + frame(SERVER, 0, b"v=2"))
                    elif command == SYN:
                        seen["streams"].append(stream)
                    elif command == PONG and seen["endless"]:
                        connection.sendall(frame(PSH, max(opened), b"more") + frame(PING, 77))
                    elif command == PSH and stream in opened:
                        end = frame(FIN, stream) if data.endswith(b"\n") else b""
                        connection.sendall(frame(PSH, stream, data) + frame(PING, 77) + end)
                    elif command == PSH:
                        seen["targets"].append(data[:7])
                        opened.add(stream)
                        connection.sendall(frame(SYNACK, stream, *seen["refusal"]))
        server = self.enterContext(tcp_server(serve))
        port = free_port()
        self.enterContext(Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: anytls, server: 127.0.0.1, port: {server}, password: secret,
           client-metadata: any, skip-cert-verify: true}}]
rules: ["MATCH,node"]
"""))
        return port, seen

    def test_many_connections_take_one_handshake(self):
        port, seen = self.start()
        for i in range(100):
            with connect(port, 1000 + i) as client:
                data = os.urandom(3000).replace(b"\n", b"") + b"\n"
                client.sendall(data)
                self.assertEqual(receive(client, 4000), data)
        (session,) = seen["sessions"]
        self.assertEqual(seen["streams"], list(range(1, 101)))
        self.assertEqual(seen["targets"], [target(1000 + i) for i in range(100)])
        self.assertEqual(seen["settings"], [b"v=2\nclient=any\npadding-md5=" +
                                            hashlib.md5(DEFAULT).hexdigest().encode()])
        self.assertGreaterEqual(seen["commands"].count(PONG), 99)
        first, second = session.records[:2]
        self.assertEqual(first, 64)
        self.assertTrue(93 <= second <= 400, second)
        opening = len(frame(SYN) + frame(PSH, 0, target(80)))
        self.assertGreater(session.records.count(opening), 80, "in one record each")

    def test_programs_that_leave_first_free_their_sessions(self):
        port, seen = self.start()
        for _ in range(4):
            with connect(port, 80) as client:
                client.sendall(b"hello")
                self.assertEqual(receive(client, 5), b"hello")
            ends = seen["commands"].count(FIN)
            until(lambda: seen["commands"].count(FIN) > ends, 10)
        self.assertEqual(len(seen["sessions"]), 1)

    def test_a_refused_stream_is_over(self):
        port, seen = self.start()
        seen["refusal"] = [b"dial tcp: connection refused"]
        with connect(port, 80) as client:
            client.sendall(b"hello")
            self.assertRaises(ConnectionResetError, client.recv, 5)
        until(lambda: FIN in seen["commands"], 10)

    def test_no_scheme_costs_much(self):
        for scheme in (b"stop=4294967295\n" + b"\n".join(
                b"%d=" % i + b",".join([b"65535-65535"] * 50) for i in range(1, 20)),
                b"stop=9\n2=0-0,-5-9,x,c,c,c\n3=" + b"1-1," * 10_000, b"stop=-1\n1=c", b"stop="):
            with self.subTest(scheme[:20]):
                port, seen = self.start(scheme)
                with connect(port, 80) as client:
                    for _ in range(10):
                        client.sendall(b"hello")
                        self.assertEqual(receive(client, 5), b"hello")
                (session,) = seen["sessions"]
                self.assertLess(sum(session.records), 3_000_000)

    def test_a_dead_session_is_given_up(self):
        port, seen = self.start()

        def ask():
            with connect(port, 80) as client:
                client.sendall(b"hello\n")
                return receive(client, 10)

        self.assertEqual(ask(), b"hello\n")
        seen["silent"] = seen["sessions"][:]
        began = time.monotonic()
        with self.assertRaises(ConnectionResetError):
            ask()
        self.assertLess(time.monotonic() - began, 5)
        self.assertEqual(ask(), b"hello\n")
        self.assertEqual(len(seen["sessions"]), 2)

    def test_an_answer_outlasts_the_question_but_not_its_user(self):
        port, seen = self.start()
        seen["endless"] = True
        with connect(port, 80) as client:
            client.sendall(b"hello")
            self.assertEqual(len(receive(client, 100)), 100)
            client.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        deadline = time.monotonic() + 8
        while FIN not in seen["commands"]:
            self.assertLess(time.monotonic(), deadline, "nobody has ended the stream")
            time.sleep(0.01)
        with connect(port, 80) as client:
            client.sendall(b"hello")
            client.shutdown(socket.SHUT_WR)
            self.assertEqual(len(receive(client, 2000)), 2000)


class Server(Ends):
    def start(self, more=""):
        self.port = free_port()
        files = {path.name: path.read_bytes() for path in self.folder.iterdir()}
        return self.enterContext(Core(f"""
listeners:
  - name: server
    type: anytls
    listen: 127.0.0.1
    port: {self.port}
    users: {{ann: secret}}
    certificate: certificate.pem
    private-key: key.pem
    {more}
""", files))

    @contextlib.contextmanager
    def session(self, *frames, proof=PROOF, padding=b""):
        tls = ssl.create_default_context()
        tls.check_hostname, tls.verify_mode = False, ssl.CERT_NONE
        with socket.create_connection(("127.0.0.1", self.port), timeout=60) as raw, \
                tls.wrap_socket(raw, suppress_ragged_eofs=True) as connection:
            connection.sendall(proof + len(padding).to_bytes(2, "big") + padding + b"".join(frames))
            yield Frames(connection)

    def test_who_is_served(self):
        self.start()
        with self.session(frame(SETTINGS, 0, b"v=2"), proof=PROOF[::-1]) as frames:
            self.assertRaises((EOFError, ConnectionResetError), frames.next)
        with self.session(frame(SYN, 1)) as frames:
            self.assertEqual(frames.next(), (ALERT, 0, b"client did not send its settings"))
            self.assertRaises(EOFError, frames.next)

    def test_a_scheme_that_no_frame_holds_stays_here(self):
        core = self.start(f'padding-scheme: "stop=8\\n{"x" * 70_000}"')
        with self.session(frame(SETTINGS, 0, b"v=2")) as frames:
            self.assertEqual(frames.next(), (SERVER, 0, b"v=2"))
        core.wait_for_log("anytls: skipping update padding frame exceeding u16 limit")

    def test_streams(self):
        self.start()
        known = b"v=2\npadding-md5=" + hashlib.md5(DEFAULT).hexdigest().encode()
        with tcp_server(greet) as greeter, tcp_server(lambda c: c.sendall(c.recv(100))) as echo:
            with self.session(frame(SETTINGS, 0, known), frame(SYN, 5), frame(SYN, 5), frame(SYN, 3),
                              frame(PSH, 5, target(echo) + b"hello"), frame(PING, 77, b"any"),
                              frame(SYN, 8), frame(PSH, 8, target(greeter)[:3]),
                              frame(PSH, 8, target(greeter)[3:]), padding=bytes(65535)) as frames:
                heard = [frames.next() for _ in range(9)]
                self.assertEqual(sorted(heard), sorted([
                    (SERVER, 0, b"v=2"), (FIN, 3, b""), (PONG, 77, b""), (SYNACK, 5, b""),
                    (PSH, 5, b"hello"), (FIN, 5, b""), (SYNACK, 8, b""), (PSH, 8, b"welcome"),
                    (FIN, 8, b"")]))
            with self.session(frame(SETTINGS, 0, b"v=1"), frame(SYN, 1),
                              frame(PSH, 1, target(greeter))) as frames:
                self.assertEqual([frames.next() for _ in range(3)], [
                    (SCHEME, 0, DEFAULT), (PSH, 1, b"welcome"), (FIN, 1, b"")])


if __name__ == "__main__":
    unittest.main()
