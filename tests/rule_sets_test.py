"""The GUI compiles rule sets that it keeps in the core's home, and reads compact ones."""
import unittest

from core_program import tcp_server
from gui_client import HostedCore, RpcError


class RuleSets(unittest.TestCase):
    def test_each_is_told_compiled_and_read_back(self):
        def serve(connection):
            request = connection.recv(65536)
            found = request.startswith(b"GET /ads")
            connection.sendall(b"HTTP/1.0 200 OK\r\n\r\n+.ads.test\n" if found else
                               b"HTTP/1.0 404 Not Found\r\n\r\nno")

        with tcp_server(serve) as port, HostedCore() as core:
            core.run("mode: direct")
            folder = core.home / "providers" / "rules"
            folder.mkdir(parents=True)
            (folder / "nets.yaml").write_text("payload: [10.0.0.0/9, 10.128.0.0/9]")
            (folder / "mixed").write_text("a.test\n10.0.0.0/8")
            url = f"http://127.0.0.1:{port}/"
            for method, params, result in (
                ("inspect", {"name": "mixed"}, {"behavior": "classical", "format": "text"}),
                ("inspect", {"name": "ads", "url": url + "ads"},
                 {"behavior": "domain", "format": "text"}),
                ("compile", {"name": "ads"}, {"behavior": "domain", "format": "text"}),
                ("compile", {"name": "nets.yaml"}, {"behavior": "ipcidr", "format": "yaml"}),
                ("inspect", {"name": "ads.ors"}, {"behavior": "domain", "format": "ors"}),
                ("dump", {"profile": {"path": str(folder / "ads.ors")}}, {"text": "+.ads.test\n"}),
                ("dump", {"profile": {"path": str(folder / "nets.yaml.ors")}},
                 {"text": "10.0.0.0/8\n"}),
            ):
                with self.subTest(method, **params):
                    self.assertEqual(core.call("ruleSet." + method, **params), result)
            for params, kind, reason in (
                ({"name": "../ads"}, "invalid_params", None),
                ({"name": "mixed"}, "rejected", "rule_set_mixed"),
                ({"name": "none"}, "internal", None),
                ({"name": "ads", "url": url}, "unavailable", None),
            ):
                with self.subTest(**params), self.assertRaises(RpcError) as refused:
                    core.call("ruleSet.compile", **params)
                self.assertEqual(refused.exception.data["kind"], kind)
                self.assertEqual(refused.exception.data.get("reason"), reason)
            self.assertEqual((folder / "ads").read_text(), "+.ads.test\n")


if __name__ == "__main__":
    unittest.main()
