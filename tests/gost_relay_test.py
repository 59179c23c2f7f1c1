"""GOST relay nodes, with a small relay at the other end that shares no code with the core."""
import contextlib
import socket
import struct
import threading
import unittest

from core_program import Core, free_port, relay, tcp_server, until
from datagrams import check_bursts, socks_association, udp_echo
from mux_peer import DATA, END, OPEN, SMUX, Frames, exactly
from protocols_test import connect, download, greet, receive, serve, upload

LOGIN = b"\1\0\x10\4user\x0apass word1"


def without_mux(connection):
    """The other end of the only stream inside."""
    near, far = socket.socketpair()
    frames = Frames(SMUX, connection)
    opened = frames.receive()
    assert opened[0] == OPEN

    def take():
        with contextlib.suppress(EOFError, OSError):
            while (frame := frames.receive())[0] == DATA:
                near.sendall(frame[2])
        near.close()

    def give():
        with contextlib.suppress(OSError):
            while data := near.recv(32768):
                frames.send(DATA, opened[1], data)
            frames.send(END, opened[1])

    for work in take, give:
        threading.Thread(target=work, daemon=True).start()
    return far


def carry_datagrams(connection, target):
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as outside:
        outside.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4 << 20)
        outside.connect(target)

        def answer():
            with contextlib.suppress(OSError):
                while data := outside.recv(65535):
                    connection.sendall(struct.pack(">H", len(data)) + data)

        threading.Thread(target=answer, daemon=True).start()
        with contextlib.suppress(EOFError):
            while True:
                outside.send(exactly(connection, *struct.unpack(">H", exactly(connection, 2))))


class GostRelay(unittest.TestCase):
    def setUp(self):
        self.requests = []
        self.answer = b"\1\0\0\3any"

    def relay(self, connection, has_mux=False):
        if has_mux:
            connection = without_mux(connection)
        version, flags, length = struct.unpack(">BBH", exactly(connection, 4))
        assert version == 1
        features = exactly(connection, length)
        self.requests.append((flags, features))
        destination = features.removeprefix(LOGIN)
        if not destination.startswith(b"\2\0\7\1"):
            connection.sendall(self.answer)
            return
        target = socket.inet_ntoa(destination[4:8]), *struct.unpack(">H", destination[8:10])
        if flags == 0x81:
            connection.sendall(self.answer)
            carry_datagrams(connection, target)
            return
        with socket.create_connection(target) as outside:
            connection.sendall(self.answer)
            relay(connection, outside)

    def start(self, options="", has_mux=False):
        relay = self.enterContext(tcp_server(lambda connection: self.relay(connection, has_mux)))
        port = free_port()
        core = self.enterContext(Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: gost-relay, server: 127.0.0.1, port: {relay}, udp: true, {options}}}]
rules: ["MATCH,node"]
"""))
        return port, core

    def test_everything_arrives(self):
        server = self.enterContext(tcp_server(serve))
        greeter = self.enterContext(tcp_server(greet))
        echo = self.enterContext(udp_echo())
        for has_mux in False, True:
            with self.subTest(has_mux=has_mux):
                port, _ = self.start(f"username: user, password: pass word1, mux: {has_mux}", has_mux)
                with connect(port, greeter) as silent:
                    self.assertEqual(receive(silent, 100), b"welcome")
                self.assertTrue(upload(port, server, 16 << 20, tells_size=has_mux))
                self.assertTrue(download(port, server, 16 << 20))
                with socks_association(port) as client:
                    check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))
                    name = b"\3\x09echo.test" + echo.to_bytes(2, "big")  # which the relay looks up
                    client.send(b"\0\0\0" + name + b"question")
                    until(lambda: (0x81, LOGIN + b"\2\0\x0d" + name + b"\4\0\2\0\1") in self.requests)
                network = b"\4\0\2\0\0"
                place = b"\2\0\7\1\x7f\0\0\1"
                self.assertIn((1, LOGIN + place + greeter.to_bytes(2, "big") + network), self.requests)
                self.assertIn((0x81, LOGIN + place + echo.to_bytes(2, "big") + b"\4\0\2\0\1"),
                              self.requests)

    def test_the_relay_may_choose_the_destination_and_refuse(self):
        port, core = self.start("forward: true")
        for answer, text in ((b"\1\2\0\0", "gost relay connect failed with status 0x02 (unauthorized)"),
                             (b"\1\x0c\0\0", "gost relay connect failed with status 0x0c (unknown)"),
                             (b"\2\0\0\0", "gost relay bad version: 2")):
            self.answer = answer
            with connect(port, 9) as client:
                self.assertRaises(ConnectionResetError, client.recv, 1)
            core.wait_for_log(text)
        self.assertEqual(set(self.requests), {(1, b"\4\0\2\0\0")})


if __name__ == "__main__":
    unittest.main()
