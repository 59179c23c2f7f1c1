"""A small peer for either end of VMess, which shares no code with the core."""
import hashlib
import hmac
import os
import time
import zlib

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM, ChaCha20Poly1305

try:
    from cryptography.hazmat.decrepit.ciphers.modes import CFB
except ImportError:  # where it is not that old yet
    from cryptography.hazmat.primitives.ciphers.modes import CFB

CHUNKS, MASK, PADDING, SEALED_LENGTHS = 1, 4, 8, 16
FEEDBACK, GCM, CHACHA, NONE = 1, 3, 4, 5


def md5(*parts):
    return hashlib.md5(b"".join(parts)).digest()


def sha(data):
    return hashlib.sha256(data).digest()


def fnv(data):
    value = 0x811c9dc5
    for byte in data:
        value = (value ^ byte) * 0x01000193 & 0xffffffff
    return value.to_bytes(4, "big")


def derive(key, label, *path):
    """HMAC over HMAC over SHA-256; the last of the path is the outermost key."""
    def keyed(inner, secret):
        block = secret.ljust(64, b"\0")
        outside, inside = (bytes(b ^ pad for b in block) for pad in (0x5c, 0x36))
        return lambda message: inner(outside + inner(inside + message))

    function = sha
    for secret in (b"VMess AEAD KDF", label, *path):
        function = keyed(function, secret)
    return function(key)


def user_key(user):
    return md5(user.bytes, b"c48619fe-8f02-49e0-b9e9-edf763e17e21")


def block_cipher(user):
    return Cipher(algorithms.AES(derive(user_key(user), b"AES Auth ID Encryption")[:16]),
                  modes.ECB())


def feedback(key, start):
    cipher = Cipher(algorithms.AES(key), CFB(start))
    return cipher.encryptor().update, cipher.decryptor().update


class Seal:
    """An AEAD that counts in its nonce."""

    def __init__(self, security, key, start):
        self.cipher = (ChaCha20Poly1305(md5(key) + md5(md5(key))) if security == CHACHA else
                       AESGCM(key))
        self.start, self.count = start, -1

    def nonce(self):
        self.count += 1
        return (self.count & 0xffff).to_bytes(2, "big") + self.start[2:12]

    def seal(self, text):
        return self.cipher.encrypt(self.nonce(), text, None)

    def open(self, text):
        return self.cipher.decrypt(self.nonce(), text, None)


class Direction:
    """The payload of one direction, with its key; `request` has the client's."""

    def __init__(self, request, key, start):
        self.security, self.options = request.security, request.options
        self.numbers, self.drawn = hashlib.shake_128(start).digest(1 << 20), 0
        self.seal = Seal(self.security, key, start) if self.security in (GCM, CHACHA) else None
        self.encrypt, self.decrypt = (feedback(key, start) if self.security == FEEDBACK else
                                      (bytes, bytes))
        self.lengths = Seal(self.security, derive(request.key, b"auth_len")[:16],
                            request.start) if self.options & SEALED_LENGTHS else None

    def draw(self):
        self.drawn += 2
        return int.from_bytes(self.numbers[self.drawn - 2:self.drawn], "big")

    def surroundings(self):
        padding = self.draw() % 64 if self.options & PADDING else 0
        masked = self.options & MASK and not self.options & SEALED_LENGTHS
        return padding, self.draw() if masked else 0

    def write(self, payload):
        if not self.options & CHUNKS:
            return payload
        padding, mask = self.surroundings()
        body = self.seal.seal(payload) if self.seal else payload
        if self.security == FEEDBACK:
            body = fnv(payload) + payload
        body += os.urandom(padding)
        length = (self.lengths.seal((len(body) - 16).to_bytes(2, "big")) if self.lengths else
                  (len(body) ^ mask).to_bytes(2, "big"))
        return self.encrypt(length + body)

    def read(self, receive):
        """The next payload; nothing at the end. `receive(size)` gives so many bytes."""
        if not self.options & CHUNKS:
            return receive(1)
        padding, mask = self.surroundings()
        field = self.decrypt(receive(18 if self.lengths else 2))
        size = (int.from_bytes(self.lengths.open(field), "big") + 16 if self.lengths else
                int.from_bytes(field, "big") ^ mask)
        body = self.decrypt(receive(size))[:size - padding]
        if self.seal:
            return self.seal.open(body)
        if self.security == FEEDBACK:
            assert body[:4] == fnv(body[4:])
            return body[4:]
        return body


class Request:
    """`to` is the destination as it stands in the head; mux frames have none."""

    def __init__(self, security=GCM, options=CHUNKS | MASK, command=1, to=b""):
        self.security, self.options, self.command, self.to = security, options, command, to
        self.key, self.start, self.echo = os.urandom(16), os.urandom(16), os.urandom(1)

    def write(self, user, now=None):
        padding = os.urandom(self.echo[0] % 16)
        text = (b"\1" + self.start + self.key + self.echo +
                bytes([self.options, len(padding) << 4 | self.security, 0, self.command]) +
                self.to + padding)
        text += fnv(text)
        proof = int(now or time.time()).to_bytes(8, "big") + os.urandom(4)
        proof = block_cipher(user).encryptor().update(proof + zlib.crc32(proof).to_bytes(4, "big"))
        connection = os.urandom(8)
        length, head = self.head_seals(user, proof, connection)
        return (proof + length[0].encrypt(length[1], len(text).to_bytes(2, "big"), proof) +
                connection + head[0].encrypt(head[1], text, proof))

    @staticmethod
    def head_seals(user, proof, connection):
        def made(name):
            return derive(user_key(user), b"VMess Header AEAD " + name, proof, connection)

        return ((AESGCM(made(b"Key_Length")[:16]), made(b"Nonce_Length")[:12]),
                (AESGCM(made(b"Key")[:16]), made(b"Nonce")[:12]))

    @classmethod
    def read(cls, user, receive):
        proof, length, connection = receive(16), receive(18), receive(8)
        plain = block_cipher(user).decryptor().update(proof)
        assert plain[12:] == zlib.crc32(plain[:12]).to_bytes(4, "big")
        assert abs(int.from_bytes(plain[:8], "big") - time.time()) < 5
        (length_seal, length_nonce), (seal, nonce) = cls.head_seals(user, proof, connection)
        size = int.from_bytes(length_seal.decrypt(length_nonce, length, proof), "big")
        return cls.parse(seal.decrypt(nonce, receive(size + 16), proof))

    @classmethod
    def read_old(cls, user, receive):
        """The old way of logging in, for a destination with an IPv4 address."""
        proof, now = receive(16), int(time.time())
        key = md5(user.bytes, b"16167dc8-16b6-4e6d-b8bb-65dd68113a81")
        written = next(second for second in ((now + i).to_bytes(8, "big") for i in range(-5, 6))
                       if hmac.digest(key, second, "md5") == proof)
        _, decrypt = feedback(user_key(user), md5(written * 4))
        text = decrypt(receive(38 + 7))
        return cls.parse(text + decrypt(receive((text[35] >> 4) + 4)))

    @classmethod
    def parse(cls, text):
        assert text[0] == 1 and text[-4:] == fnv(text[:-4])
        request = cls(text[35] & 15, text[34], text[37], text[38:len(text) - 4 - (text[35] >> 4)])
        request.start, request.key, request.echo = text[1:17], text[17:33], text[33:34]
        return request

    def to_server(self):
        return Direction(self, self.key, self.start)

    def to_client(self, old=False):
        return Direction(self, *self.answer_key(old))

    def answer_key(self, old=False):
        return (md5(self.key), md5(self.start)) if old else (sha(self.key)[:16],
                                                             sha(self.start)[:16])

    def answer_seals(self):
        key, start = self.answer_key()

        def made(name):
            return (AESGCM(derive(key, b"AEAD Resp Header " + name + b"Key")[:16]),
                    derive(start, b"AEAD Resp Header " + name + b"IV")[:12])

        return made(b"Len "), made(b"")

    def read_answer(self, receive):
        (length_seal, length_nonce), (seal, nonce) = self.answer_seals()
        size = int.from_bytes(length_seal.decrypt(length_nonce, receive(18), None), "big")
        text = seal.decrypt(nonce, receive(size + 16), None)
        assert text == self.echo + bytes([self.options, 0, 0]), text

    def write_answer(self, additions):
        """With a command that nobody knows."""
        text = self.echo + bytes([0, 9, len(additions)]) + additions
        (length_seal, length_nonce), (seal, nonce) = self.answer_seals()
        return (length_seal.encrypt(length_nonce, len(text).to_bytes(2, "big"), None) +
                seal.encrypt(nonce, text, None))
