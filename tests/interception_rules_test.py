"""What rules and scripts do to intercepted requests, with the server's own word for what arrived."""
import base64
import gzip
import pathlib
import re
import tempfile
import unittest

from camouflage_test import run
from core_program import Site, curl, free_port, skip_if_sanitized, web_server
from gui_client import HostedCore

BIG = 200 << 20


class Listener(Site):
    protocol_version = "HTTP/1.1"

    def do_POST(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        self.server.heard.append((f"{self.command} {self.path}", dict(self.headers), body))
        self.send_response(200)
        packed = self.path == "/packed"
        if self.path == "/big":
            self.send_header("Content-Length", BIG)
            self.end_headers()
            for _ in range(BIG >> 20):
                self.wfile.write(bytes(1 << 20))
            return
        answer = gzip.compress(b"old text") if packed else b"old text"
        if packed:
            self.send_header("Content-Encoding", "gzip")
        self.send_header("Content-Length", len(answer))
        self.end_headers()
        self.wfile.write(answer)

    do_GET = do_POST


class Rules(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = pathlib.Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        run("openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj",
            "/CN=site.test", "-addext", "subjectAltName=DNS:site.test",
            "-keyout", cls.folder / "key.pem", "-out", cls.folder / "certificate.pem")
        cls.site = cls.enterClassContext(web_server(Listener, cls.folder))
        cls.site.heard = []

        cls.core = cls.enterClassContext(HostedCore())
        resources = cls.core.home / "mitm/resources"
        resources.mkdir(parents=True)
        (resources / "shout.js").write_text(
            "$done({headers: $request.headers, body: $request.body.toUpperCase()})")
        (resources / "reply.js").write_text("$done({body: $response.body + '!', status: 201})")
        (resources / "page.txt").write_text("page " * 20_000)
        cls.port = free_port()
        cls.url = f"https://site.test:{cls.site.server_address[1]}"
        certificate = (cls.folder / "certificate.pem").read_text().replace("\n", "\n      ")
        cls.core.run(f"""
mixed-port: {cls.port}
mode: direct
hosts: {{site.test: 127.0.0.1}}
tls:
  custom-certifactes:
    - |
      {certificate}
mitm:
  enable: true
  h2: true
  hostname: ["site.test:{cls.site.server_address[1]}"]
  url-rewrite:
    - "^(https://.*)/old/(.*) $1/new/$2"
    - "^(https://.*)/away $1/there 302"
    - "/ads _ reject-dict"
  header-rewrite:
    - "/marked header-add X-Mark seen"
    - "http-response /marked header-add X-Back seen"
  body-rewrite:
    - "http-request /ask old new"
    - "http-response /(plain|packed|big) old new"
  map-local: ["/page data=page.txt"]
  request-body-mock: ["/mocked data-type=text data=mock"]
  script:
    - "http-request /shout script-path=shout.js, requires-body=true"
    - "http-response /reply script-path=reply.js, requires-body=true"
""")
        cls.core.call("engine.start")
        made = cls.core.call("mitm.generateCertificate")["certificate"]
        (cls.folder / "ca.pem").write_text(made["pem"])

    def ask(self, path, *options):
        self.site.heard.clear()
        return curl("--proxy", f"socks5h://127.0.0.1:{self.port}", "--cacert",
                    self.folder / "ca.pem", *options, self.url + path)

    def test_every_kind_of_rule(self):
        packed = self.folder / "packed"
        packed.write_bytes(gzip.compress(b"old text"))
        say, say_packed = ("--data", "old text"), (
            "--data-binary", f"@{packed}", "--header", "Content-Encoding: gzip")
        cases = [
            # What is asked, what the program gets, and what the server hears.
            ("/old/a?b", (), b"old text", "GET /new/a?b", b""),
            ("/away", ("--write-out", "%{http_code} %{redirect_url}"),
             f"302 {self.url}/there".encode(), None, None),
            ("/ads", (), b"{}", None, None),
            ("/ask", say, b"old text", "POST /ask", b"new text"),
            ("/ask", say_packed, b"old text", "POST /ask", b"new text"),
            ("/plain", (), b"new text", "GET /plain", b""),
            ("/packed", ("--compressed",), b"new text", "GET /packed", b""),
            ("/page", (), b"page " * 20_000, None, None),
            ("/mocked", say, b"old text", "POST /mocked", b"mock"),
            ("/shout", say, b"old text", "POST /shout", b"OLD TEXT"),
            ("/shout", say_packed, b"old text", "POST /shout", b"OLD TEXT"),
            ("/reply", ("--write-out", "%{http_code}"), b"old text!201", "GET /reply", b""),
        ]
        for protocol in ("--http1.1", "--http2"):
            for path, options, answer, heard, body in cases:
                with self.subTest(protocol + path):
                    self.assertEqual(self.ask(path, protocol, *options), answer)
                    self.assertEqual([(line, text) for line, _, text in self.site.heard],
                                     [(heard, body)] if heard else [])
            head = self.ask("/marked", protocol, "--include")
            self.assertIn(b"x-back: seen", head.lower())
            self.assertEqual(self.site.heard[0][1]["X-Mark"], "seen")

    def test_exchanges_can_be_looked_through(self):
        self.core.call("config.apply", options={"mitmCapture": True})
        self.ask("/ask", "--data", "old text")
        found = self.core.call("mitm.query")["exchanges"][0]
        self.assertEqual([found[key] for key in ("method", "path", "status", "action-kinds")],
                         ["POST", "/ask", 200, ["body-rewrite"]])
        sent = self.core.call("mitm.body", id=found["id"])["result"]["data"]
        self.assertEqual(base64.b64decode(sent), b"new text")

        profile = self.core.home / "config.yaml"
        text = profile.read_text()
        profile.write_text("mode: direct")
        self.core.call("config.apply", options={"mitmCapture": True})
        self.assertEqual(self.core.call("mitm.query")["held"], 0)
        profile.write_text(text)
        self.core.call("config.apply")

    def test_large_bodies_take_no_memory(self):
        skip_if_sanitized(self, self.core.process)

        def memory():
            status = pathlib.Path(f"/proc/{self.core.process.pid}/status").read_text()
            return int(re.search(r"VmHWM:\s+(\d+)", status)[1]) >> 10

        self.ask("/plain")
        before = memory()
        size = self.ask("/big", "--output", "/dev/null", "--write-out", "%{size_download}")
        self.assertEqual(int(size), BIG)
        self.assertLess(memory() - before, 50)


if __name__ == "__main__":
    unittest.main()
