"""The server of Snell against clients that share no code with the core."""
import contextlib
import ctypes
import ctypes.util
import os
import socket
import unittest

from cryptography.hazmat.primitives.ciphers.aead import AESGCM, ChaCha20Poly1305

from core_program import Core, free_port, tcp_server
from datagrams import udp_echo
from protocols_test import connect, receive

PSK, TAG = b"known to both", 16
SODIUM = ctypes.CDLL(ctypes.util.find_library("sodium"))
REMOTE_EOF = b"\2\x65\nRemote EOF"


def cipher(version, salt):
    key = ctypes.create_string_buffer(32)
    assert SODIUM.crypto_pwhash_argon2id(key, ctypes.c_ulonglong(32), PSK, ctypes.c_ulonglong(len(PSK)),
                                         salt, ctypes.c_ulonglong(3), ctypes.c_size_t(8192), 2) == 0
    return ChaCha20Poly1305(key.raw) if version == 1 else AESGCM(key.raw[:16])


def exchange(padding, sealed):
    a, b = bytearray(padding), bytearray(sealed)
    for i in range(0, min(len(a), len(b)), 2):
        a[i], b[i] = b[i], a[i]
    return bytes(a), bytes(b)


class Client:
    """One connection. With version 6 it speaks the mode that isn't shaped."""

    def __init__(self, version, port):
        self.version, self.salt = version, os.urandom(16)
        self.connection = socket.create_connection(("127.0.0.1", port), timeout=60)
        self.outgoing, self.incoming, self.counts = cipher(version, self.salt), None, [0, 0]
        self.sent, self.plain = b"", b""

    def nonce(self, direction):
        self.counts[direction] += 1
        return (self.counts[direction] - 1).to_bytes(12, "little")

    def seal(self, data):
        return self.outgoing.encrypt(self.nonce(0), data, None)

    def open(self, size):
        return self.incoming.decrypt(self.nonce(1), receive(self.connection, size + TAG), None)

    def frame(self, data):
        """An empty one is the end mark."""
        first = b"" if self.sent else self.salt
        size = len(data).to_bytes(2, "big")
        if self.version < 4:
            frame = first + self.seal(size) + (self.seal(data) if data else b"")
        else:
            padding = os.urandom(300 if first and self.version < 6 else 0)
            frame = first + self.seal(b"\4\0\0" + len(padding).to_bytes(2, "big") + size)
            if data:
                frame += b"".join(exchange(padding, self.seal(data)))
        self.sent += frame
        return frame

    def say(self, *frames):
        self.connection.sendall(b"".join(map(self.frame, frames)))

    def hear(self):
        """The next frame."""
        if not self.incoming:
            salt = receive(self.connection, 16)
            if not salt:
                return b""
            self.incoming = cipher(self.version, salt)
        if self.version < 4:
            size = int.from_bytes(self.open(2), "big")
            return self.open(size) if size else b""
        head = self.open(7)
        assert head[:3] == b"\4\0\0", head
        padding, size = int.from_bytes(head[3:5], "big"), int.from_bytes(head[5:], "big")
        if not size:
            return b""
        _, sealed = exchange(receive(self.connection, padding),
                             receive(self.connection, size + TAG))
        return self.incoming.decrypt(self.nonce(1), sealed, None)

    def read(self, size):
        while len(self.plain) < size and (data := self.hear()):
            self.plain += data
        data, self.plain = self.plain[:size], self.plain[size:]
        return data


def request(command, port, user=b""):
    host = b"127.0.0.1"
    return bytes([1, command, len(user)]) + user + bytes([len(host)]) + host + port.to_bytes(2, "big")


def echo(connection):
    data = b""
    while more := connection.recv(1 << 16):
        data += more
    connection.sendall(data)


class Server(unittest.TestCase):
    def start(self, version):
        port = free_port()
        self.enterContext(Core(f"""
listeners:
  - name: server
    type: snell
    listen: 127.0.0.1
    port: {port}
    psk: {PSK.decode()}
    version: {version}
    {"mode: unshaped" if version == 6 else ""}
"""))
        return port

    def test_each_version(self):
        data = os.urandom(15_000)
        for version in 1, 2, 3, 4, 5, 6:
            port = self.start(version)
            with self.subTest(version), tcp_server(echo) as server, udp_echo() as datagrams:
                client = Client(version, port)
                with client.connection:
                    client.say(request(5, server, b"ann") + data[:100], data[100:], b"",
                               request(5, server), data, b"")  # the next one right behind the end
                    for _ in range(2):
                        self.assertEqual(client.read(1 + len(data)), b"\0" + data)
                        self.assertEqual(client.hear(), b"")

                with socket.create_connection(("127.0.0.1", port), timeout=60) as again:
                    with contextlib.suppress(ConnectionResetError):
                        again.sendall(client.sent)
                        self.assertEqual(again.recv(1), b"", "said once more")

                client = Client(version, port)
                with client.connection:
                    client.say(b"\1\6\0")
                    self.assertEqual(client.hear(), b"\0")
                    for size in 1, 1400:
                        target = b"\4\x7f\0\0\1" + datagrams.to_bytes(2, "big")
                        client.say(b"\1\0" + target + data[:size])
                        self.assertEqual(client.hear(), target + data[:size])

    def test_what_is_no_connection(self):
        port = self.start(4)
        with tcp_server(lambda connection: connection.recv(1)) as silent:
            for words, answer in {b"\1\0": b"\1", request(1, silent) + b"x": REMOTE_EOF,
                                  request(1, free_port()): REMOTE_EOF, b"\2\0": b"",
                                  request(2, silent): b""}.items():
                client = Client(4, port)
                with self.subTest(words), client.connection:
                    client.say(words)
                    self.assertEqual(client.read(len(answer)) or client.connection.recv(1), answer)

    def test_a_destination_that_closes_without_an_answer(self):
        port = self.start(4)
        node = free_port()
        self.enterContext(Core(f"""
socks-port: {node}
proxies: [{{name: node, type: snell, server: 127.0.0.1, port: {port}, psk: {PSK.decode()}, version: 4, reuse: true}}]
rules: ['MATCH,node']
"""))
        with tcp_server(lambda connection: connection.recv(1)) as silent, connect(node, silent) as client:
            client.sendall(b"x")
            client.settimeout(10)
            self.assertEqual(client.recv(1), b"")


if __name__ == "__main__":
    unittest.main()
