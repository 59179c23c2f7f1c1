"""Datagrams through the core's ports, as programs send them."""
import socket
import unittest

from core_program import Core, free_port
from datagrams import check_bursts, socks_association, udp_echo
from protocols_test import receive
from vless_test import LOOPBACK, USER, number
from vless_test import request as vless_request
from vmess_peer import Request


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

    def test_no_stranger_answers_for_the_only_destination(self):
        vless, vmess, fixed = free_port(), free_port(), free_port()

        def ask_vless(to):
            with socket.create_connection(("127.0.0.1", vless), timeout=60) as client:
                client.sendall(vless_request(0, b"\2")[:-7] + to + b"\0\5hello")
                return receive(client, 9)[4:]

        def ask_vmess(to):
            with socket.create_connection(("127.0.0.1", vmess), timeout=60) as client:
                request = Request(command=2, to=to)
                client.sendall(request.write(USER) + request.to_server().write(b"hello"))
                request.read_answer(lambda size: receive(client, size))
                return request.to_client().read(lambda size: receive(client, size))

        def ask_tunnel(_):
            with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
                client.settimeout(60)
                client.sendto(b"hello", ("127.0.0.1", fixed))
                return client.recv(100)

        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as stranger, \
                udp_echo(stranger=stranger) as echo, Core(f"""
hosts: {{echo.test: 127.0.0.1}}
listeners:
  - {{name: a, type: vless, listen: 127.0.0.1, port: {vless}, allow-insecure: true,
     users: [{{uuid: {USER}}}]}}
  - {{name: b, type: vmess, listen: 127.0.0.1, port: {vmess}, users: [{{uuid: {USER}}}]}}
tunnels: ["udp,127.0.0.1:{fixed},echo.test:{echo},DIRECT"]
"""):
            for ask in ask_vless, ask_vmess, ask_tunnel:
                for to in b"\1" + LOOPBACK, b"\2\x09echo.test":
                    with self.subTest(ask.__name__, to=to):
                        self.assertEqual(ask(number(echo) + to), b"hello")


if __name__ == "__main__":
    unittest.main()
