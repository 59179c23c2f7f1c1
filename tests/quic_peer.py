"""A small QUIC of its own for tests: both ends, over loopback, where nothing is lost for good.

It shares no code with the core, so that a mistake which both ends of the core make shows. It knows
one cipher and one key exchange, sends nothing twice, and takes any certificate.
"""
import collections
import contextlib
import datetime
import hashlib
import hmac
import os
import socket
import threading
import time

from cryptography import x509
from cryptography.exceptions import InvalidTag
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec, x25519
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM

INITIAL, HANDSHAKE, DATA = range(3)
PATIENCE = 20


# Numbers and vectors.

def number(value):
    for form, size in enumerate((1, 2, 4, 8)):
        if value < 1 << (8 * size - 2):
            return (value | form << (8 * size - 2)).to_bytes(size, "big")
    raise ValueError(value)


def sized(data, size):
    return len(data).to_bytes(size, "big") + data


class Reader:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, count):
        part = self.data[self.at:self.at + count]
        if len(part) < count:
            raise EOFError
        self.at += count
        return part

    def big(self, size):
        return int.from_bytes(self.take(size), "big")

    def block(self, size):
        return self.take(self.big(size))

    def number(self):
        first = self.big(1)
        size = 1 << (first >> 6)
        return (first & 0x3f) << 8 * (size - 1) | self.big(size - 1)

    def rest(self):
        return self.take(len(self.data) - self.at)

    def __bool__(self):
        return self.at < len(self.data)


# Keys.

def extract(salt, secret):
    return hmac.digest(salt, secret, "sha256")


def expand(secret, label, context, size):
    info = size.to_bytes(2, "big") + sized(b"tls13 " + label, 1) + sized(context, 1)
    output, block = b"", b""
    while len(output) < size:
        block = hmac.digest(secret, block + info + bytes([len(output) // 32 + 1]), "sha256")
        output += block
    return output[:size]


def digest(data):
    return hashlib.sha256(data).digest()


class Keys:
    def __init__(self, secret):
        self.aead = AESGCM(expand(secret, b"quic key", b"", 16))
        self.iv = int.from_bytes(expand(secret, b"quic iv", b"", 12), "big")
        self.mask_key = algorithms.AES(expand(secret, b"quic hp", b"", 16))

    def mask(self, sample):
        return Cipher(self.mask_key, modes.ECB()).encryptor().update(sample)[:5]

    def nonce(self, packet):
        return (self.iv ^ packet).to_bytes(12, "big")


def initial_keys(connection_id):
    salt = bytes.fromhex("38762cf7f55934b34d179ae6a4c80cadccbb7f0a")
    secret = extract(salt, connection_id)
    return [Keys(expand(secret, b"%s in" % end, b"", 32)) for end in (b"client", b"server")]


def make_identity():
    key = ec.generate_private_key(ec.SECP256R1())
    name = x509.Name([x509.NameAttribute(x509.NameOID.COMMON_NAME, "peer")])
    now = datetime.datetime.utcnow()
    certificate = (x509.CertificateBuilder().subject_name(name).issuer_name(name)
                   .public_key(key.public_key()).serial_number(1)
                   .not_valid_before(now - datetime.timedelta(1))
                   .not_valid_after(now + datetime.timedelta(9)).sign(key, hashes.SHA256()))
    return key, certificate.public_bytes(serialization.Encoding.DER)


class Closed(Exception):
    """With the code and the reason that the other end gave."""


class Connection:
    """One end of a connection. A thread reads its packets; all calls may wait for those."""

    def __init__(self, send, alpn, first_id=None, name="example.test", patch_hello=None):
        self._send = send
        self.alpn = alpn
        self.is_server = first_id is not None
        self.id, self.peer_id = os.urandom(8), first_id or os.urandom(8)
        self._first_id = self.peer_id
        self._name = name
        self._changed = threading.Condition(threading.RLock())
        self._is_ready = False
        self.closed = None
        self._next_packet = [0, 0, 0]
        self._seen = [[], [], []]
        self._keys = [initial_keys(self.peer_id), None, None]  # client's, server's
        self._crypto = [[{}, 0, 0] for _ in range(3)]  # pieces, read so far, sent so far
        self._messages = b""
        self._transcript = b""
        self._streams = collections.defaultdict(lambda: [{}, 0, b"", None])
        self.given_up = {}  # streams that the other end reset or doesn't read
        self._sent = collections.Counter()
        self._next_stream = {False: self.is_server, True: 2 + self.is_server}
        self._datagrams = collections.deque()
        self.acknowledges = True
        self._new_streams = collections.deque()
        self._private = x25519.X25519PrivateKey.generate()
        self._patch_hello = patch_hello or (lambda hello: hello)
        self.certificate = None  # the message with the server's
        if not self.is_server:
            self._say(INITIAL, self._patch_hello(self._client_hello()))

    # What tests call.

    def wait(self, check):
        end = time.monotonic() + PATIENCE
        with self._changed:
            while not (result := check()):
                if self.closed:
                    raise Closed(*self.closed)
                if not self._changed.wait(end - time.monotonic()):
                    raise TimeoutError
            return result

    def open(self, one_way=False):
        stream = int(self._next_stream[one_way])
        self._next_stream[one_way] += 4
        return stream

    def send(self, stream, data=b"", end=False):
        with self._changed:
            for at in range(0, max(len(data), 1), 1100):
                part = data[at:at + 1100]
                is_last = end and at + 1100 >= len(data)
                self._send_frames(DATA, bytes([0x0e | is_last]) + number(stream) +
                                  number(self._sent[stream]) + number(len(part)) + part)
                self._sent[stream] += len(part)

    def receive(self, stream, size=None):
        """So many bytes, or all up to the end."""
        def check():
            data, end = self._streams[stream][2], self._streams[stream][3]
            if size is None:
                return end is not None and (data,)
            return len(data) >= size and (data[:size],)
        data = self.wait(check)[0]
        with self._changed:
            self._streams[stream][2] = self._streams[stream][2][len(data):]
        return data

    def receive_some(self, stream):
        """What is there, at least one byte; none at the end."""
        state = self._streams[stream]
        self.wait(lambda: state[2] or state[3] is not None)
        with self._changed:
            data, state[2] = state[2], b""
        return data

    def break_off(self, stream):
        with self._changed:
            self._send_frames(DATA, b"\4" + number(stream) + number(0) +
                              number(self._sent[stream]))

    def stop_reading(self, stream):
        with self._changed:
            self._send_frames(DATA, b"\5" + number(stream) + number(0))
        self.wait(lambda: stream in self.given_up)

    def accept(self):
        """The next stream that the other end has opened."""
        self.wait(lambda: self._new_streams)
        return self._new_streams.popleft()

    def send_datagram(self, data):
        with self._changed:
            self._send_frames(DATA, b"\x31" + number(len(data)) + data)

    def datagram(self):
        self.wait(lambda: self._datagrams)
        return self._datagrams.popleft()

    def say(self, frames, send=None):
        """Frames as they are; perhaps by another way, which is then the usual one."""
        with self._changed:
            self._send = send or self._send
            self._send_frames(DATA, frames)

    def close(self, code=0):
        with self._changed:
            if not self.closed and self._keys[DATA]:
                self._send_frames(DATA, b"\x1d" + number(code) + number(0))
            self.closed = self.closed or (code, "closed here")
            self._changed.notify_all()

    def why_closed(self):
        with contextlib.suppress(Closed):
            self.wait(lambda: False)
        return self.closed

    def export(self, label, context, size):
        secret = expand(self._exporter, label, digest(b""), 32)
        return expand(secret, b"exporter", digest(context), size)

    def wait_until_ready(self):
        self.wait(lambda: self._is_ready)

    # Packets.

    def take(self, datagram):
        with self._changed:
            packets = Reader(datagram)
            while packets and not self.closed:
                if not self._take_packet(packets):
                    break
            self._changed.notify_all()

    def _take_packet(self, packets):
        start = packets.at
        first = packets.big(1)
        space = DATA
        if first & 0x80:
            packets.take(4)
            packets.block(1)
            sender = packets.block(1)
            space = {0: INITIAL, 2: HANDSHAKE}.get(first >> 4 & 3)
            if space is None:
                return False
            if space == INITIAL:
                packets.take(packets.number())
            size = packets.number()
            self.peer_id = sender
        else:
            packets.take(8)
            size = len(packets.data) - packets.at
        at, end = packets.at, packets.at + size
        packets.at = end
        if not self._keys[space]:
            return True
        keys = self._keys[space][not self.is_server]
        mask = keys.mask(packets.data[at + 4:at + 20])
        first ^= mask[0] & (0x0f if first & 0x80 else 0x1f)
        length = (first & 3) + 1
        count = bytes(a ^ b for a, b in zip(packets.data[at:at + length], mask[1:]))
        head = bytes([first]) + packets.data[start + 1:at] + count
        packet = self._whole_number(space, int.from_bytes(count, "big"), 1 << 8 * length)
        try:
            plain = keys.aead.decrypt(keys.nonce(packet), packets.data[at + length:end], head)
        except InvalidTag:
            return True
        if not self._note(space, packet):
            return True
        if self._take_frames(space, Reader(plain)) and not self.closed:
            self._send_frames(space, b"")
        return True

    def _whole_number(self, space, low_part, window):
        expected = self._seen[space][0][1] + 1 if self._seen[space] else 0
        packet = expected & -window | low_part
        if packet + window // 2 <= expected:
            return packet + window
        return packet - window if packet > expected + window // 2 and packet >= window else packet

    def _note(self, space, packet):
        """False: it has come before."""
        ranges = self._seen[space]  # first and last, the highest first
        at = next((i for i, (low, _) in enumerate(ranges) if low <= packet + 1), len(ranges))
        if at < len(ranges) and ranges[at][0] <= packet <= ranges[at][1]:
            return False
        ranges.insert(at, [packet, packet])
        for i in (at, at, at - 1):  # what it touches
            if 0 <= i < len(ranges) - 1 and ranges[i][0] <= ranges[i + 1][1] + 1:
                ranges[i] = [min(ranges[i][0], ranges[i + 1][0]), max(ranges[i][1], ranges[i + 1][1])]
                del ranges[i + 1]
        return True

    def _acknowledgement(self, space):
        ranges = self._seen[space][:32]
        if not ranges or not self.acknowledges:
            return b""
        frame = (b"\2" + number(ranges[0][1]) + number(0) + number(len(ranges) - 1) +
                 number(ranges[0][1] - ranges[0][0]))
        for (above, _), (low, high) in zip(ranges, ranges[1:]):
            frame += number(above - high - 2) + number(high - low)
        return frame

    def _send_frames(self, space, frames):
        frames = self._acknowledgement(space) + frames
        packet = self._next_packet[space]
        self._next_packet[space] += 1
        count = packet.to_bytes(4, "big")
        if space == DATA:
            first, rest = 0x43, self.peer_id
            frames += bytes(max(0, 4 - len(frames)))
        else:
            first = 0xc3 | (0x20 if space == HANDSHAKE else 0)
            rest = b"\0\0\0\1" + sized(self.peer_id, 1) + sized(self.id, 1)
            if space == INITIAL:
                rest += b"\0"
                frames += bytes(max(0, 1170 - len(frames)))
            rest += (0x4000 | len(frames) + 20).to_bytes(2, "big")
        keys = self._keys[space][self.is_server]
        head = bytes([first]) + rest + count
        sealed = keys.aead.encrypt(keys.nonce(packet), frames, head)
        mask = keys.mask(sealed[:16])
        masked = bytes([first ^ mask[0] & (0x1f if space == DATA else 0x0f)]) + rest
        self._send(masked + bytes(a ^ b for a, b in zip(count, mask[1:])) + sealed)

    def _take_frames(self, space, frames):
        """Whether they want to be acknowledged."""
        wants_answer = False
        while frames:
            kind = frames.number()
            wants_answer |= kind not in (0, 2, 3, 0x1c, 0x1d)
            if kind in (2, 3):
                frames.number(), frames.number()
                for _ in range(2 * frames.number() + 1 + 3 * (kind == 3)):
                    frames.number()
            elif kind == 4:
                stream, code = frames.number(), frames.number()
                frames.number()
                self.given_up[stream] = code
            elif kind == 5:
                self.given_up[frames.number()] = frames.number()
            elif kind == 6:
                at = frames.number()
                self._take_crypto(space, at, frames.take(frames.number()))
            elif kind == 7:
                frames.take(frames.number())
            elif 8 <= kind <= 15:
                stream = frames.number()
                at = frames.number() if kind & 4 else 0
                data = frames.take(frames.number()) if kind & 2 else frames.rest()
                self._take_stream(stream, at, data, kind & 1)
            elif kind in (0x10, 0x12, 0x13, 0x14, 0x16, 0x17, 0x19):
                frames.number()
            elif kind in (0x11, 0x15):
                frames.number(), frames.number()
            elif kind == 0x18:
                frames.number(), frames.number(), frames.block(1), frames.take(16)
            elif kind == 0x1a:
                self._send_frames(space, b"\x1b" + frames.take(8))
            elif kind == 0x1b:
                frames.take(8)
            elif kind in (0x1c, 0x1d):
                code = frames.number()
                if kind == 0x1c:
                    frames.number()
                self.closed = code, frames.take(frames.number()).decode()
            elif kind in (0x30, 0x31):
                self._datagrams.append(frames.take(frames.number()) if kind & 1 else frames.rest())
            elif kind not in (0, 1, 0x1e):
                raise ValueError(f"frame {kind:#x}")
        return wants_answer

    def _take_stream(self, stream, at, data, is_last):
        if stream not in self._streams and stream % 2 != self.is_server:
            self._new_streams.append(stream)
        state = self._streams[stream]
        pieces = state[0]
        if len(data) >= len(pieces.get(at, (b"",))[0]):
            pieces[at] = data, is_last
        while (piece := next((p for p in pieces if p <= state[1]), None)) is not None:
            data, is_last = pieces.pop(piece)
            state[2] += data[state[1] - piece:]
            state[1] = max(state[1], piece + len(data))
            if is_last:
                state[3] = state[1]

    # The handshake.

    def _say(self, space, messages):
        self._transcript += messages
        for at in range(0, len(messages), 1000):
            part = messages[at:at + 1000]
            sent = self._crypto[space][2]
            self._crypto[space][2] += len(part)
            self._send_frames(space, b"\6" + number(sent) + number(len(part)) + part)

    def _take_crypto(self, space, at, data):
        state = self._crypto[space]
        state[0][at] = data
        while (piece := next((p for p in state[0] if p <= state[1]), None)) is not None:
            data = state[0].pop(piece)
            self._messages += data[state[1] - piece:]
            state[1] = max(state[1], piece + len(data))
        while len(self._messages) >= 4:
            size = 4 + int.from_bytes(self._messages[1:4], "big")
            if len(self._messages) < size:
                break
            message, self._messages = self._messages[:size], self._messages[size:]
            self._take_message(message)

    def _take_message(self, message):
        if self._is_ready:
            return
        kind = message[0]
        if kind == 20:
            end = b"client" if self.is_server else b"server"
            assert message[4:] == self._finished(end), "wrong Finished"
        self._transcript += message
        if kind == 11:
            self.certificate = message
        if kind == 1:
            self._answer_hello(Reader(message[4:]))
        elif kind == 2:
            hello = Reader(message[4:])
            hello.take(34), hello.block(1)
            assert hello.big(2) == 0x1301 and hello.big(1) == 0
            share = self._extensions(hello)[51]
            self._agree(share[4:])
        elif kind == 20 and not self.is_server:
            secrets = self._final_secrets()
            self._say(HANDSHAKE, b"\x14\0\0\x20" + self._finished(b"client"))
            self._keys[DATA] = [Keys(secret) for secret in secrets]
            self._is_ready = True
        elif kind == 20:
            self._is_ready = True
            self._send_frames(DATA, b"\x1e")

    @staticmethod
    def _extensions(hello):
        extensions, found = Reader(hello.block(2)), {}
        while extensions:
            kind = extensions.big(2)
            found[kind] = extensions.block(2)
        return found

    def _agree(self, share):
        shared = self._private.exchange(x25519.X25519PublicKey.from_public_bytes(share))
        early = extract(bytes(32), bytes(32))
        self._secret = extract(expand(early, b"derived", digest(b""), 32), shared)
        self._ends = {end: expand(self._secret, end[:1] + b" hs traffic",
                                  digest(self._transcript), 32) for end in (b"client", b"server")}
        self._keys[HANDSHAKE] = [Keys(self._ends[end]) for end in (b"client", b"server")]

    def _finished(self, end):
        key = expand(self._ends[end], b"finished", b"", 32)
        return hmac.digest(key, digest(self._transcript), "sha256")

    def _final_secrets(self):
        master = extract(expand(self._secret, b"derived", digest(b""), 32), bytes(32))
        seen = digest(self._transcript)
        self._exporter = expand(master, b"exp master", seen, 32)
        return [expand(master, end + b" ap traffic", seen, 32) for end in (b"c", b"s")]

    def _parameters(self):
        windows = {1: 60_000, 4: 1 << 30, 5: 1 << 29, 6: 1 << 29, 7: 1 << 29, 8: 1000, 9: 1000,
                   0x20: 1220}
        texts = {0x0f: self.id} | ({0: self._first_id} if self.is_server else {})
        texts |= {name: number(value) for name, value in windows.items()}
        return b"".join(number(name) + number(len(text)) + text for name, text in texts.items())

    @staticmethod
    def _pack(extensions):
        return sized(b"".join(kind.to_bytes(2, "big") + sized(content, 2)
                              for kind, content in extensions.items()), 2)

    def _share(self):
        public = self._private.public_key().public_bytes(
            serialization.Encoding.Raw, serialization.PublicFormat.Raw)
        return b"\0\x1d" + sized(public, 2)

    def _client_hello(self):
        extensions = {
            0: sized(b"\0" + sized(self._name.encode(), 2), 2), 10: b"\0\2\0\x1d",
            13: b"\0\4\4\3\x08\4", 16: sized(sized(self.alpn.encode(), 1), 2), 43: b"\2\3\4",
            51: sized(self._share(), 2), 0x39: self._parameters()}
        hello = (b"\3\3" + os.urandom(32) + b"\0" + b"\0\2\x13\1" + b"\1\0" +
                 self._pack(extensions))
        return b"\1" + sized(hello, 3)

    def _answer_hello(self, hello):
        hello.take(34), hello.block(1), hello.block(2), hello.block(1)
        shares = Reader(self._extensions(hello)[51][2:])
        found = {}
        while shares:
            group = shares.big(2)
            found[group] = shares.block(2)
        answer = (b"\3\3" + os.urandom(32) + b"\0\x13\1\0" +
                  self._pack({43: b"\3\4", 51: self._share()}))
        self._say(INITIAL, self._patch_hello(b"\2" + sized(answer, 3)))
        self._agree(found[0x1d])
        key, certificate = make_identity()
        extensions = self._pack({16: sized(sized(self.alpn.encode(), 1), 2),
                                 0x39: self._parameters()})
        chain = b"\0" + sized(sized(certificate, 3) + b"\0\0", 3)
        self.certificate = b"\x0b" + sized(chain, 3)
        self._say(HANDSHAKE, b"\x08" + sized(extensions, 3) + self.certificate)
        proof = key.sign(b" " * 64 + b"TLS 1.3, server CertificateVerify\0" +
                         digest(self._transcript), ec.ECDSA(hashes.SHA256()))
        self._say(HANDSHAKE, b"\x0f" + sized(b"\4\3" + sized(proof, 2), 3))
        self._say(HANDSHAKE, b"\x14\0\0\x20" + self._finished(b"server"))
        self._keys[DATA] = [Keys(secret) for secret in self._final_secrets()]


def _socket():
    result = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    result.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4 << 20)
    return result


@contextlib.contextmanager
def connect(port, alpn="h3", disguise=lambda data: data, undisguise=lambda data: data, waits=True,
            **options):
    """A connection to a server on this machine, its hands shaken unless nobody waits for it."""
    with _socket() as wire:
        wire.connect(("127.0.0.1", port))
        connection = Connection(lambda data: wire.send(disguise(data)), alpn, **options)

        def read():
            while data := undisguise(wire.recv(65536)):
                connection.take(data)

        thread = threading.Thread(target=read)
        thread.start()
        try:
            if waits:
                connection.wait_until_ready()
            yield connection
        finally:
            connection.close()
            wire.shutdown(socket.SHUT_RDWR)
            thread.join()


@contextlib.contextmanager
def listen(serve, alpn="h3", disguise=lambda data: data, undisguise=lambda data: data, **options):
    """A server that calls `serve(connection)` in a thread for each; gives its port."""
    with _socket() as wire:
        wire.bind(("127.0.0.1", 0))
        clients, threads = {}, []

        def run(connection):
            with contextlib.suppress(Closed, TimeoutError):
                connection.wait_until_ready()
                serve(connection)

        def read():
            while True:
                sealed, client = wire.recvfrom(65536)
                if not sealed:
                    return
                data = undisguise(sealed)
                if client not in clients:
                    if not data or data[0] & 0xf0 != 0xc0:
                        continue
                    clients[client] = Connection(
                        lambda answer, client=client: wire.sendto(disguise(answer), client), alpn,
                        first_id=Reader(data[5:]).block(1), **options)
                    threads.append(threading.Thread(target=run, args=(clients[client],)))
                    threads[-1].start()
                clients[client].take(data)

        reader = threading.Thread(target=read)
        reader.start()
        try:
            yield wire.getsockname()[1]
        finally:
            for connection in clients.values():
                connection.close()
            with _socket() as last:
                last.sendto(b"", wire.getsockname())
            for thread in [reader] + threads:
                thread.join()
