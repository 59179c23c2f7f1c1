"""Interception, as programs see it that trust the user's authority, and those that don't."""
import contextlib
import os
import pathlib
import subprocess
import tempfile
import unittest

from camouflage_test import run
from core_program import curl, free_port, nginx, web_server
from datagrams import socks_association, udp_echo
from gui_client import HostedCore, RpcError
from proxy_port_test import BODY, Echo

SITE = """
gzip on;
gzip_types text/plain;
gzip_min_length 1;
default_type text/plain;
location / {{ return 200 "the site\\n"; }}
location /echo {{
    proxy_pass http://localhost:{echo}/;
    proxy_http_version 1.1;
    proxy_request_buffering off;
    proxy_buffering off;
}}
"""


class Interception(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        with HostedCore() as core:
            if not core.greet()["features"]["mitm"]:
                raise unittest.SkipTest("interception is off in this core")
        cls.folder = pathlib.Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        run("openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj",
            "/CN=site.test", "-addext", "subjectAltName=DNS:site.test,DNS:other.test",
            "-keyout", cls.folder / "key.pem", "-out", cls.folder / "certificate.pem")
        echo = cls.enterClassContext(web_server(Echo))
        cls.site = cls.enterClassContext(nginx(cls.folder, SITE.format(echo=echo.server_port)))

    @contextlib.contextmanager
    def core(self):
        """A core that opens connections to two names of the site, and its proxy port."""
        port = free_port()
        certificate = (self.folder / "certificate.pem").read_text().replace("\n", "\n      ")
        with HostedCore() as core:
            core.run(f"""
mixed-port: {port}
mode: direct
hosts: {{site.test: 127.0.0.1, other.test: 127.0.0.1, wrong.test: 127.0.0.1}}
tls:
  custom-certifactes:
    - |
      {certificate}
mitm:
  enable: true
  h2: true
  hostname: ["site.test:{self.site}", "wrong.test:{self.site}"]
  header-rewrite: ["^https://site header-add X-Mark seen"]
""")
            core.call("engine.start")
            self.assertEqual(core.call("mitm.certificate"), {})
            made = core.call("mitm.generateCertificate")["certificate"]
            self.assertEqual(core.call("mitm.certificate")["certificate"], made)
            (self.folder / "ca.pem").write_text(made["pem"])
            yield core, port

    def ask(self, port, path, *options, host="site.test", trusts="ca.pem"):
        return curl("--proxy", f"socks5h://127.0.0.1:{port}", "--cacert", self.folder / trusts,
                    *options, f"https://{host}:{self.site}{path}")

    def test_programs_that_trust_the_authority(self):
        upload = self.folder / "upload"
        upload.write_bytes(os.urandom(5_000_000))
        with self.core() as (core, port):
            for protocol, spoken in (("--http1.1", "1.1"), ("--http2", "2")):
                with self.subTest(protocol):
                    page = self.ask(port, f"/{spoken}", protocol, "--compressed", "--write-out",
                                    "%{http_version}")
                    self.assertEqual(page, b"the site\n" + spoken.encode())
                    self.assertIn(f"GET /{spoken} HTTP/2.0 site.test seen\n",
                                  (self.folder / "access.log").read_text())
                    self.assertEqual(self.ask(port, "/echo", protocol), BODY)
                    self.assertEqual(self.ask(port, "/echo", protocol, "--upload-file", upload),
                                     upload.read_bytes())

    def test_servers_that_are_left_alone(self):
        """Those that nobody named, and those whose certificate is wrong: not to be hidden."""
        with self.core() as (core, port):
            own = "certificate.pem"
            self.assertEqual(self.ask(port, "/", host="other.test", trusts=own), b"the site\n")
            for trusts in (own, "ca.pem"):
                with self.assertRaises(subprocess.CalledProcessError) as failed:
                    self.ask(port, "/", host="wrong.test", trusts=trusts)
                self.assertEqual(failed.exception.returncode, 60)
            # Nobody can say that the program didn't see it.
            self.assertEqual(self.ask(port, "/", "--insecure", host="wrong.test"), b"the site\n")
            self.assertNotIn("wrong.test seen", (self.folder / "access.log").read_text())

    def test_programs_that_refuse_the_certificate(self):
        with self.core() as (core, port):
            connections = core.call("connection.watch")
            for version in ("1.2", "1.3"):
                with self.subTest(version):
                    with self.assertRaises(subprocess.CalledProcessError) as failed:
                        self.ask(port, "/", f"--tlsv{version}", "--tls-max", version,
                                 trusts="certificate.pem")
                    self.assertEqual(failed.exception.returncode, 60)
                    opened = []
                    while not opened:
                        for delta in core.next_event(connections["sub"])["data"]:
                            opened += delta.get("opened", [])
                    self.assertTrue(opened[0]["mitmRefused"])

    def test_programs_that_prefer_quic(self):
        """They are turned to TCP, also by a core that has only just started."""
        with self.core() as (core, port):
            authority = {name: (core.home / "mitm" / name).read_bytes()
                         for name in ("ca.crt", "ca.key")}
        port = free_port()
        with udp_echo() as echo, HostedCore() as core:
            (core.home / "mitm").mkdir()
            for name, content in authority.items():
                (core.home / "mitm" / name).write_bytes(content)
            core.run(f"""
mixed-port: {port}
mode: direct
hosts: {{site.test: 127.0.0.1, free.test: 127.0.0.1}}
mitm: {{enable: true, hostname: ["site.test:{echo}"]}}
""")
            core.call("engine.start")
            with socks_association(port) as client:
                for host in (b"site.test", b"free.test"):
                    client.send(b"\0\0\0\3\x09" + host + echo.to_bytes(2, "big") + host)
                self.assertTrue(client.recv(100).endswith(b"free.test"))

    def test_the_authority_itself(self):
        with self.core() as (core, port):
            key = core.home / "mitm/ca.key"
            self.assertEqual(key.stat().st_mode & 0o777, 0o600)
            certificate = self.folder / "issued.pem"
            for host in ("a.test", "::1", "b" * 63 + ".test"):
                issued = core.call("mitm.issueCertificate", host=host)["pem"]
                self.assertEqual(issued.count("-----BEGIN"), 1)
                certificate.write_text(issued)
                run("openssl", "verify", "-x509_strict", "-purpose", "sslserver",
                    "-CAfile", self.folder / "ca.pem", certificate)
            for host, problem in (("", "host must not be empty"),
                                  ("b\u00fc", "b\u00fc cannot be a certificate name")):
                with self.assertRaisesRegex(RpcError, problem):
                    core.call("mitm.issueCertificate", host=host)

            def kept():
                return core.call("core.stats", view="detail")["mitm"]["cachedLeafCount"]

            self.assertEqual(kept(), 3)
            (core.home / "config.yaml").write_text("mode: direct")
            core.call("config.apply")
            self.assertEqual(kept(), 0)


if __name__ == "__main__":
    unittest.main()
