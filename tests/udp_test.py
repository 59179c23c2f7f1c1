"""Datagrams through the core, as programs send them."""
import contextlib
import socket
import threading
import unittest

from core_program import Core, free_port


@contextlib.contextmanager
def udp_echo():
    """Sends each datagram back to where it came from; gives its port."""
    server = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    server.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4 << 20)
    server.bind(("127.0.0.1", 0))

    def echo():
        with contextlib.suppress(OSError):
            while True:
                data, client = server.recvfrom(65536)
                if not data:
                    return
                server.sendto(data, client)

    thread = threading.Thread(target=echo)
    thread.start()
    port = server.getsockname()[1]
    try:
        yield port
    finally:
        server.sendto(b"", ("127.0.0.1", port))
        thread.join()
        server.close()


@contextlib.contextmanager
def socks_association(proxy):
    """A socket that is connected to a relay of the SOCKS port."""
    with socket.create_connection(("127.0.0.1", proxy)) as control, \
            socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
        control.sendall(b"\5\1\0\5\3\0\1" + bytes(6))
        reply = control.recv(12, socket.MSG_WAITALL)
        assert reply[:8] == b"\5\0\5\0\0\1\x7f\0", reply
        client.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4 << 20)
        client.connect(("127.0.0.1", int.from_bytes(reply[-2:], "big")))
        client.settimeout(5)
        yield client


class Datagrams(unittest.TestCase):
    def test_bursts_through_socks(self):
        port = free_port()
        with udp_echo() as echo, Core(f"mixed-port: {port}\n") as core, \
                socks_association(port) as client:
            header = b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big")
            for first in range(0, 10_000, 100):
                burst = [header + number.to_bytes(4, "big") * 300
                         for number in range(first, first + 100)]
                for datagram in burst:
                    client.send(datagram)
                self.assertEqual([client.recv(2000) for _ in burst], burst)
            self.assertRegex(core.log, rf"\[UDP\] 127.0.0.1:\d+ --> 127.0.0.1:{echo}")


if __name__ == "__main__":
    unittest.main()
