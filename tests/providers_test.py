"""The GUI lists providers, updates them and gives them content of its own."""
import unittest

from core_program import tcp_server
from gui_client import HostedCore, RpcError

NODES = "proxies: [{{name: {}, type: direct}}]"


class Providers(unittest.TestCase):
    def test_each_can_be_found_updated_and_loaded(self):
        status, nodes = "200 OK", NODES.format("far")

        def serve(connection):
            while b"\r\n\r\n" not in connection.recv(65536):
                pass
            connection.sendall(f"HTTP/1.0 {status}\r\nsubscription-userinfo: total=3\r\n\r\n"
                               f"{nodes}".encode())

        with tcp_server(serve) as port, HostedCore() as core:
            core.greet()
            core.call("core.init", home=str(core.home))
            self.assertEqual(core.call("provider.list"), {"providers": []})
            (core.home / "both.yaml").write_text(NODES.format("near"))
            (core.home / "config.yaml").write_text(f"""
proxy-providers:
  sub: {{type: http, url: "http://127.0.0.1:{port}/", path: sub.yaml, size-limit: 100}}
  both: {{type: file, path: both.yaml}}
  fixed: {{type: inline, payload: [{{name: i, type: direct}}]}}
rule-providers:
  both: {{type: inline, behavior: classical, payload: ["DOMAIN,a.test"]}}
rules: ["RULE-SET,both,REJECT", "MATCH,DIRECT"]
""")
            events = core.call("events.watch")["sub"]
            core.call("config.apply")
            while not any(event["name"] == "sub" and event["phase"] == "updated"
                          for event in core.next_event(events)["data"]):
                pass
            core.call("provider.update", name="sub")
            self.assertEqual(
                [(one["name"], one["type"], one["vehicleType"], one["count"], one["path"])
                 for one in core.call("provider.list")["providers"]],
                [("both", "proxy", "File", 1, "both.yaml"), ("sub", "proxy", "HTTP", 1, "sub.yaml")])
            self.assertEqual(core.call("provider.get", name="sub")["subscriptionInfo"]["total"], 3)

            core.call("provider.sideLoad", name="sub", data=NODES.format("mine"))
            core.call("provider.healthCheck", name="sub")
            nodes = "proxies:\n- {name: one, type: direct}\n- {name: two, ty"  # cut short
            with self.assertRaises(RpcError):
                core.call("provider.update", name="sub")
            self.assertEqual([node for node in core.call("proxy.groups")["nodes"]
                              if node.get("provider") == "sub"],
                             [{"name": "mine", "type": "Direct", "provider": "sub"}])
            self.assertEqual((core.home / "sub.yaml").read_text(), NODES.format("mine"))

            status = "404 Not Found"
            for method, params, kind, message in (
                ("provider.update", {"name": "sub"}, "unavailable", "404 Not Found"),
                ("provider.update", {"name": "none"}, "not_found", "provider not found: none"),
                ("provider.get", {"name": "both"}, "not_found", None),  # means the rules
                ("provider.healthCheck", {"name": "none"}, "not_found", None),
                ("provider.sideLoad", {"name": "sub", "data": "x" * 101}, "rejected",
                 "length limit exceeded (limit 100 bytes)"),
                ("provider.sideLoad", {"name": "both", "data": ""}, "rejected",
                 "not external provider"),
            ):
                with self.subTest(method, **params), self.assertRaises(RpcError) as refused:
                    core.call(method, **params)
                self.assertEqual(refused.exception.data["kind"], kind)
                if message:
                    self.assertEqual(str(refused.exception), message)
            self.assertEqual(core.call("rule.list")["rules"][0],
                             {"type": "RuleSet", "payload": "both", "target": "REJECT"})


if __name__ == "__main__":
    unittest.main()
