"""What tests of datagrams share. As a program: bursts to the echo server at HOST PORT."""
import contextlib
import socket
import sys
import threading

ROOM = 4 << 20


@contextlib.contextmanager
def udp_echo(host="127.0.0.1", port=0, stranger=None):
    """Sends each datagram back to where it came from, after `stranger`, a socket, has sent one of
    its own there; gives its port."""
    server = socket.socket(socket.AF_INET6 if ":" in host else socket.AF_INET, socket.SOCK_DGRAM)
    server.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, ROOM)
    server.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, port != 0)
    server.bind((host, port))

    def echo():
        while True:
            data, client = server.recvfrom(65536)
            if not data:
                return
            if stranger:
                stranger.sendto(b"forged", client)
            server.sendto(data, client)

    thread = threading.Thread(target=echo)
    thread.start()
    port = server.getsockname()[1]
    try:
        yield port
    finally:
        with socket.socket(server.family, socket.SOCK_DGRAM) as last:
            last.sendto(b"", (host, port))
        thread.join()
        server.close()


def check_bursts(client, header=b""):
    """Sends 10,000 datagrams in bursts of 100; all must come back in their order."""
    client.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, ROOM)
    client.settimeout(60)
    for first in range(0, 10_000, 100):
        burst = [header + number.to_bytes(4, "big") * 300 for number in range(first, first + 100)]
        for datagram in burst:
            client.send(datagram)
        for datagram in burst:
            if client.recv(2000) != datagram:
                raise AssertionError(f"lost or out of order after {first}")


@contextlib.contextmanager
def socks_association(proxy, host="127.0.0.1"):
    """A socket that is connected to a relay of the SOCKS port."""
    with socket.create_connection((host, proxy)) as control, \
            socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
        control.sendall(b"\5\1\0\5\3\0\1" + bytes(6))
        reply = control.recv(12, socket.MSG_WAITALL)
        assert reply[:10] == b"\5\0\5\0\0\1" + socket.inet_aton(host), reply
        client.connect((host, int.from_bytes(reply[-2:], "big")))
        client.settimeout(60)
        yield client


if __name__ == "__main__":
    address = socket.getaddrinfo(sys.argv[1], sys.argv[2], type=socket.SOCK_DGRAM)[0]
    with socket.socket(*address[:3]) as to_server:
        to_server.connect(address[4])
        check_bursts(to_server)
