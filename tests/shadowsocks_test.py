"""The server of Shadowsocks against clients that share no code with the core."""
import base64
import contextlib
import hashlib
import hmac
import os
import socket
import struct
import time
import unittest

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESCCM, AESGCM, ChaCha20Poly1305

from core_program import Core, free_port, tcp_server
from datagrams import udp_echo
from primitives import ChaCha8Poly1305, blake3, derive
from protocols_test import receive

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
    assert kind == 1 and abs(when - time.time()) < 5 and asked == salt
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
    assert kind == 1 and abs(when - time.time()) < 5 and asked == session
    return int.from_bytes(name[8:], "big"), body[19 + padding + 7:]


def first_edition_seal(cipher, size, password, salt):
    key = last = b""
    while len(key) < size:
        last = hashlib.md5(last + password).digest()
        key += last
    extracted = hmac.digest(salt, key[:size], "sha1")
    first = hmac.digest(extracted, b"ss-subkey\1", "sha1")
    return Seal(cipher((first + hmac.digest(extracted, first + b"ss-subkey\2", "sha1"))[:size]))


def echo(connection):
    connection.sendall(connection.recv(100))


class Server(unittest.TestCase):
    def start(self, options):
        port = free_port()
        self.enterContext(Core(f"""
listeners:
  - name: server
    type: shadowsocks
    listen: 127.0.0.1
    port: {port}
    {options}
"""))
        return port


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
                    with socket.create_connection(("127.0.0.1", port), timeout=10) as client:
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
                        client.settimeout(10)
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
                socket.create_connection(("127.0.0.1", port), timeout=10) as client:
            salt, request = opening(key, server, b"hello")
            client.sendall(request)
            self.assertEqual(answer(client, key, salt), b"hello")
        with udp_echo() as server, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.settimeout(10)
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
        with socket.create_connection(("127.0.0.1", self.port), timeout=10) as client:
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
            for late in -28, 28:
                self.assertEqual(self.ask(ANN, *opening(ANN, server, b"x", late)), b"x")
            for name, refused in {
                    "late": opening(ANN, server, b"x", 33),
                    "early": opening(ANN, server, b"x", -33),
                    "neither padding nor payload": opening(ANN, server, b""),
                    "a stranger": opening(os.urandom(16), server, b"x")}.items():
                self.assertEqual(self.ask(ANN, *refused), b"", name)

    def test_datagrams(self):
        with udp_echo() as server, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.connect(("127.0.0.1", self.port))
            client.settimeout(10)
            sessions = {ANN: os.urandom(8), BOB: os.urandom(8)}
            for number in range(3):
                for user, session in sessions.items():
                    sent = datagram(user, server, b"%d" % number, session, number)
                    client.send(sent)
                    self.assertEqual(open_datagram(user, client.recv(2000), session),
                                     (number + 1, b"%d" % number))
                    client.send(sent)  # none of these is answered
                    client.send(datagram(user, server, b"late", session, number + 100, 33))
                    client.send(datagram(os.urandom(16), server, b"stranger", session, number + 100))


if __name__ == "__main__":
    unittest.main()
