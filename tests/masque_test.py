"""MASQUE nodes over HTTP/2, with a server written for these tests in another network."""
import base64
import hashlib
import json
import signal
import socket
import subprocess
import tempfile
import time
import unittest

from core_program import Core, free_port, until
from shared_sessions_test import Line
from tunnels import BehindTunnels, TunnelServer

SERVER = 8443


class Masque(BehindTunnels):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.folder = cls.enterClassContext(tempfile.TemporaryDirectory())
        for name in ("server", "client", "other"):
            subprocess.run(f"cd {cls.folder} && openssl ecparam -name prime256v1 -genkey -noout -out {name}.key && "
                           f"openssl ec -in {name}.key -outform DER -out {name}.der && "
                           f"openssl ec -in {name}.key -pubout -outform DER -out {name}.pub && "
                           f"openssl req -x509 -key {name}.key -out {name}.pem -subj /CN=x -days 2",
                           shell=True, check=True, capture_output=True)

    def read(self, name):
        with open(f"{self.folder}/{name}", "rb") as file:
            return base64.b64encode(file.read()).decode()

    def server(self, **more):
        return TunnelServer(self.its_network, "masque_peer.py", {
            "device": "ip0", "addresses": ["10.6.0.1/24", "fd06::1/64"], "port": SERVER,
            "certificate": f"{self.folder}/server.pem", "private_key": f"{self.folder}/server.key"} | more)

    def profile(self, port, key="server.pub", more=""):
        return f"""
socks-port: {port}
ipv6: true
dns: {{enable: true, ipv6: true, nameserver: [203.0.113.53]}}
proxies:
  - {{name: masque, type: masque, network: h2, server: 10.77.0.1, port: {SERVER}, udp: true, sni: a.test,
     uri: 'https://tunnel.test/path', ip: 10.6.0.2, ipv6: 'fd06::2/64', private-key: {self.read('client.der')},
     public-key: {self.read(key)}, {more}}}
rules: ['MATCH,masque']
"""

    def test_carries_connections_and_datagrams(self):
        port = free_port()
        with self.server() as server, \
                Core(self.profile(port, more="remote-dns-resolve: true, dns: [203.0.113.53]")):
            self.assertEqual(self.ask(port, b"who", host="web.example"), b"10.6.0.2")
            self.assertEqual(self.ask(port, b"who", host="2001:db8::7"), b"fd06::2")
            self.check_megabytes(port, 10)
            self.check_datagrams(port)
            self.assertEqual([json.loads(line[8:]) for line in server.lines[1:]], [[
                [":method", "CONNECT"], [":authority", "tunnel.test:443"], ["cf-connect-proto", "cf-connect-ip"],
                ["pq-enabled", "false"], ["accept-encoding", "gzip"]]])

            server.process.send_signal(signal.SIGUSR1)
            until(lambda: self.answers(port, b"10.6.0.2") and server.count("request") == 2, 20)

    def test_connections_outlive_a_way_that_dies(self):
        port = free_port()
        with self.server(), Line(socket.SOCK_STREAM) as line:
            way = line.lead_to(SERVER)
            line.server = "10.77.0.1", SERVER
            profile = self.profile(port).replace(f"server: 10.77.0.1, port: {SERVER}",
                                                 f"server: 127.0.0.1, port: {way}")
            with Core(profile), self.connect(port) as connection:
                connection.sendall(b"take\n" + self.data)
                self.assertEqual(self.ask(port, b"who"), b"10.6.0.2")  # so that there is a tunnel
                line.die()
                began = time.monotonic()
                connection.sendall(self.data)
                connection.shutdown(socket.SHUT_WR)
                self.assertEqual(connection.recv(64, socket.MSG_WAITALL).decode(),
                                 hashlib.sha256(2 * self.data).hexdigest())
                self.assertLess(time.monotonic() - began, 20)

    def test_tells_why_there_is_no_tunnel(self):
        for server, node, reason in (({"status": 403}, {}, "MASQUE CONNECT rejected: 403 Forbidden"),
                                     ({"protocols": ["http/1.1"]}, {}, "MASQUE server did not negotiate h2"),
                                     ({}, {"key": "other.pub"}, "MASQUE endpoint public key does not match")):
            port = free_port()
            with self.subTest(reason), self.server(**server), Core(self.profile(port, **node)) as core:
                self.assert_out_of_reach(port)
                core.wait_for_log(reason)


if __name__ == "__main__":
    unittest.main()
