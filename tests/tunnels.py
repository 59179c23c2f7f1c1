"""What tests of nodes that carry IP packets share: servers of our own in the other network, each with
a network device behind it, and what lies behind that."""
import contextlib
import hashlib
import json
import os
import socket
import subprocess
import threading
import time

from core_program import until
from datagrams import check_bursts, socks_association
from networks import MachineWithInternet, shell

HERE = os.path.dirname(__file__)
MEGABYTE = 1 << 20


class TunnelServer:
    """A program of this folder in the other network."""

    def __init__(self, network, script, settings):
        self.process = subprocess.Popen(
            ["nsenter", f"--net={network}", "/usr/bin/python3", f"{HERE}/{script}", json.dumps(settings)],
            stdout=subprocess.PIPE)
        os.set_blocking(self.process.stdout.fileno(), False)
        self._printed = b""

    @property
    def lines(self):
        """All that it has printed. What it says before it answers is there once the answer is."""
        self._printed += self.process.stdout.read() or b""
        return self._printed.decode().splitlines()

    def count(self, word):
        return sum(line.startswith(word) for line in self.lines)

    def __enter__(self):
        until(lambda: "ready" in self.lines or self.process.poll() is not None)
        if self.process.poll() is not None:
            raise AssertionError("the tunnel's server has ended")
        return self

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()
        self.process.stdout.close()


class BehindTunnels(MachineWithInternet):
    """`self.there`: a port at 203.0.113.7 that tells who asks, sends as many megabytes as a client
    wants, and says the hash of what it gets."""

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.data = os.urandom(MEGABYTE)
        with cls.outside(cls):
            cls.listener = socket.create_server(("::", 0), family=socket.AF_INET6, dualstack_ipv6=True,
                                                backlog=512)
        cls.there = cls.listener.getsockname()[1]
        threading.Thread(target=cls.accept, daemon=True).start()
        cls.addClassCleanup(cls.listener.close)

    @classmethod
    def accept(cls):
        try:
            while True:
                connection, client = cls.listener.accept()
                threading.Thread(target=cls.serve, args=(connection, client), daemon=True).start()
        except OSError:
            pass

    @classmethod
    def serve(cls, connection, client):
        with connection, connection.makefile("rb") as asked:
            try:
                word, _, rest = asked.readline().decode().strip().partition(" ")
                if word == "who":
                    connection.sendall(client[0].removeprefix("::ffff:").encode())
                elif word == "send":
                    for _ in range(int(rest)):
                        connection.sendall(cls.data)
                else:
                    digest = hashlib.sha256()
                    while data := asked.read(65536):
                        digest.update(data)
                    connection.sendall(digest.hexdigest().encode())
            except OSError:
                pass

    def connect(self, proxy, host="203.0.113.7", port=None):
        """Through the core's SOCKS port; fails when the core can't."""
        connection = socket.create_connection(("127.0.0.1", proxy), timeout=180)
        name = host.encode()
        connection.sendall(b"\5\1\0" + b"\5\1\0\3" + bytes([len(name)]) + name +
                           (port or self.there).to_bytes(2, "big"))
        reply = connection.recv(2, socket.MSG_WAITALL) + connection.recv(10, socket.MSG_WAITALL)
        if reply[:4] != b"\5\0\5\0":
            connection.close()
            raise ConnectionError(f"refused: {reply!r}")
        return connection

    def ask(self, proxy, question, **target):
        with self.connect(proxy, **target) as connection:
            connection.sendall(question + b"\n")
            answer = b""
            while data := connection.recv(65536):
                answer += data
        return answer

    def answers(self, proxy, expected):
        """To `who`; False while the core can't connect."""
        try:
            return self.ask(proxy, b"who") == expected
        except ConnectionError:
            return False

    def assert_out_of_reach(self, proxy, **target):
        try:
            self.assertEqual(self.ask(proxy, b"who", **target), b"")
        except ConnectionError:
            pass

    def check_megabytes(self, proxy, count, **target):
        """Both ways, by hash."""
        expected = hashlib.sha256(self.data * count).hexdigest()
        with self.connect(proxy, **target) as connection:
            connection.sendall(b"send %d\n" % count)
            digest = hashlib.sha256()
            while data := connection.recv(1 << 16):
                digest.update(data)
        self.assertEqual(digest.hexdigest(), expected)
        with self.connect(proxy, **target) as connection:
            connection.sendall(b"take\n")
            for _ in range(count):
                connection.sendall(self.data)
            connection.shutdown(socket.SHUT_WR)
            self.assertEqual(connection.recv(64, socket.MSG_WAITALL).decode(), expected)

    def check_turns(self, proxy):
        """Uploads and floods of datagrams leave a small page its turn, on a line that is too slow for
        them."""
        over = threading.Event()

        def upload():
            with contextlib.suppress(OSError), self.connect(proxy) as taken:
                taken.sendall(b"take\n")
                while not over.is_set():
                    taken.sendall(self.data[:65536])

        def flood():
            with socks_association(proxy) as client:
                while not over.is_set():
                    client.send(b"\0\0\0\1\xcb\0\x71\7\0\7" + bytes(1200))

        self.ask(proxy, b"who")  # so that there is a tunnel
        shell("tc qdisc add dev cable root tbf rate 20mbit burst 32k latency 100ms")
        others = [threading.Thread(target=what) for what in (upload, upload, upload, flood)]
        try:
            for other in others:
                other.start()
            time.sleep(3)
            for _ in range(3):
                began = time.monotonic()
                self.ask(proxy, b"who")
                self.assertLess(time.monotonic() - began, 3)
        finally:
            over.set()
            shell("tc qdisc del dev cable root")
            for other in others:
                other.join()

    def check_datagrams(self, proxy, last=b"last"):
        """Bursts there and back, and behind them one that may be too long for a packet."""
        with self.echo_outside() as there, socks_association(proxy) as client:
            header = b"\0\0\0\1\xcb\0\x71\7" + there.to_bytes(2, "big")
            check_bursts(client, header)
            client.send(header + last)
            self.assertEqual(client.recv(9000), header + last)
