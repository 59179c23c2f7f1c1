"""The client of ShadowsocksR against a server that shares no code with the core."""
import base64
import hashlib
import hmac
import os
import random
import socket
import struct
import threading
import unittest
import zlib

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

from core_program import Core, free_port, tcp_server
from datagrams import socks_association, udp_echo
from protocols_test import connect, receive

PASSWORD, USER, USER_KEY = b"secret", 7, b"user's own"
SIZE = 100_000


def password_key(password, size):
    key = last = b""
    while len(key) < size:
        last = hashlib.md5(last + password).digest()
        key += last
    return key[:size]


def little(data):
    return int.from_bytes(data, "little")


def xor(a, b):
    return bytes(x ^ y for x, y in zip(a, b))


class Rc4:
    def __init__(self, key):
        self.s, self.i, self.j, j = list(range(256)), 0, 0, 0
        for i in range(256):
            j = (j + self.s[i] + key[i % len(key)]) & 255
            self.s[i], self.s[j] = self.s[j], self.s[i]

    def update(self, data):
        s, out = self.s, bytearray()
        for byte in data:
            self.i = (self.i + 1) & 255
            self.j = (self.j + s[self.i]) & 255
            s[self.i], s[self.j] = s[self.j], s[self.i]
            out.append(byte ^ s[(s[self.i] + s[self.j]) & 255])
        return bytes(out)


CIPHERS = {  # sizes of key and nonce, and what makes the cipher
    "none": (16, 0, None),
    "rc4-md5": (16, 16, lambda key, nonce: Rc4(hashlib.md5(key + nonce).digest())),
    "aes-256-ctr": (32, 16, lambda key, nonce: Cipher(algorithms.AES(key), modes.CTR(nonce))),
    "aes-128-cfb": (16, 16, lambda key, nonce: Cipher(algorithms.AES(key), modes.CFB(nonce))),
    "chacha20": (32, 8, lambda key, nonce: Cipher(algorithms.ChaCha20(key, bytes(8) + nonce), None)),
    "chacha20-ietf": (32, 12, lambda key, nonce: Cipher(algorithms.ChaCha20(key, bytes(4) + nonce), None)),
}


class Numbers:
    def __init__(self, seed, length=None):
        seed = bytearray(seed[:16].ljust(16, b"\0"))
        if length is not None:
            seed[:2] = length.to_bytes(2, "little")
        self.a, self.b = struct.unpack("<QQ", seed)
        for _ in range(0 if length is None else 4):
            self.next()

    def next(self):
        mask = (1 << 64) - 1
        x, y = self.a, self.b
        x ^= x << 23 & mask
        self.a, self.b = y, x ^ y ^ x >> 17 ^ y >> 26
        return self.b + y & mask


class Wire:
    """Bytes to and from the client, below all layers."""

    def __init__(self, connection):
        self.connection, self.early = connection, b""

    def read(self):
        data, self.early = self.early, b""
        return data or self.connection.recv(1 << 16)

    def exactly(self, size):
        while len(self.early) < size:
            more = self.connection.recv(1 << 16)
            assert more, "ended early"
            self.early += more
        data, self.early = self.early[:size], self.early[size:]
        return data

    def write(self, data):
        self.connection.sendall(data)


class HttpWire(Wire):
    def __init__(self, connection, word):
        super().__init__(connection)
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            head += self.exactly(1)
        lines = head.decode().split("\r\n")
        method, path, _ = lines[0].split(" ")
        assert (method, lines[1]) == (word, "Host: a.example:" + str(connection.getsockname()[1]))
        assert any(line.startswith("User-Agent: Mozilla") for line in lines)
        self.early = bytes.fromhex(path[1:].replace("%", "")) + self.early
        self.is_answered = False

    def write(self, data):
        if not self.is_answered:
            data = b"HTTP/1.1 200 OK\r\nServer: any\r\n\r\n" + data
        self.is_answered = True
        super().write(data)


class NoisyWire(Wire):
    def __init__(self, connection):
        super().__init__(connection)
        noise = connection.recv(1000)
        assert little(noise[-4:]) == ~zlib.crc32(noise[:-4]) & 0xffffffff
        self.write(os.urandom(50))


class TicketWire(Wire):
    def __init__(self, connection, key):
        super().__init__(connection)
        hello = self.exactly(5)
        hello += self.exactly(int.from_bytes(hello[3:], "big"))
        key += hello[44:76]

        def prove(data):
            return hmac.digest(key, data, "sha1")[:10]

        assert hello[43] == 32 and prove(hello[11:33]) == hello[33:43]
        assert b"\0\0\0\x0e\0\x0c\0\0\x09a.example" in hello
        start = os.urandom(22)
        answer = b"\x16\3\3\0\x50\2\0\0\x4c\3\3" + start + prove(start) + b"\x20" + os.urandom(41)
        answer += b"\x14\3\3\0\1\1\x16\3\3\0\x20" + os.urandom(22)
        super().write(answer + prove(answer))
        finish = self.exactly(43)
        assert finish[:11] == b"\x14\3\3\0\1\1\x16\3\3\0\x20" and prove(finish[:33]) == finish[33:]

    def read(self):
        try:
            head = self.exactly(5)
        except AssertionError:
            return b""
        assert head[:3] == b"\x17\3\3"
        return self.exactly(int.from_bytes(head[3:], "big"))

    def write(self, data):
        for at in range(0, len(data), 9000):
            piece = data[at:at + 9000]
            super().write(b"\x17\3\3" + len(piece).to_bytes(2, "big") + piece)


class Frames:
    """What the protocols share. `name` tells them apart."""

    def __init__(self, name, read, write, key, nonce):
        self.name, self.read, self.write, self.key, self.nonce = name, read, write, key, nonce
        self.data, self.received, self.sent = b"", 1, 1
        self.hash = "sha1" if "sha1" in name else "md5"
        self.user_key = USER_KEY if "chain" in name else hashlib.new(self.hash, USER_KEY).digest()

    def exactly(self, size):
        while len(self.data) < size:
            more = self.read()
            assert more, "ended early"
            self.data += more
        data, self.data = self.data[:size], self.data[size:]
        return data

    def sum(self, key, data):
        return hmac.digest(key, data, self.hash)

    def open_block(self, block):
        key = password_key(base64.b64encode(self.user_key) + self.name.encode(), 16)
        return Cipher(algorithms.AES(key), modes.ECB()).decryptor().update(block)

    @staticmethod
    def skip_padding(data, order):
        return data[data[0] if data[0] != 255 else int.from_bytes(data[1:3], order):]

    def padding(self, order):
        size = random.choice([0, 5, 127, 128, 300])
        lead = bytes([size + 1]) if size < 128 else b"\xff" + (size + 3).to_bytes(2, order)
        return lead + os.urandom(size)


class Origin(Frames):
    def first(self):
        return b""

    def next(self):
        data, self.data = self.data, b""
        return data or self.read()

    def say(self, data):
        self.write(data)


class AuthSha1(Frames):
    def first(self):
        head = self.exactly(6)
        assert little(head[2:]) == zlib.crc32(head[:2] + b"auth_sha1_v4" + self.key)
        rest = self.exactly(int.from_bytes(head[:2], "big") - 6)
        assert self.sum(self.nonce + self.key, head + rest[:-10])[:10] == rest[-10:]
        return self.skip_padding(rest[:-10], "big")[12:]

    def next(self):
        head = self.exactly(4)
        assert little(head[2:]) == zlib.crc32(head[:2]) & 0xffff
        rest = self.exactly(int.from_bytes(head[:2], "big") - 4)
        assert little(rest[-4:]) == zlib.adler32(head + rest[:-4])
        return self.skip_padding(rest[:-4], "big")

    def say(self, data):
        body = self.padding("big") + data
        head = (len(body) + 8).to_bytes(2, "big")
        frame = head + (zlib.crc32(head) & 0xffff).to_bytes(2, "little") + body
        self.write(frame + zlib.adler32(frame).to_bytes(4, "little"))


class AuthAes(Frames):
    def first(self):
        key = self.nonce + self.key
        head = self.exactly(31)
        assert self.sum(key, head[:1])[:6] == head[1:7]
        assert little(head[7:11]) == USER and self.sum(key, head[7:27])[:4] == head[27:]
        block = self.open_block(head[11:27])
        size, padding = little(block[12:14]), little(block[14:])
        rest = self.exactly(size - 31)
        assert self.sum(self.user_key, head + rest[:-4])[:4] == rest[-4:]
        return rest[padding:-4]

    def frame_key(self, number):
        return self.user_key + number.to_bytes(4, "little")

    def next(self):
        key = self.frame_key(self.received)
        self.received += 1
        head = self.exactly(4)
        assert self.sum(key, head[:2])[:2] == head[2:]
        rest = self.exactly(little(head[:2]) - 4)
        assert self.sum(key, head + rest[:-4])[:4] == rest[-4:]
        return self.skip_padding(rest[:-4], "little")

    def say(self, data):
        key = self.frame_key(self.sent)
        self.sent += 1
        body = self.padding("little") + data
        head = (len(body) + 8).to_bytes(2, "little")
        frame = head + self.sum(key, head)[:2] + body
        self.write(frame + self.sum(key, frame)[:4])


class AuthChain(AuthAes):
    def first(self):
        head = self.exactly(36)
        self.client = self.sum(self.nonce + self.key, head[:4])
        assert self.client[:8] == head[4:12] and little(xor(head[12:16], self.client[8:12])) == USER
        self.overhead = little(self.open_block(head[16:32])[12:14])
        assert self.overhead in (4, 9)
        self.server = self.sum(self.user_key, head[12:32])
        assert self.server[:4] == head[32:]
        both = base64.b64encode(self.user_key) + base64.b64encode(self.client)
        self.incoming, self.outgoing = (Rc4(hashlib.md5(both).digest()) for _ in range(2))
        numbers = Numbers(self.key)
        self.sizes = [sorted(self.size(numbers) for _ in range(numbers.next() % count + least))
                      for count, least in ((8, 4), (16, 8))]
        return self.next()

    @staticmethod
    def size(numbers):
        number = numbers.next() % 2340
        return (number - 2040 if number >= 2040 else number) % 1440

    def place(self, size, last):
        """The padding around so many bytes, and how much of it comes before them."""
        is_b = self.name.endswith("b")
        if size > 1440 or is_b and size == 1440:
            return 0, 0
        numbers = Numbers(last, size)
        padding = None
        if is_b:
            least = size + self.overhead
            for i, sizes in enumerate(self.sizes):
                step = numbers.next() % len(sizes)
                at = sum(1 for known in sizes if known < least) + step
                if at < len(sizes):
                    padding = sizes[at] - least
                    break
                if i == 1 and step < len(sizes) - 1:
                    padding = 0
        if padding is None:
            limit = 31 if size > 1300 else 127 if size > 900 else 521 if size > 400 else 1021
            padding = numbers.next() % limit
        return padding, numbers.next() % 8589934609 % padding if size and padding else 0

    def next(self):
        head = self.exactly(2)
        size = little(xor(head, self.client[14:]))
        padding, start = self.place(size, self.client)
        body, end = self.exactly(size + padding), self.exactly(2)
        self.client = self.sum(self.frame_key(self.received), head + body)
        self.received += 1
        assert self.client[:2] == end
        return self.incoming.update(body[start:start + size])

    def say(self, data):
        if self.sent == 1:
            data = b"\x05\xb4" + data
        for at in range(0, len(data), 2000):
            piece = data[at:at + 2000]
            padding, start = self.place(len(piece), self.server)
            frame = xor(len(piece).to_bytes(2, "little"), self.server[14:]) + os.urandom(start) + \
                self.outgoing.update(piece) + os.urandom(padding - start)
            self.server = self.sum(self.frame_key(self.sent), frame)
            self.sent += 1
            self.write(frame + self.server[:2])


PROTOCOLS = {"origin": Origin, "auth_sha1_v4": AuthSha1, "auth_aes128_md5": AuthAes,
             "auth_aes128_sha1": AuthAes, "auth_chain_a": AuthChain, "auth_chain_b": AuthChain}


class Server:
    def __init__(self, cipher, obfs, protocol):
        self.key_size, self.nonce_size, self.cipher = CIPHERS[cipher]
        self.obfs, self.protocol = obfs, protocol
        self.key = password_key(PASSWORD, self.key_size)

    def direction(self, nonce, encrypts):
        if not self.cipher:
            return lambda data: data
        cipher = self.cipher(self.key, nonce)
        if isinstance(cipher, Cipher):
            cipher = cipher.encryptor() if encrypts else cipher.decryptor()
        return cipher.update

    def wire(self, connection):
        if self.obfs.startswith("http"):
            return HttpWire(connection, "POST" if self.obfs == "http_post" else "GET")
        if self.obfs == "random_head":
            return NoisyWire(connection)
        return TicketWire(connection, self.key) if self.obfs.startswith("tls") else Wire(connection)

    def serve(self, connection):
        wire = self.wire(connection)
        early = b""
        while len(early) < self.nonce_size:
            early += wire.read()
        nonce, early = early[:self.nonce_size], early[self.nonce_size:]
        decrypt = self.direction(nonce, False)
        own = os.urandom(self.nonce_size)
        encrypt = self.direction(own, True)
        wire.write(own)
        frames = PROTOCOLS[self.protocol](
            self.protocol, lambda: decrypt(wire.read()), lambda data: wire.write(encrypt(data)),
            self.key, nonce)
        frames.data = decrypt(early)
        request = frames.first()
        while len(request) < 7:
            request += frames.next()
        assert request[:5] == b"\1\x7f\0\0\1", request
        with socket.create_connection(("127.0.0.1", int.from_bytes(request[5:7], "big"))) as there:
            there.sendall(request[7:])
            size = len(request) - 7
            while size < SIZE:
                data = frames.next()
                size += len(data)
                there.sendall(data)
            there.shutdown(socket.SHUT_WR)
            while data := there.recv(7000):
                frames.say(data)

    def sum(self, key, data):
        return hmac.digest(key, data, "sha1" if self.protocol.endswith("sha1") else "md5")

    def mask(self, user_key, tail):
        sum = hmac.digest(self.key, tail, "md5")
        both = base64.b64encode(user_key) + base64.b64encode(sum)
        return sum, Numbers(sum).next() % 127, Rc4(hashlib.md5(both).digest())

    def answer(self, data):
        """What an echo says to a datagram."""
        nonce, data = data[:self.nonce_size], data[self.nonce_size:]
        data = self.direction(nonce, False)(data)
        if "aes128" in self.protocol:
            user_key = hashlib.new("sha1" if self.protocol.endswith("sha1") else "md5", USER_KEY).digest()
            assert self.sum(user_key, data[:-4])[:4] == data[-4:] and little(data[-8:-4]) == USER
            data = data[:-8]
            data += self.sum(self.key, data)[:4]
        elif "chain" in self.protocol:
            assert hmac.digest(USER_KEY, data[:-1], "md5")[0] == data[-1]
            sum, padding, cipher = self.mask(USER_KEY, data[-8:-5])
            assert little(xor(data[-5:-1], sum)) == USER
            text = cipher.update(data[:-8 - padding])
            tail = os.urandom(7)
            _, padding, cipher = self.mask(USER_KEY, tail)
            data = cipher.update(text) + os.urandom(padding) + tail
            data += hmac.digest(USER_KEY, data, "md5")[:1]
        nonce = os.urandom(self.nonce_size)
        return nonce + self.direction(nonce, True)(data)


def serve_datagrams(server, port, stop):
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as here:
        here.bind(("127.0.0.1", port))
        here.settimeout(0.1)
        while not stop.is_set():
            try:
                data, client = here.recvfrom(1 << 16)
            except TimeoutError:
                continue
            here.sendto(server.answer(data), client)


def echo(connection):
    data = b""
    while more := connection.recv(1 << 16):
        data += more
    connection.sendall(data)


class Client(unittest.TestCase):
    def test_each_layer(self):
        for cipher, obfs, protocol in (
                ("none", "plain", "origin"),
                ("rc4-md5", "http_simple", "auth_sha1_v4"),
                ("aes-256-ctr", "http_post", "auth_aes128_md5"),
                ("aes-128-cfb", "tls1.2_ticket_auth", "auth_aes128_sha1"),
                ("chacha20-ietf", "random_head", "auth_chain_a"),
                ("chacha20", "tls1.2_ticket_auth", "auth_chain_b"),
                ("none", "plain", "auth_chain_b")):
            with self.subTest(f"{cipher}, {obfs}, {protocol}"):
                self.try_one(cipher, obfs, protocol)

    def try_one(self, cipher, obfs, protocol):
        peer, port, stop = Server(cipher, obfs, protocol), free_port(), threading.Event()
        with tcp_server(echo) as there, tcp_server(peer.serve) as server, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: ssr, server: 127.0.0.1, port: {server}, password: {PASSWORD.decode()},
           cipher: {cipher}, obfs: {obfs}, obfs-param: a.example, protocol: {protocol},
           protocol-param: "{USER}:{USER_KEY.decode()}", udp: true}}]
rules: ["MATCH,node"]
"""):
            datagrams = threading.Thread(target=serve_datagrams, args=(peer, server, stop))
            datagrams.start()
            self.addCleanup(datagrams.join)
            self.addCleanup(stop.set)
            with connect(port, there) as client:
                data = os.urandom(SIZE)
                for at in range(0, SIZE, 40_000):
                    client.sendall(data[at:at + 40_000])
                self.assertEqual(receive(client, SIZE), data)
            with socks_association(port) as client:
                for size in 1, 100, 1300:
                    sent = b"\0\0\0\1\x08\x08\x08\x08\0\x35" + os.urandom(size)
                    client.send(sent)
                    self.assertEqual(client.recv(2000), sent)


if __name__ == "__main__":
    unittest.main()
