"""Connections through the mixed port, as programs make them."""
import contextlib
import hashlib
import os
import socket
import threading
import unittest

from core_program import Core, answer_with, curl, free_port, tcp_server, until

BODY = os.urandom(20_000_000)


class Relay(unittest.TestCase):
    def test_curl_through_each_kind_of_proxy(self):
        port = free_port()
        with tcp_server(answer_with(BODY)) as server, Core(f"mixed-port: {port}\n") as core:
            for scheme in ("socks5", "socks5h", "http"):
                with self.subTest(scheme):
                    body = curl("--proxytunnel", "--proxy", f"{scheme}://127.0.0.1:{port}",
                                f"http://localhost:{server}/")
                    self.assertEqual(hashlib.sha256(body).digest(), hashlib.sha256(BODY).digest())
            self.assertEqual(core.stop(), 0)

    def test_uploads_that_the_core_cuts_off_by_stopping_fail(self):
        count, port, busy, ends = 32, free_port(), [], []

        def take(connection):
            try:
                connection.recv(1 << 24, socket.MSG_WAITALL)
                busy.append(connection)
                while connection.recv(1 << 20):
                    pass
                ends.append("as if it were whole")
            except ConnectionResetError:
                ends.append("cut off")

        def upload(server):
            with socket.create_connection(("127.0.0.1", port)) as client, \
                    contextlib.suppress(OSError):
                client.sendall(f"CONNECT 127.0.0.1:{server} HTTP/1.1\r\n\r\n".encode())
                while True:
                    client.sendall(BODY)

        with tcp_server(take) as server, Core(f"mixed-port: {port}\n") as core:
            clients = [threading.Thread(target=upload, args=(server,)) for _ in range(count)]
            for client in clients:
                client.start()
            until(lambda: len(busy) == count)
            self.assertEqual(core.stop(), 0)
            for client in clients:
                client.join()
            until(lambda: len(ends) == count)
        self.assertEqual(set(ends), {"cut off"})


if __name__ == "__main__":
    unittest.main()
