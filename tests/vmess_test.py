"""VMess against a peer that shares no code with the core."""
import contextlib
import socket
import threading
import time
import unittest
import uuid

from core_program import Core, free_port, tcp_server, until
from datagrams import udp_echo
from protocols_test import connect, receive
from vless_test import LOOPBACK, PACKETS, USER, echo, number
from vmess_peer import (CHACHA, CHUNKS, FEEDBACK, GCM, MASK, NONE, PADDING, SEALED_LENGTHS, Request,
                        feedback)


def destination(port):
    return number(port) + b"\1" + LOOPBACK


def receiver(connection):
    return lambda size: receive(connection, size)


def read_all(direction, connection):
    data = b""
    while more := direction.read(receiver(connection)):
        data += more
    return data


@contextlib.contextmanager
def time_server(ahead):
    """Tells the time of so many seconds later; gives its port."""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as server:
        server.bind(("127.0.0.1", 0))

        def answer():
            while len(question := server.recvfrom(100)) and question[0]:
                now = int((time.time() + 2208988800 + ahead) * 2 ** 32).to_bytes(8, "big")
                server.sendto(b"\x24\1" + bytes(22) + question[0][40:48] + now + now, question[1])

        thread = threading.Thread(target=answer)
        thread.start()
        try:
            yield server.getsockname()[1]
        finally:
            server.sendto(b"", server.getsockname())
            thread.join()


class Server(unittest.TestCase):
    """The core's server and strange clients."""

    def setUp(self):
        self.port = free_port()
        self.core = self.enterContext(Core(f"""
listeners:
  - {{name: in, type: vmess, listen: 127.0.0.1, port: {self.port}, users: [{{uuid: {USER}}}]}}
"""))

    def ask(self, data, ends=False):
        client = self.enterContext(socket.create_connection(("127.0.0.1", self.port), timeout=60))
        client.sendall(data)
        if ends:
            client.shutdown(socket.SHUT_WR)
        return client

    def test_connections(self):
        bodies = [(security, options) for security in (FEEDBACK, GCM, CHACHA, NONE)
                  for options in (CHUNKS, CHUNKS | MASK, CHUNKS | PADDING, CHUNKS | MASK | PADDING)]
        bodies += [(security, CHUNKS | MASK | SEALED_LENGTHS | padding)
                   for security in (GCM, CHACHA) for padding in (0, PADDING)]
        bodies.append((NONE, 0))
        data = bytes(range(256)) * 200  # in one chunk: longer than the core's own
        with tcp_server(echo) as port:
            for security, options in bodies:
                with self.subTest(security=security, options=options):
                    request = Request(security, options, 1, destination(port))
                    sent = request.to_server()
                    client = self.ask(request.write(USER) + sent.write(data) + sent.write(b""),
                                      ends=True)
                    request.read_answer(receiver(client))
                    self.assertEqual(read_all(request.to_client(), client), b"hello" + data)
            silent = Request(to=destination(port))  # the server speaks first
            client = self.ask(silent.write(USER))
            silent.read_answer(receiver(client))
            self.assertEqual(silent.to_client().read(receiver(client)), b"hello")

    def test_datagrams(self):
        marker = b"\x01\xbb\2" + bytes([len(PACKETS)]) + PACKETS
        with udp_echo() as port:
            packet = b"\1" + LOOPBACK + number(port)
            frame = b"\0\x0c\0\0%c\1\2" + destination(port) + b"\0\3"
            for request, front, answer_front in (
                    (Request(GCM, CHUNKS | MASK, 2, destination(port)), b"", b""),
                    (Request(NONE, CHUNKS, 2, marker), packet, packet),
                    (Request(GCM, CHUNKS | MASK, 3), frame % 1, frame % 2)):
                with self.subTest(command=request.command, front=front):
                    sent, answers = request.to_server(), request.to_client()
                    client = self.ask(request.write(USER) + sent.write(front + b"one"))
                    request.read_answer(receiver(client))
                    self.assertEqual(answers.read(receiver(client)), answer_front + b"one")
                    client.sendall(sent.write(front + b"two"))
                    self.assertEqual(answers.read(receiver(client)), answer_front + b"two")

    def test_strangers_get_no_answer(self):
        with tcp_server(echo) as port:
            to, now = destination(port), time.time()
            said = Request(to=to).write(USER)
            self.assertNotEqual(receive(self.ask(said), 1), b"")
            changed = bytearray(Request(to=to).write(USER))
            changed[50] ^= 1
            for name, data in {
                "said before": said,
                "unknown user": Request(to=to).write(uuid.uuid4()),
                "slow clock": Request(to=to).write(USER, now - 125),
                "fast clock": Request(to=to).write(USER, now + 125),
                "changed": bytes(changed),
                "cipher": Request(2, to=to).write(USER),
                "command": Request(command=4, to=to).write(USER),
                "datagrams without chunks": Request(NONE, 0, 2, to).write(USER),
                "nothing but zeros": bytes(200),
            }.items():
                with self.subTest(name):
                    self.assertEqual(receive(self.ask(data, ends=True), 1), b"")

            # A new profile makes a new server, which remembers all the same.
            (self.core.home / "profile.yaml").write_text(self.core.profile.replace(
                "users: [", f"users: [{{uuid: {uuid.uuid4()}}}, "))
            self.core.reload()
            self.assertEqual(receive(self.ask(said, ends=True), 1), b"")
            self.assertNotEqual(receive(self.ask(Request(to=to).write(USER)), 1), b"")


class Clocks(unittest.TestCase):
    """Two cores whose clocks are ten minutes apart, until one asks for the time."""

    def test_time(self):
        server, proxy = free_port(), free_port()
        with time_server(600) as clock, tcp_server(echo) as port:
            asks = f"ntp: {{enable: true, server: 127.0.0.1, port: {clock}, interval: 30}}"
            self.enterContext(Core(f"""
{asks}
listeners:
  - {{name: in, type: vmess, listen: 127.0.0.1, port: {server}, users: [{{uuid: {USER}}}]}}
"""))
            node = f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vmess, server: 127.0.0.1, port: {server}, uuid: {USER},
           cipher: auto}}]
rules: ["MATCH,node"]
"""

            def is_greeted():
                with connect(proxy, port) as client, contextlib.suppress(ConnectionResetError):
                    return receive(client, 5) == b"hello"

            with Core(node):
                until(lambda: not is_greeted())
            with Core(node + asks):
                until(is_greeted)


class Client(unittest.TestCase):
    """The core's client and a strange server."""

    def start(self, serve, options):
        server = self.enterContext(tcp_server(serve))
        proxy = free_port()
        self.enterContext(Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vmess, server: 127.0.0.1, port: {server}, uuid: {USER}, udp: true,
           {options}}}]
rules: ["MATCH,node"]
"""))
        return proxy

    def test_connections(self):
        data = bytes(range(256)) * 200
        for options, security, bits in (
                ("cipher: auto", GCM, CHUNKS | MASK),
                ("cipher: chacha20-poly1305, global-padding: true", CHACHA, CHUNKS | MASK | PADDING),
                ("cipher: aes-128-gcm, global-padding: true, authenticated-length: true", GCM,
                 CHUNKS | MASK | PADDING | SEALED_LENGTHS),
                ("cipher: aes-128-cfb", FEEDBACK, CHUNKS),
                ("cipher: none", NONE, 0),
                ("cipher: aes-128-gcm, alterId: 4", GCM, CHUNKS | MASK),
                ("cipher: aes-128-cfb, alterId: 4", FEEDBACK, CHUNKS)):
            heard = []

            def serve(connection):
                old = "alterId" in options
                request = (Request.read_old if old else Request.read)(USER, receiver(connection))
                heard.append((request.security, request.options, request.command, request.to))
                answers = request.to_client(old)
                if old:
                    # With this cipher, the payload goes on where the answer ends.
                    encrypt, _ = feedback(*request.answer_key(old))
                    if security == FEEDBACK:
                        encrypt = answers.encrypt
                    connection.sendall(encrypt(request.echo + b"\0\0\3abc"))
                else:
                    connection.sendall(request.write_answer(b"what?"))
                connection.sendall(answers.write(b"hello"))
                heard.append(read_all(request.to_server(), connection))
                connection.sendall(answers.write(data) + answers.write(b""))

            with self.subTest(options), connect(self.start(serve, options), 7) as client:
                self.assertEqual(receive(client, 5), b"hello")
                client.sendall(data)
                client.shutdown(socket.SHUT_WR)
                self.assertEqual(receive(client, 1 << 20), data)
                self.assertEqual(heard, [(security, bits, 1, destination(7)), data])


if __name__ == "__main__":
    unittest.main()
