"""DNS over QUIC and HTTP/3, with servers that share no code with the core."""
import base64
import concurrent.futures
import contextlib
import pathlib
import struct
import tempfile
import threading
import time
import unittest

import http3_peer
import quic_peer
from core_program import Core, Site, free_port, web_server
from dns_test import dig
from https_test import make_certificate


def answer_to(query):
    end = query.index(b"\0", 12) + 5
    return (query[:2] + b"\x81\x80\0\1\0\1\0\0\0\0" + query[12:end] +
            b"\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4" + bytes([192, 0, 2, 7]))


class Server:
    """Answers in either manner and remembers what it was asked."""

    def __init__(self):
        self.connections, self.ids, self.is_silent, self.spoils = 0, [], False, 0

    def serve(self, connection):
        self.connections += 1
        if connection.alpn == "h3":
            connection.send(connection.open(one_way=True), http3_peer.CONTROL_STREAM)
        while True:
            stream = connection.accept()
            if stream % 4 == 0:
                threading.Thread(target=self.answer, args=(connection, stream)).start()

    def answer(self, connection, stream):
        with contextlib.suppress(quic_peer.Closed):
            request = connection.receive(stream)  # up to its end
            if self.is_silent:
                return
            if connection.alpn == "h3":
                fields, _ = http3_peer.read_message(request)
                assert fields[":method"] == "GET", fields
                assert fields["accept"] == "application/dns-message", fields
                path, text = fields[":path"].split("?dns=")
                assert path == "/dns-query", path
                query = base64.urlsafe_b64decode(text + "=" * (-len(text) % 4))
            else:
                size, = struct.unpack(">H", request[:2])
                query = request[2:]
                assert len(query) == size, request
            self.ids.append(query[:2])
            if b"slow" in query:
                time.sleep(0.5)
            answer = b"nonsense" if b"bad" in query and self.spoils else answer_to(query)
            self.spoils -= len(answer) == 8
            if connection.alpn == "h3":
                answer = http3_peer.head(_status=200) + http3_peer.frame(0, answer)
            else:
                answer = struct.pack(">H", len(answer)) + answer
            connection.send(stream, answer, end=True)


def core(*servers, more=""):
    port = free_port()
    return port, Core(f"""
dns:
  enable: true
  listen: 127.0.0.1:{port}
  default-nameserver: [127.0.0.1]
  nameserver: [{", ".join(f"'{server}'" for server in servers)}]
{more}
""")


QUIC = "quic://127.0.0.1:{}#skip-cert-verify=true"
HTTP3 = "https://127.0.0.1:{}/dns-query#h3=true&skip-cert-verify=true"


class DnsOverQuic(unittest.TestCase):
    def test_all_questions_share_one_connection(self):
        for alpn, address in (("doq", QUIC), ("h3", HTTP3)):
            server = Server()
            with self.subTest(alpn), quic_peer.listen(server.serve, alpn) as port:
                at, program = core(address.format(port))
                with program, concurrent.futures.ThreadPoolExecutor(10) as pool:
                    names = [f"n{i}.test" for i in range(10)]
                    self.assertEqual(set(pool.map(lambda name: dig(at, name), names)),
                                     {"192.0.2.7"})
                    self.assertEqual(server.connections, 1)
                    self.assertEqual(set(server.ids), {b"\0\0"})

                    # Neither of these spoils the answer that another one waits for.
                    server.spoils = 1
                    slow = pool.submit(dig, at, "slow.test")
                    time.sleep(0.1)
                    self.assertEqual(dig(at, "bad.test"), "192.0.2.7")
                    self.assertEqual(slow.result(), "192.0.2.7")
                    self.assertEqual(server.connections, 2)

    def test_a_silent_server_delays_nobody(self):
        silent, server = Server(), Server()
        silent.is_silent = True
        with quic_peer.listen(silent.serve, "doq") as first, \
                quic_peer.listen(server.serve, "doq") as second:
            at, program = core(QUIC.format(first), QUIC.format(second))
            with program:
                began = time.monotonic()
                for i in range(5):
                    self.assertEqual(dig(at, f"n{i}.test"), "192.0.2.7")
                self.assertLess(time.monotonic() - began, 5)

    def test_http2_and_older_do_where_udp_is_blocked(self):
        class Resolver(Site):
            protocol_version = "HTTP/1.1"

            def do_GET(self):
                text = self.path.split("?dns=")[1]
                answer = answer_to(base64.urlsafe_b64decode(text + "=" * (-len(text) % 4)))
                self.send_response(200)
                self.send_header("Content-Length", str(len(answer)))
                self.end_headers()
                self.wfile.write(answer)

        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(folder)
        with web_server(Resolver, folder) as web:
            at, program = core(
                f"https://127.0.0.1:{web.server_port}/dns-query#skip-cert-verify=true",
                more="  prefer-h3: true")
            with program:
                for name in ("a.test", "b.test"):
                    began = time.monotonic()
                    self.assertEqual(dig(at, name), "192.0.2.7")
                    self.assertLess(time.monotonic() - began, 5)


if __name__ == "__main__":
    unittest.main()
