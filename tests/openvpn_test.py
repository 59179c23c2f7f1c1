"""OpenVPN nodes, with a server written for these tests in another network."""
import base64
import concurrent.futures
import json
import os
import signal
import subprocess
import tempfile
import textwrap
import time
import unittest

from core_program import Core, free_port, until
from datagrams import socks_association
from tunnels import BehindTunnels, TunnelServer

SERVER = 1194
STATIC_KEY = bytes(range(256))
PUSH = "ifconfig 10.9.0.2 255.255.255.0,ifconfig-ipv6 fd09::2/64 fd09::1,route-gateway 10.9.0.1,ping 10," \
       "ping-restart 60,peer-id 7,cipher {}"


def make_certificates(folder):
    """An authority, a server that has no name to speak of, and a client."""
    def run(command):
        subprocess.run(f"cd {folder} && {command}", shell=True, check=True, capture_output=True)

    run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ca.key -out ca.pem "
        "-subj /CN=authority -days 2")
    for name in ("server", "client"):
        run(f"openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout {name}.key "
            f"-out {name}.csr -subj /CN={name} && openssl x509 -req -in {name}.csr -CA ca.pem "
            f"-CAkey ca.key -CAcreateserial -out {name}.pem -days 2")


def block(key, text):
    return f"{key}: |\n" + textwrap.indent(text.strip(), "      ")


def static_key():
    lines = "\n".join(STATIC_KEY[i:i + 16].hex() for i in range(0, 256, 16))
    return f"#\n# 2048 bit\n-----BEGIN OpenVPN Static key V1-----\n{lines}\n-----END OpenVPN Static key V1-----"


class OpenVpn(BehindTunnels):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.folder = cls.enterClassContext(tempfile.TemporaryDirectory())
        make_certificates(cls.folder)

    def read(self, name):
        with open(f"{self.folder}/{name}", encoding="ascii") as file:
            return file.read()

    def server(self, cipher="AES-256-GCM", push=None, **more):
        return TunnelServer(self.its_network, "openvpn_peer.py", {
            "device": "vpn0", "addresses": ["10.9.0.1/24", "fd09::1/64"], "port": SERVER, "cipher": cipher,
            "certificate": f"{self.folder}/server.pem", "private_key": f"{self.folder}/server.key",
            "peer_id": 7, "password": "secret", "push": push or [PUSH.format(cipher)]} | more)

    def profile(self, port, *more, password="secret"):
        options = "\n    ".join((block("ca", self.read("ca.pem")), *more))
        return f"""
socks-port: {port}
ipv6: true
log-level: debug
dns: {{enable: true, ipv6: true, nameserver: [203.0.113.53]}}
proxies:
  - name: vpn
    type: openvpn
    server: 10.77.0.1
    port: {SERVER}
    username: someone
    password: {password}
    {options}
rules: ['MATCH,vpn']
"""

    def test_every_form(self):
        wrapped = os.urandom(290)
        client_key = base64.b64encode(STATIC_KEY + wrapped).decode()
        hidden = {"wrap": "tls-crypt", "static_key": STATIC_KEY.hex()}
        for server, node in (
                ({"loss": 0.02}, ["cipher: AES-256-GCM"]),
                ({"cipher": "CHACHA20-POLY1305", "tcp": True, "brief": True, "peer_id": None,
                  "push": [PUSH.format("CHACHA20-POLY1305").replace("peer-id 7,", "")]},
                 ["proto: tcp", "data-ciphers: ['CHACHA20-POLY1305:AES-128-GCM:']"]),
                ({"cipher": "AES-128-CBC", "auth": "sha1", "wrap": "tls-auth", "static_key": STATIC_KEY.hex()},
                 ["cipher: AES-128-CBC", "auth: SHA1", "key-direction: '1'", block("tls-auth", static_key())]),
                ({"cipher": "AES-256-CBC", "auth": "sha512", "compression": True, **hidden},
                 ["cipher: AES-256-CBC", "auth: SHA512", "comp-lzo: 'yes'", block("tls-crypt", static_key())]),
                ({"wrapped_key": wrapped.hex(), "client_ca": f"{self.folder}/ca.pem", **hidden,
                  "push": [PUSH.format("AES-256-GCM") + ",push-continuation 2", "route 10.0.0.0 255.0.0.0"]},
                 ["cipher: AES-256-GCM", block("cert", self.read("client.pem")),
                  block("key", self.read("client.key")),
                  block("tls-crypt-v2", "-----BEGIN OpenVPN tls-crypt-v2 client key-----\n" + client_key +
                        "\n-----END OpenVPN tls-crypt-v2 client key-----")])):
            port = free_port()
            with self.subTest(node[0], **server), self.server(**server) as peer, \
                    Core(self.profile(port, *node)):
                with concurrent.futures.ThreadPoolExecutor(20) as many:
                    answers = set(many.map(lambda _: self.ask(port, b"who"), range(20)))
                self.assertEqual(answers, {b"10.9.0.2"})
                self.assertEqual(self.ask(port, b"who", host="2001:db8::7"), b"fd09::2")
                self.check_megabytes(port, 3)
                self.assertEqual(peer.count("client"), 1)

    def test_carries_datagrams_and_looks_names_up_inside(self):
        port = free_port()
        with self.server(), Core(self.profile(port, "remote-dns-resolve: true", "dns: [203.0.113.53]",
                                              "cipher: AES-256-GCM")):
            self.assertEqual(self.ask(port, b"who", host="web.example"), b"10.9.0.2")
            self.check_datagrams(port)

    def test_leaves_everybody_a_turn(self):
        port = free_port()
        with self.server(tcp=True), Core(self.profile(port, "cipher: AES-256-GCM", "proto: tcp")):
            self.check_turns(port)

    def test_agrees_on_new_keys_during_a_download(self):
        port = free_port()
        push = PUSH.format("AES-256-GCM") + ",auth-token token"
        with self.server(push=[push]) as server, Core(self.profile(port, "cipher: AES-256-GCM")):
            with self.connect(port) as download:
                download.sendall(b"send 30\n")
                taken = 0
                for step in range(1, 4):
                    while taken < step * 5 << 20:
                        taken += len(download.recv(65536))
                    server.process.send_signal(signal.SIGUSR1)
                    until(lambda: server.count(f"key {step}"), 20)
                while data := download.recv(65536):
                    taken += len(data)
            self.assertEqual(taken, 30 << 20)
            logins = [json.loads(line[6:]) for line in server.lines if line.startswith("login")]
            self.assertEqual([login[2] for login in logins], ["secret", "token", "token1", "token2"])

    def test_waits_for_a_slow_login(self):
        port = free_port()
        with self.server(push_after=7) as server, Core(self.profile(port, "cipher: AES-256-GCM")):
            self.assert_out_of_reach(port)
            start = time.monotonic()
            self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")
            self.assertLess(time.monotonic() - start, 4.5)
            self.assertEqual(server.count("login"), 1)

    def test_waits_no_longer_than_it_may(self):
        port = free_port()
        with self.server(push=["push-continuation 2"]) as server, \
                Core(self.profile(port, "cipher: AES-256-GCM", "handshake-timeout: 2")) as core:
            self.assert_out_of_reach(port)
            core.wait_for_log("handshake timed out", 10)
            self.assertEqual(server.count("login"), 1)

    def test_tells_why_a_login_was_refused_and_asks_once(self):
        port = free_port()
        with self.server() as server, \
                Core(self.profile(port, "cipher: AES-256-GCM", password="wrong")) as core:
            with concurrent.futures.ThreadPoolExecutor(50) as many:
                list(many.map(lambda _: self.assert_out_of_reach(port), range(50)))
            core.wait_for_log("--> 203.0.113.7:")
            self.assertRegex(core.log, r"error: .*authentication failed: AUTH_FAILED,your card has expired")
            self.assertLess(server.count("login"), 5)  # one, unless the machine is very busy

    def test_logs_in_once_for_two_profiles(self):
        port = free_port()
        with self.server() as server, Core(self.profile(port, "cipher: AES-256-GCM")) as core:
            with self.connect(port) as download:
                download.sendall(b"send 5\n")
                taken = len(download.recv(1000))
                core.reload()
                self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")
                while data := download.recv(65536):
                    taken += len(data)
            self.assertEqual(taken, 5 << 20)
            self.assertEqual(server.count("login"), 1)

    def test_follows_another_mark_of_the_profile(self):
        port = free_port()
        for option, logins in ("", 2), ("routing-mark: 5", 1):
            profile = self.profile(port, "cipher: AES-256-GCM", option)
            with self.subTest(option), self.server() as server, Core(profile) as core, self.connect(port):
                (core.home / "profile.yaml").write_text(profile + "routing-mark: 7\n")
                core.reload()
                self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")
                self.assertEqual(server.count("login"), logins)
                (core.home / "profile.yaml").write_text(profile)  # the first session is dead by now
                core.reload()
                self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")

    def test_comes_back_when_the_server_has_started_anew(self):
        port = free_port()
        push = PUSH.format("AES-256-GCM").replace("ping 10,ping-restart 60", "ping 1,ping-restart 3")
        for proto in ("udp", "tcp"):  # there the old connection must be gone
            with self.subTest(proto), self.server(push=[push], tcp=proto == "tcp") as server, \
                    Core(self.profile(port, "cipher: AES-256-GCM", f"proto: {proto}")) as core:
                self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")
                server.process.send_signal(signal.SIGUSR2)
                core.wait_for_log("ping-restart: no packet received for 3s")
                until(lambda: self.answers(port, b"10.9.0.2"), 20)

    def test_notices_a_dead_server_while_the_line_is_full(self):
        port = free_port()
        push = PUSH.format("AES-256-GCM").replace("ping 10,ping-restart 60", "ping 1,ping-restart 3")
        with self.server(push=[push], tcp=True) as server, \
                Core(self.profile(port, "cipher: AES-256-GCM", "proto: tcp")) as core, \
                socks_association(port) as client:
            self.assertEqual(self.ask(port, b"who"), b"10.9.0.2")
            server.process.send_signal(signal.SIGSTOP)

            def is_noticed():
                for _ in range(100):
                    client.send(b"\0\0\0\1\xcb\0\x71\7\0\7" + bytes(1200))
                return "ping-restart: no packet received for 3s" in core.log

            until(is_noticed, 20)

    def test_gives_up_an_answer_without_end(self):
        port = free_port()
        push = [",".join(["push-continuation 2", *["route 10.0.0.0 255.0.0.0"] * 2000])]
        with self.server(push=push, times=30), \
                Core(self.profile(port, "cipher: AES-256-GCM")) as core:
            self.assert_out_of_reach(port)
            core.wait_for_log("OpenVPN control text is too long", 10)


if __name__ == "__main__":
    unittest.main()
