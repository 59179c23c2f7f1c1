"""An OpenVPN server for one client, written for the tests, with a real network device behind it.

As a program: reads its settings as JSON from its first argument and says "ready"; each line that it
prints afterwards tells what has happened. SIGUSR1 makes it agree on new keys, SIGUSR2 makes it forget
its client.
"""
import collections
import ctypes
import hashlib
import hmac
import json
import os
import random
import select
import signal
import socket
import ssl
import struct
import sys
import time

from cryptography.exceptions import InvalidTag
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM, ChaCha20Poly1305

from network_device import open_device

SOFT_RESET, CONTROL, ACK, DATA, CLIENT, SERVER, DATA_WITH_PEER, CLIENT_WITH_KEY = 3, 4, 5, 6, 7, 8, 9, 10
PING = bytes.fromhex("2a187bf3641eb4cb07ed2d0a981fc748")
NOT_COMPRESSED, COMPRESSED = 0xFA, 0x66


def prf(secret, seed, size):
    """The one of TLS 1.0."""
    half = len(secret) // 2
    result = bytes(size)
    for name, key in (("md5", secret[:half]), ("sha1", secret[half:])):
        link, out = seed, b""
        while len(out) < size:
            link = hmac.digest(key, link, name)
            out += hmac.digest(key, link + seed, name)
        result = bytes(a ^ b for a, b in zip(result, out))
    return result


def compress(data):
    library = ctypes.CDLL("liblzo2.so.2")
    memory, size = ctypes.create_string_buffer(1 << 20), ctypes.c_size_t()
    out = ctypes.create_string_buffer(len(data) * 2 + 100)
    library.lzo1x_1_compress(data, ctypes.c_size_t(len(data)), out, ctypes.byref(size), memory)
    return out.raw[:size.value]


class Wrap:
    """Control packets signed or hidden by a static key; the server is the end with direction 0."""

    def __init__(self, kind, key, digest):
        self.kind, self.digest, self.number = kind, digest, 0
        self.size = hashlib.new(digest).digest_size
        self.sign_out, self.sign_in = key[64:64 + self.size], key[192:192 + self.size]
        self.hide_out, self.hide_in = (key[:32], key[64:96]), (key[128:160], key[192:224])

    def encrypt(self, key, tag, body):
        return Cipher(algorithms.AES(key), modes.CTR(tag[:16])).encryptor().update(body)

    def close(self, packet):
        if not self.kind:
            return packet
        self.number += 1
        stamp = struct.pack(">II", self.number, int(time.time()))
        header, body = packet[:9], packet[9:]
        if self.kind == "tls-auth":
            return header + hmac.digest(self.sign_out, stamp + header + body, self.digest) + stamp + body
        tag = hmac.digest(self.hide_out[1], header + stamp + body, "sha256")
        return header + stamp + tag + self.encrypt(self.hide_out[0], tag, body)

    def open(self, packet):
        if not self.kind:
            return packet
        header, rest = packet[:9], packet[9:]
        if self.kind == "tls-auth":
            mark, stamp, body = rest[:self.size], rest[self.size:self.size + 8], rest[self.size + 8:]
            expected = hmac.digest(self.sign_in, stamp + header + body, self.digest)
        else:
            stamp, mark, body = rest[:8], rest[8:40], rest[40:]
            body = self.encrypt(self.hide_in[0], mark, body)
            expected = hmac.digest(self.hide_in[1], header + stamp + body, "sha256")
        return header + body if hmac.compare_digest(mark, expected) else None


class DataKey:
    def __init__(self, keys, cipher, digest, key_id, peer):
        size = {"128": 16, "192": 24, "256": 32}.get(cipher[4:7], 32)
        self.key_id, self.digest, self.sent = key_id, digest, 0
        self.header = bytes([DATA << 3 | key_id]) if peer is None else \
            bytes([DATA_WITH_PEER << 3 | key_id]) + peer.to_bytes(3, "big")
        incoming, sign_in, outgoing, sign_out = (keys[i:i + 64] for i in range(0, 256, 64))
        self.is_chained = cipher.endswith("CBC")
        self.size = hashlib.new(digest).digest_size
        if self.is_chained:
            self.incoming, self.outgoing = incoming[:size], outgoing[:size]
            self.sign_in, self.sign_out = sign_in[:self.size], sign_out[:self.size]
        else:
            kind = ChaCha20Poly1305 if cipher.startswith("CHACHA") else AESGCM
            self.incoming, self.outgoing = kind(incoming[:size]), kind(outgoing[:size])
            self.nonce_in, self.nonce_out = sign_in[:8], sign_out[:8]

    def seal(self, text):
        self.sent += 1
        number = struct.pack(">I", self.sent)
        if self.is_chained:
            text = number + text
            text += bytes([16 - len(text) % 16]) * (16 - len(text) % 16)
            start = os.urandom(16)
            body = start + Cipher(algorithms.AES(self.outgoing), modes.CBC(start)).encryptor().update(text)
            return self.header + hmac.digest(self.sign_out, body, self.digest) + body
        associated = (self.header if len(self.header) > 1 else b"") + number
        sealed = self.outgoing.encrypt(number + self.nonce_out, text, associated)
        return self.header + number + sealed[-16:] + sealed[:-16]

    def open(self, packet):
        header = 4 if packet[0] >> 3 == DATA_WITH_PEER else 1
        body = packet[header:]
        if self.is_chained:
            mark, body = body[:self.size], body[self.size:]
            if not hmac.compare_digest(hmac.digest(self.sign_in, body, self.digest), mark):
                raise InvalidTag
            decryptor = Cipher(algorithms.AES(self.incoming), modes.CBC(body[:16])).decryptor()
            text = decryptor.update(body[16:])
            return text[4:-text[-1]]
        number, tag, text = body[:4], body[4:20], body[20:]
        associated = (packet[:4] if header > 1 else b"") + number
        return self.incoming.decrypt(number + self.nonce_in, text + tag, associated)


class Client:
    """What the server knows of its client."""

    def __init__(self, settings, send, session):
        self.settings, self.send_packet, self.theirs = settings, send, session
        self.own = os.urandom(8)
        self.wrap = Wrap(settings.get("wrap"), bytes.fromhex(settings.get("static_key", "")),
                         settings.get("auth", "sha256"))
        self.keys = {}
        self.key_id = 0
        self.newest = None
        self.token = "token"  # a new one with each renewal
        self.push_at = None
        self.begin_key(0)

    def begin_key(self, key_id):
        self.key_id = key_id
        self.sent, self.next_out, self.next_in, self.early = collections.OrderedDict(), 0, 0, {}
        self.acks, self.text, self.said_hello = [], b"", False
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self.settings["certificate"], self.settings["private_key"])
        if self.settings.get("client_ca"):
            context.verify_mode = ssl.CERT_REQUIRED
            context.load_verify_locations(self.settings["client_ca"])
        self.into, self.out = ssl.MemoryBIO(), ssl.MemoryBIO()
        self.tls = context.wrap_bio(self.into, self.out, server_side=True)
        self.is_secure = False

    def packet(self, opcode, payload=None, number=None):
        acks, self.acks = self.acks[:4], self.acks[4:]
        packet = bytes([opcode << 3 | self.key_id]) + self.own + bytes([len(acks)]) + \
            b"".join(struct.pack(">I", ack) for ack in acks) + (self.theirs if acks else b"")
        if number is not None:
            packet += struct.pack(">I", number) + payload
        return packet

    def send(self, opcode, payload=b""):
        packet = self.packet(opcode, payload, self.next_out)
        self.sent[self.next_out] = (opcode, payload)
        self.next_out += 1
        self.send_packet(self.wrap.close(packet))

    def flush(self):
        records = self.out.read()
        for start in range(0, len(records), 1100):
            self.send(CONTROL, records[start:start + 1100])
        while self.acks:
            self.send_packet(self.wrap.close(self.packet(ACK)))

    def repeat(self):
        for number, (opcode, payload) in list(self.sent.items()):
            self.send_packet(self.wrap.close(self.packet(opcode, payload, number)))

    def take_control(self, packet):
        opcode, key_id = packet[0] >> 3, packet[0] & 7
        count, rest = packet[9], packet[10:]
        for i in range(count):
            self.sent.pop(struct.unpack_from(">I", rest, 4 * i)[0], None)
        rest = rest[4 * count + (8 if count else 0):]
        if opcode == ACK or key_id != self.key_id:
            return
        number = struct.unpack_from(">I", rest)[0]
        if number not in self.acks:
            self.acks.append(number)
        self.early[number] = (opcode, rest[4:])
        while self.next_in in self.early:
            opcode, payload = self.early.pop(self.next_in)
            self.next_in += 1
            if opcode == CONTROL:
                self.into.write(payload)
        self.work()
        self.flush()

    def work(self):
        try:
            if not self.is_secure:
                self.tls.do_handshake()
                self.is_secure = True
            while True:
                self.text += self.tls.read(65536)
        except ssl.SSLWantReadError:
            pass
        if not self.said_hello and len(self.text) > 117:
            self.greet()
        while b"\0" in self.text and self.said_hello:
            message, _, self.text = self.text.partition(b"\0")
            if message == b"PUSH_REQUEST":
                print("asked", flush=True)
                self.answer()

    def take_string(self):
        size = struct.unpack_from(">H", self.text)[0]
        value, self.text = self.text[2:2 + size], self.text[2 + size:]
        return value.rstrip(b"\0").decode()

    def greet(self):
        secret, random1, random2 = self.text[5:53], self.text[53:85], self.text[85:117]
        self.text = self.text[117:]
        options, user, password, info = (self.take_string() for _ in range(4))
        print("login", json.dumps([options, user, password, info]), flush=True)
        own = os.urandom(64)
        reply = bytes(4) + b"\2" + own + b"\0\3V4\0"
        if not self.settings.get("brief"):
            reply += bytes(4) + b"\0\x0bIV_PROTO=2\0"
        self.tls.write(reply)
        master = prf(secret, b"OpenVPN master secret" + random1 + own[:32], 48)
        block = prf(master, b"OpenVPN key expansion" + random2 + own[32:] + self.theirs + self.own, 256)
        self.said_hello = True
        key = DataKey(block, self.settings["cipher"], self.settings.get("auth", "sha256"), self.key_id,
                      self.settings.get("peer_id"))
        self.previous, self.newest = self.newest, key
        self.keys[self.key_id] = key
        print("key", self.key_id, flush=True)
        if password not in (self.settings.get("password", ""), self.token):
            self.tls.write(b"AUTH_FAILED,your card has expired\0")
        elif self.key_id:
            self.token = f"token{self.key_id}"
            self.tls.write(f"PUSH_REPLY,auth-token {self.token}\0".encode())

    def answer(self):
        wait = self.settings.get("push_after", 0)
        if self.push_at is None:
            if wait:
                self.tls.write(b"AUTH_PENDING,timeout 30\0")
            self.push_at = time.monotonic() + wait
        if time.monotonic() >= self.push_at:
            self.push()

    def push(self):
        for part in self.settings["push"] * self.settings.get("times", 1):
            self.tls.write(b"PUSH_REPLY," + part.encode() + b"\0")
        self.push_at = float("inf")

    def soft_reset(self):
        self.begin_key(self.key_id % 7 + 1)
        self.send(SOFT_RESET)

    def open(self, packet):
        key = self.keys.get(packet[0] & 7)
        if not key:
            return None
        text = key.open(packet)
        if self.settings.get("compression"):
            assert text[0] == NOT_COMPRESSED
            text = text[1:]
        return None if text == PING else text

    def seal(self, packet):
        if self.settings.get("compression"):
            packed = compress(packet)
            packet = bytes([COMPRESSED]) + packed if len(packed) < len(packet) else \
                bytes([NOT_COMPRESSED]) + packet
        return self.newest.seal(packet) if self.newest else None


class Udp:
    def __init__(self, port, loss):
        self.socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        for option in (socket.SO_RCVBUF, socket.SO_SNDBUF):
            self.socket.setsockopt(socket.SOL_SOCKET, option, 8 << 20)
        self.socket.bind(("", port))
        self.socket.setblocking(False)
        self.loss, self.client = loss, None

    def fileno(self):
        return self.socket.fileno()

    def send(self, packet):
        if random.random() >= self.loss:
            self.socket.sendto(packet, self.client)

    def receive(self):
        for _ in range(64):
            try:
                packet, self.client = self.socket.recvfrom(65536)
            except BlockingIOError:
                return
            if random.random() >= self.loss:
                yield packet


class Tcp:
    def __init__(self, port):
        self.listener = socket.create_server(("", port))
        self.stream, self.data = None, b""

    def fileno(self):
        return (self.stream or self.listener).fileno()

    def send(self, packet):
        self.stream.sendall(struct.pack(">H", len(packet)) + packet)

    def receive(self):
        if not self.stream:
            self.stream, _ = self.listener.accept()
            return
        try:
            data = self.stream.recv(1 << 20)
        except ConnectionResetError:
            data = b""
        if not data:
            self.stream, self.data = None, b""
            return
        self.data += data
        at = 0
        while len(self.data) - at >= 2:
            size = struct.unpack_from(">H", self.data, at)[0]
            if len(self.data) - at - 2 < size:
                break
            yield self.data[at + 2:at + 2 + size]
            at += 2 + size
        self.data = self.data[at:]


def main():
    settings = json.loads(sys.argv[1])
    device = open_device(settings["device"], settings["addresses"], settings.get("mtu", 1500))
    way = Tcp(settings["port"]) if settings.get("tcp") else Udp(settings["port"], settings.get("loss", 0))
    client = None
    orders = []
    signal.signal(signal.SIGUSR1, lambda *_: orders.append("renew"))
    signal.signal(signal.SIGUSR2, lambda *_: orders.append("forget"))
    wrapped = bytes.fromhex(settings.get("wrapped_key", ""))
    repeat_at = time.monotonic() + 1
    print("ready", flush=True)
    while True:
        ready = select.select([way, device], [], [], 0.2)[0]
        for order in orders:
            if order == "forget":
                client = None
            elif client:
                client.soft_reset()
        orders.clear()
        if client and client.push_at and time.monotonic() >= client.push_at:
            client.push()
            client.flush()
        if client and not settings.get("tcp") and time.monotonic() > repeat_at:
            client.repeat()
            repeat_at = time.monotonic() + 1
        if way in ready:
            for packet in way.receive():
                opcode = packet[0] >> 3
                if opcode in (CLIENT, CLIENT_WITH_KEY):
                    if client and client.theirs == packet[1:9]:
                        continue
                    if opcode == CLIENT_WITH_KEY:
                        assert packet.endswith(wrapped)
                        packet = packet[:-len(wrapped)]
                    client = Client(settings, way.send, packet[1:9])
                    packet = client.wrap.open(packet)
                    if packet is None:
                        client = None
                        continue
                    print("client", flush=True)
                    client.next_in, client.acks = 1, [0]
                    client.send(SERVER)
                elif not client:
                    continue
                elif opcode in (DATA, DATA_WITH_PEER):
                    try:
                        text = client.open(packet)
                        if text:
                            os.write(device, text)
                    except (InvalidTag, OSError, ValueError):
                        pass
                else:
                    plain = client.wrap.open(packet)
                    if plain:
                        client.take_control(plain)
        if device in ready:
            for _ in range(64):
                try:
                    packet = os.read(device, 65536)
                except BlockingIOError:
                    break
                sealed = client.seal(packet) if client else None
                if sealed:
                    try:
                        way.send(sealed)
                    except BlockingIOError:
                        break


if __name__ == "__main__":
    main()
