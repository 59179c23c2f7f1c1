"""Naive nodes, with a small web server at the other end that shares no code with the core."""
import contextlib
import os
import pathlib
import socket
import struct
import subprocess
import tempfile
import unittest

from core_program import Core, free_port, tcp_server
from datagrams import check_bursts, socks_association, udp_echo
from https_test import make_certificate
from naive_peer import Server
from protocols_test import connect, download, greet, receive, serve, upload

FRONT = os.path.join(os.path.dirname(os.environ["QUILLMONT_CORE"]), "http3_front")


def greet_and_wait(connection):
    greet(connection)
    connection.recv(1)


class Naive(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(self.folder)
        self.certificate = self.folder / "certificate.pem", self.folder / "key.pem"
        self.target = self.enterContext(tcp_server(serve))

    def start(self, server, options="", port=None):
        port = port or self.enterContext(tcp_server(server.serve))
        proxy = free_port()
        self.core = self.enterContext(Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: naive, server: 127.0.0.1, port: {port}, username: a, password: b c,
           skip-cert-verify: true, udp: true, udp-over-tcp: true, {options}}}]
rules: ["MATCH,node"]
"""))
        return proxy

    def carry(self, proxy):
        with tcp_server(greet) as greeter, connect(proxy, greeter) as silent:
            self.assertEqual(receive(silent, 100), b"welcome")
        with connect(proxy, self.target) as silent:
            silent.sendall(b"u")
            self.assertTrue(upload(proxy, self.target, 16 << 20))
        self.assertTrue(download(proxy, self.target, 16 << 20))
        with udp_echo() as echo, socks_association(proxy) as client:
            check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))

    def test_everything_arrives(self):
        for answer, options in (({"padding-type-reply": "1"}, ""),
                                ({"padding-type-reply": " 0 "}, "udp-over-tcp-version: 1"),
                                ({"padding": "x"}, "insecure-concurrency: 3")):
            with self.subTest(answer):
                server = Server(answer, *self.certificate)
                self.carry(self.start(server, options))
                self.assertEqual(len(server.streams), 3 if "concurrency" in options else 1)
                request = server.requests[0]
                self.assertEqual(request[":method"], "CONNECT")
                self.assertEqual(request["padding-type-request"], "1, 0")
                self.assertEqual(request["proxy-authorization"], "Basic YTpiIGM=")
                for padding in filter(None, server.paddings):
                    for payload, length in padding.frames:
                        self.assertTrue(payload >= 100 or length >= 255 - payload, (payload, length))

    def test_everything_arrives_over_quic(self):
        server = Server({"padding-type-reply": "1"})
        port = free_port()
        front = self.enterContext(subprocess.Popen(
            [FRONT, str(port), *self.certificate, str(self.enterContext(tcp_server(server.serve)))],
            stdout=subprocess.PIPE))
        self.addCleanup(front.kill)
        front.stdout.readline()
        self.carry(self.start(server, "quic: true", port))

    def test_what_the_server_has_not_looked_at_is_asked_once_more(self):
        server = Server({"padding-type-reply": "1"}, *self.certificate)
        server.refusals = 1
        proxy = self.start(server)
        self.assertTrue(download(proxy, self.target, 1 << 20))
        server.answers_late = True  # from now on the client speaks first
        self.assertTrue(upload(proxy, self.target, 1 << 20))
        server.refusals = 1
        self.assertTrue(download(proxy, self.target, 1 << 20))
        self.assertEqual(server.refusals, 0)
        server.refusals = 4
        with connect(proxy, self.target) as client:
            with self.assertRaises(ConnectionResetError):
                client.sendall(b"u")
                client.recv(1)
        self.assertEqual(server.refusals, 0)

    def test_a_session_that_ends_takes_its_tunnels_along_and_no_others(self):
        server = Server({"padding-type-reply": "1"}, *self.certificate)
        proxy = self.start(server)
        with tcp_server(greet_and_wait) as greeter, connect(proxy, greeter) as client:
            self.assertEqual(receive(client, 7), b"welcome")
            server.streams[0].shutdown(socket.SHUT_RDWR)
            with self.assertRaises(ConnectionResetError):
                client.recv(1)
        self.assertTrue(download(proxy, self.target, 1 << 20))

    def test_a_full_session_is_followed_by_another(self):
        server = Server({"padding-type-reply": "0"}, *self.certificate)
        server.most_tunnels = 2
        proxy = self.start(server)
        with tcp_server(greet_and_wait) as greeter, contextlib.ExitStack() as clients:
            for _ in range(5):
                silent = clients.enter_context(connect(proxy, greeter))
                self.assertEqual(receive(silent, 7), b"welcome")
        self.assertEqual(len(server.streams), 3)

    def test_paused_downloads_are_in_nobodys_way(self):
        server = Server({"padding-type-reply": "1"}, *self.certificate)
        proxy = self.start(server, "stream-receive-window: 16000000")
        films = [self.enterContext(connect(proxy, self.target)) for _ in range(10)]
        for film in films:
            film.sendall(b"d" + struct.pack(">Q", 20 << 20))
            receive(film, 1 << 20)
        self.assertTrue(download(proxy, self.target, 1 << 20))
        self.assertEqual(len(receive(films[5], 19 << 20)), 19 << 20)

    def test_failures_are_told(self):
        server = Server({"padding-type-reply": "0"}, *self.certificate)
        proxy = self.start(server)
        for status, text in ((407, "naive server refused the credentials (407)"),
                             (403, "naive CONNECT failed: 403 Forbidden")):
            server.status = status
            connect(proxy, self.target).close()
            self.core.wait_for_log(text)
        server.status = 200
        self.assertTrue(download(proxy, self.target, 1 << 20))
        server.answer = {"padding-type-reply": "1"}
        with connect(proxy, self.target) as client:
            with self.assertRaises(ConnectionResetError):
                client.sendall(b"u")
                client.recv(1)
        self.assertTrue(download(proxy, self.target, 1 << 20), "as the server likes it now")


if __name__ == "__main__":
    unittest.main()
