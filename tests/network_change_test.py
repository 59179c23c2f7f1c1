"""A core without a window, on a machine that moves to another network."""
import unittest

from core_program import Core, free_port, until
from dns_test import dig, dnsmasq, profile
from networks import needs_networks, shell


@needs_networks
class AnotherNetwork(unittest.TestCase):
    def test_names_are_asked_for_anew(self):
        shell("""ip link set lo up
                 ip link add cable type veth peer name far && ip link set far up
                 ip addr add 10.77.0.2/24 dev cable && ip link set cable up
                 ip route add default via 10.77.0.1""")
        port = free_port()
        with dnsmasq("--host-record=a.test,192.0.2.1") as (server, upstream), \
                Core(profile(port, upstream)):
            self.assertEqual(dig(port, "a.test"), "192.0.2.1")
            server.kill()
            server.wait()
            self.assertEqual(dig(port, "a.test"), "192.0.2.1")  # known for five minutes
            shell("ip addr add 10.78.0.2/24 dev cable")
            until(lambda: not dig(port, "a.test", "+tries=1", "+time=1"))


if __name__ == "__main__":
    unittest.main()
