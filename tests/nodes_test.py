"""Nodes of a core, whose servers are other cores."""
import base64
import json
import re
import socket
import subprocess
import unittest

from core_program import (Core, answer_with, ask_controller, curl, free_port,
                          tcp_server)
from datagrams import check_bursts, socks_association, udp_echo
from dns_test import dig, dnsmasq


def entry(port, servers, password="b:c"):
    login, second = (f"server: 127.0.0.1, port: {server}, username: a, password: '{password}'"
                     for server in servers)
    return f"""
mixed-port: {port}
proxies:
  - {{name: socks, type: socks5, udp: true, {login}}}
  - {{name: http, type: http, {login}}}
  - {{name: both, type: http, dialer-proxy: socks, {second}}}
  - {{name: itself, type: http, dialer-proxy: circle, {login}}}
proxy-groups: [{{name: circle, type: select, proxies: [itself]}}]
rules: ["DOMAIN,http.test,http", "DOMAIN,both.test,both", "DOMAIN,circle.test,circle",
        "DOMAIN,direct.test,DIRECT", "MATCH,socks"]
"""


class Nodes(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.servers = free_port(), free_port()
        for port in cls.servers:
            cls.enterClassContext(Core(f"""
mixed-port: {port}
authentication: ["a:b:c"]
hosts: {{"*.test": 127.0.0.1}}
"""))

    def test_connections_reach_their_destination(self):
        port = free_port()
        with tcp_server(answer_with(b"hello")) as server, Core(entry(port, self.servers)) as core:
            def get(host):
                return curl("--proxy", f"socks5h://127.0.0.1:{port}", f"http://{host}:{server}/")

            for host in ("127.0.0.1", "socks.test", "http.test", "both.test"):
                with self.subTest(host):
                    self.assertEqual(get(host), b"hello")
            with self.assertRaises(subprocess.CalledProcessError):
                get("circle.test")
            core.wait_for_log("dialer proxy loop through itself")

    def test_nobody_here_is_asked_for_names_that_the_node_resolves(self):
        port = free_port()
        with tcp_server(answer_with(b"hello")) as server, socket.socket(type=socket.SOCK_DGRAM) as asked, \
                dnsmasq("--host-record=direct.test,127.0.0.1") as (_, direct):
            asked.bind(("127.0.0.1", 0))
            with Core(entry(port, self.servers) + f"""
dns:
  enable: true
  default-nameserver: [127.0.0.1]
  nameserver: ['127.0.0.1:{asked.getsockname()[1]}']
  direct-nameserver: ['127.0.0.1:{direct}']
"""):
                for proxy in ("http", "socks5h"):
                    for host in ("socks.test", "http.test", "direct.test"):
                        url = f"http://{host}:{server}/"
                        self.assertEqual(curl("--proxy", f"{proxy}://127.0.0.1:{port}", url),
                                         b"hello")
            with self.assertRaises(BlockingIOError):
                asked.recv(1, socket.MSG_DONTWAIT)

    def test_a_wrong_password_is_told(self):
        port = free_port()
        with Core(entry(port, self.servers, "wrong")) as core:
            for host, error in (("socks.test", "SOCKS5 authentication failed"),
                                ("http.test", "remote err code: 403")):
                with self.subTest(host), self.assertRaises(subprocess.CalledProcessError):
                    curl("--proxy", f"socks5h://127.0.0.1:{port}", f"http://{host}/")
                core.wait_for_log(error)

    def test_datagrams_go_both_ways(self):
        port = free_port()
        with udp_echo() as echo, Core(entry(port, self.servers)), socks_association(port) as client:
            check_bursts(client, b"\0\0\0\1\x7f\0\0\1" + echo.to_bytes(2, "big"))

    def test_a_tunnel_that_cannot_reach_a_node_says_so_at_once(self):
        port, key = free_port(), base64.b64encode(bytes(range(32))).decode()
        with Core(f"""
mixed-port: {port}
proxies:
  - {{name: tunnel, type: wireguard, server: 127.0.0.1, port: 9, udp: true, ip: 10.0.0.2,
      private-key: {key}, public-key: {key}}}
  - {{name: node, type: hysteria2, server: "2001:db8::1", port: 443, password: a, dialer-proxy: tunnel}}
rules: ["MATCH,node"]
""") as core:
            with self.assertRaises(subprocess.CalledProcessError):
                curl("--proxy", f"socks5h://127.0.0.1:{port}", "http://a.test/")
            core.wait_for_log("no route inside the tunnel")

    def test_a_circle_over_datagrams_ends_at_once(self):
        for option in "", ", dialer-proxy: DIRECT":
            port, server = free_port(), free_port()
            with self.subTest(option), Core(f"""
mixed-port: {port}
listeners:
  - {{name: in, type: mieru, transport: UDP, listen: 127.0.0.1, port: {server}, users: {{a: b}}}}
proxies:
  - {{name: back, type: mieru, transport: UDP, server: 127.0.0.1, port: {server}, username: a, password: b{option}}}
rules: ["MATCH,back"]
"""):
                with self.assertRaises(subprocess.CalledProcessError) as refused:
                    curl("--proxy", f"socks5h://127.0.0.1:{port}", "http://a.test/", seconds=20)
                self.assertNotEqual(refused.exception.returncode, 28)  # that its time was up

    def test_nodes_without_a_server_ignore_that_all_are_to_multiplex(self):
        port, names = free_port(), free_port()
        with tcp_server(answer_with(b"hello")) as server, Core(f"""
mixed-port: {port}
hosts: {{"*.test": 127.0.0.1}}
dns: {{enable: true, nameserver: [127.0.0.1]}}
proxies:
  - {{name: out, type: direct, smux: &many {{enabled: true}}}}
  - {{name: again, type: rematch, target-rematch-name: second, smux: *many}}
  - {{name: names, type: dns, smux: *many}}
tunnels: ["tcp/udp,127.0.0.1:{names},192.0.2.1:53,names"]
rules: ["REMATCH-NAME,second,out", "MATCH,again"]
"""):
            url = f"http://127.0.0.1:{server}/"
            self.assertEqual(curl("--proxy", f"socks5h://127.0.0.1:{port}", url), b"hello")
            for way in ("+tcp", "+notcp"):
                with self.subTest(way):
                    self.assertEqual(dig(names, "a.test", way), "127.0.0.1")


UUID = "00000000-0000-0000-0000-000000000001"
HEADERS = {"A": "b", "Host": "a.test"}
XHTTP = {"host": "a.test", "path": "/a", "headers": HEADERS, "session-key": "X-A", "seq-key": "X-B",
         "session-placement": "header", "seq-placement": "header", "x-padding-obfs-mode": True,
         "uplink-http-method": "PUT", "x-padding-key": "a", "x-padding-header": "X-C"}

# With each text that its author may choose.
NODES = [
    {"type": "http", "username": "a", "password": "b", "headers": HEADERS},
    {"type": "http", "tls": True, "sni": "a.test"},
    {"type": "socks5", "username": "a", "password": "b"},
    {"type": "trojan", "password": "a", "sni": "a.test", "alpn": ["a"]},
    {"type": "snell", "psk": "a", "version": 4, "obfs-opts": {"mode": "http", "host": "a.test"}},
    {"type": "anytls", "password": "a", "sni": "a.test"},
    {"type": "gost-relay", "username": "a", "password": "b"},
    {"type": "ssh", "username": "a", "password": "b"},
    {"type": "vmess", "uuid": "a", "cipher": "auto"},
    {"type": "mieru", "transport": "TCP", "username": "a", "password": "b"},
    {"type": "naive", "username": "a", "password": "b", "sni": "a.test", "headers": HEADERS},
    {"type": "ssr", "cipher": "none", "password": "a", "obfs": "http_post", "protocol": "origin",
     "protocol-param": "a", "obfs-param": "a.test#B: c"},
    *({"type": "ss", "cipher": "none", "password": "a", "plugin": plugin,
       "plugin-opts": {"host": "a.test"} | options}
      for plugin, options in (("obfs", {"mode": "http"}), ("obfs", {"mode": "tls"}),
                              ("v2ray-plugin", {"mode": "websocket", "path": "/a", "headers": HEADERS}),
                              ("gost-plugin", {"mode": "websocket", "path": "/a", "headers": HEADERS}))),
    *({"type": "vless", "uuid": UUID} | transport
      for transport in (
          {"network": "ws", "ws-opts": {"path": "/a", "headers": HEADERS}},
          {"network": "ws", "ws-opts": {"path": "/a", "max-early-data": 9,
                                        "early-data-header-name": "A"}},
          {"network": "httpupgrade", "ws-opts": {"path": "/a", "headers": HEADERS}},
          {"network": "http", "http-opts": {"method": "GET", "path": ["/a"],
                                            "headers": {"A": ["b"], "Host": ["a.test"]}}},
          {"network": "grpc", "grpc-opts": {"grpc-service-name": "a", "grpc-user-agent": "b"}},
          {"network": "xhttp", "alpn": ["http/1.1"], "xhttp-opts": XHTTP},
          {"network": "xhttp", "alpn": ["http/1.1"],
           "xhttp-opts": XHTTP | {"uplink-data-placement": "header", "uplink-data-key": "X-D"}},
          {"network": "xhttp", "alpn": ["h2"], "xhttp-opts": XHTTP})),
]


def with_each_text_changed(node, change):
    """The node once for each text in it, which alone is another one; names in it count too."""
    if isinstance(node, str):
        yield change(node)
    if isinstance(node, list):
        for i, item in enumerate(node):
            yield from (node[:i] + [other] + node[i + 1:]
                        for other in with_each_text_changed(item, change))
    if isinstance(node, dict):
        for key, value in node.items():
            yield from (node | {key: other} for other in with_each_text_changed(value, change))
            if key in HEADERS:
                yield node | {change(key): value}


class TextsOfNodes(unittest.TestCase):
    def test_no_node_sends_a_request_of_its_authors(self):
        wish = "x HTTP/1.1\r\nHost: a\r\n\r\nPOST /wish HTTP/1.1\r\n\r\n"
        heard = []

        def note(connection):
            connection.settimeout(0.3)
            heard.append(b"")
            at = len(heard) - 1
            while data := connection.recv(65536):
                if not heard[at]:
                    connection.sendall(b"HTTP/1.1 101 Yes\r\nConnection: Upgrade\r\n"
                                       b"Upgrade: websocket\r\n\r\n")
                heard[at] += data

        with tcp_server(note) as server:
            changes = (lambda text: text + wish, lambda text: text + "?a=" + wish,
                       lambda text: "POST /wish HTTP/1.1\r\n\r\n" + text)
            changed = (other for node in NODES for change in changes
                       for other in with_each_text_changed(node, change)
                       if other["type"] == node["type"])
            nodes = [other | {"name": str(i), "server": "127.0.0.1", "port": server}
                     for i, other in enumerate(changed)]
            controller = free_port()
            lists = {f"{i}.yaml": json.dumps({"proxies": [node]}).encode()
                     for i, node in enumerate(nodes)}  # as one wrong node takes its list with it
            with Core(json.dumps({
                "external-controller": f"127.0.0.1:{controller}",
                "proxy-providers": {name: {"type": "file", "path": name} for name in lists},
                "proxy-groups": [{"name": "all", "type": "select", "use": list(lists)}],
            }), lists):
                ask_controller(controller, "GET", "/group/all/delay?timeout=3000&url=http://a.test/")
        self.assertGreater(len(heard), 100)
        self.assertEqual([data for data in heard if re.search(rb"(^|\n)POST /wish", data)], [])


if __name__ == "__main__":
    unittest.main()
