"""The helper service, from its installation to the core that it runs for an ordinary user."""
import contextlib
import hashlib
import json
import os
import pathlib
import secrets
import shutil
import signal
import socket
import subprocess
import sys
import threading
import unittest

from core_program import PROGRAM, answer_with, curl, free_port, tcp_server, until
from gui_client import CoreLink

NAMESPACES = ["unshare", "--mount", "--net", "--pid", "--fork", "--kill-child", "--mount-proc"]
BUILT = pathlib.Path(PROGRAM).parent

OWNER, STRANGER = 61234, 61235  # users' numbers need no accounts
GUI = pathlib.Path("/run/gui")  # the folder of the GUI's program
INSTALLED = pathlib.Path("/opt/QuillmontHelperService")
PORT = pathlib.Path("/run/QuillmontHelperService/Port")
PROGRAMS = ("QuillmontCore", "QuillmontScriptWorker", "QuillmontHelperService",
            "torvale_tsnet.so")

# Folders in which an installation leaves something, and the rest of a machine with systemd.
MACHINE = """
    ip link set lo up
    for folder in /opt /run /etc/sysctl.d /etc/systemd/system; do
        mount -t tmpfs -o mode=755 tmpfs $folder
    done
    mkdir -p /run/systemd/system /run/bin /run/user
    mknod -m 666 /run/tun c 10 200
    mount --bind /run/tun /dev/net/tun
    mkfifo -m 666 /run/question /run/answer
"""
PKEXEC = """#!/bin/sh
echo "$@" >/run/question
read answer </run/answer
exit $answer
"""


@contextlib.contextmanager
def acting_as(user):
    """Sockets and files that this process makes belong to the user."""
    os.setegid(user)
    os.seteuid(user)
    try:
        yield
    finally:
        os.seteuid(0)
        os.setegid(0)


def connect(user=OWNER):
    with acting_as(user):
        connection = socket.socket()
    connection.settimeout(60)
    connection.connect(("127.0.0.1", int(PORT.read_text())))
    return connection


def own_a_machine():
    """In these namespaces, changes the machine into one that an installation can't harm."""
    return os.getpid() == 1 and os.path.isdir("/etc/systemd/system") and \
        subprocess.run(["sh", "-ec", MACHINE], check=False).returncode == 0


def core_token():
    return secrets.token_hex(16)


def is_running(pid):
    return os.path.exists(f"/proc/{pid}/exe") and "Z" not in \
        pathlib.Path(f"/proc/{pid}/stat").read_text().split(")")[1][:3]


@unittest.skipUnless(own_a_machine(), "needs root, to set up a machine of its own")
class Helper(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        os.environ["PATH"] = "/run/bin:" + os.environ["PATH"]
        os.symlink(pathlib.Path(__file__).with_name("systemctl.py"), "/run/bin/systemctl")
        os.symlink(sys.executable, "/run/bin/python3")  # for it: others take a second to start
        pathlib.Path("/run/bin/pkexec").write_text(PKEXEC)
        os.chmod("/run/bin/pkexec", 0o755)
        for folder in (f"/run/user/{OWNER}", "/run/home"):
            os.mkdir(folder, 0o700)
            os.chown(folder, OWNER, OWNER)
        cls.questions = []
        cls.administrator_agrees = True
        threading.Thread(target=cls.play_administrator, daemon=True).start()

    @classmethod
    def play_administrator(cls):
        while True:
            option, *command = pathlib.Path("/run/question").read_text().split()
            cls.questions.append(command)
            assert option == "--disable-internal-agent"
            code = subprocess.run(command, check=False).returncode if cls.administrator_agrees else 126
            pathlib.Path("/run/answer").write_text(f"{code}\n")

    def setUp(self):
        shutil.copytree(BUILT, GUI, ignore=lambda _, names: {
            name for name in names if name not in (*PROGRAMS, "manifest.json", "helper_client")})
        self.addCleanup(shutil.rmtree, GUI)
        self.addCleanup(self.helper, "uninstall", program=BUILT / "QuillmontHelperService")
        self.questions.clear()

    @staticmethod
    def helper(*arguments, program=GUI / "QuillmontHelperService"):
        return subprocess.run([program, *arguments], capture_output=True, text=True, timeout=120,
                              check=False)

    def gui(self, *arguments, user=OWNER):
        """What comes of it when the GUI of this user wants something."""
        run = subprocess.run([GUI / "helper_client", GUI, *arguments], capture_output=True,
                             text=True, user=user, group=user, extra_groups=[], timeout=60, check=True)
        self.log = run.stderr
        return run.stdout.strip()

    def install(self):
        return self.gui("install", "/run/bin/pkexec")

    def install_directly(self, program=GUI / "QuillmontHelperService"):
        """As an administrator does it, with another process to tell the owner."""
        with subprocess.Popen(["sleep", "60"], user=OWNER, group=OWNER, extra_groups=[]) as process:
            run = self.helper("install", "--owner-pid", str(process.pid), program=program)
            process.kill()
        return run

    def ask(self, request, body="", user=OWNER):
        """The answer to a raw request: its status, head and body."""
        with connect(user) as s:
            s.sendall(f"{request}\r\nconnection: close\r\n\r\n{body}".encode())
            answer = b""
            with contextlib.suppress(ConnectionResetError):
                while data := s.recv(65536):
                    answer += data
        head, _, body = answer.decode().partition("\r\n\r\n")
        return int(head.split()[1]) if head else None, head, body

    def logs(self):
        return self.ask("GET /logs HTTP/1.1")[2].split("\n")

    @contextlib.contextmanager
    def core(self):
        """A core that the helper has started, with its link to the GUI."""
        address, token = core_token(), core_token()
        folder = pathlib.Path(f"/run/user/{OWNER}/quillmont")
        with acting_as(OWNER), socket.socket(socket.AF_UNIX) as server:
            folder.mkdir(mode=0o700, exist_ok=True)
            server.bind(str(folder / f"QuillmontCore_{address}.sock"))
            server.listen()
            os.seteuid(0)
            pid = self.gui("start", rf"\\.\pipe\QuillmontCore_{address}", token)
            self.assertTrue(pid.isdigit(), pid)
            server.settimeout(60)
            connection, _ = server.accept()
        with connection:
            link = CoreLink(connection, token, pathlib.Path("/run/home"))
            link.pid, link.token = int(pid), token
            yield link

    def test_is_installed_with_one_question_and_leaves_no_trace(self):
        def trace():
            return subprocess.run("find /opt /run /etc/sysctl.d /etc/systemd; sysctl net.ipv4.ping_group_range",
                                  shell=True, check=True, capture_output=True, text=True).stdout

        os.makedirs("/etc/systemd/system/multi-user.target.wants", exist_ok=True)
        before = trace()
        type(self).administrator_agrees = False
        self.assertEqual(self.install(), "refused")
        self.assertEqual(trace(), before)
        type(self).administrator_agrees = True
        self.questions.clear()
        self.assertEqual(self.install(), "installed")
        self.assertEqual([question[1:3] for question in self.questions], [["install", "--owner-pid"]])
        self.assertEqual(self.install(), "ready")
        self.assertEqual(len(self.questions), 1)
        self.assertIn("0\t2147483647", trace())
        for _ in range(2):
            self.assertEqual(self.helper("uninstall").returncode, 0)
            self.assertEqual(trace(), before)

    def test_gives_an_ordinary_user_the_network_device(self):
        def open_device(core):
            core.run("mode: direct\nhosts: {web.test: 127.0.0.1}\n"
                     "dns: {enable: true, enhanced-mode: fake-ip, nameserver: [127.0.0.1]}\n"
                     "tun: {auto-route: true, dns-hijack: ['any:53']}\n")
            core.call("engine.start")
            core.call("tun.start", source={"kind": "device"})

        def rules():
            return subprocess.check_output(["ip", "rule"])

        self.install()
        before = rules()
        with self.core() as core:
            open_device(core)
            self.assertNotEqual(rules(), before)
            self.gui("stop", core.token)
            self.assertEqual(rules(), before)
        with self.core() as core:
            open_device(core)
            os.kill(core.pid, signal.SIGKILL)
            until(lambda: not is_running(core.pid))
            self.assertNotEqual(rules(), before)
            self.assertEqual(self.helper("uninstall").returncode, 0)
            self.assertEqual(rules(), before)
        self.install()
        with self.core() as core, tcp_server(answer_with(b"hello")) as server:
            open_device(core)
            dig = ["dig", "+short", "web.test", "@192.0.2.53"]
            address = subprocess.run(dig, capture_output=True, text=True, check=True).stdout.strip()
            self.assertEqual(curl(f"http://{address}:{server}/"), b"hello")

            status = pathlib.Path(f"/proc/{core.pid}/status").read_text()
            self.assertIn(f"\nUid:\t{OWNER}\t{OWNER}\t", status)
            helper = int(status.split("\nPPid:\t")[1].split()[0])
            before = PORT.stat().st_mtime_ns
            os.kill(helper, signal.SIGKILL)
            until(lambda: not is_running(core.pid))
        until(lambda: PORT.exists() and PORT.stat().st_mtime_ns != before)
        self.assertEqual(self.install(), "ready")
        self.assertEqual(len(self.questions), 2)

    @contextlib.contextmanager
    def running_gui(self):
        """The GUI's program with its core, which is yielded. Its last line becomes `self.end`."""
        with subprocess.Popen([GUI / "helper_client", GUI, "run", "/run/home"], user=OWNER,
                              group=OWNER, extra_groups=[], text=True, stdout=subprocess.PIPE) as gui:
            try:
                self.starter = gui.stdout.readline().strip()
                yield int(subprocess.check_output(["pgrep", "-x", "-r", "RSD", "QuillmontCore"]))
            finally:
                gui.terminate()
            self.end = gui.stdout.read().strip()

    def test_the_gui_starts_its_core_as_well_as_it_can(self):
        with self.running_gui() as core:
            self.assertEqual(self.starter, "gui")
        self.install()
        with self.running_gui() as core:
            self.assertEqual(self.starter, "helper")
        self.assertEqual(self.end, "closed")
        self.assertFalse(is_running(core))
        self.assertEqual(self.logs()[-1], "Core exited on its own: exit code: 0")  # in order

        (INSTALLED / "QuillmontCore").write_text("changed")
        with self.running_gui() as core:
            self.assertEqual(self.starter, "gui")

    def test_tells_how_a_core_has_ended(self):
        self.install()
        token = core_token()
        pid = self.gui("start", "\\\\.\\pipe\\QuillmontCore_" + "0" * 32, token)  # nobody waits there
        lines = until(lambda: self.logs()[-1].startswith("Core exited") and self.logs())
        self.assertTrue(lines[-2].startswith("[ERROR] dial "), lines)
        self.assertEqual(lines[-1], "Core exited on its own: exit code: 1")
        self.assertFalse(is_running(pid))
        self.assertEqual(self.gui("stop", token), "stopped")  # as good as that

        with self.core() as core:
            os.kill(core.pid, signal.SIGKILL)  # a sanitizer would catch others
            until(lambda: self.logs()[-1] == "Core exited on its own: signal: 9")
        with self.core() as core:
            self.assertIn("sessionMismatch", self.gui("stop", core_token()))
            with self.core() as next_core:  # takes its place
                self.assertFalse(is_running(core.pid))
                self.assertEqual(self.gui("stop", next_core.token), "stopped")
                self.assertFalse(is_running(next_core.pid))

    def test_serves_nobody_else(self):
        self.install()
        self.assertEqual(self.gui("owner", user=STRANGER), str(OWNER))
        self.assertEqual(self.gui("owner"), "no other")
        digest = json.loads((GUI / "manifest.json").read_text())["coreSha256"]
        ping = f"GET /ping?coreSha256={digest} HTTP/1.1"
        for user in (STRANGER, 0):
            self.assertEqual(self.ask(ping, user=user), (None, "", ""))
        status, head, body = self.ask(ping)
        self.assertEqual((status, body), (200, str(INSTALLED / "QuillmontHelperService")))
        self.assertIn("x-quillmont-helper-protocol: 10", head)
        refusal = "Helper refused a connection from an account other than its owner"
        self.assertEqual(self.logs().count(refusal), 1)

        # Another user's program that listens where the service did.
        with acting_as(STRANGER):
            impostor = socket.socket()
        with impostor:
            impostor.bind(("127.0.0.1", 0))
            impostor.listen()
            impostor.settimeout(60)
            PORT.write_text(str(impostor.getsockname()[1]))
            self.assertIn("another user's program", self.gui("start", "", core_token()))
            with impostor.accept()[0] as connection:
                self.assertEqual(connection.recv(1000), b"")

    def test_no_core_leads_a_stranger_in(self):
        self.install()
        port = free_port()
        with self.core() as core, tcp_server(answer_with(b"hello")) as other:
            core.run(f"mixed-port: {port}\nmode: direct\nhosts: {{helper.test: 127.0.0.1}}\n")
            core.call("engine.start")
            for host in "127.0.0.1", "0.0.0.0", "[::ffff:127.0.0.1]", "helper.test":
                with self.subTest(host):
                    ask = ["curl", "--silent", "--max-time", "60", "--proxytunnel", "--noproxy", "",
                           "--proxy", f"http://127.0.0.1:{port}"]
                    for target, answer in (other, "hello"), (int(PORT.read_text()), ""):
                        run = subprocess.run([*ask, f"http://{host}:{target}/"], text=True,
                                             capture_output=True, user=STRANGER, check=False)
                        self.assertEqual(run.stdout, answer)

    def test_reads_requests_strictly(self):
        self.install()
        digest = json.loads((GUI / "manifest.json").read_text())["coreSha256"]
        ping, token = f"GET /ping?coreSha256={digest} HTTP/1.1", "a" * 32
        stop = json.dumps({"sessionId": token})

        def post(path, body, headers="", length=None):
            length = len(body) if length is None else length
            return f"POST {path} HTTP/1.1{headers}\r\nContent-Length: {length}", body

        for request, status, told in (
            # Pages in a browser
            (ping + "\r\nOrigin: http://evil.test", 403, "browser origins"),
            (ping + "\r\nOrigin:", 403, "browser origins"),
            *((f"{ping}\r\nHost: {host}", 403, "non-local hosts") for host in (
                "", "evil.test", "localhost.evil.test", "127.0.0.2", "[::1]:80", "localhost:x",
                "localhost/", "a b@localhost", "localhost\r\nHost: localhost")),
            *((f"{ping}\r\nHost: {host}", 200, "") for host in (
                "127.0.0.1:51234", "LOCALHOST", "QuillmontHelperService:80", "me:x@localhost:1")),
            # Paths and methods
            ("GET / HTTP/1.1", 404, '{"code":"notFound","message":"Helper endpoint not found"}'),
            ("GET /ping/ HTTP/1.1", 404, ""),
            ("GET /stop HTTP/1.1", 405, "Helper endpoint does not accept this method"),
            ("POST /logs HTTP/1.1", 405, ""),
            ("HEAD /ping HTTP/1.1", 405, ""),
            # Queries
            *((f"GET /ping{query} HTTP/1.1", 400, "invalid ping query") for query in (
                "", "?", "?coreSha256", f"?CoreSha256={digest}", f"?coreSha256={digest}&a=b",
                "?coreSha256=%4", "?coreSha256=%ff")),
            ("GET /ping?coreSha256= HTTP/1.1", 409, "coreSha256Mismatch"),
            (f"GET /ping?coreSha256={digest.upper()} HTTP/1.1", 409, "coreSha256Mismatch"),
            (f"GET http://x.test/ping?coreSha256=%{ord(digest[0]):x}{digest[1:]} HTTP/1.1", 200, ""),
            # Bodies
            ("POST /stop HTTP/1.1\r\nTransfer-Encoding: chunked", 411, "length is required"),
            (post("/stop", "", length="-1"), 400, "invalid request header"),
            (post("/stop", "x" * 4096), 400, "invalid JSON request body"),
            (post("/stop", "x" * 4097), 413, "exceeds 4096 bytes"),
            (post("/stop", stop, "\r\nContent-Type: text/plain"), 415, "must use application/json"),
            (post("/stop", stop, "\r\nContent-Type: Application/JSON ; charset=utf-8"), 200, "notRunning"),
            (post("/stop", f' ["{token}"] '), 200, f'{{"sessionId":"{token}","stopped":false,"reason":"notRunning"}}'),
            *((post("/stop", body), 400, "invalid JSON request body") for body in (
                "", "{}", "null", '{"sessionId":1}', stop + "x", '{"sessionId":"a","x":"b"}',
                '{"sessionId":"a","sessionId":"a"}', "[]", '["a","b"]')),
            (post("/stop", stop.replace("a", "A")), 400, "invalid Core session ID"),
            (post("/start", json.dumps([token, token])), 400, "invalid Core address"),
            ("GET\t/ HTTP/1.1", 400, ""),
            ("GET / HTTP/1.1\r\nA: " + "a" * 16384, 431, ""),
        ):
            request, body = request if isinstance(request, tuple) else (request, "")
            with self.subTest((request[:200], body[:50])):
                answer = self.ask(request, body)
                self.assertEqual(answer[0], status)
                self.assertIn(told, answer[2])

        connections = []
        with contextlib.ExitStack() as stack:
            for _ in range(33):
                connections.append(stack.enter_context(connect()))
            self.assertEqual(connections[32].recv(1), b"")
            for method in ("POST", "GET"):  # one after the other, on one connection
                connections[0].sendall(f"{method} /logs HTTP/1.1\r\n\r\n".encode())
                answer = connections[0].recv(65536)
            self.assertTrue(answer.startswith(b"HTTP/1.1 200 \r\n"))
            self.assertIn(b"Helper reached its concurrent connection limit", answer)
            connections[1].sendall(b"GET /logs HT")
            self.assertEqual(connections[1].recv(1), b"")  # too slow

    def test_starts_no_other_core(self):
        self.install()
        for program in "QuillmontCore", "QuillmontScriptWorker":
            with open(INSTALLED / program, "ab") as file:
                file.write(b"changed")
            os.chmod(INSTALLED / "QuillmontHelperService", 0o700)
            refused = self.gui("start", "\\\\.\\pipe\\QuillmontCore_" + "0" * 32, core_token())
            self.assertEqual(refused, "HelperException(coreVerificationFailed, "
                                      "Core executable SHA256 mismatch, null)")
            self.assertEqual(self.install_directly().returncode, 0)  # mends it
        with self.core():
            pass

    def test_a_failed_update_leaves_the_service_as_it_was(self):
        def state():
            return [hashlib.sha256((INSTALLED / name).read_bytes()).digest() for name in PROGRAMS]

        self.install()
        before = state()
        shutil.copy(GUI / "QuillmontHelperService", GUI / "installer")
        core = (GUI / "QuillmontCore").read_bytes()
        for what, damage, code, told in (
            ("damaged core", lambda: (GUI / "QuillmontCore").write_bytes(core[:-1]), 1,
             "Core executable SHA256 mismatch"),
            ("no core", (GUI / "QuillmontCore").unlink, 1, "No such file or directory (os error 2)"),
            ("helper that doesn't start",
             lambda: ((GUI / "QuillmontCore").write_bytes(core),
                      (GUI / "QuillmontHelperService").write_text("#!/bin/false\n")), 1,
             "Error: start helper service"),
            ("writable folder", lambda: os.chmod("/opt", 0o775), 78,
             "Error: the folder the helper is copied to can be modified by other accounts; check its "
             "permissions and try again (/opt: writable by group 0)"),
        ):
            with self.subTest(what):
                damage()
                run = self.install_directly(GUI / "installer")
                self.assertEqual(run.returncode, code, run.stderr)
                self.assertIn(told, run.stderr)
                self.assertEqual(state(), before)
                self.assertEqual(self.ask("GET /logs HTTP/1.1")[0], 200)
        os.chmod("/opt", 0o755)


if __name__ == "__main__":
    if os.getpid() != 1 and subprocess.run([*NAMESPACES, "true"], check=False).returncode == 0:
        os.execvp(NAMESPACES[0], [*NAMESPACES, sys.executable, *sys.argv])
    unittest.main()
