"""A small SSH server that shares no code with the core, for what OpenSSH's doesn't do here: the newest
key exchange, and lies."""
import hashlib
import os
import struct

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey
from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers.aead import AESGCM

from camouflage_peer import public_bytes
from mux_peer import exactly
from primitives import ml_kem_seal

NAME = b"SSH-2.0-peer"
LISTS = (b"mlkem768x25519-sha256,kex-strict-s-v00@openssh.com", b"ssh-ed25519",
         *2 * (b"aes256-gcm@openssh.com",), *2 * (b"",), *2 * (b"none",), *2 * (b"",))
IGNORE, SERVICE, KEXINIT, NEWKEYS = 2, 5, 20, 21


def text(data):
    return struct.pack(">I", len(data)) + data


def split(data):
    """The texts that the data is made of."""
    texts = []
    while data:
        size = int.from_bytes(data[:4], "big")
        texts.append(data[4:4 + size])
        data = data[4 + size:]
    return texts


class Direction:
    def __init__(self):
        self.key = None

    def use(self, key, nonce):
        self.key, self.nonce = AESGCM(key), int.from_bytes(nonce, "big")

    def next_nonce(self):
        self.nonce += 1
        return (self.nonce - 1).to_bytes(12, "big")


class Peer:
    """`lie` says where this server doesn't keep to the rules."""

    def __init__(self, connection, lie=None):
        self.connection, self.lie = connection, lie
        self.out, self.incoming = Direction(), Direction()
        self.host_key = Ed25519PrivateKey.generate()

    def send(self, message):
        block, extra = (16, 0) if self.out.key else (8, 4)
        padding = block - (1 + extra + len(message)) % block
        padding += block if padding < 4 else 0
        packet = bytes([padding]) + message + bytes(padding)
        length = struct.pack(">I", len(packet))
        if self.out.key:
            packet = self.out.key.encrypt(self.out.next_nonce(), packet, length)
        self.connection.sendall(length + packet)

    def receive(self):
        length = exactly(self.connection, 4)
        size = int.from_bytes(length, "big")
        if self.incoming.key:
            packet = exactly(self.connection, size + 16)
            packet = self.incoming.key.decrypt(self.incoming.next_nonce(), packet, length)
        else:
            packet = exactly(self.connection, size)
        return packet[1:len(packet) - packet[0]]

    def agree(self):
        self.connection.sendall(b"Welcome to a test\r\n" + NAME + b"\r\n")
        client_name = b""
        while not client_name.endswith(b"\r\n"):
            client_name += exactly(self.connection, 1)
        if self.lie == "early word":
            self.send(bytes([IGNORE]) + text(b"?"))
        proposal = bytes([KEXINIT]) + os.urandom(16) + b"".join(map(text, LISTS)) + bytes(5)
        self.send(proposal)
        client_proposal = self.receive()
        offer, = split(self.receive()[1:])
        assert len(offer) == 1184 + 32
        own = X25519PrivateKey.generate()
        secret, sealed = ml_kem_seal(offer[:1184])
        answer = sealed + public_bytes(own)
        shared = text(hashlib.sha256(
            secret + own.exchange(X25519PublicKey.from_public_bytes(offer[1184:]))).digest())
        host_key = text(b"ssh-ed25519") + text(public_bytes(self.host_key))
        digest = hashlib.sha256(b"".join(map(text, (
            client_name[:-2], NAME, client_proposal, proposal, host_key, offer, answer))) + shared).digest()
        signed = digest if self.lie != "other signature" else bytes(32)
        signature = text(b"ssh-ed25519") + text(self.host_key.sign(signed))
        if self.lie == "word between":
            self.send(bytes([IGNORE]) + text(b"?"))
        self.send(b"\x1f" + text(host_key) + text(answer) + text(signature))
        self.send(bytes([NEWKEYS]))

        def key(letter, size):
            return hashlib.sha256(shared + digest + letter + digest).digest()[:size]

        self.out.use(key(b"D", 32), key(b"B", 12))
        assert self.receive() == bytes([NEWKEYS])
        self.incoming.use(key(b"C", 32), key(b"A", 12))

    def serve(self):
        """Lets everybody in and greets once."""
        self.agree()
        assert self.receive() == bytes([SERVICE]) + text(b"ssh-userauth")
        self.send(b"\6" + text(b"ssh-userauth"))
        assert split(self.receive()[1:])[2] == b"none"
        self.send(b"\x34")
        opened = self.receive()
        assert opened.startswith(b"\x5a" + text(b"direct-tcpip"))
        channel = opened[17:21]
        self.send(b"\x5b" + channel + bytes(4) + struct.pack(">II", 1 << 20, 1 << 15))
        self.send(b"\x5e" + channel + text(b"welcome"))
        if self.lie == "half an answer":
            return
        self.send(b"\x60" + channel)
        while self.receive()[:1] != b"\x61":
            pass
