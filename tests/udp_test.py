"""Datagrams through the core's ports, as programs send them."""
import contextlib
import socket
import unittest

from core_program import Core, free_port
from datagrams import check_bursts, udp_echo


@contextlib.contextmanager
def socks_association(proxy):
    """A socket that is connected to a relay of the SOCKS port."""
    with socket.create_connection(("127.0.0.1", proxy)) as control, \
            socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
        control.sendall(b"\5\1\0\5\3\0\1" + bytes(6))
        reply = control.recv(12, socket.MSG_WAITALL)
        assert reply[:8] == b"\5\0\5\0\0\1\x7f\0", reply
        client.connect(("127.0.0.1", int.from_bytes(reply[-2:], "big")))
        yield client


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
