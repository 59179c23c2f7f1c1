"""Nodes whose listener stands behind a web server, as most sites are built."""
import concurrent.futures
import contextlib
import pathlib
import socket
import tempfile
import unittest

from core_program import Core, free_port, nginx, tcp_server
from https_test import make_certificate
from protocols_test import connect, receive

# It retires each connection after a few requests, and says so while more are on their way.
FRONT = """
keepalive_requests {requests};
grpc_read_timeout 1h;
location /calls {{ grpc_pass grpc://127.0.0.1:{listener}; }}
location /stream {{ grpc_pass grpc://127.0.0.1:{listener}; }}
location /tunnel {{
    proxy_pass http://127.0.0.1:{listener};
    proxy_http_version 1.1;
    proxy_set_header Upgrade $http_upgrade;
    proxy_set_header Connection upgrade;
}}
"""

# What the listener takes, and how the node asks for it.
GRPC = "grpc-service-name: calls", "network: grpc, grpc-opts: {grpc-service-name: calls}"


def xhttp(mode, reuse="max-connections: 1"):
    return "xhttp-config: {path: /stream}", (
        f"network: xhttp, alpn: [h2], xhttp-opts: {{path: /stream, mode: {mode}, "
        f"reuse-settings: {{{reuse}}}}}")


def answer(connection):
    """What was said, once that has ended or is long enough."""
    said = receive(connection, 1000)
    connection.sendall(said)


class WebFront(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        make_certificate(self.folder)
        self.site = self.enterContext(tcp_server(answer))

    @contextlib.contextmanager
    def node(self, listener, node, requests=1000):
        """The SOCKS port of a core that sends everything to the listener, through the front."""
        behind, port = free_port(), free_port()
        site = FRONT.format(listener=behind, requests=requests)
        with nginx(self.folder, site) as front, Core(f"""
listeners: [{{name: in, type: vless, listen: 127.0.0.1, port: {behind}, allow-insecure: true,
             users: [{{uuid: any text}}], {listener}}}]
"""), Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {front}, uuid: any text, tls: true,
           skip-cert-verify: true, {node}}}]
rules: ["MATCH,node"]
"""):
            yield port

    def ask(self, port):
        try:
            with connect(port, self.site) as connection:
                connection.sendall(b"x" * 1000)
                return receive(connection, 1000) == b"x" * 1000
        except OSError:
            return False

    def test_no_connection_is_lost_when_the_front_retires_its_own(self):
        for name, (listener, node) in {
                "grpc": GRPC,
                "posts": xhttp("packet-up"),
                "two requests": xhttp("stream-up"),
                "one request": xhttp("stream-one"),
        }.items():
            with self.subTest(name), self.node(listener, node, requests=50) as port, \
                    concurrent.futures.ThreadPoolExecutor(40) as pool:
                lost = list(pool.map(lambda _: self.ask(port), range(300))).count(False)
                self.assertEqual(lost, 0)

    def test_whoever_ends_his_sending_first_has_his_answer(self):
        with self.node("ws-path: /tunnel", "network: httpupgrade, ws-opts: {path: /tunnel}") as port, \
                connect(port, self.site) as connection:
            connection.sendall(b"x" * 1000)
            connection.shutdown(socket.SHUT_WR)
            self.assertEqual(receive(connection, 1000), b"x" * 1000)

    def test_a_crowd_shares_few_connections(self):
        """Of which each needs two requests at a time, where the front admits 128."""
        for mode in "packet-up", "stream-up":
            with self.subTest(mode), self.node(*xhttp(mode)) as port, \
                    contextlib.ExitStack() as crowd:
                connections = [crowd.enter_context(connect(port, self.site)) for _ in range(150)]
                for connection in connections:
                    connection.sendall(b"x" * 1000)
                for connection in connections:
                    connection.settimeout(20)
                    self.assertEqual(receive(connection, 1000), b"x" * 1000)


if __name__ == "__main__":
    unittest.main()
