"""What modules of each text format do to connections that the core looks into."""
import json
import os
import pathlib
import subprocess
import tempfile
import unittest

from core_program import Site, curl, free_port, web_server
from gui_client import HostedCore

class Origin(Site):
    """Answers with what it was asked."""

    def do_GET(self):
        answer = json.dumps({"ads": [1, 2], "vip": 0, "client": self.headers["X-Client"],
                             "path": self.path}).encode()
        self.send_response(200)
        self.send_header("Content-Type", "application/json")
        self.send_header("Content-Length", str(len(answer)))
        self.end_headers()
        self.wfile.write(answer)


def modules(port):
    """By the host that each is for."""
    return {"one.test": fr"""#!name=One
#!desc=Lines in sections
[MITM]
hostname = %APPEND% one.test:{port}
[URL Rewrite]
^https://one\.test:\d+/ads _ reject-200
^https://one\.test:\d+/old https://one.test:{port}/new header
[Header Rewrite]
http-request ^https://one\.test header-add X-Client me
[Body Rewrite]
http-response ^https://one\.test:\d+/new (vip\W+)0 ${{1}}1
http-response-jq ^https://one\.test:\d+/new del(.ads)
[Map Local]
^https://one\.test:\d+/local data-type=text data="from here" status-code=200
""", "two.test": fr"""#!name=Two
[MitM]
hostname = two.test:{port}
[Rewrite]
^https://two\.test:\d+/ads reject-200
^https://two\.test:\d+/old https://two.test:{port}/new
^https://two\.test header-add X-Client me
^https://two\.test:\d+/new response-body-json-replace vip 1
^https://two\.test:\d+/new response-body-json-del ads
^https://two\.test:\d+/local mock-response-body data-type=text data="from here" status-code=200
""", "three.test": fr"""hostname = three.test:{port}
^https://three\.test:\d+/ads url reject-200
^https://three\.test:\d+/new url response-body "vip": 0 response-body "vip": 1
""", "four.test": fr"""name: Four
http:
  mitm: ['four.test:{port}']
  url-rewrite:
  - ^https://four\.test:\d+/ads _ reject-200
  - ^https://four\.test:\d+/old https://four.test:{port}/new transparent
  header-rewrite:
  - ^https://four\.test request-add X-Client me
  body-rewrite:
  - ^https://four\.test:\d+/new response-json-replace vip 1
  - ^https://four\.test:\d+/new response-json-del ads
  mock:
  - {{match: '^https://four\.test:\d+/local', text: from here}}
"""}


class Modules(unittest.TestCase):
    def test_each_format_does_its_work(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        certificate, key = str(folder / "certificate.pem"), folder / "key.pem"
        hosts = ["one.test", "two.test", "three.test", "four.test"]
        subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2",
                        "-subj", "/CN=test", "-keyout", key, "-out", certificate, "-addext",
                        "subjectAltName=" + ",".join("DNS:" + host for host in hosts)],
                       check=True, capture_output=True)
        server = self.enterContext(web_server(Origin, folder))
        port, mixed = server.server_port, free_port()

        os.environ["SSL_CERT_FILE"] = certificate  # which the core then trusts
        self.addCleanup(os.environ.pop, "SSL_CERT_FILE")
        texts = modules(port)
        profile = {"mixed-port": mixed, "hosts": {host: "127.0.0.1" for host in hosts},
                   "rules": ["MATCH,DIRECT"], "mitm": {"enable": True, "modules": [
                       {"name": host, "text": text} for host, text in texts.items()]}}
        with HostedCore() as core:
            core.greet()
            core.call("core.init", home=str(core.home))
            authority = folder / "authority"
            authority.write_text(core.call("mitm.generateCertificate")["certificate"]["pem"])
            for host, text in texts.items():
                view = core.call("mitm.readModule", text=text)
                self.assertEqual((view["ignored"], view["issues"]), ([], {}), host)
            (core.home / "config.yaml").write_text(json.dumps(profile))
            core.call("config.apply")
            core.call("engine.start")
            states = core.call("mitm.moduleStatus")["modules"]
            self.assertEqual([state["inForce"] for state in states], [True] * 4)

            for host in texts:
                def get(path):
                    return curl("--proxy", f"http://127.0.0.1:{mixed}", "--cacert", str(authority),
                                f"https://{host}:{port}{path}")

                with self.subTest(host):
                    self.assertEqual(get("/ads"), b"")
                    self.assertEqual(json.loads(get("/new"))["vip"], 1)
                    if host != "three.test":  # whose format has no words for these
                        self.assertEqual(json.loads(get("/old")),
                                         {"vip": 1, "client": "me", "path": "/new"})
                        self.assertEqual(get("/local"), b"from here")


if __name__ == "__main__":
    unittest.main()
