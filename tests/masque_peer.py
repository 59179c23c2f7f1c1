"""A MASQUE server over HTTP/2 for one client, written for the tests, with a real network device behind
it.

As a program: reads its settings as JSON from its first argument and says "ready"; each line that it
prints afterwards is a request. SIGUSR1 makes it end the client's tunnel.
"""
import json
import os
import select
import signal
import socket
import ssl
import sys

import h2.config
import h2.connection
import h2.events
import h2.settings

from network_device import open_device

PACKET, ADDRESSES = 0, 1


def number(value, size=None):
    """As QUIC writes it, also longer than it needs to be."""
    size = size or (1 if value < 64 else 2 if value < 1 << 14 else 4)
    return (value | {1: 0, 2: 1, 4: 2, 8: 3}[size] << 8 * size - 2).to_bytes(size, "big")


def take_number(data):
    size = 1 << (data[0] >> 6) if data else 1
    if len(data) < size:
        return None, data
    return int.from_bytes(data[:size], "big") & (1 << 8 * size - 2) - 1, data[size:]


class Client:
    def __init__(self, stream, device, status):
        self.stream, self.device, self.status = stream, device, status
        self.http = h2.connection.H2Connection(h2.config.H2Configuration(client_side=False,
                                                                         validate_inbound_headers=False))
        self.http.initiate_connection()
        self.http.increment_flow_control_window(1 << 30)
        self.tunnel, self.capsules, self.unsent, self.out = None, b"", b"", b""
        self.flush()

    def flush(self):
        """False: the client takes no more at the moment."""
        self.out += self.http.data_to_send()
        while self.out:
            try:
                self.out = self.out[self.stream.send(self.out):]
            except (ssl.SSLWantWriteError, ssl.SSLWantReadError):
                return False
        return True

    def send(self, data):
        self.unsent += data
        while self.unsent:
            room = min(self.http.local_flow_control_window(self.tunnel), self.http.max_outbound_frame_size)
            if room <= 0:
                break
            self.http.send_data(self.tunnel, self.unsent[:room])
            self.unsent = self.unsent[room:]
        self.flush()

    def receive(self):
        """False: the client has gone."""
        while True:
            try:
                data = self.stream.recv(1 << 18)
            except ssl.SSLWantReadError:
                break
            except OSError:
                return False
            if not data:
                return False
            for event in self.http.receive_data(data):
                self.take(event)
        self.send(b"")
        return True

    def take(self, event):
        if isinstance(event, h2.events.RequestReceived):
            headers = [(name.decode(), value.decode()) for name, value in event.headers]
            print("request", json.dumps(headers), flush=True)
            self.http.send_headers(event.stream_id, [(":status", str(self.status))])
            if self.status == 200:
                self.tunnel = event.stream_id
                # What means nothing to the client may be long, and written in a long way.
                self.send(number(ADDRESSES, 8) + number(70_000, 8) + bytes(70_000))
        elif isinstance(event, h2.events.DataReceived):
            self.http.acknowledge_received_data(event.flow_controlled_length, event.stream_id)
            self.capsules += event.data
            while True:
                kind, rest = take_number(self.capsules)
                size, rest = take_number(rest)
                if kind is None or size is None or len(rest) < size:
                    break
                if kind == PACKET:
                    try:
                        os.write(self.device, rest[:size])
                    except OSError:
                        pass
                self.capsules = rest[size:]


def main():
    settings = json.loads(sys.argv[1])
    device = open_device(settings["device"], settings["addresses"], settings.get("mtu", 1280))
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(settings["certificate"], settings["private_key"])
    context.set_alpn_protocols(settings.get("protocols", ["h2"]))
    listener = socket.create_server(("", settings["port"]))
    client = None
    orders = []
    signal.signal(signal.SIGUSR1, lambda *_: orders.append("end"))
    print("ready", flush=True)
    while True:
        waiting = [listener] + ([client.stream] if client else [])
        if client and client.tunnel and len(client.unsent) < 1 << 20:
            waiting.append(device)
        ready = select.select(waiting, [], [], 0.02)[0]
        if orders and client:
            orders.clear()
            client.stream.close()
            client = None
            continue
        if listener in ready:
            stream, _ = listener.accept()
            try:
                stream = context.wrap_socket(stream, server_side=True)
            except OSError:  # the client doesn't trust us
                continue
            stream.setblocking(False)
            client = Client(stream, device, settings.get("status", 200))
            continue
        if client and not client.receive():
            client = None
            continue
        if client and device in ready:
            capsules = b""
            for _ in range(64):
                try:
                    packet = os.read(device, 65536)
                except BlockingIOError:
                    break
                capsules += number(PACKET) + number(len(packet)) + packet
            client.send(capsules)


if __name__ == "__main__":
    main()
