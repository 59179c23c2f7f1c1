"""The proxy ports, as programs use them."""
import contextlib
import os
import random
import socket
import struct
import subprocess
import unittest

from core_program import Core, Site, curl, free_port, tcp_server, web_server

BODY = os.urandom(3_000_000)


class Echo(Site):
    """Answers with what it was sent, and with the same body to whoever only asks."""
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0))) or BODY
        self.send_response(200)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    do_PUT = do_GET


def answer_early(connection):
    """And leave the upload unread, which resets the connection."""
    connection.recv(1000)
    connection.sendall(b"HTTP/1.1 413 Too Large\r\nContent-Length: 30000\r\n\r\n" + BODY[:30000])


def break_down(connection):
    """In the midst of an answer that only the end of the connection ends."""
    connection.recv(1000)
    connection.sendall(b"HTTP/1.1 200 OK\r\n\r\n" + BODY[:30000])
    connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))


class ProxyPorts(unittest.TestCase):
    def test_curl_with_and_without_a_login(self):
        open_port, http_port, socks_port = free_port(), free_port(), free_port()
        with web_server(Echo) as site, Core(f"mixed-port: {open_port}\n") as core, Core(
                f"port: {http_port}\nsocks-port: {socks_port}\nauthentication: [ann:pw]\n"):
            url = f"http://localhost:{site.server_port}/"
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

    def test_answers_of_servers_that_go(self):
        port = free_port()
        with tcp_server(answer_early) as early, tcp_server(break_down) as broken, Core(
                f"mixed-port: {port}\n"):
            head = f"PUT http://127.0.0.1:{early}/ HTTP/1.1\r\nContent-Length: {len(BODY)}\r\n\r\n"
            for _ in range(20):
                with socket.create_connection(("127.0.0.1", port), timeout=60) as client:
                    with contextlib.suppress(OSError):  # the server wants no more
                        client.sendall(head.encode() + BODY)
                    answer = b""
                    with contextlib.suppress(ConnectionResetError):
                        while data := client.recv(65536):
                            answer += data
                self.assertTrue(answer.endswith(b"\r\n\r\n" + BODY[:30000]))
            for tunnel in ([], ["--proxytunnel"]):
                with self.assertRaises(subprocess.CalledProcessError):
                    curl("--proxy", f"http://127.0.0.1:{port}", *tunnel, f"http://127.0.0.1:{broken}/")

    def test_nonsense_does_no_harm(self):
        dice = random.Random(1)
        starts = [b"", b"\x05", b"\x05\x01\x00\x05\x01\x00", b"\x04\x01", b"GET http://127.0.0.1:1/ ",
                  b"POST http://127.0.0.1:1/ HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"]
        port = free_port()
        with web_server(Echo) as site, Core(f"mixed-port: {port}\n") as core:
            url = f"http://localhost:{site.server_port}/"
            for _ in range(300):
                with socket.create_connection(("127.0.0.1", port)) as client:
                    with contextlib.suppress(OSError):
                        client.sendall(dice.choice(starts) + dice.randbytes(dice.randrange(300)))
            self.assertEqual(curl("--proxy", f"http://127.0.0.1:{port}", url), BODY)
            self.assertEqual(core.stop(), 0)


if __name__ == "__main__":
    unittest.main()
