"""The core as a machine of a private network, with another one beside it in a network of its own."""
import unittest

from core_program import Core, curl, free_port, until
from gui_client import HostedCore
from tailnet import Tailnet
from tunnels import BehindTunnels


TO_MACHINES = "DOMAIN-SUFFIX,tailnet.test,TAILSCALE"
TO_ALL = "MATCH,TAILSCALE"


class Mesh(BehindTunnels):
    def setUp(self):
        self.tailnet = self.enterContext(Tailnet("--forward", "example=203.0.113.53"))
        self.port = free_port()

    def profile(self, rule, **settings):
        """Nothing but the private network knows any names."""
        return f"""
mixed-port: {self.port}
ipv6: true
log-level: debug
dns: {{enable: true, ipv6: true, nameserver: [127.0.0.1:1]}}
rules: ['{rule}']
{self.tailnet.profile(**settings)}
"""

    def machine(self, *options):
        return self.enterContext(self.tailnet.machine("nas", self.its_network, *options))

    def fetch_through_core(self, url):
        return curl("--proxy", f"http://127.0.0.1:{self.port}", "--fail", url)

    def test_reaches_machines_by_name(self):
        nas = self.machine()
        with Core(self.profile(TO_MACHINES)):
            self.assertIn(b"mesh_test.py", self.fetch_through_core(f"http://{nas.name}/"))
            self.assertEqual(self.ask(self.port, b"who", host=nas.name), b"100.64.0.2")
            self.check_megabytes(self.port, 100, host=nas.name)
            with self.outside():  # where the core can be asked for its name, too
                self.assertIn(b'"laptop"', curl("http://100.64.0.2:1/"))

    def test_leaves_through_an_exit_node(self):
        self.machine("--exit")
        with Core(self.profile(TO_ALL, exit_node="nas")):
            self.assertEqual(self.ask(self.port, b"who"), b"100.64.0.2")
            self.check_megabytes(self.port, 20)
            self.check_datagrams(self.port)

    def test_knows_networks_and_names_behind_machines(self):
        self.machine("--route", "203.0.113.0/24")
        with Core(self.profile(TO_ALL, accept_routes=True)):
            self.assertEqual(self.ask(self.port, b"who", host="web.example"), b"100.64.0.2")
            self.assertEqual(self.ask(self.port, b"who", host="203.0.113.99"), b"100.64.0.2")
            self.assert_out_of_reach(self.port, host="missing.tailnet.test")

    def test_goes_through_a_proxy_itself(self):
        nas = self.machine()
        with Core(self.profile(TO_MACHINES, dialer_proxy="DIRECT")):
            self.check_megabytes(self.port, 5, host=nas.name)

    def test_signs_in_by_link(self):
        nas = self.machine()
        with HostedCore() as core:
            core.run(self.profile(TO_MACHINES, auth_key="wrong"))
            core.call("engine.start")
            status = until(lambda: self.status_when(core, "needsLogin"))
            self.assertIn(b"laptop has joined", curl(status["login"]["url"]))
            status = until(lambda: self.status_when(core, "running"))
            self.assertEqual([peer["name"] for peer in status["peers"]], ["nas"])
            self.assertEqual(self.ask(self.port, b"who", host=nas.name), b"100.64.0.2")

    def test_the_machine_stays_while_a_profile_has_its_name_for_something_else(self):
        with HostedCore() as core:
            core.run(self.profile(TO_MACHINES))
            core.call("engine.start")
            until(lambda: self.status_when(core, "running"))
            for profile, state in [("proxy-groups: [{name: TAILSCALE, type: select, proxies: [DIRECT]}]",
                                    "running"),
                                   ("proxies: [{name: TAILSCALE, type: direct}]", "running"),
                                   ("mode: rule", "stopped")]:
                (core.home / "config.yaml").write_text(profile)
                core.call("config.apply")
                self.assertTrue(self.status_when(core, state), profile)

    @staticmethod
    def status_when(core, state):
        status = core.call("mesh.status", network="tailscale")
        return status if status["state"] == state else None


if __name__ == "__main__":
    unittest.main()
