"""A web server that opens tunnels, some of them with padding, written for the tests."""
import collections
import re
import select
import socket
import ssl
import struct

import h2.config
import h2.connection
import h2.errors
import h2.events
import h2.settings

DATAGRAMS = {"u1.quillmont.invalid:0": 0, "udp-2.quillmont.invalid:0": 8}  # with a request so long


class Padding:
    """Of the first eight frames each way."""

    def __init__(self):
        self.sent = self.received = 0
        self.buffer = b""
        self.frames = []  # the payloads and the paddings that came

    def wrap(self, data):
        if self.sent == 8 or not data:
            return data
        self.sent += 1
        if self.sent == 3:  # a frame may hold nothing but padding
            return struct.pack(">HB", 0, 9) + bytes(9) + self.wrap(data)
        return struct.pack(">HB", len(data), 200) + data + bytes(200)

    def unwrap(self, data):
        self.buffer += data
        payload = b""
        while self.received < 8 and len(self.buffer) >= 3:
            size, padding = struct.unpack(">HB", self.buffer[:3])
            if len(self.buffer) < 3 + size + padding:
                return payload
            assert self.buffer[3 + size:3 + size + padding] == bytes(padding)
            payload += self.buffer[3:3 + size]
            self.buffer = self.buffer[3 + size + padding:]
            self.received += 1
            self.frames.append((size, padding))
        if self.received == 8:
            payload, self.buffer = payload + self.buffer, b""
        return payload


class Datagrams:
    """In place of a socket to the destination."""

    def __init__(self, request):
        self.socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4 << 20)
        self.left, self.buffer = request, b""

    def fileno(self):
        return self.socket.fileno()

    def sendall(self, data):
        self.buffer += data
        if self.left and len(self.buffer) >= self.left:
            assert self.buffer[:2] == b"\0\1"
            self.buffer, self.left = self.buffer[self.left:], 0
        while not self.left and len(self.buffer) >= 9:
            kind, ip, port, size = struct.unpack(">B4sHH", self.buffer[:9])
            assert kind == 0
            if len(self.buffer) < 9 + size:
                return
            self.socket.sendto(self.buffer[9:9 + size], (socket.inet_ntoa(ip), port))
            self.buffer = self.buffer[9 + size:]

    def recv(self, _):
        data, (host, port) = self.socket.recvfrom(65535)
        return struct.pack(">B4sHH", 0, socket.inet_aton(host), port, len(data)) + data

    def shutdown(self, _):
        pass

    def close(self):
        self.socket.close()


class Tunnel:
    def __init__(self, target, padding):
        self.target, self.padding = target, padding
        self.unsent, self.has_ended = b"", False
        self.is_answered = False

    def fileno(self):
        return self.target.fileno()


class Server:
    """What is asked of it stands in `requests`; `refusals` says how many of the next ones it doesn't
    look at."""

    def __init__(self, answer, certificate=None, key=None):
        self.answer = answer  # the fields beside the status; the padding follows them
        self.status = 200
        self.requests, self.streams, self.refusals = [], [], 0
        self.answers_late = False  # only when data have come
        self.paddings = []
        self.most_tunnels = 100  # in one connection
        self.context = None
        if certificate:
            self.context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            self.context.load_cert_chain(certificate, key)
            self.context.set_alpn_protocols(["h2"])

    def serve(self, connection):
        """For `tcp_server`."""
        if self.context:
            connection = self.context.wrap_socket(connection, server_side=True)
        self.streams.append(connection)
        Connection(self, connection).run()


class Connection:
    def __init__(self, server, stream):
        self.server, self.stream = server, stream
        self.http = h2.connection.H2Connection(h2.config.H2Configuration(
            client_side=False, header_encoding="utf-8", validate_inbound_headers=False))
        self.http.initiate_connection()
        self.http.update_settings(
            {h2.settings.SettingCodes.MAX_CONCURRENT_STREAMS: server.most_tunnels})
        self.http.increment_flow_control_window(1 << 30)
        self.tunnels = collections.OrderedDict()

    def run(self):
        self.flush()
        while True:
            readable = [tunnel for tunnel in self.tunnels.values()
                        if tunnel.is_answered and not tunnel.has_ended and len(tunnel.unsent) < 1 << 18]
            is_pending = isinstance(self.stream, ssl.SSLSocket) and self.stream.pending()
            ready = [self.stream] if is_pending else select.select([self.stream, *readable], [], [])[0]
            for one in ready:
                if one is self.stream:
                    data = self.stream.recv(1 << 18)
                    if not data:
                        return
                    for event in self.http.receive_data(data):
                        self.take(event)
                elif one in self.tunnels.values():
                    self.hear(one)
            for number in list(self.tunnels):
                self.send(number)
            self.flush()

    def flush(self):
        self.stream.sendall(self.http.data_to_send())

    def hear(self, tunnel):
        data = tunnel.target.recv(1 << 15)
        tunnel.has_ended = not data
        tunnel.unsent += tunnel.padding.wrap(data) if tunnel.padding else data

    def send(self, number):
        tunnel = self.tunnels[number]
        while tunnel.unsent:
            room = min(self.http.local_flow_control_window(number), self.http.max_outbound_frame_size)
            if room <= 0:
                return
            self.http.send_data(number, tunnel.unsent[:room])
            tunnel.unsent = tunnel.unsent[room:]
        if tunnel.has_ended:
            self.http.end_stream(number)
            tunnel.target.close()
            del self.tunnels[number]

    def take(self, event):
        if isinstance(event, h2.events.RequestReceived):
            self.open(event.stream_id, dict(event.headers))
        elif isinstance(event, h2.events.DataReceived):
            self.http.acknowledge_received_data(event.flow_controlled_length, event.stream_id)
            if tunnel := self.tunnels.get(event.stream_id):
                self.answer(event.stream_id)
                data = tunnel.padding.unwrap(event.data) if tunnel.padding else event.data
                if data:
                    tunnel.target.sendall(data)
        elif isinstance(event, h2.events.StreamEnded):
            if tunnel := self.tunnels.get(event.stream_id):
                tunnel.target.shutdown(socket.SHUT_WR)
        elif isinstance(event, h2.events.StreamReset):
            if tunnel := self.tunnels.pop(event.stream_id, None):
                tunnel.target.close()

    def open(self, number, fields):
        server = self.server
        if server.refusals:
            server.refusals -= 1
            self.http.reset_stream(number, h2.errors.ErrorCodes.REFUSED_STREAM)
            return
        server.requests.append(fields)
        assert re.fullmatch(r"""[!-$&-,;<>?@]{16}X{0,16}""", fields["padding"]), fields
        if server.status != 200:
            self.http.send_headers(number, [(":status", str(server.status))], end_stream=True)
            return
        is_padded = server.answer.get("padding-type-reply", "1" if "padding" in server.answer else "0")
        padding = Padding() if is_padded == "1" else None
        server.paddings.append(padding)
        place = fields[":authority"]
        if place in DATAGRAMS:
            target = Datagrams(DATAGRAMS[place])
        else:
            host, port = place.rsplit(":", 1)
            target = socket.create_connection((host, int(port)))
        self.tunnels[number] = Tunnel(target, padding)
        if not server.answers_late:
            self.answer(number)

    def answer(self, number):
        if not self.tunnels[number].is_answered:
            self.tunnels[number].is_answered = True
            self.http.send_headers(number, [(":status", "200"), *self.server.answer.items()])
