"""HTTP/3 heads and frames for tests, over `quic_peer`. Heads leave as plain literals."""
from quic_peer import Reader, number, sized

CONTROL_STREAM = number(0) + number(4) + number(0)  # with settings that say nothing

NAMES = {0: ":authority", 1: ":path /", 2: "age 0", 4: "content-length 0", 15: ":method CONNECT",
         17: ":method GET", 18: ":method HEAD", 20: ":method POST", 22: ":scheme http",
         23: ":scheme https", 24: ":status 103", 25: ":status 200", 26: ":status 304", 27: ":status 404",
         28: ":status 503", 29: "accept */*", 30: "accept application/dns-message",
         31: "accept-encoding gzip, deflate, br", 32: "accept-ranges bytes",
         43: "content-encoding gzip", 44: "content-type application/dns-message", 10: "last-modified", 12: "location",
         6: "date", 65: ":status 206", 66: ":status 302", 67: ":status 400", 71: ":status 500",
         52: "content-type text/html; charset=utf-8", 53: "content-type text/plain",
         54: "content-type text/plain;charset=utf-8", 61: "x-content-type-options nosniff", 63: ":status 100",
         64: ":status 204", 68: ":status 403", 92: "server", 95: "user-agent"}

# Codes of one length follow each other in the order of their characters.
CODES = {}
_next, _last = 0, 5
for _length, _characters in ((5, "012aceiost"), (6, " %-./3456789=A_bdfghlmnpru"),
                             (7, ":BCDEFGHIJKLMNOPQRSTUVWYjkqvwxyz"), (8, "&*,;XZ"),
                             (10, '!"()?')):
    _next <<= _length - _last
    _last = _length
    for _character in _characters:
        CODES[f"{_next:0{_length}b}"] = _character
        _next += 1


def frame(kind, content):
    return number(kind) + number(len(content)) + content


def head(**fields):
    """A HEADERS frame; a leading underscore stands for a colon, others for hyphens."""
    def text(value, prefix, bits):
        data, most = str(value).encode(), (1 << bits) - 1
        if len(data) < most:
            return bytes([prefix | len(data)]) + data
        left, size = len(data) - most, b""
        while left > 127:
            size += bytes([left & 127 | 128])
            left >>= 7
        return bytes([prefix | most]) + size + bytes([left]) + data
    content = b"\0\0"
    for name, value in fields.items():
        name = ":" + name[1:] if name[0] == "_" else name.replace("_", "-")
        content += text(name, 0x20, 3) + text(value, 0, 7)
    return frame(1, content)


def _number(reader, first, bits):
    value = first & (1 << bits) - 1
    if value < (1 << bits) - 1:
        return value
    shift = 0
    while True:
        byte = reader.big(1)
        value += (byte & 127) << shift
        shift += 7
        if byte < 128:
            return value


def _text(reader, first, bits):
    data = reader.take(_number(reader, first, bits))
    if not first >> bits & 1:
        return data.decode()
    result, code = "", ""
    for bit in "".join(f"{byte:08b}" for byte in data):
        code += bit
        if code in CODES:
            result += CODES[code]
            code = ""
    return result


def read_head(content):
    reader, fields = Reader(content), {}
    reader.take(2)
    while reader:
        first = reader.big(1)
        if first & 0x80:
            entry = NAMES[_number(reader, first, 6)].split(" ", 1)
            fields[entry[0]] = entry[1]
        elif first & 0x40:
            name = NAMES[_number(reader, first, 4)].split(" ")[0]
            fields[name] = _text(reader, reader.big(1), 7)
        else:
            name = _text(reader, first, 3)
            fields[name] = _text(reader, reader.big(1), 7)
    return fields


def read_message(data):
    """The fields, with those behind the body, and the body of a whole request or answer."""
    reader, fields, body = Reader(data), {}, b""
    while reader:
        kind, content = reader.number(), reader.take(reader.number())
        if kind == 1:
            fields |= read_head(content)
        elif kind == 0:
            body += content
    return fields, body


def ask(connection, body=b"", **fields):
    """The fields and the body of the answer."""
    stream = connection.open()
    connection.send(stream, head(**fields) + (frame(0, body) if body else b""), end=True)
    return read_message(connection.receive(stream))


__all__ = ["CONTROL_STREAM", "ask", "frame", "head", "read_head", "read_message", "sized"]
