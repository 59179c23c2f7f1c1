"""mieru, both ends, over streams and datagrams. It shares no code with the core."""
import contextlib
import dataclasses
import functools
import hashlib
import io
import os
import queue
import random
import socket
import struct
import threading
import time

from cryptography.exceptions import InvalidTag
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms
from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305

from datagrams import ROOM
from protocols_test import receive

CLIENT, SERVER = 0, 1
OPEN, OPENED, CLOSE, CLOSED = 2, 3, 4, 5
DATA, ACKNOWLEDGEMENT, SPREAD = 6, 8, 10  # the server's are one higher
SESSION_HEAD, DATA_HEAD = ">BxIIIBHB14x", ">BBIIIIHBBHBIHB"
LARGEST = 1400  # of a datagram


def digest(data):
    return hashlib.sha256(data).digest()


@functools.lru_cache(1000)
def cipher(key, start):
    """XChaCha20-Poly1305 for nonces with this start."""
    stream = Cipher(algorithms.ChaCha20(key, start), None).encryptor().update(bytes(64))
    words, before = struct.unpack("<16I", stream), struct.unpack("<8I", b"expand 32-byte k" + start)
    return ChaCha20Poly1305(struct.pack("<8I", *(
        word - old & 0xffffffff for word, old in zip(words[:4] + words[12:], before))))


class Box:
    """The sealed blocks of one direction of a stream, or with a step of 0 those of a datagram."""

    def __init__(self, key, nonce, step):
        self.key, self.nonce, self.step = key, int.from_bytes(nonce, "big"), step

    def next(self):
        nonce = self.nonce.to_bytes(24, "big")
        self.nonce = (self.nonce + self.step) % (1 << 192)
        return cipher(self.key, nonce[:16]), bytes(4) + nonce[16:]

    def seal(self, data):
        key, nonce = self.next()
        return key.encrypt(nonce, data, b"")

    def open(self, data):
        key, nonce = self.next()
        return key.decrypt(nonce, data, b"")


class User:
    """`ahead` is how many seconds the clock is wrong."""

    def __init__(self, name, password, ahead=0):
        self.name, self.secret, self.ahead = name, digest(password + b"\0" + name), ahead

    def minute(self):
        return int(time.time() + self.ahead) // 60

    def key(self, windows=0):
        window = (int(time.time() + self.ahead) + 60) // 120 * 120 + windows * 120
        return hashlib.pbkdf2_hmac("sha256", self.secret, digest(struct.pack(">Q", window)), 64)

    def nonce(self):
        nonce = os.urandom(20)
        return nonce + digest(self.name + nonce[:16])[:4]

    def find_key(self, nonce, sealed):
        assert nonce == nonce[:20] + digest(self.name + nonce[:16])[:4], "no hint of the user"
        for key in map(self.key, (0, -1, 1)):
            with contextlib.suppress(InvalidTag):
                Box(key, nonce, 0).open(sealed)
                return key
        raise PermissionError("another password")


def places(mask, rotation, index):
    """Where the bits of a word go, the lowest first."""
    return turned_places(mask, ((rotation >> 4) - (rotation & 15)) * index % 64)


@functools.lru_cache(1000)
def turned_places(mask, turn):
    mask = mask << 32 | mask
    mask = mask << turn | mask >> 64 - turn
    return [i for i in range(64) if mask >> i & 1]


def spread(data, mode, mask, rotation):
    result = b""
    for i, at in enumerate(range(0, len(data), mode + 3)):
        value = int.from_bytes(data[at:at + mode + 3], "big")
        word = sum((value >> j & 1) << place for j, place in enumerate(places(mask, rotation, i)))
        result += struct.pack(">Q", word)
    return result


def gather(data, size, mode, mask, rotation):
    assert mask.bit_count() == 4 * (mode + 3) and len(data) == -(-size // (mode + 3)) * 8
    result, fillings = b"", set()
    for i, (word,) in enumerate(struct.iter_unpack(">Q", data)):
        length = min(mode + 3, size - len(result))
        used = places(mask, rotation, i)[:8 * length]
        result += sum((word >> place & 1) << j for j, place in enumerate(used)).to_bytes(length, "big")
        unused = (1 << 64) - 1 - sum(1 << place for place in used)
        fillings.add({0: 0, unused: 1}[word & unused])
    assert len(fillings) == 1
    return result


@dataclasses.dataclass
class Segment:
    kind: int
    session: int
    number: int
    payload: bytes = b""
    expected: int = 0
    window: int = 4096


def write(box, one, minute, room=255, mode=0):
    """`room` is for each padding."""
    before, after = (os.urandom(random.randrange(room + 1)) for _ in range(2))
    size, mask, rotation = len(one.payload), 0, 0
    if one.kind < DATA:
        head, before = struct.pack(SESSION_HEAD, one.kind, minute, one.session, one.number, 0, size,
                                   len(after)), b""
    else:
        kind, length = one.kind, size
        if mode and size:
            kind, length, rotation = kind + SPREAD - DATA, -(-size // (mode + 3)) * 8, 3
            mask = sum(1 << i for i in random.sample(range(32), 4 * (mode + 3)))
        head = struct.pack(DATA_HEAD, kind, mode if mask else 0, minute, one.session, one.number,
                           one.expected, one.window, 0, len(before), length, len(after), mask,
                           size if mask else 0, rotation)
    result = box.seal(head) + before
    if size:
        sealed = box.seal(one.payload)
        result += (spread(sealed[:-16], mode, mask, rotation) if mask else sealed[:-16]) + sealed[-16:]
    return result + after


def read(box, take, minute, sealed=None):
    """`take` gives as many bytes as it is asked for; `sealed` is the head when that was read."""
    head = box.open(sealed or take(48))
    if head[0] < DATA:
        kind, sent, session, number, status, size, after = struct.unpack(SESSION_HEAD, head)
        assert size <= 1024 and not status and not any(head[18:]), head
        before = length = mode = expected = window = 0
    else:
        (kind, mode, sent, session, number, expected, window, _, before, size, after, mask, length,
         rotation) = struct.unpack(DATA_HEAD, head)
        assert kind >= SPREAD or not mode and not any(head[25:]), head
    if abs(sent - minute) > 1:
        raise PermissionError("another time")
    take(before)
    payload = b""
    if size:
        payload = take(size)
        if kind >= SPREAD:
            payload, kind = gather(payload, length, mode, mask, rotation), kind - SPREAD + DATA
        payload = box.open(payload + take(16))
    take(after)
    return Segment(kind, session, number, payload, expected, window)


class Session:
    """With as much of a socket's methods as is needed."""

    def __init__(self, link, number):
        self.link, self.id, self.inbox, self.unread = link, number, queue.SimpleQueue(), b""
        self.sent = self.received = 0

    def recv(self, size):
        if not self.unread:
            self.unread = self.inbox.get(timeout=300)
            if not self.unread:
                self.inbox.put(b"")
        data, self.unread = self.unread[:size], self.unread[size:]
        return data

    def sendall(self, data):
        size = min(1 << 15, 8191 * (self.link.mode + 3))
        for i in range(0, len(data), size):
            self.send(DATA + self.link.role, data[i:i + size])

    def send(self, kind, payload=b""):
        with self.link.lock:
            self.link.transmit(Segment(kind, self.id, self.sent, payload))
            self.sent += 1

    def take(self, one):
        assert one.number == self.received, one
        self.received += 1
        if one.payload:
            self.inbox.put(one.payload)

    def close(self):
        if self.link.sessions.pop(self.id, None):
            self.send(CLOSE)
            self.end()

    def end(self):
        self.inbox.put(b"")


class Link:
    """`serve` is called with each session that the other side opens."""
    session_kind = Session

    def __init__(self, role, user, key, serve=None, mode=0):
        self.role, self.user, self.key, self.serve, self.mode = role, user, key, serve, mode
        self.sessions, self.ended, self.lock = {}, set(), threading.RLock()

    def open(self, payload=b""):
        session = self.session_kind(self, random.randrange(1, 1 << 32))
        self.sessions[session.id] = session
        session.send(OPEN, payload)
        return session

    def dispatch(self, one):
        session = self.sessions.get(one.session)
        if one.kind in (CLOSE, CLOSED):
            self.ended.add(one.session)
            if self.sessions.pop(one.session, None):
                if one.kind == CLOSE:
                    session.send(CLOSED)
                session.end()
            return
        assert one.kind in (OPENED - self.role, DATA + 1 - self.role, ACKNOWLEDGEMENT + 1 - self.role)
        if one.kind == OPEN and not session and one.session not in self.ended:
            session = self.sessions[one.session] = self.session_kind(self, one.session)
            session.take(one)
            session.send(OPENED)
            threading.Thread(target=self.serve, args=(session,), daemon=True).start()
        elif session:
            session.take(one)


class StreamLink(Link):
    def __init__(self, connection, role, user, key, **more):
        super().__init__(role, user, key, **more)
        self.connection, self.sending = connection, None

    @classmethod
    def connect(cls, port, user, **more):
        link = cls(socket.create_connection(("127.0.0.1", port)), CLIENT, user, user.key(), **more)
        threading.Thread(target=link.run, daemon=True).start()
        return link

    @classmethod
    def accept(cls, connection, user, **more):
        start = receive(connection, 72)
        key = user.find_key(start[:24], start[24:])
        cls(connection, SERVER, user, key, **more).run(start)

    def transmit(self, one):
        data = b""
        if not self.sending:
            data = self.user.nonce()
            self.sending = Box(self.key, data, 1)
        self.connection.sendall(data + write(self.sending, one, self.user.minute(), mode=self.mode))

    def take(self, size):
        data = receive(self.connection, size)
        if len(data) < size:
            raise ConnectionError("the other side has left")
        return data

    def run(self, start=b""):
        try:
            start = start or self.take(72)
            box, sealed = Box(self.key, start[:24], 1), start[24:]
            while True:
                self.dispatch(read(box, self.take, self.user.minute(), sealed))
                sealed = None
        except (ConnectionError, ValueError):
            for session in list(self.sessions.values()):
                session.end()


class PacketSession(Session):
    """Sends everything until it is acknowledged, and acknowledges everything."""

    def __init__(self, link, number):
        super().__init__(link, number)
        self.changed, self.waiting, self.early = threading.Condition(link.lock), {}, {}
        self.last_sent = time.monotonic()
        self.window, self.is_open = 16, link.role == SERVER
        threading.Thread(target=self.repeat, daemon=True).start()

    def sendall(self, data):
        size = (LARGEST - 88) // 8 * (self.link.mode + 3) if self.link.mode else LARGEST - 88
        for i in range(0, len(data), size):
            with self.changed:
                self.changed.wait_for(
                    lambda: self.is_open and len(self.waiting) < min(self.window, 64))
                self.send(DATA + self.link.role, data[i:i + size])

    def send(self, kind, payload=b""):
        with self.changed:
            one = Segment(kind, self.id, self.sent, payload)
            if kind not in (CLOSE, CLOSED):
                self.waiting[self.sent] = [one, time.monotonic()]
                self.sent += 1
            self.transmit(one)

    def transmit(self, one):
        one.expected, self.last_sent = self.received, time.monotonic()
        self.link.transmit(one)

    def acknowledge(self):
        self.transmit(Segment(ACKNOWLEDGEMENT + self.link.role, self.id, max(self.sent - 1, 0)))

    def repeat(self):
        with contextlib.suppress(OSError):
            while self.id not in self.link.ended:
                time.sleep(0.05)
                with self.changed:
                    now = time.monotonic()
                    for entry in list(self.waiting.values())[:4]:
                        if now > entry[1] + 0.3:
                            entry[1] = now
                            self.transmit(entry[0])
                    if self.is_open and now > self.last_sent + 5:
                        self.acknowledge()

    def take(self, one):
        with self.changed:
            if one.kind >= DATA:
                for number in [number for number in self.waiting if number < one.expected]:
                    del self.waiting[number]
                self.window = one.window
            self.is_open |= one.kind == OPENED
            self.changed.notify_all()
            if one.kind >= ACKNOWLEDGEMENT:
                return
            if one.number >= self.received:
                self.early[one.number] = one
            while next_one := self.early.pop(self.received, None):
                super().take(next_one)
            self.acknowledge()

    def close(self):
        with self.changed:
            self.changed.wait_for(lambda: not self.waiting or self.id in self.link.ended, 20)
        super().close()
        self.link.ended.add(self.id)


class PacketLink(Link):
    session_kind = PacketSession

    def __init__(self, line, address, role, user, key, **more):
        super().__init__(role, user, key, **more)
        self.line, self.address = line, address

    @classmethod
    def connect(cls, port, user, **more):
        link = cls(udp_socket(), ("127.0.0.1", port), CLIENT, user, user.key(), **more)
        threading.Thread(target=link.run, daemon=True).start()
        return link

    def transmit(self, one):
        nonce = self.user.nonce()
        room = 0 if self.mode else min(255, (LARGEST - 88 - len(one.payload)) // 2)
        self.line.sendto(nonce + write(Box(self.key, nonce, 0), one, self.user.minute(), room,
                                       self.mode), self.address)

    def take_datagram(self, data):
        assert len(data) <= LARGEST, len(data)
        rest = io.BytesIO(data[24:])
        one = read(Box(self.key, data[:24], 0), rest.read, self.user.minute())
        assert not rest.read()
        self.dispatch(one)

    def run(self):
        while data := self.line.recv(2048):
            self.take_datagram(data)


def serve_datagrams(line, user, serve, mode=0):
    """Until an empty one comes."""
    links = {}
    while True:
        data, address = line.recvfrom(2048)
        if not data:
            return
        if address not in links:
            try:
                key = user.find_key(data[:24], data[24:72])
            except PermissionError:
                continue
            links[address] = PacketLink(line, address, SERVER, user, key, serve=serve, mode=mode)
        links[address].take_datagram(data)


def udp_socket():
    line = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    line.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, ROOM)
    line.bind(("127.0.0.1", 0))
    return line


def relay(one, other):
    with contextlib.suppress(OSError):
        while data := one.recv(1 << 16):
            other.sendall(data)


def frame(address, data):
    data = bytes(3) + address + data
    return b"\0" + struct.pack(">H", len(data)) + data + b"\xff"


def read_frame(session):
    """The address, of IPv4, and what was sent."""
    head = receive(session, 3)
    if not head:
        return None, None
    data = receive(session, int.from_bytes(head[1:], "big") + 1)
    assert head[0] == 0 and data[:4] == b"\0\0\0\1" and data[-1] == 255, data
    return data[3:10], data[10:-1]


def proxy(session):
    """Serves a session as a node does. Its answer names a domain, as it may."""
    request = receive(session, 10)
    assert request[0] == 5 and request[2:8] == b"\0\1\x7f\0\0\1", request
    session.sendall(b"\5\0\0\3\4here\0\0")
    if request[1] == 1:
        with socket.create_connection(("127.0.0.1", int.from_bytes(request[8:], "big"))) as target:
            threading.Thread(target=lambda: (relay(target, session), session.close()),
                             daemon=True).start()
            relay(session, target)
            target.shutdown(socket.SHUT_RDWR)
        return
    with udp_socket() as line:

        def answer():
            with contextlib.suppress(OSError):
                while True:
                    data, (_, port) = line.recvfrom(65536)
                    session.sendall(frame(b"\1\x7f\0\0\1" + struct.pack(">H", port), data))

        threading.Thread(target=answer, daemon=True).start()
        while True:
            address, data = read_frame(session)
            if not address:
                return
            line.sendto(data, ("127.0.0.1", int.from_bytes(address[-2:], "big")))


def ask(link, port, command=1):
    """A session to a port of this machine, through a node."""
    session = link.open(b"\5" + bytes([command]) + b"\0\1\x7f\0\0\1" + struct.pack(">H", port))
    reply = receive(session, 10)
    assert reply[:4] == b"\5\0\0\1", reply
    return session
