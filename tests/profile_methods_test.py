"""The GUI looks into profiles, and checks and converts parts of them, without running any."""
import unittest

from gui_client import HostedCore, RpcError

PROFILE = """proxies: [{name: far, type: socks5, server: a.test, port: 1}, {name: odd, type: 5}]
rules: ["DOMAIN,a.test,MATCH", " match ,DIRECT"]
"""


class ProfileMethods(unittest.TestCase):
    def test_a_check_says_what_an_apply_would(self):
        with HostedCore() as core:
            core.run("")
            (core.home / "mitm").mkdir()
            for text in ("proxies: [{name: DIRECT, type: direct}]", "proxies: [{name: GLOBAL, type: direct}]",
                         "mesh: {tailscale: {enable: true, state-dir: mitm}}", "mesh: {tailscale: {enable: true, state-dir: tailscale/a}}",
                         "rules: ['GEOIP,cn,DIRECT']", "rules: ['GEOSITE,cn,DIRECT']", "rules: ['IP-ASN,1,DIRECT']"):
                with self.subTest(text):
                    (core.home / "new.yaml").write_text(text)
                    profile = {"path": str(core.home / "new.yaml")}
                    issues = core.call("config.validate", profile=profile)["issues"]
                    try:
                        core.call("config.apply", profile=profile)
                        self.assertEqual(issues, [])
                    except RpcError as refusal:
                        self.assertIn(issues[0]["message"], str(refusal))

    def test_what_each_tells(self):
        with HostedCore() as core:
            core.greet()
            file = core.home / "profile.yaml"
            file.write_text(PROFILE)
            profile = {"path": str(file)}
            links = "socks5://u:p@x.test:1#a\nnothing\nsocks5://u:p@x.test:1#a"
            (core.home / "links").write_text(links)

            whole = core.call("config.read", profile=profile)["config"]
            self.assertEqual([node["name"] for node in whole["proxies"]], ["far", "odd"])
            summary = core.call("profile.inspect", profile=profile)
            self.assertEqual(summary["matchRules"], [" match ,DIRECT"])
            self.assertEqual((summary["proxies"], summary["proxyGroups"], summary["rules"]),
                             (2, 0, 2))
            self.assertNotIn("proxies", summary["config"])
            nodes = core.call("convert.subscription", profile={"path": str(core.home / "links")})
            self.assertEqual([node["name"] for node in nodes["proxies"]], ["a", "a-01"])

            for method, params, result in (
                ("profile.outbounds", {"profile": profile},
                 {"proxies": [{"name": "far", "type": "socks5"}, {"name": "odd", "type": ""}],
                  "proxyGroups": []}),
                ("config.decrypt", {"profile": profile, "key": ""}, {"text": PROFILE}),
                ("validate.proxies", {"proxies": [whole["proxies"][0], {"name": "b"}]},
                 {"issues": [{"index": 1, "message": "missing type"}]}),
                ("validate.filters", {"filters": ["", "(?=a)b`c"]}, {"issues": []}),
                ("convert.encodeLinks", {"proxies": [nodes["proxies"][0], {"name": "b"}]},
                 {"links": ["socks5://u:p@x.test:1#a", ""]}),
                ("convert.decodeLinks", {"lines": ["nothing", links]},
                 {"results": [[], nodes["proxies"]]}),
            ):
                with self.subTest(method):
                    self.assertEqual(core.call(method, **params), result)

            overlay = {"mode": "global", "rules": ["MATCH,DIRECT"]}
            built = core.call("profile.build", profile=profile, overlay=overlay)["text"]
            file.write_text(built)
            summary = core.call("profile.inspect", profile=profile)
            self.assertEqual((summary["config"]["mode"], summary["proxies"], summary["rules"]),
                             ("global", 2, 3))
            self.assertEqual(summary["matchRules"], ["MATCH,DIRECT", " match ,DIRECT"])

            into_file = {"profile": profile, "output": {"file": "out.json"}}
            for method, params, kind, path in (
                ("config.read", into_file, "conflict", None),  # there is no home yet
                ("config.read", {"profile": {"path": "/none"}}, "not_found", None),
                ("validate.proxies", {"proxies": [{}, 5]}, "invalid_params", "proxies[1]"),
                ("profile.clearEffect", {"profileId": 0}, "invalid_params", "profileId"),
                ("convert.subscription", {"profile": profile}, "rejected", None),
            ):
                with self.subTest(method, **params), self.assertRaises(RpcError) as refused:
                    core.call(method, **params)
                self.assertEqual(refused.exception.data["kind"], kind)
                self.assertEqual(refused.exception.data.get("path"), path)

            core.call("core.init", home=str(core.home))
            written = core.call("config.read", **into_file)
            self.assertEqual(written,
                             {"file": "out.json", "size": (core.home / "out.json").stat().st_size})
            caches = core.home / "profiles" / "providers"
            for profile_id in (1, 2):
                (caches / str(profile_id)).mkdir(parents=True)
                (caches / str(profile_id) / "nodes").write_text("x")
            core.call("profile.clearEffect", profileId=1)
            self.assertEqual([left.name for left in caches.iterdir()], ["2"])
            core.call("profile.clearEffect", profileId=2)
            self.assertFalse(caches.exists())


if __name__ == "__main__":
    unittest.main()
