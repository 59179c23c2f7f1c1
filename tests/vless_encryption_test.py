"""VLESS's own encryption against peers that share no code with the core."""
import base64
import contextlib
import os
import socket
import unittest

from cryptography.exceptions import InvalidTag
from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM, ChaCha20Poly1305
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat

from core_program import Core, free_port, tcp_server
from primitives import MlKem, blake3, derive, ml_kem_seal
from protocols_test import connect, receive
from vless_test import USER, echo, number, request

LAST = 12 * b"\xff"
CURVE, LATTICE = os.urandom(32), os.urandom(64)  # the server's own keys


def public_bytes(key):
    return key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)


def text(key):
    return base64.urlsafe_b64encode(key).rstrip(b"=").decode()


class Seal:
    def __init__(self, cipher, context, key):
        self.cipher, self.count = cipher(derive(context, key)), 0

    def nonce(self):
        self.count += 1
        return self.count.to_bytes(12, "big")

    def seal(self, data, head=b""):
        return self.cipher.encrypt(self.nonce(), data, head)

    def open(self, data, head=b""):
        return self.cipher.decrypt(self.nonce(), data, head)


def mask(key, start):
    return Cipher(algorithms.AES(derive(b"VLESS", key)), modes.CTR(start)).encryptor().update


def xor(a, b):
    return bytes(x ^ y for x, y in zip(a, b))


class Client:
    """`look` is native, xorpub or random. With a ticket, the first bytes go along with the hello."""

    def __init__(self, port, look, cipher=AESGCM, ticket=None):
        self.connection = socket.create_connection(("127.0.0.1", port), timeout=60)
        self.cipher, self.look = cipher, look
        self.start = os.urandom(16)
        self.hello = self.start + self.chain()
        self.seal = Seal(cipher, self.start, self.relay)
        self.read_mask = self.write_mask = lambda data: data
        if ticket:
            self.resume(*ticket)
        else:
            self.agree()

    def chain(self):
        """A secret for the server's first key, then one for the second behind it."""
        curve = X25519PrivateKey.from_private_bytes(CURVE)
        lattice = MlKem(LATTICE).public
        own = X25519PrivateKey.generate()
        first, shared = public_bytes(own), own.exchange(curve.public_key())
        self.relay, second = ml_kem_seal(lattice)
        if self.look != "native":
            first = mask(public_bytes(curve), self.start)(first)
            second = mask(lattice, self.start)(second)
        hide = mask(shared, self.start)
        return first + hide(blake3(lattice)) + hide(second[:32]) + second[32:]

    def agree(self):
        lattice, curve = MlKem(os.urandom(64)), X25519PrivateKey.generate()
        share = lattice.public + public_bytes(curve)
        self.connection.sendall(self.hello + self.seal.seal(number(1232)) + self.seal.seal(share) +
                                self.seal.seal(number(116)) + self.seal.seal(bytes(100)))
        answer = self.seal.cipher.decrypt(LAST, receive(self.connection, 1136), b"")
        peer = X25519PublicKey.from_public_bytes(answer[1088:])
        self.known = lattice.open(answer[:1088]) + curve.exchange(peer)
        self.united = self.known + self.relay
        self.sending = Seal(self.cipher, share, self.united)
        self.receiving = Seal(self.cipher, answer, self.united)
        self.ticket = self.receiving.open(receive(self.connection, 32))
        padding = int.from_bytes(self.receiving.open(receive(self.connection, 18)), "big")
        assert not any(self.receiving.open(receive(self.connection, padding)))
        if self.look == "random":
            self.write_mask = mask(self.united, self.start)
            self.read_mask = mask(self.united, self.ticket)

    def resume(self, known, ticket):
        sealed = self.seal.seal(number(32)), self.seal.seal(ticket)
        self.united = known + self.relay
        self.sending, self.receiving = Seal(self.cipher, sealed[1], self.united), None
        self.connection.sendall(self.hello + b"".join(sealed))
        if self.look == "random":
            self.write_mask = mask(self.united, self.start)

    def send(self, data):
        head = b"\x17\3\3" + number(len(data) + 16)
        self.connection.sendall(self.write_mask(head) + self.sending.seal(data, head))

    def receive(self, size):
        if self.receiving is None:
            start = receive(self.connection, 16)
            self.receiving = Seal(self.cipher, start, self.united)
            if self.look == "random":
                self.read_mask = mask(self.united, start)
        data = b""
        while len(data) < size:
            head = self.read_mask(receive(self.connection, 5))
            assert head[:3] == b"\x17\3\3", head
            data += self.receiving.open(receive(self.connection, int.from_bytes(head[3:], "big")),
                                        head)
        return data


class Server(Client):
    """The other end. `tickets` are those that it has given out, with what belongs to them."""

    def __init__(self, connection, look, tickets):
        self.connection, self.look, self.cipher = connection, look, AESGCM
        self.start = receive(connection, 16)
        self.open_chain()
        self.seal = Seal(AESGCM, self.start, self.relay)
        try:
            size = self.seal.open(sealed := receive(connection, 18))
        except InvalidTag:
            self.cipher = ChaCha20Poly1305
            self.seal = Seal(self.cipher, self.start, self.relay)
            size = self.seal.open(sealed)
        sealed = receive(connection, int.from_bytes(size, "big"))
        said = self.seal.open(sealed)
        self.read_mask = self.write_mask = lambda data: data
        self.resumes = len(said) == 16
        if self.resumes:
            self.united, start = tickets[said] + self.relay, os.urandom(16)
            self.connection.sendall(start)
            self.sending = Seal(self.cipher, start, self.united)
            self.receiving = Seal(self.cipher, sealed, self.united)
        else:
            start = self.agree_with(said, tickets)
        if look == "random":
            self.read_mask = mask(self.united, self.start)
            self.write_mask = mask(self.united, start)

    def open_chain(self):
        curve, lattice = X25519PrivateKey.from_private_bytes(CURVE), MlKem(LATTICE)
        first, digest, second = (receive(self.connection, size) for size in (32, 32, 1088))
        if self.look != "native":
            first = mask(public_bytes(curve), self.start)(first)
        hide = mask(curve.exchange(X25519PublicKey.from_public_bytes(first)), self.start)
        assert hide(digest) == blake3(lattice.public)
        second = hide(second[:32]) + second[32:]
        if self.look != "native":
            second = mask(lattice.public, self.start)(second)
        self.relay = lattice.open(second)

    def agree_with(self, share, tickets):
        """Gives the new ticket."""
        curve, (known, sealed) = X25519PrivateKey.generate(), ml_kem_seal(share[:1184])
        known += curve.exchange(X25519PublicKey.from_public_bytes(share[1184:]))
        answer = sealed + public_bytes(curve)
        self.united = known + self.relay
        self.sending = Seal(self.cipher, answer, self.united)
        self.receiving = Seal(self.cipher, share, self.united)
        ticket = number(600) + os.urandom(14)
        tickets[ticket] = known
        self.connection.sendall(self.seal.cipher.encrypt(LAST, answer, b"") +
                                self.sending.seal(ticket) + self.sending.seal(number(116)) +
                                self.sending.seal(bytes(100)))
        padding = int.from_bytes(self.seal.open(receive(self.connection, 18)), "big")
        assert not any(self.seal.open(receive(self.connection, padding)))
        return ticket


class Encryption(unittest.TestCase):
    def test_strange_server(self):
        for look in "native", "xorpub", "random":
            tickets, resumed, port = {}, [], free_port()

            def answer(connection):
                try:
                    client = Server(connection, look, tickets)
                except KeyError:  # a ticket that isn't known any more
                    connection.sendall(bytes(1500))
                    return
                resumed.append(client.resumes)
                asked = client.receive(len(request(80)) + 3)
                self.assertEqual(asked, request(80) + b"one")
                client.send(b"\0\0")
                client.send(asked[-3:] * 3000)

            keys = text(public_bytes(X25519PrivateKey.from_private_bytes(CURVE))), text(
                MlKem(LATTICE).public)
            with self.subTest(look), tcp_server(answer) as server, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, uuid: {USER},
           encryption: mlkem768x25519plus.{look}.0rtt.{".".join(keys)}}}]
rules: ["MATCH,node"]
"""):
                def ask():
                    with connect(port, 80) as client, contextlib.suppress(ConnectionResetError):
                        client.sendall(b"one")
                        return receive(client, 9000) == b"one" * 3000

                self.assertTrue(ask() and ask() and ask())
                self.assertEqual(resumed, [False, True, True])
                tickets.clear()  # as when the server is started anew
                self.assertEqual([bool(ask()), ask()], [False, True])

    def test_strange_client(self):
        for look, cipher in ("native", AESGCM), ("xorpub", ChaCha20Poly1305), ("random", AESGCM):
            port = free_port()
            with self.subTest(look), tcp_server(echo) as target, Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {port}, users: [{{uuid: {USER}}}],
     decryption: mlkem768x25519plus.{look}.600s.{text(CURVE)}.{text(LATTICE)}}}
"""):
                ticket = None
                for _ in range(3):
                    client = Client(port, look, cipher, ticket)
                    with client.connection:
                        client.send(request(target))
                        client.send(b"one")
                        self.assertEqual(client.receive(10), b"\0\0helloone")
                        ticket = ticket or (client.known, client.ticket)

                unknown = Client(port, look, cipher, (bytes(64), bytes(16)))
                with unknown.connection:
                    self.assertIn(len(receive(unknown.connection, 10_000)), range(1279, 2279))


if __name__ == "__main__":
    unittest.main()
