"""The xhttp transport against peers that share no code with the core."""
import http.client
import queue
import re
import socket
import unittest
import urllib.parse

from core_program import Core, Site, free_port, tcp_server, web_server
from protocols_test import connect, receive
from vless_test import USER, echo, request

PADDING = {"Referer": "https://a.test/?x_padding=" + 100 * "X"}


def through(port, server):
    """A core that sends everything to a node on this port."""
    return Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, uuid: {USER},
           network: xhttp, alpn: [http/1.1], xhttp-opts: {{path: /stream}}}}]
rules: ["MATCH,node"]
""")


class Server(unittest.TestCase):
    """The core's server and strange clients."""

    def start(self, options=""):
        self.port = free_port()
        self.core = self.enterContext(Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {self.port}, allow-insecure: true,
     users: [{{uuid: {USER}}}], xhttp-config: {{path: /stream, {options}}}}}
"""))

    def ask(self, method, path, body=None, headers=PADDING):
        connection = http.client.HTTPConnection("127.0.0.1", self.port, timeout=60)
        connection.request(method, path, body, headers)
        answer = connection.getresponse()
        self.addCleanup(connection.close)
        return answer

    def post(self, path, body):
        answer = self.ask("POST", path, body)
        self.assertEqual((answer.status, answer.read()), (200, b""))

    def test_posts_in_any_order(self):
        self.start()
        with tcp_server(echo) as port:
            said = request(port) + bytes(range(256)) * 100
            pieces = [said[i:i + 5000] for i in range(0, len(said), 5000)]
            answers = self.ask("GET", "/stream/a")
            self.assertEqual((answers.status, answers.headers["Content-Type"],
                              answers.headers["X-Accel-Buffering"]),
                             (200, "text/event-stream", "no"))
            self.post("/stream/a/2", pieces[2])
            with socket.create_connection(("127.0.0.1", self.port)) as broken:
                broken.sendall(f"POST /stream/a/0 HTTP/1.1\r\nHost: a\r\nReferer: "
                               f"{PADDING['Referer']}\r\nContent-Length: 5000\r\n\r\n".encode() +
                               pieces[0][:3000])
                broken.shutdown(socket.SHUT_WR)
                broken.recv(1000)
            self.core.reload()  # which ends no session
            for i in 0, 1, 1, 0, 4, 3, 2, *range(5, len(pieces)):
                self.post(f"/stream/a/{i}", pieces[i])
            for _ in range(40):  # late ones fill no queue
                self.post("/stream/a/1", pieces[1])
            expected = b"\0\0hello" + said[len(request(port)):]
            self.assertEqual(answers.read(len(expected)), expected)

    def test_a_stream_of_its_own(self):
        self.start()
        with tcp_server(echo) as port:
            answers = self.ask("GET", "/stream/b")
            upload = http.client.HTTPConnection("127.0.0.1", self.port, timeout=60)
            upload.putrequest("POST", "/stream/b")
            upload.putheader("Transfer-Encoding", "chunked")
            upload.putheader("Referer", PADDING["Referer"])
            upload.endheaders()
            for piece in request(port), b"one", b"two":
                upload.send(b"%x\r\n%s\r\n" % (len(piece), piece))
            self.assertEqual(answers.read(13), b"\0\0helloonetwo")
            upload.send(b"0\r\n\r\n")
            self.assertEqual(answers.read(), b"")  # the destination ends too
            kept = upload.getresponse()
            self.assertEqual(kept.status, 200)
            self.assertRegex(kept.read(), rb"^X{100,1000}$")

    def test_refusals(self):
        self.start("host: a.test, sc-max-each-post-bytes: 1000")
        good = {"Host": "A.test:80", **PADDING}
        origin = {"Origin": "https://b.test", **good}
        taken = self.ask("GET", "/stream/taken", headers=good)
        for method, path, body, headers, status, text in (
                ("GET", "/stream/a", None, PADDING, 404, b"404 page not found\n"),
                ("GET", "/stream/a", None, {"Host": "a.test"}, 400, b"invalid xpadding\n"),
                ("GET", "/stream/a", None, {**good, "Referer": "http://a/?x_padding=XX"}, 400,
                 b"invalid xpadding\n"),
                ("GET", "/stream/", None, good, 404, b"404 page not found\n"),
                ("GET", "/stream/taken", None, origin, 409, b"session already connected\n"),
                ("POST", "/stream/a/x", b"1", good, 400, b"invalid xhttp seq\n"),
                ("POST", "/stream/a/1", 1001 * b"1", good, 413, b"body too large\n"),
                ("OPTIONS", "/stream/", None, {"Host": "a.test"}, 200, b""),
                ("GET", "/elsewhere", None, good, 404, b"404 page not found\n")):
            with self.subTest(f"{method} {path}"):
                answer = self.ask(method, path, body, headers)
                self.assertEqual((answer.status, answer.read()), (status, text))
                if path != "/elsewhere":
                    self.assertEqual(answer.headers["Access-Control-Allow-Origin"],
                                     headers.get("Origin", "*"))
                if status == 409:
                    self.assertEqual(answer.headers["Connection"], "close")
        taken.close()

    def test_strangers_push_nobody_out(self):
        self.start()
        with tcp_server(echo) as port:
            answers = self.ask("GET", "/stream/member")
            self.post("/stream/member/0", request(port))
            self.assertEqual(answers.read(7), b"\0\0hello")
            strangers = http.client.HTTPConnection("127.0.0.1", self.port, timeout=60)
            for i in range(200):  # six times as much as all of them may keep
                strangers.request("POST", f"/stream/stranger{i}/1", 1_000_000 * b"x", PADDING)
                answer = strangers.getresponse()
                self.assertEqual((answer.status, answer.read()), (200, b""))
            self.post("/stream/member/1", b"still here")
            self.assertEqual(answers.read(10), b"still here")

    def test_a_destination_that_ends_first_hears_the_rest(self):
        self.start()
        port, size, heard = free_port(), 3_000_000, queue.Queue()

        def say_and_hear(connection):
            connection.sendall(b"bye")
            connection.shutdown(socket.SHUT_WR)
            heard.put(len(receive(connection, size)))

        with through(port, self.port), tcp_server(say_and_hear) as destination:
            with connect(port, destination) as client:
                self.assertEqual(receive(client, 100), b"bye")
                client.sendall(bytes(size))
            self.assertEqual(heard.get(timeout=60), size)


class Mirror(Site):
    """A strange server, which says everything back."""
    protocol_version = "HTTP/1.1"
    sessions = {}

    def parts(self):
        padding = urllib.parse.urlparse(self.headers["Referer"])
        length = len(urllib.parse.parse_qs(padding.query)["x_padding"][0])
        assert 100 <= length <= 1000 and padding.path == "/stream/", padding
        assert re.search("Chrome/[0-9]+", self.headers["User-Agent"])
        session, *number = self.path.removeprefix("/stream/").split("/")
        assert re.fullmatch("[0-9a-f]{32}", session), session
        return self.sessions.setdefault(session, queue.Queue()), number

    def do_GET(self):
        said, _ = self.parts()
        self.send_response(200)
        self.send_header("Transfer-Encoding", "chunked")
        self.end_headers()
        data = b""
        while len(data) < len(request(0)):
            data += said.get()
        data = b"\0\0" + data[len(request(0)):]
        while data is not None:
            if data:
                self.wfile.write(b"%x\r\n%s\r\n" % (len(data), data))
            data = said.get()

    def do_POST(self):
        said, (number,) = self.parts()
        self.server.numbers.append(int(number))
        data = self.rfile.read(int(self.headers["Content-Length"]))
        if self.server.is_good:
            said.put(data)
        self.send_response(200 if self.server.is_good else 403)
        self.send_header("Content-Length", "0")
        self.end_headers()


class Client(unittest.TestCase):
    """The core's client and a strange server."""

    def test_posts(self):
        port = free_port()
        site = self.enterContext(web_server(Mirror))
        site.numbers, site.is_good = [], True
        with through(port, site.server_port):
            with connect(port, 1000) as client:
                for word in b"one", b"two", 100_000 * b"three":
                    client.sendall(word)
                    self.assertEqual(receive(client, len(word)), word)
            self.assertEqual(site.numbers, list(range(len(site.numbers))))
            site.is_good = False
            with connect(port, 1000) as client:
                with self.assertRaises(ConnectionResetError):
                    client.sendall(b"refused")
                    client.recv(100)


if __name__ == "__main__":
    unittest.main()
