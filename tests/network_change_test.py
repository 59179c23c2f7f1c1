"""A core without a window, on a machine that moves to another network."""
import contextlib
import unittest

from core_program import Core, free_port, tcp_server, until
from dns_test import dig, dnsmasq, profile
from networks import needs_networks, shell
from protocols_test import connect


@needs_networks
class AnotherNetwork(unittest.TestCase):
    def setUp(self):
        shell("""ip link set lo up
                 ip link add cable type veth peer name far && ip link set far up
                 ip addr add 10.77.0.2/24 dev cable && ip link set cable up
                 ip route add default via 10.77.0.1""")
        self.addCleanup(shell, "ip link del cable")

    def test_names_are_asked_for_anew(self):
        port = free_port()
        with dnsmasq("--host-record=a.test,192.0.2.1") as (server, upstream), \
                Core(profile(port, upstream)):
            self.assertEqual(dig(port, "a.test"), "192.0.2.1")
            server.kill()
            server.wait()
            self.assertEqual(dig(port, "a.test"), "192.0.2.1")  # known for five minutes
            shell("ip addr add 10.78.0.2/24 dev cable")
            until(lambda: not dig(port, "a.test", "+tries=1", "+time=1"))

    def test_connections_end_with_their_network(self):
        """Else programs would wait in vain: they see only the core."""
        port = free_port()
        with tcp_server(lambda connection: connection.recv(1)) as server, \
                Core(f"{{mode: direct, mixed-port: {port}}}") as core, connect(port, server) as program:
            shell("ip addr add 10.78.0.2/24 dev cable")
            core.wait_for_log("the network has changed")
            program.settimeout(0.5)
            with self.assertRaises(TimeoutError):
                program.recv(1)
            program.settimeout(30)
            shell("ip addr del 10.77.0.2/24 dev cable && ip route replace default via 10.78.0.1")
            with contextlib.suppress(ConnectionResetError):
                self.assertEqual(program.recv(1), b"")


if __name__ == "__main__":
    unittest.main()
