"""What each of the core's methods answers, however far the core has come."""
import unittest

from gui_client import HostedCore, RpcError

FILE = {"profile": {"path": "config.yaml"}}
NONE = {"name": "none"}
PROBE = {"proxy": "none", "urls": ["http://127.0.0.1:1/"]}

# Before it has a home directory, with one, and with a profile. A word is the kind of the refusal.
ANSWERS = {
    "core.releaseMemory": ({}, {}, {}, {}),
    "core.stats": ({"view": "summary"}, ..., ..., ...),
    "core.capabilities": ({}, ..., ..., ...),
    "core.setPressure": ({"level": 1}, {}, {}, {}),
    "core.lastWarnings": ({}, {"warnings": []}, {"warnings": []}, {"warnings": []}),
    "config.patch": ({"ipv6": False}, "conflict", "conflict", ...),
    "config.general": ({}, "conflict", "conflict", ...),
    "config.validate": (FILE, ..., {"issues": []}, {"issues": []}),
    "config.decrypt": ({**FILE, "key": ""}, "not_found", ..., ...),
    "config.read": (FILE, "not_found", ..., ...),
    "profile.inspect": (FILE, "not_found", ..., ...),
    "profile.outbounds": (FILE, "not_found", ..., ...),
    "profile.build": ({**FILE, "overlay": {}}, "not_found", ..., ...),
    "profile.clearEffect": ({"profileId": 1}, "conflict", {}, {}),
    "proxy.groups": ({}, {"order": [], "groups": [], "nodes": []}, ..., ...),
    "proxy.watch": ({}, ..., ..., ...),
    "proxy.select": ({"group": "none", "proxy": ""}, "not_found", "not_found", "not_found"),
    "proxy.definition": (NONE, "conflict", "not_found", "not_found"),
    "proxy.states": ({"names": []}, {"proxies": []}, {"proxies": []}, {"proxies": []}),
    "delay.test": ({"proxy": "none", "timeout": 100}, ..., ..., ...),
    "delay.run": ({"proxies": [], "timeout": 100}, ..., ..., ...),
    "node.ping": ({"host": "2001:db8::1"}, {"delay": -2}, {"delay": -2}, {"delay": -2}),
    "validate.proxies": ({"proxies": []}, {"issues": []}, {"issues": []}, {"issues": []}),
    "validate.filters": ({"filters": []}, {"issues": []}, {"issues": []}, {"issues": []}),
    "convert.subscription": (FILE, "not_found", "rejected", "rejected"),
    "convert.encodeLinks": ({"proxies": []}, {"links": []}, {"links": []}, {"links": []}),
    "convert.decodeLinks": ({"lines": []}, {"results": []}, {"results": []}, {"results": []}),
    "provider.list": ({}, {"providers": []}, {"providers": []}, {"providers": []}),
    "provider.get": (NONE, "not_found", "not_found", "not_found"),
    "provider.update": (NONE, "not_found", "not_found", "not_found"),
    "provider.sideLoad": ({**NONE, "data": ""}, "not_found", "not_found", "not_found"),
    "provider.healthCheck": (NONE, "not_found", "not_found", "not_found"),
    "rule.list": ({}, {"rules": []}, {"rules": []}, {"rules": []}),
    "ruleSet.dump": (FILE, "not_found", "rejected", "rejected"),
    "ruleSet.compile": (NONE, "conflict", "internal", "internal"),
    "ruleSet.inspect": (NONE, "conflict", "internal", "internal"),
    "geo.update": ({"type": "ASN"}, "conflict", ..., ...),
    "traffic.watch": ({}, ..., ..., ...),
    "traffic.reset": ({}, {}, {}, {}),
    "usage.take": ({}, {"id": 0, "entries": []}, {"id": 0, "entries": []}, ...),
    "usage.ack": ({"id": 1}, {}, {}, {}),
    "usage.stop": ({}, {}, {}, {}),
    "connection.watch": ({}, ..., ..., ...),
    "connection.close": ({"all": True}, {}, {}, {}),
    "network.reset": ({}, {}, {}, {}),
    "network.update": ({}, {}, {}, {}),
    "dns.clearCache": ({}, {}, {}, {}),
    "dns.flushFakeIp": ({}, {}, {}, {}),
    "dns.query": ({"name": "a.test", "type": "A"}, "conflict", "conflict", "internal"),
    "log.watch": ({}, ..., ..., ...),
    "dns.watch": ({}, ..., ..., ...),
    "route.watch": ({}, ..., ..., ...),
    "events.watch": ({}, ..., ..., ...),
    "engine.state": ({}, ..., ..., ...),
    "engine.start": ({}, "conflict", {}, {}),
    "engine.stop": ({}, "conflict", {}, {}),
    "tun.start": ({}, "invalid_params", "invalid_params", "invalid_params"),
    "tun.stop": ({}, "conflict", "conflict", {}),
    "probe.outboundIp": (PROBE, ..., ..., ...),
    "probe.services": ({"proxy": "", "names": ["none"]}, {"items": []}, {"items": []},
                       {"items": []}),
    "core.init": ({"home": ""}, "invalid_params", "invalid_params", "invalid_params"),
    "config.apply": ({"overlay": {}}, "conflict", "invalid_params", "invalid_params"),
}


class Methods(unittest.TestCase):
    def test_each_answers_in_every_state(self):
        with HostedCore() as core:
            known = core.greet()["methods"]
            self.assertLessEqual({name for name in known if not name.startswith(("mesh.", "mitm."))},
                                 {"core.hello", *ANSWERS})
            for state, step in enumerate((None, "core.init", "config.apply")):
                if step == "core.init":
                    (core.home / "config.yaml").write_text(
                        "dns: {enable: true, nameserver: ['rcode://success']}")
                    core.call(step, home=str(core.home))
                elif step:
                    core.call(step)
                for method, (params, *expected) in ANSWERS.items():
                    with self.subTest(method, after=step):
                        try:
                            answer = core.call(method, **params)
                        except RpcError as refused:
                            answer = refused.data["kind"]
                        if expected[state] is ...:
                            self.assertIsInstance(answer, dict)
                        else:
                            self.assertEqual(answer, expected[state])

    def test_each_says_what_is_wrong(self):
        odd = """
proxies: [{name: odd, type: unheard-of}]
proxy-groups: [{name: group, type: select, proxies: [odd, DIRECT]}]
"""
        with HostedCore() as core:
            core.greet()
            with self.assertRaises(RpcError) as refused:
                core.call("mitm.validate", config=5)
            self.assertEqual(refused.exception.data["kind"], "invalid_params")
            core.call("core.init", home=str(core.home))
            profile = core.home / "config.yaml"
            for provider in ("rule-providers: {p: {type: file, behavior: domain, path: /etc/passwd}}",
                             "rule-providers: {p: {type: file, behavior: domain, path: mitm/x}}",
                             "proxy-providers: {p: {type: http, url: 'http://x', path: ../x}}"):
                with self.subTest(provider):
                    profile.write_text(provider)
                    with self.assertRaises(RpcError) as refused:
                        core.call("config.apply")
                    self.assertEqual(core.call("config.validate", **FILE),
                                     {"issues": [{"message": str(refused.exception)}]})
            profile.write_text(odd)
            core.call("config.apply")
            for method, params, answer in (
                ("mitm.exchange", {"id": 7}, {"result": None}),
                ("mitm.body", {"id": 7}, {"result": None}),
                ("proxy.select", {"group": "odd", "proxy": ""}, "conflict"),
                ("proxy.select", {"group": "DIRECT", "proxy": ""}, "conflict"),
                ("proxy.select", {"group": "group", "proxy": "odd"}, "not_found"),
                ("proxy.select", {"group": "group", "proxy": "DIRECT"}, {"changed": False, "seq": ...}),
            ):
                with self.subTest(method, **params):
                    try:
                        said = core.call(method, **params)
                    except RpcError as refused:
                        said = refused.data["kind"]
                    if isinstance(said, dict) and "seq" in said:
                        said["seq"] = ...
                    self.assertEqual(said, answer)


if __name__ == "__main__":
    unittest.main()
