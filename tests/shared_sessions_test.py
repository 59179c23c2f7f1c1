"""Nodes whose connections share a session: whatever some programs do in it, others get a small page
soon."""
import concurrent.futures
import contextlib
import socket
import struct
import threading
import time
import unittest

from core_program import free_port, tcp_server
from datagrams import socks_association, udp_echo
from protocols_test import connect, ends, receive, serve
from quic_protocols_test import certificate_files

# By their names in the table of `protocols_test`, with what carries their sessions.
KINDS = {
    "hysteria2": socket.SOCK_DGRAM,
    "tuic": socket.SOCK_DGRAM,
    "shadowquic": socket.SOCK_DGRAM,
    "trojan, grpc": socket.SOCK_STREAM,
    "trojan, multiplexed": socket.SOCK_STREAM,
    "vless, xhttp, posts over one connection": socket.SOCK_STREAM,
    "vless, xhttp, two requests over one connection": socket.SOCK_STREAM,
    "trojan, many in one by yamux": socket.SOCK_STREAM,
    "trojan, many in one by smux": socket.SOCK_STREAM,
    "anytls": socket.SOCK_STREAM,
    "mieru": socket.SOCK_STREAM,
    "mieru, datagrams": socket.SOCK_DGRAM,
}
# Where streams have no windows, one that pauses stops all others that its session has by then.
WITHOUT_WINDOWS = "trojan, many in one by smux", "mieru"
PAGE = b"a small page"


class Line:
    """The way to a server: 40 Mbit/s in each direction. What runs over it can die without a word, as
    when the router at home dials in anew."""

    class Direction:
        def __init__(self):
            self.free_at, self.lock = 0, threading.Lock()

        def wait(self, size):
            with self.lock:
                now = time.monotonic()
                self.free_at = max(self.free_at, now) + size / 5e6
            if self.free_at > now + 0.005:
                time.sleep(self.free_at - now)

    def __init__(self, kind, has_windows=True):
        self.has_windows = has_windows  # each stream that it carries
        self.kind, self.up, self.down, self.life = kind, self.Direction(), self.Direction(), object()
        self.stack = contextlib.ExitStack()

    def lead_to(self, server):
        """Gives the port where it begins."""
        self.server = "127.0.0.1", server
        if self.kind == socket.SOCK_STREAM:
            return self.stack.enter_context(tcp_server(self.carry_connection))
        port = free_port()
        entrance = self.stack.enter_context(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
        entrance.bind(("127.0.0.1", port))
        threading.Thread(target=self.carry_datagrams, args=(entrance,), daemon=True).start()
        return port

    def die(self):
        self.life = object()

    def carry(self, source, send, direction):
        life = self.life
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 16):
                direction.wait(len(data))
                if life is self.life:
                    send(data)

    def carry_connection(self, client):
        with socket.create_connection(self.server) as server:
            back = threading.Thread(target=self.carry, args=(server, client.sendall, self.down))
            back.start()
            self.carry(client, server.sendall, self.up)
            server.shutdown(socket.SHUT_RDWR)
            back.join()

    def carry_datagrams(self, entrance):
        ways = {}
        with contextlib.suppress(OSError), contextlib.ExitStack() as sockets:
            while True:
                data, client = entrance.recvfrom(1 << 16)
                self.up.wait(len(data))
                if client not in ways:
                    way = sockets.enter_context(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
                    way.connect(self.server)
                    threading.Thread(
                        target=self.carry, daemon=True,
                        args=(way, lambda data, to=client: entrance.sendto(data, to),
                              self.down)).start()
                    ways[client] = way, self.life
                way, life = ways[client]
                if life is self.life:
                    with contextlib.suppress(ConnectionRefusedError):
                        way.send(data)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stack.close()


def pause_downloads(stack, proxy, line):
    """Which have begun."""
    source = stack.enter_context(tcp_server(serve))
    for _ in range(10 if line.has_windows else 1):
        film = stack.enter_context(connect(proxy, source))
        film.sendall(b"d" + struct.pack(">Q", 1 << 30))
        receive(film, 100_000)
    time.sleep(6)  # while the windows fill


def get_uploads_stuck(stack, proxy, _):
    """To a server that takes a little of each."""
    over = threading.Event()
    stack.callback(over.set)
    sink = stack.enter_context(tcp_server(lambda taken: (receive(taken, 100_000), over.wait())))
    for _ in range(10):
        upload = stack.enter_context(connect(proxy, sink))
        upload.settimeout(0.2)
        with contextlib.suppress(TimeoutError):
            while True:
                upload.sendall(bytes(1 << 20))
    time.sleep(3)


def flood_with_datagrams(stack, proxy, _):
    """In both directions."""
    over = threading.Event()
    to = b"\0\0\0\1\x7f\0\0\1" + stack.enter_context(udp_echo()).to_bytes(2, "big")
    client = stack.enter_context(socks_association(proxy))

    def flood():
        while not over.is_set():
            client.send(to + bytes(1200))
            time.sleep(0.0001)

    thread = threading.Thread(target=flood)
    thread.start()
    stack.callback(thread.join)
    stack.callback(over.set)
    time.sleep(1)


def let_all_sessions_die(stack, proxy, line):
    """Of which nobody uses most."""
    over = threading.Event()
    with tcp_server(lambda visitor: over.wait()) as site, contextlib.ExitStack() as visits:
        for _ in range(20):
            visits.enter_context(connect(proxy, site)).sendall(b"hello")
        time.sleep(1)
        over.set()
        time.sleep(1)
    line.die()


# What others do, and in how many seconds the page comes at the latest. Alone it takes a fraction of
# one.
NEIGHBOURS = {pause_downloads: 3, get_uploads_stuck: 3, flood_with_datagrams: 3,
              let_all_sessions_die: 10}


def fetch_page(proxy, port):
    """Tries again where that fails, as people do; gives the time it took."""
    began = time.monotonic()
    while True:
        with contextlib.suppress(OSError, AssertionError), connect(proxy, port) as page:
            page.settimeout(8)  # smux has nothing to tell a dead server from a slow site by
            if receive(page, 100) == PAGE:
                return time.monotonic() - began
        if time.monotonic() > began + 20:
            return float("inf")


def time_page_beside(kind, neighbour, files):
    with contextlib.ExitStack() as stack:
        line = stack.enter_context(Line(KINDS[kind], kind not in WITHOUT_WINDOWS))
        server, client, proxy = ends(kind, files, lead_to=line.lead_to)
        stack.enter_context(server)
        stack.enter_context(client)
        page = stack.enter_context(tcp_server(lambda visitor: visitor.sendall(PAGE)))
        fetch_page(proxy, page)  # so that there is a session
        neighbour(stack, proxy, line)
        return fetch_page(proxy, page)


class SharedSessions(unittest.TestCase):
    def test_a_page_comes_soon_whatever_others_do(self):
        files = certificate_files()
        with concurrent.futures.ProcessPoolExecutor(4) as pool:
            times = {(kind, neighbour): pool.submit(time_page_beside, kind, neighbour, files)
                     for kind in KINDS for neighbour in NEIGHBOURS}
            for (kind, neighbour), seconds in times.items():
                with self.subTest(f"{kind}: {neighbour.__name__}"):
                    self.assertLess(seconds.result(), NEIGHBOURS[neighbour])

    def test_a_download_that_pauses_holds_up_nobody_who_came_beside_it(self):
        def greet(visitor):
            while visitor.recv(1):
                visitor.sendall(PAGE)

        files = certificate_files()
        for kind in WITHOUT_WINDOWS:
            server, client, proxy = ends(kind, files)
            with self.subTest(kind), server, client, tcp_server(serve) as source, \
                    tcp_server(greet) as page, connect(proxy, source) as film:
                film.sendall(b"d" + struct.pack(">Q", 1 << 30))
                receive(film, 1_000_000)
                with connect(proxy, page) as visitor:
                    visitor.settimeout(5)
                    for pause in 0, 2:
                        time.sleep(pause)
                        visitor.sendall(b"?")
                        self.assertEqual(receive(visitor, len(PAGE)), PAGE)


class Destinations(unittest.TestCase):
    def test_datagrams_go_to_any_number_of_them(self):
        """As those of a torrent client do, of which most go out once."""
        files = certificate_files()
        for kind in "hysteria2", "shadowquic", "shadowquic, datagrams on streams":
            server, client, proxy = ends(kind, files)
            with self.subTest(kind), server, client, udp_echo("0.0.0.0") as echo, \
                    socks_association(proxy) as program:
                program.settimeout(5)
                for i in range(2500):
                    to = bytes([127, 1, i // 250, 1 + i % 250]) + echo.to_bytes(2, "big")
                    program.send(b"\0\0\0\1" + to + b"hello %d" % i)
                    self.assertTrue(program.recv(100).endswith(b"hello %d" % i))


if __name__ == "__main__":
    unittest.main()
