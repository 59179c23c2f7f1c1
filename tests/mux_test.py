"""Many streams in one, against a peer that shares no code with the core."""
import socket
import struct
import threading
import unittest

from core_program import Core, free_port, tcp_server
from datagrams import socks_association, udp_echo
from mux_peer import DATA, END, MARKER, OPEN, SMUX, YAMUX, Frames, Padding, exactly
from protocols_test import connect, receive
from vless_test import LOOPBACK, USER, echo, number, request


def to_marker():
    return request(0)[:-7] + number(444) + b"\2" + bytes([len(MARKER)]) + MARKER


def target(port):
    return b"\1" + LOOPBACK + number(port)


def collect(frames, ends):
    """All data by stream, until so many have ended."""
    data = {}
    while ends:
        what, stream, more = frames.receive()
        data[stream] = data.get(stream, b"") + more
        ends -= what == END
    return data


class Server(unittest.TestCase):
    """The core's server and strange clients."""

    def start(self, options=""):
        self.port = free_port()
        self.enterContext(Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {self.port}, allow-insecure: true,
     users: [{{uuid: {USER}}}], {options}}}
"""))

    def connect(self, head):
        client = self.enterContext(socket.create_connection(("127.0.0.1", self.port), timeout=60))
        client.sendall(to_marker() + head)
        return client

    def session(self, protocol, padded):
        client = self.connect(b"\1" + bytes([protocol]) + b"\1\0\2.." if padded else
                              b"\0" + bytes([protocol]))
        frames = Frames(protocol, Padding(client) if padded else client)
        return client, frames

    def test_streams(self):
        self.start()
        with tcp_server(echo) as port, udp_echo() as datagrams:
            for protocol in SMUX, YAMUX:
                for padded in False, True:
                    with self.subTest(protocol=protocol, padded=padded):
                        client, frames = self.session(protocol, padded)
                        for stream in 3, 5, 7:
                            frames.send(OPEN, stream)
                        frames.send(DATA, 3, b"\0\0" + target(port) + b"one")
                        frames.send(DATA, 5, b"\0\2" + target(port))
                        frames.send(DATA, 7, b"\0\3" + target(9) + target(datagrams) + b"\0\2hi")
                        self.assertEqual(exactly(client, 2), b"\0\0")
                        seen = {}
                        expected = {3: b"\0helloone", 5: b"\0hello",
                                    7: b"\0" + target(datagrams) + b"\0\2hi"}
                        while seen != expected:
                            _, stream, data = frames.receive()
                            if data:
                                seen[stream] = seen.get(stream, b"") + data
                        for _ in range(20):  # behind the last padded frame too
                            frames.send(DATA, 5, b"more")
                            expected[5] += b"more"
                            while seen != expected:
                                _, stream, data = frames.receive()
                                if data:
                                    seen[stream] += data

    def test_rates(self):
        self.start("mux-option: {brutal: {enabled: true, up: 10, down: 10}}")
        client, frames = self.session(SMUX, False)
        name = b"_BrutalBwExchange"
        frames.send(OPEN, 3)
        frames.send(DATA, 3, b"\0\0\3" + bytes([len(name)]) + name + b"\0\0" + bytes(8))
        exactly(client, 2)
        answer = collect(frames, 1)[3]
        self.assertEqual((answer[:2], answer[2]), (b"\0\0", len(answer) - 3))
        self.assertIn(b"enable TCP Brutal", answer)

    def test_refusals(self):
        self.start("mux-option: {padding: true}")
        for head in b"\0\0", b"\2\0", b"\1\3\1\0\2..":
            with self.subTest(head):
                self.assertEqual(receive(self.connect(head + bytes(100)), 100), b"")


class Client(unittest.TestCase):
    """The core's client and a strange server, which says everything back."""

    def serve(self, protocol, connection):
        head = to_marker()
        if exactly(connection, len(head)) != head:
            return
        padded = exactly(connection, 2) == b"\1" + bytes([protocol])
        connection.sendall(b"\0\0")
        if padded:
            assert exactly(connection, 1) == b"\1"
            padding = exactly(connection, struct.unpack(">H", exactly(connection, 2))[0])
            assert 256 <= len(padding) < 768 and not any(padding)
        frames = Frames(protocol, Padding(connection) if padded else connection)
        self.sessions += 1
        asked = {}
        while True:
            try:
                what, stream, data = frames.receive()
            except (EOFError, OSError):
                return
            if what == OPEN:
                asked[stream] = b""
            elif what == END:
                frames.send(END, stream)
            elif data and not asked[stream]:
                # The request comes with the first data.
                asked[stream] = data[:9]
                frames.send(DATA, stream, b"\0" + data[9:])
            elif data:
                frames.send(DATA, stream, data)

    def test_streams(self):
        for protocol, name in (SMUX, "smux"), (YAMUX, "yamux"):
            for padding in "false", "true":
                with self.subTest(name, padding=padding):
                    self.sessions = 0
                    port = free_port()
                    with tcp_server(lambda c, p=protocol: self.serve(p, c)) as server, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, uuid: {USER}, udp: true,
           smux: {{enabled: true, protocol: {name}, padding: {padding},
                   max-streams: 9}}}}]
rules: ["MATCH,node"]
"""):
                        clients = [connect(port, 1000 + i) for i in range(8)]
                        for client in clients:
                            client.sendall(b"to be said back")
                        for client in clients:
                            self.assertEqual(receive(client, 15), b"to be said back")
                            client.close()
                        with socks_association(port) as client:
                            client.send(b"\0\0\0" + target(7) + b"hi")
                            self.assertEqual(client.recv(100), b"\0\0\0" + target(7) + b"hi")
                        self.assertEqual(self.sessions, 1)


if __name__ == "__main__":
    unittest.main()
