"""TLS to servers, as the running core speaks it."""
import http.server
import json
import pathlib
import ssl
import subprocess
import tempfile
import threading
import unittest

from core_program import Core, curl, free_port


class Site(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_HEAD(self):
        self.send_response(204)
        self.end_headers()

    def log_message(self, *_):
        pass


def make_certificate(folder):
    command = ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
               "-nodes", "-days", "2", "-subj", "/CN=localhost",
               "-addext", "subjectAltName=DNS:localhost",
               "-keyout", folder / "key.pem", "-out", folder / "certificate.pem"]
    subprocess.run(command, check=True, capture_output=True)


PROFILE = """
mode: global
external-controller: 127.0.0.1:{controller}
{trust}
proxy-groups:
  - {{name: Fast, type: url-test, proxies: [DIRECT], url: "https://localhost:{site}/"}}
"""


class Https(unittest.TestCase):
    def test_health_checks_trust_the_profiles_certificates(self):
        with tempfile.TemporaryDirectory() as name:
            folder = pathlib.Path(name)
            make_certificate(folder)
            context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            context.load_cert_chain(folder / "certificate.pem", folder / "key.pem")
            server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Site)
            server.socket = context.wrap_socket(server.socket, server_side=True)
            threading.Thread(target=server.serve_forever, daemon=True).start()
            certificate = json.dumps((folder / "certificate.pem").read_text())
            for trust, is_alive in ((f"tls: {{custom-certificates: [{certificate}]}}", True),
                                    ("", False)):
                with self.subTest(is_alive=is_alive):
                    self.check(server.server_port, trust, is_alive)
            server.shutdown()
            server.server_close()

    def check(self, site, trust, is_alive):
        controller = free_port()
        profile = PROFILE.format(controller=controller, trust=trust, site=site)
        with Core(profile):
            url = (f"http://127.0.0.1:{controller}/group/Fast/delay"
                   f"?timeout=5000&url=https://localhost:{site}/")
            answer = json.loads(curl(url))
            self.assertEqual("DIRECT" in answer, is_alive, answer)


if __name__ == "__main__":
    unittest.main()
