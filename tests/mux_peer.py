"""A small peer for either end of a connection that carries many streams, which shares no code with
the core."""
import os
import struct

SMUX, YAMUX = 0, 1
OPEN, END, DATA, OTHER = "open", "end", "data", "other"
MARKER = b"mx.quillmont.invalid"


class Padding:
    """The first sixteen writes each way, on a socket."""

    def __init__(self, connection):
        self.connection = connection
        self.sent = self.received = 0
        self.buffer = b""

    def sendall(self, data):
        if self.sent < 16:
            self.sent += 1
            data = struct.pack(">HH", len(data), 300) + data + os.urandom(300)
        self.connection.sendall(data)

    def recv(self, size):
        if not self.buffer and self.received < 16:
            head = exactly(self.connection, 4)
            self.received += 1
            length, padding = struct.unpack(">HH", head)
            assert 256 <= padding < 768, padding
            self.buffer = exactly(self.connection, length)
            exactly(self.connection, padding)
        if not self.buffer:
            return self.connection.recv(size)
        data, self.buffer = self.buffer[:size], self.buffer[size:]
        return data


def exactly(connection, size):
    data = b""
    while len(data) < size:
        more = connection.recv(size - len(data))
        if not more:
            raise EOFError
        data += more
    return data


class Frames:
    """Streams by their numbers, in either framing."""

    def __init__(self, protocol, connection):
        self.protocol = protocol
        self.connection = connection

    def send(self, what, stream, data=b""):
        if self.protocol == SMUX:
            command = {OPEN: 0, END: 1, DATA: 2}[what]
            head = struct.pack("<BBHI", 1, command, len(data), stream)
        elif what == DATA:
            head = struct.pack(">BBHII", 0, 0, 0, stream, len(data))
        else:
            head = struct.pack(">BBHII", 0, 1, {OPEN: 1, END: 4}[what], stream, 0)
        self.connection.sendall(head + data)

    def receive(self):
        """What came, for which stream, and its data."""
        if self.protocol == SMUX:
            version, command, length, stream = struct.unpack("<BBHI", exactly(self.connection, 8))
            assert version == 1 and command < 3, (version, command)
            return ((OPEN, END, DATA)[command], stream, exactly(self.connection, length))
        _, kind, flags, stream, length = struct.unpack(">BBHII", exactly(self.connection, 12))
        if kind == 0:
            return DATA, stream, exactly(self.connection, length)
        what = OPEN if flags & 1 else END if flags & 12 else OTHER
        return (what if kind == 1 else OTHER), stream, b""
