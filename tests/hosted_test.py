"""The core as the GUI runs it."""
import os
import subprocess
import time
import unittest

from core_program import PROGRAM, answer_with, curl, free_port, tcp_server
from gui_client import HostedCore, RpcError

BODY = b"x" * 3_000_000


class Hosted(unittest.TestCase):
    def test_the_calls_of_a_whole_session(self):
        for over in ("socket", "port"):
            with self.subTest(over), tcp_server(answer_with(BODY)) as server, HostedCore(over) as core:
                hello = core.greet()
                self.assertEqual(hello["engine"]["state"], "created")
                with self.assertRaises(RpcError) as refused:
                    core.call("engine.start")
                self.assertEqual(refused.exception.data["state"], "created")

                core.call("core.init", home=str(core.home))
                port = free_port()
                profile = core.home / "profile.yaml"
                profile.write_text(f"mixed-port: {port}\nmode: direct\n")
                state = core.call("engine.state")
                self.assertEqual(state["snapshot"]["state"], "initialized")
                self.assertEqual(core.call("config.apply", profile={"path": str(profile)}),
                                 {"warnings": []})
                core.call("engine.start")
                while core.next_event(state["sub"])["data"][-1]["state"] != "running":
                    pass  # configured, where that comes by itself

                connections = core.call("connection.watch")
                self.assertEqual(connections["snapshot"], {"connections": []})
                traffic = core.call("traffic.watch", intervalMs=100, changesOnly=True)
                self.assertEqual(curl("--proxy", f"socks5h://127.0.0.1:{port}",
                                      f"http://127.0.0.1:{server}/"), BODY)
                opened, closed, download = [], [], 0
                while not closed:
                    for delta in core.next_event(connections["sub"])["data"]:
                        opened += delta.get("opened", [])
                        closed += delta.get("closed", [])
                        for counter in delta.get("counters", []):
                            download = max(download, counter["download"])
                self.assertEqual([one["destinationPort"] for one in opened], [server])
                self.assertEqual(closed, [opened[0]["id"]])
                self.assertGreater(download, len(BODY))
                while core.next_event(traffic["sub"])["data"][-1]["totalDown"] == 0:
                    pass  # the request alone

                if os.geteuid() == 0:
                    self.assertGreater(core.call("node.ping", host="localhost")["delay"], 0)
                core.call("config.patch", mixedPort=0)
                self.assertEqual(core.call("config.general")["mixedPort"], 0)
                with self.assertRaises(subprocess.CalledProcessError):
                    curl("--proxy", f"socks5h://127.0.0.1:{port}", f"http://127.0.0.1:{server}/")
                core.call("engine.stop")
                self.assertEqual(core.close(), 0)

    def test_statistics_follow_the_profile(self):
        with HostedCore() as core:
            core.run("""
                rule-providers: {ads: {type: inline, behavior: domain, payload: [+.a.test]}}
                rules: ['RULE-SET,ads,REJECT', 'MATCH,DIRECT']""")
            brief = core.call("core.stats", view="summary")
            self.assertEqual(list(brief), ["rss", "mitm", "rules", "sharedIdleBytes"])
            whole = core.call("core.stats", view="detail")
            self.assertEqual(list(whole), ["rss", "process", "geo", "mitm", "scripts", "connections", "dns",
                                           "rules", "sharedIdleBytes", "runtime"])
            self.assertGreater(whole["process"]["privateCommitBytes"], whole["process"]["rssAnonBytes"])
            self.assertEqual((whole["rules"]["mainCount"], whole["rules"]["providerCount"]), (2, 1))
            self.assertGreater(whole["rules"]["providerEstimatedBytes"], 0)

    def test_definitions_of_nodes_come_from_their_documents(self):
        with HostedCore("socket") as core:
            nodes = core.home / "nodes.yaml"
            nodes.write_text("proxies: [{name: far, type: direct}]")
            core.run("""
proxies: [{name: near, type: socks5, server: a.test, port: 1080, password: hidden}]
proxy-providers: {nodes: {type: file, path: nodes.yaml, override: {additional-prefix: "the "}}}
proxy-groups: [{name: group, type: select, proxies: [near], use: [nodes]}]
""")
            for name, expected in (
                ("near", {"name": "near", "type": "socks5", "server": "a.test", "port": 1080,
                          "password": "hidden"}),
                ("the far", {"name": "the far", "type": "direct"}),
            ):
                self.assertEqual(core.call("proxy.definition", name=name), {"proxy": expected})
            nodes.write_text("proxies: []")
            for name in ("the far", "group"):
                with self.subTest(name), self.assertRaises(RpcError):
                    core.call("proxy.definition", name=name)

    def test_groups_decide_how_long_a_delay_test_takes(self):
        def stay_silent(connection):
            connection.recv(65536)
            connection.recv(1)

        with tcp_server(stay_silent) as server, HostedCore() as core:
            url = f"http://127.0.0.1:{server}/"
            core.run("proxy-groups: [{name: auto, type: url-test, proxies: [DIRECT], lazy: true,"
                     f" url: '{url}', timeout: 300}}]")
            start = time.monotonic()
            self.assertEqual(core.call("delay.test", proxy="DIRECT", url=f" {url} ", timeout=9000),
                             {"name": "DIRECT", "url": url, "value": -1})
            self.assertLess(time.monotonic() - start, 9)

    def test_the_address_that_others_see_behind_an_outbound(self):
        with tcp_server(answer_with(b"10.0.0.1, 203.0.113.7")) as server, HostedCore() as core:
            core.run("proxy-groups: [{name: out, type: select, proxies: [DIRECT]}]\n"
                     "rules: ['MATCH,REJECT']")
            found = core.call("probe.outboundIp", proxy="out",
                              urls=["http://127.0.0.1:1/", f"http://127.0.0.1:{server}/"])
            self.assertEqual((found["body"], found["chains"], found.get("error")),
                             ("10.0.0.1, 203.0.113.7", ["DIRECT", "out"], None))

    def test_what_goes_wrong_before_there_is_a_link(self):
        for endpoint, token, error in (
            ("65536", "0" * 32, "[ERROR] dial 65536: port 65536: "),
            ("/nowhere/link.sock", "0" * 32, "[ERROR] dial /nowhere/link.sock: "),
            ("/nowhere/link.sock", "0", "[ERROR] session token: malformed\n"),
        ):
            with self.subTest(endpoint):
                run = subprocess.run([PROGRAM, endpoint], input=token, capture_output=True,
                                     text=True, timeout=20, check=False)
                self.assertEqual(run.returncode, 1)
                self.assertTrue(run.stderr.startswith(error), run.stderr)


if __name__ == "__main__":
    unittest.main()
