"""Groups and providers of a running core, seen through the controller and through a proxy port."""
import gzip
import json
import unittest
import urllib.parse

from core_program import (
    Core, answer_with, ask_controller, curl, free_port, tcp_server, until)


class Groups(unittest.TestCase):
    def ask(self, method, path, body=None):
        reply, text = ask_controller(self.controller, method, urllib.parse.quote(path), body)
        return json.loads(text) if text else reply.status

    def test_members_are_tested_chosen_and_replaced(self):
        port, self.controller = free_port(), free_port()
        with tcp_server(answer_with(b"hello")) as server, Core(f"""
mixed-port: {port}
external-controller: 127.0.0.1:{self.controller}
profile: {{store-selected: true}}
proxies:
  - {{name: dead, type: reject}}
  - {{name: alive, type: direct}}
proxy-providers:
  nodes: {{type: file, path: nodes.yaml}}
  same names: {{type: file, path: nodes.yaml}}
proxy-groups:
  - {{name: first that works, type: fallback, proxies: [dead, alive],
      url: "http://127.0.0.1:{server}/", interval: 60}}
  - {{name: by hand, type: select, proxies: [dead, first that works], use: [nodes]}}
  - {{name: strict, type: select, use: [nodes], filter: ^good, empty-fallback: REJECT}}
rules: ["DOMAIN,strict.test,strict", "MATCH,by hand"]
""") as core:
            core.wait_for_log("RESTful API listening at")
            url = f"http://127.0.0.1:{server}/"
            through = ("--proxy", f"http://127.0.0.1:{port}")
            now = lambda group: self.ask("GET", f"/proxies/{group}")["now"]
            until(lambda: now("first that works") == "alive")
            history = self.ask("GET", "/proxies/dead")["history"]
            self.assertEqual([test["delay"] for test in history], [0])
            alive = self.ask("GET", "/proxies/alive")["history"]
            self.assertEqual(self.ask("GET", "/proxies/first that works")["history"], alive)

            self.assertEqual(now("by hand"), "dead")
            self.assertEqual(curl(*through, "--write-out", "%{http_code}", url), b"502")
            self.assertEqual(self.ask("PUT", "/proxies/by hand", {"name": "first that works"}), 204)
            self.assertEqual(curl(*through, url), b"hello")

            self.assertEqual(now("strict"), "REJECT")
            (core.home / "nodes.yaml").write_text(
                "proxies: [{name: bad, type: reject}, {name: good one, type: direct}]")
            # Refused while the core reads the changed file by itself.
            until(lambda: self.ask("PUT", "/providers/proxies/nodes") == 204)
            self.assertEqual(now("strict"), "good one")
            other = "/providers/proxies/same names"
            until(lambda: self.ask("PUT", other) == 204)
            self.assertEqual([node["name"] for node in self.ask("GET", other)["proxies"]],
                             ["bad", "good one"])
            self.assertEqual(self.ask("GET", other + "/good one")["provider-name"], "same names")
            self.assertEqual(self.ask("GET", "/proxies/by hand")["all"],
                             ["dead", "first that works", "bad", "good one"])
            (core.home / "nodes.yaml").write_text("proxies: nothing")
            self.assertIn("message", self.ask("PUT", "/providers/proxies/nodes"))
            self.assertEqual(now("strict"), "good one")

    def test_a_subscription_is_downloaded_through_the_tunnel(self):
        self.controller = free_port()
        requests, bodies = [], ["proxies: [{name: first, type: direct}]"]

        def subscription(connection):
            requests.append(connection.recv(65536).decode())
            if "GET /moved " not in requests[-1]:
                connection.sendall(b"HTTP/1.1 302 Found\r\nLocation: moved\r\n\r\n")
                return
            packed = gzip.compress(bodies[-1].encode())
            connection.sendall(b"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n"
                               b"Subscription-Userinfo: upload=1; total=9\r\n"
                               b"Content-Length: %d\r\n\r\n" % len(packed) + packed)

        with tcp_server(subscription) as server, Core(f"""
external-controller: 127.0.0.1:{self.controller}
global-ua: tester/1
proxy-providers:
  nodes: {{type: http, url: "http://127.0.0.1:{server}/list", path: nodes.yaml, interval: 3600}}
proxy-groups:
  - {{name: any, type: select, use: [nodes]}}
rules: ["MATCH,DIRECT"]
""") as core:
            core.wait_for_log("RESTful API listening at")
            members = lambda: self.ask("GET", "/proxies/any")["all"]
            until(lambda: members() == ["first"])
            self.assertEqual((core.home / "nodes.yaml").read_text(), bodies[0])
            self.assertIn("User-Agent: tester/1\r\n", requests[0])

            bodies.append("proxies: nothing")
            self.assertIn("message", self.ask("PUT", "/providers/proxies/nodes"))
            self.assertEqual(members(), ["first"])
            self.assertEqual((core.home / "nodes.yaml").read_text(), bodies[0])
            bodies.append("proxies: [{name: second, type: direct}]")
            self.assertEqual(self.ask("PUT", "/providers/proxies/nodes"), 204)
            self.assertEqual(members(), ["second"])


if __name__ == "__main__":
    unittest.main()
