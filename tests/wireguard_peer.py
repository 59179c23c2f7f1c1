"""A WireGuard server for one client, written for the tests, with a real network device behind it.

As a program: reads its settings as JSON from its first argument and says "ready"; each line that it
prints afterwards is a handshake that it has answered. SIGUSR1 makes it forget all keys.
"""
import hashlib
import hmac
import json
import os
import random
import select
import signal
import socket
import struct
import sys
import time

from cryptography.exceptions import InvalidTag
from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms
from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat

from network_device import open_device

SIZES = (148, 92, 64)
FIRST_CHAIN = bytes.fromhex("60e26daef327efc02ec335e2a025d2d016eb4206f87277f52d38d1988b78cd36")
FIRST_HASH = bytes.fromhex("2211b361081ac566691243db458ad5322d9c6c662293e8b70ee19c65ba079ef3")


def blake(*data):
    return hashlib.blake2s(b"".join(data)).digest()


def mark(key, data):
    return hashlib.blake2s(data, digest_size=16, key=key).digest()


def derive(chain, secret, count):
    root = hmac.digest(chain, secret, hashlib.blake2s)
    keys = [b""]
    for number in range(1, count + 1):
        keys.append(hmac.digest(root, keys[-1] + bytes([number]), hashlib.blake2s))
    return keys[1:]


def public(key):
    return key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)


def nonce(number):
    return bytes(4) + struct.pack("<Q", number)


class Disguise:
    """Random bytes in front, other numbers for the types, and a mask over the head."""

    def __init__(self, prefix=(0,) * 4, headers=((1, 1), (2, 2), (3, 3), (4, 4)), key=None,
                 trailers=False, last=True):
        self.prefix, self.headers, self.trailers, self.last = prefix, headers, trailers, last
        self.key = bytes.fromhex(key) if key else None

    def mask(self, kind, datagram):
        start, size = self.prefix[kind], 16 if kind == 3 else SIZES[kind]
        if not self.key:
            return datagram
        stream = Cipher(algorithms.ChaCha20(self.key, bytes(4) + datagram[:12]), None).encryptor()
        masked = stream.update(datagram[start:start + size])
        return datagram[:start] + masked + datagram[start + size:]

    def type(self, kind):
        least, most = self.headers[kind]
        return struct.pack("<I", random.randint(least, most if self.last else max(least, most - 1)))

    def close(self, kind, message):
        datagram = random.randbytes(self.prefix[kind]) + message
        if self.trailers and kind != 3:
            datagram += random.randbytes(random.randrange(60))
        return self.mask(kind, datagram)

    def find(self, datagram):
        for kind in (0, 1, 3):
            start = self.prefix[kind]
            size = len(datagram) - start
            fits = size >= 32 if kind == 3 else size == SIZES[kind] or self.trailers and size > SIZES[kind]
            if not fits:
                continue
            plain = self.mask(kind, datagram)
            least, most = self.headers[kind]
            if least <= struct.unpack_from("<I", plain, start)[0] <= most:
                return kind, plain[start:] if kind == 3 else plain[start:start + SIZES[kind]]
        return None, b""


class Peer:
    def __init__(self, key, client, preshared=bytes(32), reserved=bytes(3), disguise=None):
        self.key = X25519PrivateKey.from_private_bytes(key)
        self.client, self.preshared, self.reserved = client, preshared, reserved
        self.disguise = Disguise(**disguise) if disguise else Disguise()
        self.is_plain = disguise is None
        self.keys = {}  # by our number: when it began, the client's number, both keys
        self.newest = None
        self.address = None
        self.counter = 0

    def answer(self, message, address):
        """To a first message: the response."""
        own = public(self.key)
        if mark(blake(b"mac1----", own), message[:-32]) != message[-32:-16]:
            return None
        number, ephemeral = message[4:8], message[8:40]
        chain = FIRST_CHAIN
        said = blake(blake(FIRST_HASH, own), ephemeral)
        chain, = derive(chain, ephemeral, 1)
        theirs = X25519PublicKey.from_public_bytes(ephemeral)
        chain, key = derive(chain, self.key.exchange(theirs), 2)
        client = ChaCha20Poly1305(key).decrypt(bytes(12), message[40:88], said)
        if client != self.client:
            return None
        said = blake(said, message[40:88])
        static = X25519PublicKey.from_public_bytes(client)
        chain, key = derive(chain, self.key.exchange(static), 2)
        ChaCha20Poly1305(key).decrypt(bytes(12), message[88:116], said)
        said = blake(said, message[88:116])

        fresh = X25519PrivateKey.generate()
        said = blake(said, public(fresh))
        chain, = derive(chain, public(fresh), 1)
        chain, = derive(chain, fresh.exchange(theirs), 1)
        chain, = derive(chain, fresh.exchange(static), 1)
        chain, mixed, key = derive(chain, self.preshared, 3)
        said = blake(said, mixed)
        receiving, sending = derive(chain, b"", 2)
        mine = random.randbytes(4)
        self.keys[mine] = [time.monotonic(), number, ChaCha20Poly1305(receiving),
                           ChaCha20Poly1305(sending), 0]
        self.address = address
        response = self.disguise.type(1) + mine + number + public(fresh) + \
            ChaCha20Poly1305(key).encrypt(bytes(12), b"", said)
        response += mark(blake(b"mac1----", client), response) + bytes(16)
        return self.with_reserved(self.disguise.close(1, response))

    def with_reserved(self, datagram):
        return datagram[:1] + self.reserved + datagram[4:] if self.is_plain else datagram

    def open(self, datagram, address):
        """The packet in it, and what to answer."""
        if self.is_plain:
            if datagram[1:4] != self.reserved:
                return None, None
            datagram = datagram[:1] + bytes(3) + datagram[4:]
        kind, message = self.disguise.find(datagram)
        if kind == 0:
            return None, self.answer(message, address)
        if kind != 3 or message[4:8] not in self.keys:
            return None, None
        keys = self.keys[message[4:8]]
        if time.monotonic() - keys[0] > 180:
            return None, None
        packet = keys[2].decrypt(bytes(4) + message[8:16], message[16:], None)
        self.address = address
        if self.newest is not keys and (not self.newest or keys[0] > self.newest[0]):
            self.newest = keys
        return packet, None

    def seal(self, packet):
        keys = self.newest
        if not keys or time.monotonic() - keys[0] > 180:
            return None
        message = self.disguise.type(3) + keys[1] + struct.pack("<Q", keys[4]) + \
            keys[3].encrypt(nonce(keys[4]), packet + bytes(-len(packet) % 16), None)
        keys[4] += 1
        return self.with_reserved(self.disguise.close(3, message))


def main():
    settings = json.loads(sys.argv[1])
    peer = Peer(*(bytes.fromhex(settings[name]) for name in ("key", "client", "preshared", "reserved")),
                settings.get("disguise"))
    device = open_device(settings["device"], settings["addresses"], settings.get("mtu", 1408))
    server = socket.socket(socket.AF_INET6, socket.SOCK_DGRAM)
    server.setsockopt(socket.IPPROTO_IPV6, socket.IPV6_V6ONLY, 0)
    for option in (socket.SO_RCVBUF, socket.SO_SNDBUF):
        server.setsockopt(socket.SOL_SOCKET, option, 8 << 20)
    server.bind(("::", settings["port"]))
    server.setblocking(False)
    loss = settings.get("loss", 0)

    def forget(*_):
        peer.keys.clear()
        peer.newest = None

    signal.signal(signal.SIGUSR1, forget)
    print("ready", flush=True)
    while True:
        for ready in select.select([server, device], [], [])[0]:
            for _ in range(64):
                try:
                    if ready is server:
                        datagram, address = server.recvfrom(65536)
                        if random.random() < loss:
                            continue
                        packet, answer = peer.open(datagram, address)
                        if packet:
                            os.write(device, packet)
                        if answer:
                            print("handshake", address[0], address[1], flush=True)
                            server.sendto(answer, address)
                    else:
                        datagram = peer.seal(os.read(device, 65536))
                        if datagram and random.random() >= loss:
                            server.sendto(datagram, peer.address)
                except BlockingIOError:
                    break
                except (InvalidTag, OSError, ValueError):
                    continue


if __name__ == "__main__":
    main()
