"""SSH nodes, with OpenSSH's server at the other end."""
import base64
import concurrent.futures
import contextlib
import json
import os
import pathlib
import re
import socket
import subprocess
import tempfile
import threading
import time
import unittest

from core_program import Core, free_port, relay, tcp_server, until
from protocols_test import connect, download, greet, receive, serve, upload
from shared_sessions_test import NEIGHBOURS, PAGE, Line, fetch_page, flood_with_datagrams
from ssh_peer import Peer
from vless_test import echo

SSHD = "/usr/sbin/sshd"
EVERYWHERE = "0.0.0.0"  # of which 127.0.1.n are many places
KINDS = {"rsa": "-t rsa -b 2048", "p256": "-t ecdsa -b 256", "p384": "-t ecdsa -b 384",
         "p521": "-t ecdsa -b 521", "ed25519": "-t ed25519"}
FORMS = {  # of key files, with the kinds that have them
    "own": ("", KINDS),
    "own, locked": ("-N secret", KINDS),
    "own, locked by aes256-gcm": ("-N secret -Z aes256-gcm@openssh.com", ["p256"]),
    "own, locked by chacha20": ("-N secret -Z chacha20-poly1305@openssh.com", ["rsa"]),
    "own, locked by aes128-cbc": ("-N secret -Z aes128-cbc", ["ed25519"]),
    "old": ("-m PEM", ["rsa", "p256", "p384", "p521"]),
    "old, locked": ("-m PEM -N secret", ["rsa", "p256"]),
    "pkcs8": ("-m PKCS8", ["rsa", "p256", "p384", "p521"]),
    "pkcs8, locked": ("-m PKCS8 -N secret", ["p256", "p521"]),
}
MANNERS = (  # ciphers, MACs and key exchanges
    ("aes128-gcm@openssh.com", "hmac-sha1", "curve25519-sha256"),
    ("aes256-gcm@openssh.com", "hmac-sha1", "ecdh-sha2-nistp256"),
    ("chacha20-poly1305@openssh.com", "hmac-sha1", "ecdh-sha2-nistp384"),
    ("aes128-ctr", "hmac-sha2-256-etm@openssh.com", "ecdh-sha2-nistp521"),
    ("aes192-ctr", "hmac-sha2-512-etm@openssh.com", "diffie-hellman-group14-sha256"),
    ("aes256-ctr", "hmac-sha2-256", "diffie-hellman-group14-sha1"),
    ("aes128-ctr", "hmac-sha2-512", "curve25519-sha256"),
    ("aes128-ctr", "hmac-sha1", "curve25519-sha256"),
)


def run(command, **more):
    return subprocess.run(command, shell=True, check=True, capture_output=True, text=True, **more).stdout


def make_key(path, options):
    """Gives the line for the server's list; without a passphrase there is none."""
    options = options if "-N" in options else options + " -N ''"
    run(f"ssh-keygen -q {options} -f '{path}'")
    return pathlib.Path(f"{path}.pub").read_text()


class Server:
    """A server on loopback that lets `visitor` in, whom nobody else on this machine knows."""

    def __init__(self, folder, options="", port=None, host_keys=("ed25519",)):
        self.folder, self.options, self.host_keys = pathlib.Path(folder), options, host_keys
        self.port = port or free_port()
        self.log_file = self.folder / f"log {self.port}"

    def __enter__(self):
        for kind in self.host_keys:
            if not (self.folder / f"host_{kind}").exists():
                make_key(self.folder / f"host_{kind}", KINDS[kind])
        (self.folder / "authorized").touch()
        password = run("openssl passwd -6 'pass word'").strip()
        for file, line in (("passwd", "visitor:x:4242:4242::/:/bin/sh"),
                           ("shadow", f"visitor:{password}:19000::::::")):
            (self.folder / file).write_text(pathlib.Path("/etc", file).read_text() + line + "\n")
        config = self.folder / f"config {self.port}"
        config.write_text(f"""
            ListenAddress 127.0.0.1
            Port {self.port}
            PidFile none
            LogLevel VERBOSE
            StrictModes no
            AuthorizedKeysFile {self.folder}/authorized
            MaxStartups 100
            {self.options}
            """ + "\n".join(f"HostKey {self.folder}/host_{kind}" for kind in self.host_keys))
        command = f"""
            mount --bind '{self.folder}/passwd' /etc/passwd
            mount --bind '{self.folder}/shadow' /etc/shadow
            mount -t tmpfs tmpfs /run
            mkdir /run/sshd
            exec {SSHD} -D -e -f '{config}'"""
        self.log_file.unlink(missing_ok=True)
        with open(self.log_file, "a", encoding="utf-8") as log:
            self.process = subprocess.Popen(["unshare", "--mount", "--pid", "--fork", "--kill-child",
                                             "sh", "-ec", command], stderr=log)
        until(lambda: "Server listening" in self.log or self.process.poll() is not None)
        assert self.process.poll() is None, self.log
        return self

    @property
    def log(self):
        return self.log_file.read_text()

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()

    def node(self, name="node", **options):
        options = {"username": "visitor", "password": "pass word", **options}
        lines = "".join(f"\n    {key.replace('_', '-')}: {json.dumps(value)}" for key, value in options.items())
        return f"""
  - name: {name}
    type: ssh
    server: 127.0.0.1
    port: {self.port}{lines}"""


def profile(port, *nodes):
    """The nth node leads to 127.0.1.n."""
    names = [re.search(r"name: (.*)", node)[1] for node in nodes]
    rules = "".join(f"\n  - IP-CIDR,127.0.1.{i}/32,{name}" for i, name in enumerate(names))
    return f"mixed-port: {port}\nproxies:{''.join(nodes)}\nrules:{rules}\n  - MATCH,{names[0]}\n"


def is_greeted(port, target, node=0):
    with contextlib.suppress(AssertionError, OSError), connect(port, target, f"127.0.1.{node}") as s:
        return receive(s, 100) == b"welcome"
    return False


@unittest.skipUnless(os.geteuid() == 0 and os.path.exists(SSHD) and
                     subprocess.run(["unshare", "--mount", "true"], check=False).returncode == 0 and
                     "4294967295" in pathlib.Path("/proc/self/uid_map").read_text(),
                     "needs openssh-server, and root to let somebody in")
class Ssh(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.folder.chmod(0o755)
        self.port = free_port()
        self.target = self.enterContext(tcp_server(greet, EVERYWHERE))

    def test_a_page_comes_soon_whatever_others_do(self):
        server = self.enterContext(Server(self.folder))
        page = self.enterContext(tcp_server(lambda visitor: visitor.sendall(PAGE)))
        for neighbour, seconds in NEIGHBOURS.items():
            if neighbour is flood_with_datagrams:  # which SSH doesn't carry
                continue
            with self.subTest(neighbour.__name__), contextlib.ExitStack() as stack:
                line = stack.enter_context(Line(socket.SOCK_STREAM))
                node = server.node().replace(str(server.port), str(line.lead_to(server.port)))
                stack.enter_context(Core(profile(self.port, node)))
                fetch_page(self.port, page)
                neighbour(stack, self.port, line)
                self.assertLess(fetch_page(self.port, page), seconds)

    def test_every_key_in_every_form_opens_the_door(self):
        server = self.enterContext(Server(self.folder))
        keys, files = {}, {}
        for form, (options, kinds) in FORMS.items():
            for kind in kinds:
                name = f"{kind} {form}".replace(",", "")
                file = self.folder / name.replace(" ", "_")
                keys[name] = make_key(file, f"{KINDS[kind]} {options}")
                files[file.name] = file.read_bytes()
        run("openssl genpkey -algorithm ed25519 -out other", cwd=self.folder)
        files["other"] = (self.folder / "other").read_bytes()
        point = subprocess.run("openssl pkey -pubout -outform DER -in other | tail -c 32", shell=True,
                               cwd=self.folder, check=True, capture_output=True).stdout
        blob = base64.b64encode(b"\0\0\0\x0bssh-ed25519\0\0\0\x20" + point).decode()
        keys["other"] = f"ssh-ed25519 {blob}\n"
        (self.folder / "authorized").write_text("".join(keys.values()))

        nodes = [server.node(name, password="", private_key=name.replace(" ", "_"),
                             private_key_passphrase="secret" if "locked" in name else "")
                 for name in keys]
        inline = files["p256_old"].decode()
        nodes.append(server.node("inline", password="", private_key=inline))
        nodes.append(server.node("password"))
        nodes.append(server.node("wrong", password="other"))
        with Core(profile(self.port, *nodes), files) as core:
            for i, name in enumerate([*keys, "inline", "password"]):
                with self.subTest(name):
                    self.assertTrue(is_greeted(self.port, self.target, i), core.log[-2000:])
            self.assertFalse(is_greeted(self.port, self.target, len(nodes) - 1))
            core.wait_for_log("ssh: unable to authenticate")

    def test_everything_arrives_while_keys_change(self):
        serving = self.enterContext(tcp_server(serve, EVERYWHERE))
        servers = [self.enterContext(Server(self.folder, f"""
            RekeyLimit 1M
            Ciphers {cipher}
            MACs {mac}
            KexAlgorithms {exchange}""")) for cipher, mac, exchange in MANNERS]
        nodes = [server.node(f"node{i}") for i, server in enumerate(servers)]
        with Core(profile(self.port, *nodes)) as core:
            for i, manner in enumerate(MANNERS):
                with self.subTest(manner):
                    host = f"127.0.1.{i}"
                    self.assertTrue(download(self.port, serving, 100 << 20 if i == 0 else 8 << 20, host))
                    self.assertTrue(upload(self.port, serving, 8 << 20, host=host))
            with concurrent.futures.ThreadPoolExecutor(50) as pool:
                self.assertTrue(all(pool.map(
                    lambda i: upload(self.port, serving, 1 << 20) if i % 2 else
                    download(self.port, serving, 1 << 20), range(50))))
            self.assertEqual(servers[0].log.count("Accepted password"), 1, "of one session for all")
            connect(self.port, free_port()).close()
            core.wait_for_log("ssh: the server can't connect")

    def test_streams_outlive_a_network_that_stands_still(self):
        moves = threading.Event()
        moves.set()

        class Way:
            """One direction of a connection that waits for the network."""
            def __init__(self, connection):
                self.connection, self.sendall = connection, connection.sendall
                self.shutdown = connection.shutdown

            def recv(self, size):
                data = self.connection.recv(size)
                moves.wait()
                return data

        def pass_on(connection):
            with socket.create_connection(("127.0.0.1", server.port)) as far:
                relay(Way(connection), Way(far))

        with Server(self.folder) as server, tcp_server(pass_on) as way, tcp_server(echo) as target:
            server.port, port = way, server.port
            node = server.node()
            server.port = port
            with Core(profile(self.port, node)), connect(self.port, target) as stream:
                self.assertEqual(receive(stream, 5), b"hello")
                moves.clear()
                for _ in range(2):
                    self.assertFalse(is_greeted(self.port, target))
                time.sleep(7)  # for the server to be asked whether it is there
                moves.set()
                stream.sendall(b"again")
                self.assertEqual(receive(stream, 5), b"again")

    def test_only_the_first_host_key_gets_to_see_the_password(self):
        with Server(self.folder) as server, Core(profile(self.port, server.node())) as core:
            self.assertTrue(is_greeted(self.port, self.target))
            self.assertIn(f"127.0.0.1:{server.port}", (core.home / "ssh-hosts.json").read_text())

            def ask_again(host_keys):
                server.__exit__()
                with Server(self.folder, port=server.port, host_keys=host_keys) as changed:
                    return is_greeted(self.port, self.target), changed.log

            self.assertTrue(ask_again(("p256", "ed25519"))[0], "a further key is no other key")
            is_let_in, log = ask_again(("p256",))
            self.assertFalse(is_let_in)
            self.assertNotIn("visitor", log)
            core.wait_for_log("ssh: host key mismatch, server send :ecdsa-sha2-nistp256 AAAA")
            core.wait_for_log("another one is remembered from before")

            (core.home / "ssh-hosts.json").rename(core.home / "away")
            (core.home / "ssh-hosts.json").mkdir()
            is_let_in, log = ask_again(("p256",))
            self.assertFalse(is_let_in, "nobody knows whether the key is right")
            self.assertNotIn("visitor", log)


class SshPeer(unittest.TestCase):
    def test_the_newest_key_exchange_and_no_lies(self):
        for lie in (None, "early word", "word between", "other signature", "half an answer"):
            outcome = []

            def serve_one(connection):
                peer = Peer(connection, lie)
                try:
                    peer.serve()
                except (EOFError, OSError):
                    outcome.append("left" if peer.incoming.key is None else "left late")
                else:
                    outcome.append("served")

            port = free_port()
            with self.subTest(lie), tcp_server(serve_one) as server, Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: ssh, server: 127.0.0.1, port: {server}, username: a, password: b}}]
rules: ["MATCH,node"]
""") as core:
                self.assertEqual(is_greeted(port, 9), lie is None, core.log)
                until(lambda: outcome)
                self.assertEqual(outcome[0], "served" if lie in (None, "half an answer") else "left")


if __name__ == "__main__":
    unittest.main()
