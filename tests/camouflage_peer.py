"""REALITY, JLS and ShadowTLS, both ends, over a small TLS 1.3. It shares no code with the core."""
import contextlib
import datetime
import hashlib
import hmac
import os
import socket
import threading
import time

from cryptography import x509
from cryptography.hazmat.primitives import hashes
from cryptography.hazmat.primitives.asymmetric import ec, ed25519
from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers.aead import AESGCM, ChaCha20Poly1305
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat

from primitives import ml_kem_seal
from protocols_test import receive

SUITES = {0x1301: ("sha256", AESGCM, 16), 0x1302: ("sha384", AESGCM, 32),
          0x1303: ("sha256", ChaCha20Poly1305, 32)}
CHANGE, ALERT, HANDSHAKE, DATA = 20, 21, 22, 23
HELLO, ANSWER, EXTENSIONS, CERTIFICATE, PROOF, FINISHED, KEY_UPDATE = 1, 2, 8, 11, 15, 20, 24
CURVE, HYBRID = 0x1d, 0x11ec


def number(value, size=2):
    return value.to_bytes(size, "big")


def block(data, size=2):
    return number(len(data), size) + data


def message(kind, body):
    return bytes([kind]) + block(body, 3)


def record(kind, body):
    return bytes([kind]) + b"\3\3" + block(body)


def read_record(connection):
    """Empty at the end."""
    head = receive(connection, 5)
    return head and head + receive(connection, int.from_bytes(head[3:], "big"))


def public_bytes(key):
    return key.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)


def mac(key, data, kind="sha256"):
    return hmac.digest(key, data, kind)


class Keys:
    """Of one direction."""

    def __init__(self, secret, suite):
        self.secret, self.suite, self.count = secret, suite, 0
        self.kind, cipher, size = SUITES[suite]
        self.cipher = cipher(self.expand(b"key", b"", size))
        self.start = int.from_bytes(self.expand(b"iv", b"", 12), "big")

    def expand(self, label, context=b"", size=None):
        size = size or len(self.secret)
        label = block(b"tls13 " + label, 1) + block(context, 1)
        return mac(self.secret, number(size) + label + b"\1", self.kind)[:size]

    def nonce(self):
        self.count += 1
        return number(self.start ^ self.count - 1, 12)

    def seal(self, kind, data):
        head = bytes([DATA]) + b"\3\3" + number(len(data) + 17)
        return head + self.cipher.encrypt(self.nonce(), data + bytes([kind]), head)

    def open(self, data):
        plain = self.cipher.decrypt(self.nonce(), data[5:], data[:5]).rstrip(b"\0")
        return plain[-1], plain[:-1]

    def next(self):
        return Keys(self.expand(b"traffic upd"), self.suite)


class Schedule:
    def __init__(self, suite, shared, messages):
        self.suite, self.kind, self.messages = suite, SUITES[suite][0], messages
        zeros = bytes(hashlib.new(self.kind).digest_size)
        empty = hashlib.new(self.kind).digest()
        early = Keys(mac(zeros, zeros, self.kind), suite)
        secret = Keys(mac(early.expand(b"derived", empty), shared, self.kind), suite)
        self.client, self.server = self.both(secret, b"hs")
        self.main = Keys(mac(secret.expand(b"derived", empty), zeros, self.kind), suite)

    def digest(self):
        return hashlib.new(self.kind, self.messages).digest()

    def both(self, secret, stage):
        return [Keys(secret.expand(side + stage + b" traffic", self.digest()), self.suite)
                for side in (b"c ", b"s ")]

    def finished(self, side):
        return message(FINISHED, mac(side.expand(b"finished"), self.digest(), self.kind))

    def signed(self):
        return 64 * b" " + b"TLS 1.3, server CertificateVerify\0" + self.digest()


class Secured:
    """A connection with TLS on it, as far as a socket's methods are needed."""

    def __init__(self, connection, sending, receiving):
        self.connection, self.sending, self.receiving = connection, sending, receiving
        self.unread, self.updates, self.lock = b"", 0, threading.Lock()

    def sendall(self, data):
        with self.lock:
            self.connection.sendall(b"".join(self.sending.seal(DATA, data[i:i + (1 << 14)])
                                             for i in range(0, len(data), 1 << 14)))

    def recv(self, size):
        while not self.unread:
            data = read_record(self.connection)
            if not data:
                raise ConnectionError("no word of the end")
            kind, data = self.receiving.open(data)
            if kind == ALERT:
                return b""
            if kind == DATA:
                self.unread = data
            elif data[0] == KEY_UPDATE:
                self.updates += 1
                self.receiving = self.receiving.next()
                if data[4]:
                    self.update_key(False)
        data, self.unread = self.unread[:size], self.unread[size:]
        return data

    def update_key(self, asks_too):
        with self.lock:
            self.connection.sendall(
                self.sending.seal(HANDSHAKE, message(KEY_UPDATE, bytes([asks_too]))))
            self.sending = self.sending.next()

    def shutdown(self, _):
        with self.lock:
            self.connection.sendall(self.sending.seal(ALERT, b"\1\0"))


class Hello:
    """The fields of a hello, or of the answer to one."""

    def __init__(self, data):
        self.data, self.random, self.session = data, data[6:38], data[39:71]
        at = 71
        if data[0] == HELLO:
            size = int.from_bytes(data[at:at + 2], "big")
            self.suites = [int.from_bytes(data[i:i + 2], "big")
                           for i in range(at + 2, at + 2 + size, 2)]
            at += 2 + size
        else:
            self.suites = [int.from_bytes(data[at:at + 2], "big")]
            at += 1
        self.extensions, at = {}, at + 4
        while at < len(data):
            kind, size = (int.from_bytes(data[i:i + 2], "big") for i in (at, at + 2))
            self.extensions[kind], at = data[at + 4:at + 4 + size], at + 4 + size

    def shares(self):
        found, left = {}, self.extensions[51][2 if self.data[0] == HELLO else 0:]
        while left:
            group, size = (int.from_bytes(left[i:i + 2], "big") for i in (0, 2))
            found[group], left = left[4:4 + size], left[4 + size:]
        return found


def extension(kind, body):
    return number(kind) + block(body)


def write_hello(name, random, key):
    """With an empty session."""
    extensions = (extension(0, block(b"\0" + block(name.encode()))) +
                  extension(10, block(number(CURVE))) + extension(13, b"\0\6\4\3\x08\4\x08\7") +
                  extension(16, block(b"\2h2")) + extension(43, b"\2\3\4") + extension(45, b"\1\1") +
                  extension(51, block(number(CURVE) + block(public_bytes(key)))))
    return message(HELLO, b"\3\3" + random + block(bytes(32), 1) +
                   block(b"\x13\1\x13\2\x13\3") + b"\1\0" + block(extensions))


def with_session(hello, session):
    return hello[:39] + session + hello[71:]


def finish_client(connection, hello, key, judge):
    """All that follows a hello. `judge` gets the answer, the certificate, what was signed and the
    signature."""
    data = read_record(connection)
    if data[:1] != bytes([HANDSHAKE]):
        raise ConnectionError("no answer")
    answer = Hello(data[5:])
    shared = key.exchange(X25519PublicKey.from_public_bytes(answer.shares()[CURVE]))
    schedule, left, seen = Schedule(answer.suites[0], shared, hello + answer.data), b"", {}
    while FINISHED not in seen:
        data = read_record(connection)
        if data[0] == CHANGE:
            continue
        left += schedule.server.open(data)[1]
        while len(left) >= 4 and len(left) >= (size := 4 + int.from_bytes(left[1:4], "big")):
            one, left = left[:size], left[size:]
            if one[0] == PROOF:
                certificate = seen[CERTIFICATE][11:]
                certificate = certificate[:int.from_bytes(seen[CERTIFICATE][8:11], "big")]
                judge(answer, certificate, schedule.signed(), one[8:])
            if one[0] == FINISHED:
                assert one == schedule.finished(schedule.server)
            seen[one[0]] = one
            schedule.messages += one
    connection.sendall(record(CHANGE, b"\1") +
                       schedule.client.seal(HANDSHAKE, schedule.finished(schedule.client)))
    return Secured(connection, *schedule.both(schedule.main, b"ap"))


def read_hello(connection):
    data = b""
    while len(data) < 4 or len(data) < 4 + int.from_bytes(data[1:4], "big"):
        data += read_record(connection)[5:]
    return Hello(data)


def answer_client(connection, hello, certificate, scheme, sign, stamp=lambda answer: answer,
                  extensions=b""):
    """The hybrid exchange goes first, as with most sites."""
    key, shares = X25519PrivateKey.generate(), hello.shares()
    group = HYBRID if HYBRID in shares else CURVE
    shared = key.exchange(X25519PublicKey.from_public_bytes(shares[group][-32:]))
    share = public_bytes(key)
    if group == HYBRID:
        secret, sealed = ml_kem_seal(shares[group][:1184])
        shared, share = secret + shared, sealed + share
    suite = next(one for one in hello.suites if one in SUITES)
    answer = stamp(message(ANSWER, b"\3\3" + os.urandom(32) + block(hello.session, 1) +
                           number(suite) + b"\0" + block(extension(51, number(group) + block(share)) +
                                                         extension(43, b"\3\4"))))
    schedule = Schedule(suite, shared, hello.data + answer)
    flight = record(HANDSHAKE, answer) + record(CHANGE, b"\1")
    for write in (lambda: message(EXTENSIONS, block(extensions)),
                  lambda: message(CERTIFICATE, b"\0" + block(block(certificate, 3) + b"\0\0", 3)),
                  lambda: message(PROOF, scheme + block(sign(schedule.signed()))),
                  lambda: schedule.finished(schedule.server)):
        one = write()
        flight += schedule.server.seal(HANDSHAKE, one)
        schedule.messages += one
    connection.sendall(flight)
    assert read_record(connection) == record(CHANGE, b"\1")  # as browsers do
    own = schedule.both(schedule.main, b"ap")
    kind, last = schedule.client.open(read_record(connection))
    assert (kind, last) == (HANDSHAKE, schedule.finished(schedule.client)), last
    return Secured(connection, *own[::-1])


def certify(key, digest):
    name, day = x509.Name([]), datetime.datetime(2020, 1, 1)
    return x509.CertificateBuilder(name, name, key.public_key(), 1, day, day.replace(year=2050)).sign(
        key, digest).public_bytes(Encoding.DER)


class Reality:
    """`key` is the server's private one at the server, its public one at a client."""

    def __init__(self, key, short_id):
        self.key, self.short_id = key, short_id.ljust(8, b"\0")

    @staticmethod
    def agree(own, other, random):
        shared = own.exchange(X25519PublicKey.from_public_bytes(other))
        return mac(mac(random[:20], shared), b"REALITY\1")

    def connect(self, connection, name):
        key, random = X25519PrivateKey.generate(), os.urandom(32)
        hello = write_hello(name, random, key)
        secret = self.agree(key, self.key, random)
        note = b"\1\x08\2\0" + number(int(time.time()), 4) + self.short_id
        hello = with_session(hello, AESGCM(secret).encrypt(random[20:], note, hello))

        def judge(_, certificate, signed, signature):
            at = certificate.find(b"\6\3\x2b\x65\x70\3\x21\0") + 8
            own = certificate[at:at + 32]
            if certificate[-64:] != mac(secret, own, "sha512"):
                raise PermissionError("the site itself")
            ed25519.Ed25519PublicKey.from_public_bytes(own).verify(signature, signed)

        connection.sendall(record(HANDSHAKE, hello))
        return finish_client(connection, hello, key, judge)

    def accept(self, connection):
        hello = read_hello(connection)
        secret = self.agree(self.key, hello.shares()[CURVE], hello.random)
        note = AESGCM(secret).decrypt(hello.random[20:], hello.session,
                                      with_session(hello.data, bytes(32)))
        assert note[8:] == self.short_id and abs(int.from_bytes(note[4:8], "big") - time.time()) < 30
        key = ed25519.Ed25519PrivateKey.generate()
        certificate = certify(key, None)[:-64] + mac(secret, public_bytes(key), "sha512")
        return answer_client(connection, hello, certificate, b"\x08\7", key.sign)


class Jls:
    def __init__(self, name, password, protocol=None):
        self.name, self.password = name, password
        self.extensions = extension(16, block(block(protocol, 1))) if protocol else b""

    def seal(self, data):
        """The cipher and its start for the random bytes of this message."""
        blank = data[:6] + bytes(32) + data[38:]
        return (AESGCM(hashlib.sha256(self.password + blank).digest()),
                hashlib.sha256(self.name + blank).digest())

    def stamp(self, data):
        cipher, start = self.seal(data)
        return data[:6] + cipher.encrypt(start, os.urandom(16), b"") + data[38:]

    def check(self, data):
        cipher, start = self.seal(data)
        cipher.decrypt(start, data[6:38], b"")

    def connect(self, connection, name):
        key = X25519PrivateKey.generate()
        hello = self.stamp(with_session(write_hello(name, bytes(32), key), os.urandom(32)))
        connection.sendall(record(HANDSHAKE, hello))
        return finish_client(connection, hello, key, lambda answer, *_: self.check(answer.data))

    def accept(self, connection):
        hello = read_hello(connection)
        self.check(hello.data)
        key = ec.generate_private_key(ec.SECP256R1())
        return answer_client(connection, hello, certify(key, hashes.SHA256()), b"\4\3",
                             lambda data: key.sign(data, ec.ECDSA(hashes.SHA256())), self.stamp,
                             self.extensions)


def xor(data, key):
    key = (key * (len(data) // len(key) + 1))[:len(data)]
    return number(int.from_bytes(data, "big") ^ int.from_bytes(key, "big"), len(data))


class Tagged:
    """The records of ShadowTLS after its handshake. Those of the site may still come before them."""

    def __init__(self, connection, sending, receiving, of_site=None):
        self.connection, self.sending, self.receiving = connection, sending, receiving
        self.of_site, self.unread = of_site, b""

    def sendall(self, data):
        for i in range(0, len(data), 1 << 14):
            self.connection.sendall(record(DATA, tag(self.sending, data[i:i + (1 << 14)], True)))

    def recv(self, size):
        while not self.unread:
            data = read_record(self.connection)
            if data[:1] != bytes([DATA]):
                return b""
            if self.of_site and tag(late := self.of_site.copy(), data[9:]) == data[5:]:
                self.of_site = late
                continue
            self.of_site = None
            assert tag(self.receiving, data[9:], True) == data[5:]
            self.unread = data[9:]
        data, self.unread = self.unread[:size], self.unread[size:]
        return data

    def shutdown(self, how):
        self.connection.shutdown(how)


def tag(running, data, is_fed=False):
    running.update(data)
    own = running.digest()[:4]
    if is_fed:
        running.update(own)
    return own + data


class ShadowTls:
    """Version 3; the server shows the site at this port."""

    def __init__(self, password, site=None):
        self.password, self.site = password, site

    def mac(self, *data):
        return hmac.new(self.password, b"".join(data), "sha1")

    def proof(self, hello):
        return self.mac(hello[:67], bytes(4), hello[71:]).digest()[:4]

    def connect(self, connection, name):
        key = X25519PrivateKey.generate()
        hello = with_session(write_hello(name, os.urandom(32), key), os.urandom(28) + bytes(4))
        hello = hello[:67] + self.proof(hello) + hello[71:]
        peer = self

        class Unmasked:
            """What the site has sent."""
            unread = random = b""

            def recv(self, size):
                if not self.unread:
                    data = read_record(connection)
                    if data[0] == HANDSHAKE:
                        self.random = data[11:43]
                        self.mac = peer.mac(self.random)
                        self.key = hashlib.sha256(peer.password + self.random).digest()
                    elif data[0] == DATA:
                        assert tag(self.mac, data[9:]) == data[5:]
                        data = record(DATA, xor(data[9:], self.key))
                    self.unread = data
                data, self.unread = self.unread[:size], self.unread[size:]
                return data

            sendall = connection.sendall

        site = Unmasked()
        site.sendall(record(HANDSHAKE, hello))
        finish_client(site, hello, key, lambda *_: None)
        return Tagged(connection, self.mac(site.random, b"C"), self.mac(site.random, b"S"), site.mac)

    def accept(self, connection):
        hello = read_record(connection)
        assert hello[72:76] == self.proof(hello[5:])
        site = socket.create_connection(("127.0.0.1", self.site))
        site.sendall(hello)
        answer = read_record(site)
        connection.sendall(answer)
        random, lock = answer[11:43], threading.Lock()
        key, running = hashlib.sha256(self.password + random).digest(), self.mac(random)

        def pass_on():
            with contextlib.suppress(OSError):
                while data := read_record(site):
                    with lock:
                        if site.fileno() < 0:
                            return
                        if data[0] == DATA:
                            data = record(DATA, tag(running, xor(data[5:], key)))
                        connection.sendall(data)

        threading.Thread(target=pass_on, daemon=True).start()
        while data := read_record(connection):
            receiving = self.mac(random, b"C")
            if data[0] == DATA and tag(receiving, data[9:], True) == data[5:]:
                with lock:
                    site.close()
                own = Tagged(connection, self.mac(random, b"S"), receiving)
                own.unread = data[9:]
                return own
            site.sendall(data)
        raise ConnectionError("the client has left")
