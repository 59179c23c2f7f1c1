"""Datagrams through the core's ports, as programs send them."""
import socket
import unittest

from core_program import Core, free_port
from datagrams import check_bursts, socks_association, udp_echo


class Datagrams(unittest.TestCase):
    def test_bursts_through_socks(self):
        port = free_port()
        with udp_echo() as echo, Core(f"mixed-port: {port}\n") as core, \
                socks_association(port) as client:
            check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))
            core.wait_for_log(f"--> 127.0.0.1:{echo} ")

    def test_bursts_to_a_fixed_target(self):
        port = free_port()
        with udp_echo() as echo, Core(f"tunnels: ['udp,127.0.0.1:{port},localhost:{echo},DIRECT']"), \
                socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.connect(("127.0.0.1", port))
            check_bursts(client)


if __name__ == "__main__":
    unittest.main()
