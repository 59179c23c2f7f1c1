"""TLS to servers, as the running core speaks it."""
import json
import os
import pathlib
import socket
import subprocess
import tempfile
import unittest
import unittest.mock

from core_program import Core, Site, curl, free_port, web_server
from dns_test import dig


class Empty(Site):
    protocol_version = "HTTP/1.1"

    def do_HEAD(self):
        self.send_response(204)
        self.end_headers()


def make_certificate(folder):
    command = ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
               "-nodes", "-days", "2", "-subj", "/CN=localhost",
               "-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1",
               "-keyout", folder / "key.pem", "-out", folder / "certificate.pem"]
    subprocess.run(command, check=True, capture_output=True)


PROFILE = """
mode: direct
mixed-port: {port}
external-controller: 127.0.0.1:{controller}
{trust}
proxy-groups:
  - {{name: Fast, type: url-test, proxies: [DIRECT], url: "https://localhost:{site}/"}}
"""


UNBOUND = """
server:
  interface: 127.0.0.1@{tls}
  interface: 127.0.0.1@{https}
  tls-port: {tls}
  https-port: {https}
  tls-service-key: {folder}/key.pem
  tls-service-pem: {folder}/certificate.pem
  local-zone: "test." static
  local-data: "a.test. 300 A 192.0.2.1"
  directory: {folder}
  chroot: ""
  username: ""
  pidfile: ""
  use-syslog: no
  do-daemonize: no
"""


class Https(unittest.TestCase):
    @unittest.skipUnless(os.path.exists("/usr/sbin/unbound"), "needs unbound, which is a service")
    def test_asks_encrypted_dns_servers(self):
        with tempfile.TemporaryDirectory() as name:
            folder = pathlib.Path(name)
            make_certificate(folder)
            ports = {"tls": free_port(), "https": free_port()}
            (folder / "unbound.conf").write_text(UNBOUND.format(folder=folder, **ports))
            server = subprocess.Popen(["/usr/sbin/unbound", "-c", folder / "unbound.conf"],
                                      stderr=subprocess.DEVNULL)
            self.addCleanup(server.wait)
            self.addCleanup(server.kill)
            certificate = json.dumps((folder / "certificate.pem").read_text())
            for upstream in ("tls://127.0.0.1:{tls}", "https://127.0.0.1:{https}/dns-query"):
                port = free_port()
                profile = f"""
tls: {{custom-certificates: [{certificate}]}}
dns:
  enable: true
  listen: 127.0.0.1:{port}
  default-nameserver: [127.0.0.1]
  nameserver: ["{upstream.format(**ports)}"]
"""
                with self.subTest(upstream), Core(profile) as core:
                    self.assertEqual(dig(port, "a.test"), "192.0.2.1", core.log)
                    self.assertIn("NXDOMAIN", dig(port, "b.test", "+noshort", "+comments"))

    def test_trusts_the_certificates_of_profile_and_system(self):
        with tempfile.TemporaryDirectory() as name:
            folder = pathlib.Path(name)
            make_certificate(folder)
            server = self.enterContext(web_server(Empty, folder))
            certificate = json.dumps((folder / "certificate.pem").read_text())
            in_profile = f"tls: {{custom-certificates: [{certificate}]}}"
            in_system = {"SSL_CERT_FILE": str(folder / "certificate.pem")}
            for trust, environment, trusted in ((in_profile, {}, True), ("", in_system, True),
                                                ("", {}, False)):
                with self.subTest(trust=trust, environment=environment), \
                        unittest.mock.patch.dict(os.environ, environment):
                    self.check(server.server_port, trust, trusted)

    def check(self, site, trust, trusted):
        port, controller = free_port(), free_port()
        profile = PROFILE.format(port=port, controller=controller, trust=trust, site=site)
        with Core(profile):
            # A health check
            url = (f"http://127.0.0.1:{controller}/group/Fast/delay"
                   f"?timeout=5000&url=https://localhost:{site}/")
            answer = json.loads(curl(url))
            self.assertEqual("DIRECT" in answer, trusted, answer)
            # A request that leaves TLS to the proxy
            with socket.create_connection(("127.0.0.1", port)) as client:
                client.sendall(f"HEAD https://localhost:{site}/ HTTP/1.1\r\n"
                               f"Host: localhost:{site}\r\n\r\n".encode())
                self.assertIn(b" 204 " if trusted else b" 502 ", client.recv(1000))


if __name__ == "__main__":
    unittest.main()
