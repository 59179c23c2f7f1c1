"""Each protocol with both ends in cores: what its nodes carry must arrive whole, in every manner."""
import base64
import concurrent.futures
import contextlib
import hashlib
import os
import pathlib
import socket
import struct
import subprocess
import tempfile
import time
import unittest

from core_program import Core, free_port, tcp_server
from datagrams import check_bursts, socks_association, udp_echo
from https_test import make_certificate

TROJAN_SERVER = """
    users: [{username: a, password: secret}]
    certificate: certificate.pem
    private-key: key.pem
"""
TROJAN_NODE = "password: secret, skip-cert-verify: true"
WEB_SOCKET_SERVER = TROJAN_SERVER + "    ws-path: /tunnel\n"

XHTTP_SERVER = """
    users: [{uuid: any text}]
    certificate: certificate.pem
    private-key: key.pem
    xhttp-config: {path: /stream}
"""
XHTTP_NODE = "uuid: any text, tls: true, skip-cert-verify: true, network: xhttp, "

MIERU_SERVER = """
    users: {a: first, b: second}
"""
MIERU_NODE = "username: b, password: second, "

# Writes in pieces, printable nonces, much padding and payloads of low entropy.
MIERU_DISGUISE = base64.b64encode(
    b"\x1a\4\x08\1\x10\2" b"\x22\x04\x08\1\x10\1" b"\x2a\5\x08\x64\x10\xc8\1"
    b"\x32\4\x08\2\x10\x20").decode()

# Name, then the options of the listener and of the node beside type, server and port.
PROTOCOLS = {
    "trojan": (TROJAN_SERVER, TROJAN_NODE),
    "trojan, ws": (WEB_SOCKET_SERVER, TROJAN_NODE + ", network: ws, ws-opts: {path: /tunnel}"),
    "trojan, ws with early data": (
        WEB_SOCKET_SERVER, TROJAN_NODE + ", network: ws, ws-opts: {path: '/tunnel?ed=2048'}"),
    "trojan, httpupgrade": (
        WEB_SOCKET_SERVER, TROJAN_NODE + ", network: httpupgrade, ws-opts: {path: /tunnel}"),
    "trojan, hasty httpupgrade": (
        WEB_SOCKET_SERVER, TROJAN_NODE + ", network: httpupgrade, "
        "ws-opts: {path: /tunnel, v2ray-http-upgrade-fast-open: true}"),
    "trojan, grpc": (TROJAN_SERVER + "    grpc-service-name: calls\n", TROJAN_NODE +
                     ", network: grpc, grpc-opts: {grpc-service-name: calls}"),
    "trojan, shadowsocks inside": (
        TROJAN_SERVER + "    ss-option: {enabled: true, password: inner}\n",
        TROJAN_NODE + ", ss-opts: {enabled: true, password: inner}"),
    "trojan, an old cipher inside": (
        TROJAN_SERVER + "    ss-option: {enabled: true, method: chacha20, password: inner}\n",
        TROJAN_NODE + ", ss-opts: {enabled: true, method: ChaCha20, password: inner}"),
    "shadowsocks": ("""
    cipher: aes-128-gcm
    password: secret
""", "cipher: aes-128-gcm, password: secret"),
    "shadowsocks, old cipher": ("""
    cipher: aes-256-cfb
    password: secret
""", "cipher: aes-256-cfb, password: secret"),
    "shadowsocks, not encrypted": ("""
    cipher: none
    password: secret
""", "cipher: none, password: secret, udp-over-tcp: true"),
    "shadowsocks, many users, disguised": ("""
    cipher: chacha20-ietf-poly1305
    users: {a: first, b: second}
    simple-obfs: {enable: true, mode: http}
""", "cipher: chacha20-ietf-poly1305, password: second, plugin: obfs, plugin-opts: {mode: http}"),
    "shadowsocks, 2022": (f"""
    cipher: 2022-blake3-chacha20-poly1305
    password: {43 * "A"}=
""", f"cipher: 2022-blake3-chacha20-poly1305, password: {43 * 'A'}="),
    "shadowsocks, 2022, 8 rounds, datagrams in a stream": (f"""
    cipher: 2022-blake3-chacha8-poly1305
    password: {43 * "A"}=
""", f"cipher: 2022-blake3-chacha8-poly1305, password: {43 * 'A'}=, "
     "udp-over-tcp: true, udp-over-tcp-version: 2"),
    "shadowsocks, 2022, many users": (f"""
    cipher: 2022-blake3-aes-128-gcm
    password: {22 * "A"}==
    users: {{a: {21 * "B"}A==, b: {21 * "C"}A==}}
""", f"cipher: 2022-blake3-aes-128-gcm, password: '{22 * 'A'}==:{21 * 'C'}A=='"),
    "anytls": ("""
    users: {a: secret}
    certificate: certificate.pem
    private-key: key.pem
""", "password: secret, skip-cert-verify: true"),
    "snell": ("""
    psk: secret of both
    version: 3
    obfs-opts: {mode: http}
""", "psk: secret of both, version: 3, obfs-opts: {mode: http}"),
    "snell, one request after the other": ("""
    psk: secret of both
    obfs-opts: {mode: tls}
""", "psk: secret of both, version: 4, reuse: true, obfs-opts: {mode: tls}"),
    "snell, 6": ("""
    psk: secret of both
    version: 6
""", "psk: secret of both, version: 6"),
    "snell, 6, unshaped": ("""
    psk: secret of both
    version: 6
    mode: unshaped
""", "psk: secret of both, version: 6, mode: unshaped, reuse: true"),
    "vless": ("""
    users: [{username: a, uuid: 8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11}]
    allow-insecure: true
""", "uuid: 8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11"),
    "vless, TLS and packet addresses": ("""
    users: [{username: a, uuid: any text}]
    certificate: certificate.pem
    private-key: key.pem
""", "uuid: any text, tls: true, skip-cert-verify: true, packet-encoding: packetaddr"),
    "vless, ws without TLS": ("""
    users: [{uuid: any text}]
    allow-insecure: true
    ws-path: /tunnel
""", "uuid: any text, network: ws, ws-opts: {path: /tunnel}"),
    "vless, xhttp, posts": (XHTTP_SERVER, XHTTP_NODE + "xhttp-opts: {path: /stream}"),
    "vless, xhttp, posts over HTTP/1.1": (
        XHTTP_SERVER, XHTTP_NODE + "alpn: [http/1.1], xhttp-opts: {path: /stream}"),
    "vless, xhttp, two requests": (
        XHTTP_SERVER, XHTTP_NODE + "xhttp-opts: {path: /stream, mode: stream-up}"),
    "vless, xhttp, one request over HTTP/1.1": (
        XHTTP_SERVER, XHTTP_NODE +
        "alpn: [http/1.1], xhttp-opts: {path: /stream, mode: stream-one}"),
    "vless, xhttp, posts over one connection": (
        XHTTP_SERVER, XHTTP_NODE + "xhttp-opts: {path: /stream, mode: packet-up, "
        "reuse-settings: {max-connections: 1}}"),
    "vless, xhttp, two requests over one connection": (
        XHTTP_SERVER, XHTTP_NODE + "xhttp-opts: {path: /stream, mode: stream-up, "
        "reuse-settings: {max-connections: 1}}"),
    "vless, Vision": ("""
    users: [{uuid: any text, flow: xtls-rprx-vision}]
    certificate: certificate.pem
    private-key: key.pem
""", "uuid: any text, flow: xtls-rprx-vision, tls: true, skip-cert-verify: true"),
    "vless, encrypted": (f"""
    users: [{{uuid: any text}}]
    decryption: mlkem768x25519plus.random.600s.{43 * "A"}
""", "uuid: any text, encryption: mlkem768x25519plus.random.0rtt."
     "L-V9o0fNYkMVKNqsX7spBzD_9oSvxM_C7ZCZX1jLO3Q"),
    "vmess": ("""
    users: [{username: a, uuid: any text}]
""", "uuid: any text, cipher: auto, xudp: true"),
    "vmess, TLS and packet addresses": ("""
    users: [{uuid: any text}]
    certificate: certificate.pem
    private-key: key.pem
""", "uuid: any text, cipher: none, packet-addr: true, tls: true, skip-cert-verify: true"),
    "vmess, over ws": ("""
    users: [{uuid: any text}]
    ws-path: /tunnel
""", "uuid: any text, cipher: chacha20-poly1305, global-padding: true, authenticated-length: true, "
     "network: ws, ws-opts: {path: /tunnel}"),
    "hysteria2": ("""
    users: {a: secret}
""", "password: secret, skip-cert-verify: true"),
    "hysteria2, salamander": ("""
    users: {a: secret}
    obfs: salamander
    obfs-password: hidden
""", "password: secret, skip-cert-verify: true, obfs: salamander, obfs-password: hidden"),
    "hysteria2, gecko": ("""
    users: {a: secret}
    obfs: gecko
    obfs-password: hidden
    up: 800 Mbps
    down: 800 Mbps
""", "password: secret, skip-cert-verify: true, obfs: gecko, obfs-password: hidden, "
     "up: 400 Mbps, down: 400 Mbps"),
    "trojan, multiplexed": (TROJAN_SERVER, TROJAN_NODE + ", smux: {enabled: true}"),
    "trojan, many in one by yamux": (
        TROJAN_SERVER + "    mux-option: {padding: true}\n",
        TROJAN_NODE + ", smux: {enabled: true, protocol: yamux, padding: true}"),
    "trojan, many in one by smux": (
        TROJAN_SERVER, TROJAN_NODE + ", smux: {enabled: true, protocol: smux, max-streams: 100}"),
    "tuic": ("""
    users: {8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11: secret}
""", "uuid: 8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11, password: secret, skip-cert-verify: true"),
    "tuic, datagrams on streams": ("""
    users: {8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11: secret}
    congestion-controller: bbr
""", "uuid: 8d1a2b1c-97cb-4b3a-a6f0-3f2d7f0f1a11, password: secret, skip-cert-verify: true, "
     "udp-relay-mode: quic, max-open-streams: 20, congestion-controller: bbr"),
    "tuic, version 4": ("""
    token: [secret]
""", "token: secret, skip-cert-verify: true"),
    "tuic, version 4, hasty and datagrams in one stream": ("""
    token: [secret]
""", "token: secret, skip-cert-verify: true, fast-open: true, udp-over-stream: true, "
     "udp-over-stream-version: 2"),
    "shadowquic": ("""
    users: [{username: a, password: secret}]
    jls-upstream: {addr: '127.0.0.1:9', sni: site.test}
""", "username: a, password: secret, sni: site.test"),
    "shadowquic, datagrams on streams": ("""
    users: [{username: a, password: secret}]
    jls-upstream: {addr: '127.0.0.1:9', sni: site.test}
    up: 800 Mbps
    down: 800 Mbps
""", "username: a, password: secret, sni: site.test, udp-over-stream: true, up: 400 Mbps, "
     "down: 400 Mbps"),
    "mieru": (MIERU_SERVER + "    transport: TCP\n",
              MIERU_NODE + "transport: TCP, multiplexing: MULTIPLEXING_HIGH"),
    "mieru, disguised, each on its own": (
        MIERU_SERVER + f"    transport: TCP\n    traffic-pattern: {MIERU_DISGUISE}\n",
        MIERU_NODE + f"transport: TCP, traffic-pattern: {MIERU_DISGUISE}, "
        "multiplexing: MULTIPLEXING_OFF, handshake-mode: HANDSHAKE_NO_WAIT"),
    "mieru, datagrams": (MIERU_SERVER + "    transport: UDP\n", MIERU_NODE + "transport: UDP"),
    "mieru, disguised datagrams": (
        MIERU_SERVER + f"    transport: UDP\n    traffic-pattern: {MIERU_DISGUISE}\n",
        MIERU_NODE + f"transport: UDP, traffic-pattern: {MIERU_DISGUISE}, "
        "multiplexing: MULTIPLEXING_MIDDLE, handshake-mode: HANDSHAKE_NO_WAIT"),
    "trojan, plain": ("""
    users: [{username: a, password: secret}]
    allow-insecure: true
""", None),
}


def receive(connection, size):
    """So many bytes, or what comes before the end."""
    data = b""
    while len(data) < size and (more := connection.recv(size - len(data))):
        data += more
    return data


def read_all(connection):
    digest, size = hashlib.sha256(), 0
    while data := connection.recv(1 << 16):
        digest.update(data)
        size += len(data)
    return size, digest.hexdigest()


def serve(connection):
    """One letter says what comes: an upload to be hashed, up to its end or of a size, or a size of
    bytes to send."""
    what = connection.recv(1)
    if what == b"u":
        size, digest = read_all(connection)
        connection.sendall(f"{size} {digest}".encode())
        return
    if not what:
        connection.sendall(b"nothing")
        return
    size = struct.unpack(">Q", receive(connection, 8))[0]
    if what == b"s":
        digest, left = hashlib.sha256(), size
        while left and (data := connection.recv(min(left, 1 << 16))):
            digest.update(data)
            left -= len(data)
        connection.sendall(f"{size - left} {digest.hexdigest()}".encode())
    elif what == b"d":
        block = os.urandom(1 << 20)
        digest = hashlib.sha256()
        for _ in range(size >> 20):
            connection.sendall(block)
            digest.update(block)
        connection.sendall(digest.digest())


def greet(connection):
    connection.sendall(b"welcome")


def connect(proxy, port, host="127.0.0.1"):
    """Through the SOCKS port of a core to a port of this machine."""
    connection = socket.create_connection(("127.0.0.1", proxy), timeout=180)
    connection.sendall(b"\5\1\0\5\1\0\1" + socket.inet_aton(host) + port.to_bytes(2, "big"))
    reply = receive(connection, 12)
    assert reply[:4] == b"\5\0\5\0", reply
    return connection


def upload(proxy, port, size, tells_size=False, host="127.0.0.1"):
    """The client always closes its side; where that doesn't arrive, the server must know the size."""
    block = os.urandom(1 << 20)
    digest = hashlib.sha256()
    with connect(proxy, port, host) as connection:
        connection.sendall(b"s" + struct.pack(">Q", size) if tells_size else b"u")
        for _ in range(size >> 20):
            connection.sendall(block)
            digest.update(block)
        connection.shutdown(socket.SHUT_WR)
        answer = receive(connection, 1000)
    return answer.decode() == f"{size} {digest.hexdigest()}"


def download(proxy, port, size, host="127.0.0.1"):
    digest = hashlib.sha256()
    with connect(proxy, port, host) as connection:
        connection.sendall(b"d" + struct.pack(">Q", size))
        left = size
        while left:
            data = connection.recv(min(left, 1 << 16))
            if not data:
                return False
            digest.update(data)
            left -= len(data)
        return receive(connection, 32) == digest.digest()


def ends(protocol, files, more="", lead_to=lambda server: server):
    """A node, of whose ports one is used, a core whose traffic all goes through it, and the port of
    that one. `lead_to` may give another port that leads to the node's."""
    listener, node = PROTOCOLS[protocol]
    kind, server, port = protocol.split(",")[0], free_port(), free_port()
    node_kind = "ss" if kind == "shadowsocks" else kind
    return Core(f"""
listeners:
  - name: server
    type: {kind}
    listen: 127.0.0.1
    port: {server}/{free_port()}{listener}{more}""", files), Core(f"""
mixed-port: {port}
proxies: [{{name: node, type: {node_kind}, server: 127.0.0.1, port: {lead_to(server)}, udp: true,
           {node}}}]
rules: ["MATCH,node"]
"""), port


def carry_everything(protocol, files):
    with contextlib.ExitStack() as stack:
        server, greeter = (stack.enter_context(tcp_server(what)) for what in (serve, greet))
        echo = stack.enter_context(udp_echo())
        *cores, proxy = ends(protocol, files)
        for core in cores:
            stack.enter_context(core)
        # There, an end would end both directions.
        tells_size = protocol == "anytls" or any(
            word in protocol for word in ("mieru", ", ws", "by smux", "posts"))
        with connect(proxy, greeter) as silent:  # the server speaks first
            assert receive(silent, 100) == b"welcome"
        if not tells_size:
            with connect(proxy, server) as silent:  # the client ends at once
                silent.shutdown(socket.SHUT_WR)
                assert receive(silent, 100) == b"nothing"
        assert upload(proxy, server, 16 << 20, tells_size)
        assert download(proxy, server, 16 << 20)
        with concurrent.futures.ThreadPoolExecutor(20) as pool:  # more are too slow for sanitizers
            assert all(pool.map(
                lambda i: upload(proxy, server, 1 << 20, tells_size) if i % 2 else
                download(proxy, server, 1 << 20), range(50)))
        with socks_association(proxy) as client:
            check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))
        for core in reversed(cores):  # with sessions that are still open
            assert core.stop() == 0


class Protocols(unittest.TestCase):
    def setUp(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        make_certificate(pathlib.Path(folder))
        self.files = {path.name: path.read_bytes() for path in pathlib.Path(folder).iterdir()}

    def test_everything_arrives(self):
        with concurrent.futures.ProcessPoolExecutor(6) as pool:
            tries = {protocol: pool.submit(carry_everything, protocol, self.files)
                     for protocol, (_, node) in PROTOCOLS.items() if node is not None}
            for protocol, one in tries.items():
                with self.subTest(protocol):
                    one.result()


class Restart(Protocols):
    test_everything_arrives = None

    def test_a_node_that_died_is_soon_found_again(self):
        # With a key that it had before, it can tell its clients that it doesn't know them any more.
        key = "    certificate: certificate.pem\n    private-key: key.pem\n"
        for protocol, more in ("hysteria2", key), ("tuic", ""), ("shadowquic", ""):
            server, client, proxy = ends(protocol, self.files, more)
            with self.subTest(protocol), client, tcp_server(serve) as echo:
                with server:
                    self.assertTrue(download(proxy, echo, 1 << 20))
                    server.process.kill()  # without a word to its clients
                    server.process.wait()
                with Core(server.profile, self.files):
                    began = time.monotonic()
                    try:
                        download(proxy, echo, 1 << 20)
                    except ConnectionResetError:
                        pass  # under way when the node turned out to know nothing of it
                    self.assertTrue(download(proxy, echo, 1 << 20))
                    self.assertLess(time.monotonic() - began, 10)


class TrojanStranger(unittest.TestCase):
    """A client of Trojan that shares no code with the core."""

    def setUp(self):
        self.port = free_port()
        self.enterContext(Core(f"""
listeners:
  - name: server
    type: trojan
    listen: 127.0.0.1
    port: {self.port}{PROTOCOLS["trojan, plain"][0]}"""))

    def ask(self, command, port, key=hashlib.sha224(b"secret").hexdigest()):
        client = self.enterContext(socket.create_connection(("127.0.0.1", self.port), timeout=60))
        target = b"\1\x7f\0\0\1" + port.to_bytes(2, "big")
        client.sendall(key.encode() + b"\r\n" + command + target + b"\r\n")
        return client, target

    def test_only_the_right_password_gets_an_answer(self):
        payload = b"u" + b"x" * 100
        with tcp_server(serve) as server:
            client, _ = self.ask(b"\1", server)
            client.sendall(payload)
            client.shutdown(socket.SHUT_WR)
            digest = hashlib.sha256(payload[1:]).hexdigest()
            self.assertEqual(receive(client, 1000), f"100 {digest}".encode())
            self.assertEqual(self.ask(b"\1", server, 56 * "0")[0].recv(1), b"")

    def test_datagrams_arrive_whole_or_not_at_all(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as server:
            server.bind(("127.0.0.1", 0))
            server.settimeout(60)
            client, target = self.ask(b"\3", server.getsockname()[1])
            client.sendall(target + b"\0\3\r\none")
            data, sender = server.recvfrom(10)
            self.assertEqual(data, b"one")
            server.sendto(8193 * b"a", sender)
            server.sendto(8192 * b"b", sender)
            self.assertEqual(receive(client, 11 + 8192), target + b"\x20\0\r\n" + 8192 * b"b")


if __name__ == "__main__":
    unittest.main()
