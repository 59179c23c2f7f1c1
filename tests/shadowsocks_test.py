"""The server of Shadowsocks against clients that share no code with the core."""
import base64
import contextlib
import hashlib
import hmac
import os
import socket
import struct
import threading
import time
import unittest

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESCCM, AESGCM, ChaCha20Poly1305

from core_program import Core, free_port, tcp_server
from datagrams import udp_echo
from primitives import ChaCha8Poly1305, blake3, derive
from protocols_test import connect, receive

SERVER, ANN, BOB = (os.urandom(16) for _ in range(3))
TAG = 16


def text(key):
    return base64.b64encode(key).decode()


def subkey(purpose, key, salt):
    return derive(f"shadowsocks 2022 {purpose} subkey".encode(), key + salt)[:len(key)]


def blocks(key):
    return Cipher(algorithms.AES(key), modes.ECB())


def mask(key, block):
    return blocks(key).encryptor().update(block)


def xor(a, b):
    return bytes(x ^ y for x, y in zip(a, b))


def target(port):
    return b"\1\x7f\0\0\1" + port.to_bytes(2, "big")


class Seal:
    def __init__(self, cipher):
        self.cipher, self.count = cipher, 0

    def nonce(self):
        self.count += 1
        return (self.count - 1).to_bytes(12, "little")

    def seal(self, data):
        return self.cipher.encrypt(self.nonce(), data, None)

    def open(self, data):
        return self.cipher.decrypt(self.nonce(), data, None)


def session_seal(user, salt):
    cipher = AESGCM if len(user) == 16 else ChaCha8Poly1305
    return Seal(cipher(subkey("session", user, salt)))


def opening(user, port, payload, late=0, padding=b""):
    """The salt, and what a client says first."""
    salt = os.urandom(len(user))
    seal = session_seal(user, salt)
    head = target(port) + len(padding).to_bytes(2, "big") + padding + payload
    identity = b""
    if len(user) == 16:
        identity = mask(subkey("identity", SERVER, salt), blake3(user)[:16])
    return salt, salt + identity + seal.seal(
        struct.pack(">BQH", 0, int(time.time()) - late, len(head))) + seal.seal(head)


def answer(connection, user, salt):
    """The first piece; nothing from a server that hangs up."""
    own_salt = receive(connection, len(user))
    if not own_salt:
        return b""
    seal = session_seal(user, own_salt)
    kind, when, asked, size = struct.unpack(
        f">BQ{len(salt)}sH", seal.open(receive(connection, 11 + len(salt) + TAG)))
    assert kind == 1 and abs(when - time.time()) < 30 and asked == salt
    return seal.open(receive(connection, size + TAG))


def datagram(user, port, payload, session, number, late=0):
    name = session + number.to_bytes(8, "big")
    body = struct.pack(">BQH", 0, int(time.time()) - late, 0) + target(port) + payload
    return mask(SERVER, name) + mask(SERVER, xor(name, blake3(user)[:16])) + AESGCM(
        subkey("session", user, session)).encrypt(name[4:], body, None)


def open_datagram(user, data, session):
    name = blocks(user).decryptor().update(data[:16])
    body = AESGCM(subkey("session", user, name[:8])).decrypt(name[4:], data[16:], None)
    kind, when, asked, padding = struct.unpack(">BQ8sH", body[:19])
    assert kind == 1 and abs(when - time.time()) < 30 and asked == session
    return int.from_bytes(name[8:], "big"), body[19 + padding + 7:]


def first_edition_seal(cipher, size, password, salt):
    key = last = b""
    while len(key) < size:
        last = hashlib.md5(last + password).digest()
        key += last
    extracted = hmac.digest(salt, key[:size], "sha1")
    first = hmac.digest(extracted, b"ss-subkey\1", "sha1")
    return Seal(cipher((first + hmac.digest(extracted, first + b"ss-subkey\2", "sha1"))[:size]))


class PluginEnd:
    """The server's end of a plugin: a stream in WebSocket messages, which may stand in frames."""

    def __init__(self, connection, form):
        self.connection, self.form, self.data, self.stream = connection, form, b"", None
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            head += receive(connection, 1)
        lines = head.decode().split("\r\n")
        assert lines[0] == "GET /way HTTP/1.1" and "Host: a.example" in lines, lines
        key = next(line[19:] for line in lines if line.lower().startswith("sec-websocket-key: "))
        accept = hashlib.sha1(key.encode() + b"258EAFA5-E914-47DA-95CA-C5AB0DC85B11").digest()
        connection.sendall(b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                           b"Connection: Upgrade\r\nSec-WebSocket-Accept: " +
                           base64.b64encode(accept) + b"\r\n\r\n")

    def message(self):
        """Empty at the end."""
        head = receive(self.connection, 2)
        if len(head) < 2 or head[0] & 15 == 8:
            return b""
        size = head[1] & 127
        if size > 125:
            size = int.from_bytes(receive(self.connection, 2 if size == 126 else 8), "big")
        key, data = receive(self.connection, 4), receive(self.connection, size)
        return bytes(b ^ key[i % 4] for i, b in enumerate(data))

    def exactly(self, size):
        while len(self.data) < size:
            more = self.message()
            if not more:
                raise EOFError
            self.data += more
        data, self.data = self.data[:size], self.data[size:]
        return data

    def read(self):
        if self.form == "bare":
            return self.message()
        while True:
            if self.form == "frames":
                head = self.exactly(int.from_bytes(self.exactly(2), "big"))
                if head[2] == 1:
                    assert head == bytes.fromhex("0000010001000001" "7f000001")
                elif head[2] == 3:
                    return b""
                if head[3]:
                    return self.exactly(int.from_bytes(self.exactly(2), "big"))
            else:
                version, command, size, stream = struct.unpack("<BBHI", self.exactly(8))
                assert version == 1 and (command == 0) == (self.stream is None)
                self.stream = stream
                if command == 1:
                    return b""
                if size:
                    return self.exactly(size)

    def write(self, data):
        if self.form == "frames":
            data = b"\0\4\0\0\2\1" + len(data).to_bytes(2, "big") + data
        elif self.form == "smux":
            data = struct.pack("<BBHI", 1, 2, len(data), self.stream) + data
        self.connection.sendall(b"\x82\x7e" + len(data).to_bytes(2, "big") + data)


def echo(connection):
    connection.sendall(connection.recv(100))


class Server(unittest.TestCase):
    def start(self, options):
        port = free_port()
        self.core = self.enterContext(Core(f"""
listeners:
  - name: server
    type: shadowsocks
    listen: 127.0.0.1
    port: {port}
    {options}
"""))
        return port


class Plugin(Server):
    def test_web_socket(self):
        server = self.start("cipher: aes-128-gcm\n    password: secret")
        for name, form in (("v2ray-plugin", "bare"), ("v2ray-plugin", "frames"), ("gost-plugin", "smux")):
            def pass_on(connection):
                end = PluginEnd(connection, form)
                with socket.create_connection(("127.0.0.1", server)) as there:
                    def back():
                        with contextlib.suppress(OSError):
                            while data := there.recv(10_000):
                                end.write(data)
                            connection.shutdown(socket.SHUT_WR)
                    answers = threading.Thread(target=back)
                    answers.start()
                    with contextlib.suppress(EOFError, OSError):
                        while data := end.read():
                            there.sendall(data)
                    with contextlib.suppress(OSError):
                        there.shutdown(socket.SHUT_WR)
                    answers.join()

            port, data = free_port(), os.urandom(50_000)
            with self.subTest(name, form=form), tcp_server(lambda c: c.sendall(receive(c, len(data)))) \
                    as there, tcp_server(pass_on) as plugin, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: ss, server: 127.0.0.1, port: {plugin}, cipher: aes-128-gcm,
           password: secret, plugin: {name}, plugin-opts: {{mode: websocket, host: a.example,
           path: /way, mux: {str(form != "bare").lower()}}}}}]
rules: ["MATCH,node"]
"""), connect(port, there) as client:
                client.sendall(data)
                self.assertEqual(receive(client, len(data)), data)


class FirstEdition(Server):
    def test_each_user_is_served(self):
        for method, cipher, size in (("aes-128-gcm", AESGCM, 16), ("aes-256-ccm", AESCCM, 32),
                                     ("chacha20-ietf-poly1305", ChaCha20Poly1305, 32)):
            port = self.start(f"""cipher: {method}
    users: {{ann: first, bob: second}}""")
            for password in b"first", b"second", b"third":
                with self.subTest(method, password=password), tcp_server(echo) as server, \
                        udp_echo() as datagrams:
                    def begin(salt):
                        return first_edition_seal(cipher, size, password, salt)

                    salt = os.urandom(size)
                    seal = begin(salt)
                    request = target(server) + b"hello"
                    with socket.create_connection(("127.0.0.1", port), timeout=60) as client:
                        client.sendall(salt + seal.seal(len(request).to_bytes(2, "big")) +
                                       seal.seal(request))
                        if password == b"third":
                            with contextlib.suppress(ConnectionResetError):
                                self.assertEqual(client.recv(1), b"")
                            continue
                        answers = begin(receive(client, size))
                        self.assertEqual(answers.open(receive(client, 2 + TAG)), b"\0\5")
                        self.assertEqual(answers.open(receive(client, 5 + TAG)), b"hello")
                    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
                        client.settimeout(60)
                        sent = target(datagrams) + b"hello"
                        client.sendto(salt + begin(salt).seal(sent), ("127.0.0.1", port))
                        answer = client.recv(2000)
                        self.assertEqual(begin(answer[:size]).open(answer[size:]), sent)


class EightRounds(Server):
    def test_streams_and_datagrams(self):
        key, session = os.urandom(32), os.urandom(8)
        port = self.start(f"""cipher: 2022-blake3-chacha8-poly1305
    password: {text(key)}""")
        with tcp_server(echo) as server, \
                socket.create_connection(("127.0.0.1", port), timeout=60) as client:
            salt, request = opening(key, server, b"hello")
            client.sendall(request)
            self.assertEqual(answer(client, key, salt), b"hello")
        with udp_echo() as server, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.settimeout(60)
            cipher, nonce = ChaCha8Poly1305(key), os.urandom(24)
            client.sendto(nonce + cipher.encrypt(nonce, session + bytes(8) + struct.pack(
                ">BQH", 0, int(time.time()), 0) + target(server) + b"hello", None),
                ("127.0.0.1", port))
            reply = client.recv(2000)
            opened = cipher.decrypt(reply[:24], reply[24:], None)
            self.assertEqual(opened[25:33], session)
            self.assertEqual(opened[-5:], b"hello")


class SecondEdition(Server):
    def setUp(self):
        self.port = self.start(f"""cipher: 2022-blake3-aes-128-gcm
    password: {text(SERVER)}
    users: {{ann: {text(ANN)}, bob: {text(BOB)}}}""")

    def ask(self, user, salt, request):
        with socket.create_connection(("127.0.0.1", self.port), timeout=60) as client:
            client.sendall(request)
            with contextlib.suppress(ConnectionResetError):
                return answer(client, user, salt)
            return b""

    def test_streams(self):
        with tcp_server(echo) as server:
            for user in ANN, BOB:
                first = opening(user, server, b"hello")
                self.assertEqual(self.ask(user, *first), b"hello")
                self.assertEqual(self.ask(user, *first), b"", "said once more")
            for late in -25, 25:
                self.assertEqual(self.ask(ANN, *opening(ANN, server, b"x", late)), b"x")
            for name, *refused in (("late", ANN, server, b"x", 35), ("early", ANN, server, b"x", -35),
                                   ("neither padding nor payload", ANN, server, b""),
                                   ("a stranger", os.urandom(16), server, b"x")):
                self.assertEqual(self.ask(ANN, *opening(*refused)), b"", name)

    def test_datagrams(self):
        with udp_echo() as server, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.connect(("127.0.0.1", self.port))
            client.settimeout(60)
            sessions = {ANN: os.urandom(8), BOB: os.urandom(8)}
            for number in range(3):
                for user, session in sessions.items():
                    sent = datagram(user, server, b"%d" % number, session, number)
                    client.send(sent)
                    self.assertEqual(open_datagram(user, client.recv(2000), session),
                                     (number + 1, b"%d" % number))
                    client.send(sent)  # none of these is answered
                    client.send(datagram(user, server, b"late", session, number + 100, 35))
                    client.send(datagram(os.urandom(16), server, b"stranger", session, number + 100))
                self.core.reload()  # which no client notices, and nobody can use
                for user, session in sessions.items():
                    client.send(datagram(user, server, b"again", session, number))


if __name__ == "__main__":
    unittest.main()
