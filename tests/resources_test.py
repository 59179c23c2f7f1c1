"""What a running core downloads, and how that changes where connections go."""
import json
import subprocess
import unittest

from core_program import (Core, Site, answer_with, ask_controller, curl, free_port, tcp_server,
                          web_server)


def geosite(**lists):
    """A GeoSite file with one domain, and all below it, for each list."""
    field = lambda number, content: bytes([number * 8 + 2, len(content)]) + content
    return b"".join(field(1, field(1, name.encode()) + field(2, b"\x08\x02" + field(2, domain.encode())))
                    for name, domain in lists.items())


class Files(Site):
    """Serves what stands in `files` by path; a number cuts the body after so many bytes."""
    files = {}

    def do_GET(self):
        body, cut = self.files.get(self.path, (None, None))
        self.send_response(200 if body is not None else 404)
        self.send_header("Content-Length", str(len(body or b"")))
        self.end_headers()
        self.wfile.write((body or b"")[:cut])


class Resources(unittest.TestCase):
    def ask(self, method, path):
        reply, text = ask_controller(self.controller, method, path)
        return json.loads(text)["message"] if text else reply.status

    def is_open(self, host):
        try:
            return curl("--proxy", f"http://127.0.0.1:{self.mixed}",
                        f"http://{host}:{self.server}/") == b"hello"
        except subprocess.CalledProcessError:
            return False

    def test_downloads_change_where_connections_go(self):
        web = self.enterContext(web_server(Files))
        source = f"http://127.0.0.1:{web.server_port}"
        files = Files.files
        files["/set"] = (b"+.one.test\n", None)
        files["/geosite"] = (geosite(cn="cn.test", ads="ads.test"), None)

        self.controller, self.mixed = free_port(), free_port()
        with tcp_server(answer_with(b"hello")) as self.server, Core(f"""
mixed-port: {self.mixed}
external-controller: 127.0.0.1:{self.controller}
hosts: {{"*.test": 127.0.0.1}}
geox-url: {{mmdb: "{source}/mmdb", asn: "{source}/asn", geosite: "{source}/geosite"}}
rule-providers:
  set: {{type: http, behavior: domain, format: text, url: "{source}/set", interval: 3600}}
rules: ["GEOSITE,ads,REJECT", "RULE-SET,set,REJECT", "MATCH,DIRECT"]
""") as core:
            core.wait_for_log("RESTful API listening at")
            core.wait_for_log("set's content update")
            hosts = ["ads.test", "new.test", "one.test", "two.test"]
            closed = lambda: [host for host in hosts if not self.is_open(host)]
            self.assertEqual(closed(), ["ads.test", "one.test"])

            for broken in ((b"+.two.test\n" * 1000, 5000), (None, None), (b"<html>Log in first", None)):
                files["/set"] = broken
                self.assertIsInstance(self.ask("PUT", "/providers/rules/set"), str)
            self.assertEqual(closed(), ["ads.test", "one.test"])
            files["/set"] = (b"+.two.test\n", None)
            self.assertEqual(self.ask("PUT", "/providers/rules/set"), 204)
            self.assertEqual(closed(), ["ads.test", "two.test"])

            # The other databases aren't there; one doesn't wait for another.
            new = geosite(cn="cn.test", ads="new.test")
            files["/geosite"] = (new, len(new) - 1)
            self.assertIn("can't download", self.ask("POST", "/configs/geo"))
            self.assertEqual(closed(), ["ads.test", "two.test"])
            files["/geosite"] = (new, None)
            self.ask("POST", "/configs/geo")
            self.assertEqual(closed(), ["new.test", "two.test"])
            self.assertEqual((core.home / "GeoSite.dat").read_bytes(), new)


if __name__ == "__main__":
    unittest.main()
