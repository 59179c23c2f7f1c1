"""The core's nodes and listeners of mieru, against a peer that shares no code with them."""
import contextlib
import hashlib
import os
import socket
import struct
import threading
import unittest

from core_program import Core, free_port, tcp_server, until
from datagrams import check_bursts, socks_association, udp_echo
from mieru_peer import (OPEN, Box, PacketLink, Segment, StreamLink, User, ask, frame, proxy,
                        read_frame, serve_datagrams, udp_socket, write)
from protocols_test import MIERU_DISGUISE, download, greet, receive, serve, upload

USER = User(b"b", b"second")
LOCAL = b"\1\x7f\0\0\1"
# Transport, more options, how the peer spreads its bits, and how much to carry.
MANNERS = (("TCP", "", 0, 4 << 20), ("UDP", "", 0, 2 << 20),
           ("TCP", f", traffic-pattern: {MIERU_DISGUISE}", 1, 1 << 20))


@contextlib.contextmanager
def node(transport, mode):
    if transport == "TCP":
        with tcp_server(lambda line: StreamLink.accept(line, USER, serve=proxy, mode=mode)) as port:
            yield port
        return
    with udp_socket() as line:
        thread = threading.Thread(target=serve_datagrams, args=(line, USER, proxy))
        thread.start()
        try:
            yield line.getsockname()[1]
        finally:
            line.sendto(b"", line.getsockname())
            thread.join()


def listener(transport, port, more=""):
    return Core(f"""
listeners:
  - {{name: in, type: mieru, listen: 127.0.0.1, port: {port}, transport: {transport},
     users: {{a: first, b: second}}{more}}}
""")


def carry(link, target, size):
    """An upload and a download at once."""
    data, up, down = os.urandom(size), ask(link, target), ask(link, target)
    down.sendall(b"d" + struct.pack(">Q", size))
    up.sendall(b"s" + struct.pack(">Q", size) + data)
    expected = f"{size} {hashlib.sha256(data).hexdigest()}".encode()
    return (receive(up, len(expected) + 1) == expected and
            hashlib.sha256(receive(down, size)).digest() == receive(down, 33))


class MieruPeers(unittest.TestCase):
    def test_nodes(self):
        for transport, more, mode, size in MANNERS:
            port = free_port()
            with self.subTest(transport + more), tcp_server(serve) as target, udp_echo() as echo, \
                    node(transport, mode) as server, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: mieru, server: 127.0.0.1, port: {server}, username: b,
           password: second, transport: {transport}{more}}}]
rules: ["MATCH,node"]
"""):
                self.assertTrue(download(port, target, size))
                self.assertTrue(upload(port, target, size, True))
                if not mode:
                    with socks_association(port) as client:
                        check_bursts(client, b"\0\0\0" + LOCAL + struct.pack(">H", echo))

    def test_listeners(self):
        for transport, more, mode, size in MANNERS:
            port = free_port()
            with self.subTest(transport + more), tcp_server(serve) as target, udp_echo() as echo, \
                    tcp_server(greet) as greeter, listener(transport, port, more):
                kind = StreamLink if transport == "TCP" else PacketLink
                link = kind.connect(port, USER, mode=mode)
                self.assertEqual(receive(ask(link, greeter), 100), b"welcome")
                self.assertTrue(carry(link, target, size))
                session, address = ask(link, echo, 3), LOCAL + struct.pack(">H", echo)
                for datagram in b"one", os.urandom(60000), b"two":
                    session.sendall(frame(address, datagram))
                    self.assertEqual(read_frame(session), (address, datagram))
                session.close()  # its thread would still seal packets as Python ends

    def test_only_what_is_new_and_sealed_by_a_user_gets_an_answer(self):
        for transport, kind in ("TCP", socket.SOCK_STREAM), ("UDP", socket.SOCK_DGRAM):
            port, reached = free_port(), []
            with self.subTest(transport), tcp_server(reached.append) as target, \
                    listener(transport, port):
                def opening(user):
                    nonce, request = user.nonce(), b"\5\1\0" + LOCAL + struct.pack(">H", target)
                    return nonce + write(Box(user.key(), nonce, transport == "TCP"),
                                         Segment(OPEN, 1, 0, request), user.minute())

                def is_answered(data):
                    with socket.socket(socket.AF_INET, kind) as line:
                        line.settimeout(1)
                        line.connect(("127.0.0.1", port))
                        line.send(data)
                        with contextlib.suppress(TimeoutError, ConnectionError):
                            return line.recv(1) != b""
                        return False

                recorded = opening(USER)
                self.assertTrue(is_answered(recorded))
                until(lambda: reached)
                for data in (recorded, opening(User(b"b", b"first")),
                             opening(User(b"b", b"second", ahead=-150)),
                             opening(User(b"b", b"second", ahead=150))):
                    self.assertFalse(is_answered(data))
                self.assertEqual(len(reached), 1)


if __name__ == "__main__":
    unittest.main()
