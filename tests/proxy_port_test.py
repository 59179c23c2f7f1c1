"""The proxy ports, as programs use them."""
import contextlib
import http.server
import os
import random
import socket
import threading
import unittest

from core_program import Core, curl, free_port

BODY = os.urandom(3_000_000)


class Echo(http.server.BaseHTTPRequestHandler):
    """Answers with what it was sent, and with the same body to whoever only asks."""
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0))) or BODY
        self.send_response(200)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    do_PUT = do_GET

    def log_message(self, *_):
        pass


@contextlib.contextmanager
def web_server():
    with http.server.ThreadingHTTPServer(("127.0.0.1", 0), Echo) as server:
        threading.Thread(target=server.serve_forever, daemon=True).start()
        yield f"http://localhost:{server.server_address[1]}/"
        server.shutdown()


class ProxyPorts(unittest.TestCase):
    def test_curl_with_and_without_a_login(self):
        open_port, http_port, socks_port = free_port(), free_port(), free_port()
        with web_server() as url, Core(f"mixed-port: {open_port}\n") as core, Core(
                f"port: {http_port}\nsocks-port: {socks_port}\nauthentication: [ann:pw]\n"):
            file = core.home / "body"
            file.write_bytes(BODY)
            proxies = [f"{scheme}://127.0.0.1:{open_port}"
                       for scheme in ("http", "socks4", "socks4a", "socks5", "socks5h")]
            proxies += [f"http://ann:pw@127.0.0.1:{http_port}",
                        f"socks5h://ann:pw@127.0.0.1:{socks_port}"]
            for proxy in proxies:
                for tunnel in ([], ["--proxytunnel"]):
                    with self.subTest(proxy, tunnel=tunnel):
                        ask = ["--proxy", proxy, *tunnel]
                        self.assertEqual(curl(*ask, url, url), 2 * BODY)
                        # Large enough for curl to wait for the go-ahead first.
                        upload = ["--upload-file", str(file), "--expect100-timeout", "20"]
                        self.assertEqual(curl(*ask, *upload, url), BODY)
            for proxy in (f"http://127.0.0.1:{http_port}", f"http://ann:no@127.0.0.1:{http_port}"):
                status = curl("--proxy", proxy, "--write-out", "%{http_code}", url).decode()
                self.assertEqual(status, "403" if "ann" in proxy else "407")

    def test_nonsense_does_no_harm(self):
        dice = random.Random(1)
        starts = [b"", b"\x05", b"\x05\x01\x00\x05\x01\x00", b"\x04\x01", b"GET http://127.0.0.1:1/ ",
                  b"POST http://127.0.0.1:1/ HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"]
        port = free_port()
        with web_server() as url, Core(f"mixed-port: {port}\n") as core:
            for _ in range(300):
                with socket.create_connection(("127.0.0.1", port)) as client:
                    with contextlib.suppress(OSError):
                        client.sendall(dice.choice(starts) + dice.randbytes(dice.randrange(300)))
            self.assertEqual(curl("--proxy", f"http://127.0.0.1:{port}", url), BODY)
            self.assertEqual(core.stop(), 0)


if __name__ == "__main__":
    unittest.main()
