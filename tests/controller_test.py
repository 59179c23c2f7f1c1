"""Dashboards and plain HTTP clients at the core's controller."""
import base64
import json
import os
import pathlib
import socket
import unittest

from core_program import Core, answer_with, ask_controller, curl, free_port, tcp_server

ORIGIN = "https://board.example"


class Controller(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.port, cls.mixed = free_port(), free_port()
        cls.core = cls.enterClassContext(Core(f"""
mixed-port: {cls.mixed}
external-controller: 127.0.0.1:{cls.port}
secret: s3cret
external-controller-cors:
  allow-origins: ["https://*.example"]
authentication: ["user:hidden"]
skip-auth-prefixes: ["127.0.0.1/32"]
rule-providers: {{own: {{type: inline, behavior: domain, payload: [a.test]}}}}
rules: ["DOMAIN,blocked.test,REJECT", "MATCH,DIRECT"]
"""))
        cls.core.wait_for_log("RESTful API listening at")

    def ask(self, method, path, body=None, secret="s3cret", **headers):
        if secret:
            headers["Authorization"] = f"Bearer {secret}"
        return ask_controller(self.port, method, path, body, headers)

    def test_each_path_has_its_answer(self):
        for method, path, status, body in (
            ("GET", "/", 200, b'{"hello":"torvale"}\n'),
            ("GET", "//version/?x=1", 200, b'{"meta":true,"version":"v0.1.0"}\n'),
            ("GET", "http://core.test/version", 200, b'{"meta":true,"version":"v0.1.0"}\n'),
            ("POST", "/", 405, b""),
            ("PUT", "/rules", 405, b""),
            ("GET", "/cache/dns/flush", 405, b""),
            ("POST", "/cache/dns/flush", 204, b""),
            ("POST", "/restart", 501, b'{"message":"not supported by Torvale"}\n'),
            ("GET", "/nothing", 404, b"404 page not found\n"),
            ("GET", "/proxies/a%2Fb", 404, b'{"message":"Resource not found"}\n'),
            ("GET", "/proxies/DIRECT/delay?timeout=-32768", 504, b'{"message":"Timeout"}\n'),
            ("DELETE", "/proxies", 405, b""),
            ("DELETE", "/connections/12", 204, b""),
            ("GET", "/connections?interval=0", 200, None),
            ("GET", "/logs?level=warn", 400, b'{"message":"Body invalid"}\n'),
            ("PATCH", "/configs", 400, b'{"message":"Body invalid"}\n'),
            ("GET", "/providers/rules", 200, b'{"providers":{}}\n'),
            ("PUT", "/providers/rules/own", 404, b'{"message":"Resource not found"}\n'),
        ):
            with self.subTest(f"{method} {path}"):
                reply, text = self.ask(method, path)
                self.assertEqual(reply.status, status)
                if body is not None:
                    self.assertEqual(text, body)

    def test_only_those_who_may(self):
        for secret, headers, status in (
            (None, {}, 401), ("wrong", {}, 401), (None, {"Authorization": "bearer s3cret"}, 401),
            ("s3cret", {}, 200), ("s3cret", {"Origin": "https://evil.test"}, 200),
        ):
            reply, _ = self.ask("GET", "/version", secret=secret, **headers)
            self.assertEqual(reply.status, status)
            self.assertIsNone(reply.getheader("Access-Control-Allow-Origin"))
        reply, _ = self.ask("GET", "/version", Origin=ORIGIN)
        self.assertEqual(reply.getheader("Access-Control-Allow-Origin"), ORIGIN)
        ask = {"Origin": ORIGIN, "Access-Control-Request-Method": "patch",
               "Access-Control-Request-Headers": "Authorization, Content-Type"}
        reply, _ = self.ask("OPTIONS", "/configs", secret=None, **ask)
        self.assertEqual(reply.status, 200)
        self.assertEqual(reply.getheader("Access-Control-Allow-Methods"), "PATCH")
        self.assertEqual(reply.getheader("Access-Control-Allow-Headers"),
                         "authorization, content-type")
        ask["Access-Control-Request-Headers"] = "X-Other"
        reply, _ = self.ask("OPTIONS", "/configs", secret=None, **ask)
        self.assertIsNone(reply.getheader("Access-Control-Allow-Methods"))

    def test_pages_of_strangers_stay_out_where_there_is_no_secret(self):
        port = free_port()
        with Core(f"external-controller: 127.0.0.1:{port}\n"
                  f"external-controller-cors: {{allow-origins: [{ORIGIN}]}}\n") as core:
            core.wait_for_log("RESTful API listening at")
            for method, headers, status in (
                ("GET", {"Host": "evil.test:1"}, 403),  # whose name leads here
                ("GET", {"Host": f"localhost:{port}"}, 200),
                ("POST", {"Origin": "http://evil.test"}, 403),
                ("POST", {"Origin": ORIGIN}, 204),
                ("POST", {}, 204),
            ):
                with self.subTest(f"{method} {headers}"):
                    path = "/configs" if method == "GET" else "/cache/dns/flush"
                    reply, _ = ask_controller(port, method, path, headers=headers)
                    self.assertEqual(reply.status, status)

            # Nor can a client fill the core's memory while it is being answered.
            with socket.create_connection(("127.0.0.1", port), timeout=60) as client:
                client.sendall(b"GET /traffic HTTP/1.1\r\n\r\n")
                client.recv(100)
                with self.assertRaises(ConnectionError):
                    for _ in range(100):
                        client.sendall(b"x" * 1_000_000)

    def test_listens_as_soon_as_it_can(self):
        with socket.create_server(("127.0.0.1", 0)) as other:
            port = other.getsockname()[1]
            with Core(f"external-controller: 127.0.0.1:{port}\n") as core:
                core.wait_for_log("External controller listen error")
                core.reload()
                self.assertNotIn("RESTful API listening at", core.log)
                other.close()
                core.reload()
                core.wait_for_log("RESTful API listening at")
                self.assertEqual(ask_controller(port, "GET", "/version")[0].status, 200)

    def test_a_group_is_tested_with_all_of_its_nodes(self):
        nodes = "type: inline, payload: [{name: twin, type: %s}, {name: %s, type: direct}]"
        with tcp_server(answer_with(b"")) as server:
            port = free_port()
            with Core(f"""
external-controller: 127.0.0.1:{port}
proxy-providers: {{one: {{{nodes % ("reject", "a")}}}, two: {{{nodes % ("direct", "b")}}}}}
proxy-groups: [{{name: g, type: select, use: [two]}}]
""") as core:
                core.wait_for_log("RESTful API listening at")
                _, text = ask_controller(
                    port, "GET", f"/group/g/delay?timeout=5000&url=http://127.0.0.1:{server}/")
                self.assertEqual(set(json.loads(text)), {"twin", "b"})

    def test_nobody_takes_over_where_there_is_no_secret_and_any_origin_may_read(self):
        port, mixed = free_port(), free_port()
        with Core(f"mixed-port: {mixed}\nexternal-controller: 127.0.0.1:{port}\n") as core:
            core.wait_for_log("RESTful API listening at")
            own = f"127.0.0.1:{port}"
            for method, host, origin, status in (
                ("GET", "evil.test", None, 403),  # whose name leads here
                ("GET", "router", None, 403),
                ("GET", f"LocalHost:{port}", "http://evil.test", 200),
                ("GET", "[::1]", None, 200),
                ("POST", f"evil.test:{port}", f"http://evil.test:{port}", 403),
                ("POST", own, "http://evil.test", 403),
                ("POST", own, "null", 403),
                ("POST", own, f"http://{own}", 204),
                ("POST", own, None, 204),
            ):
                with self.subTest(f"{method} {host} {origin}"):
                    headers = {"Host": host} | ({"Origin": origin} if origin else {})
                    path = "/version" if method == "GET" else "/cache/dns/flush"
                    reply, text = ask_controller(port, method, path, headers=headers)
                    self.assertEqual(reply.status, status)
                    if status == 403:
                        self.assertIn(b"set a secret", text)
            core.wait_for_log("set a secret")
            self.assertEqual(core.log.count("set a secret"), 1)

            for proxy in (f"http://127.0.0.1:{mixed}", f"socks5h://127.0.0.1:{mixed}"):
                for host in ("127.0.0.1", "localhost"):
                    self.assertEqual(curl("--proxy", proxy, "--noproxy", "",
                                          f"http://{host}:{port}/version"),
                                     b'{"message":"Forbidden"}\n')

        # The class's own core has a secret: who knows it may come by any way.
        self.assertIn(b"version", curl("--proxy", f"http://127.0.0.1:{self.mixed}", "--noproxy", "",
                                       "--header", "Authorization: Bearer s3cret",
                                       f"http://127.0.0.1:{self.port}/version"))

    def test_settings_can_be_read_and_changed_without_showing_secrets(self):
        _, text = self.ask("GET", "/configs")
        settings = json.loads(text)
        self.assertEqual(settings["mixed-port"], self.mixed)
        self.assertEqual(settings["authentication"], ["user"])
        self.assertNotIn(b"hidden", text)
        self.assertNotIn(b"s3cret", text)
        reply, _ = self.ask("PATCH", "/configs", {"mode": "Direct", "allow-lan": False})
        self.assertEqual(reply.status, 204)
        self.assertEqual(json.loads(self.ask("GET", "/configs")[1])["mode"], "direct")
        self.ask("PATCH", "/configs", {"mode": "rule"})
        reply, text = self.ask("PATCH", "/configs", {"port": 1, "tun": {"mtu": 1}})
        self.assertEqual(json.loads(text)["message"],
                         "cannot be changed by Torvale: port, tun.mtu")

    @unittest.skipIf(os.geteuid(), "others than root have no files to guard but their own")
    def test_long_requests_leave_the_main_loop_to_others(self):
        process = pathlib.Path(f"/proc/{self.core.process.pid}")

        def time_worked(path):
            fields = path.read_text().rsplit(")")[1].split()
            return int(fields[11]) + int(fields[12])

        stats = process / "stat", process / "task" / process.name / "stat"
        before = [time_worked(path) for path in stats]
        reply, _ = self.ask("PATCH", "/configs", {f"member {i}": i for i in range(500_000)})
        self.assertEqual(reply.status, 204)
        whole, main = (time_worked(path) - earlier for path, earlier in zip(stats, before))
        self.assertLess(main, whole / 2)

    def test_roots_core_takes_profiles_from_its_home_only(self):
        profile = self.core.home / "profile.yaml"
        for path, status in ("/etc/shadow", 400), (f"{profile}/../../etc/shadow", 400), (profile, 204):
            with self.subTest(path):
                reply, text = self.ask("PUT", "/configs", {"path": str(path)})
                self.assertEqual(reply.status, status, text)
        self.assertNotIn("root:", self.core.log)

    def test_rules_are_listed_and_switched_off(self):
        rules = json.loads(self.ask("GET", "/rules")[1])["rules"]
        self.assertEqual([(r["index"], r["payload"], r["proxy"]) for r in rules],
                         [(0, "blocked.test", "REJECT"), (1, "", "DIRECT")])
        self.assertEqual(self.ask("PATCH", "/rules/disable", {"0": True, "-1": True})[0].status, 204)
        rules = json.loads(self.ask("GET", "/rules")[1])["rules"]
        self.assertEqual([r["extra"]["disabled"] for r in rules], [True, False])
        self.ask("PATCH", "/rules/disable", {"0": None})

    def open_websocket(self, path, **headers):
        key = base64.b64encode(os.urandom(16)).decode()
        lines = [f"GET {path} HTTP/1.1", "Host: x", "Upgrade: websocket", "Connection: Upgrade",
                 f"Sec-WebSocket-Key: {key}", "Sec-WebSocket-Version: 13",
                 *(f"{name}: {value}" for name, value in headers.items()), "", ""]
        link = socket.create_connection(("127.0.0.1", self.port), timeout=60)
        link.sendall("\r\n".join(lines).encode())
        reader = link.makefile("rb")
        status = int(reader.readline().split()[1])
        while reader.readline() != b"\r\n":
            pass
        return link, reader, status

    def test_connections_are_streamed_and_closed(self):
        def hold(connection):
            connection.sendall(b"hello")
            connection.recv(1)

        with tcp_server(hold) as server:
            client = socket.create_connection(("127.0.0.1", self.mixed), timeout=60)
            client.sendall(f"CONNECT 127.0.0.1:{server} HTTP/1.1\r\n\r\n".encode())
            while not client.recv(4096).endswith(b"hello"):
                pass
            link, reader, status = self.open_websocket("/connections?token=s3cret&interval=100")
            self.assertEqual(status, 101)
            opcode, length = reader.read(2)
            self.assertEqual(opcode, 0x81)
            length = int.from_bytes(reader.read(2), "big") if length == 126 else length
            listed = json.loads(reader.read(length))["connections"]
            self.assertEqual(listed[0]["metadata"]["destinationPort"], str(server))
            self.assertEqual(self.ask("DELETE", f"/connections/{listed[0]['id']}")[0].status, 204)
            with self.assertRaises(ConnectionResetError):
                client.recv(100)
            for connection in (reader, link, client):
                connection.close()

        for path, headers, status in (("/traffic?token=no", {}, 401),
                                      ("/traffic?token=s3cret", {"Origin": "https://e.test"}, 403)):
            link, reader, got = self.open_websocket(path, **headers)
            self.assertEqual(got, status)
            reader.close()
            link.close()

    def test_a_profile_that_moves_the_controller_is_answered(self):
        port, new_port = free_port(), free_port()
        with Core(f"external-controller: 127.0.0.1:{port}\nsecret: old\n") as core:
            core.wait_for_log(f"127.0.0.1:{port}")
            new = f"external-controller: 127.0.0.1:{new_port}\nsecret: new\n"
            curl("--fail", "-X", "PUT", "-H", "Authorization: Bearer old",
                 "--data", json.dumps({"payload": new}), f"http://127.0.0.1:{port}/configs")
            core.wait_for_log(f"127.0.0.1:{new_port}")
            self.assertIn(b"torvale", curl("--fail", "-H", "Authorization: Bearer new",
                                           f"http://127.0.0.1:{new_port}/"))


if __name__ == "__main__":
    unittest.main()
