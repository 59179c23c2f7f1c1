"""Connections through the mixed port, as programs make them."""
import hashlib
import os
import unittest

from core_program import Core, answer_with, curl, free_port, tcp_server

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


if __name__ == "__main__":
    unittest.main()
