"""The program as its user meets it, in a real window: he signs in, connects, and all of his traffic
goes through the node."""
import contextlib
import json
import os
import pathlib
import signal
import socket
import subprocess
import tempfile
import time
import unittest

from compositor import window_of
from connection_test import start_node
from core_program import PROGRAM, until
from display import display
from https_test import make_certificate
from networks import MachineWithInternet, shell, state_of_network

FOLDER = pathlib.Path(PROGRAM).parent
NODES = ("203.0.113.99", "203.0.113.53")


class Journey(MachineWithInternet):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        running = contextlib.ExitStack()
        cls.addClassCleanup(running.close)
        cls.folder = pathlib.Path(running.enter_context(tempfile.TemporaryDirectory()))
        make_certificate(cls.folder)
        for address in NODES:
            start_node(cls, cls.folder, address)
        os.environ.update(running.enter_context(display()))
        cls.start_service()

        import gi  # looks for the display at once
        gi.require_version("Atspi", "2.0")
        from gi.repository import Atspi
        cls.errors, cls.atspi = gi.repository.GLib.Error, Atspi
        # As readers do. The program then tells them of each part that goes.
        cls.listener = Atspi.EventListener.new(lambda _: None)
        cls.listener.register("object:state-changed")

    @classmethod
    def start_service(cls):
        with socket.create_server(("127.0.0.1", 0)) as free:
            cls.port = port = free.getsockname()[1]
        cls.service = subprocess.Popen([FOLDER / "account_service", str(port)], text=True,
                                       stdin=subprocess.PIPE, stdout=subprocess.DEVNULL)
        cls.addClassCleanup(cls.service.communicate)
        cls.order("user ada@example.com correct-horse", "token secret")
        cls.offer_nodes()
        os.environ["QUILLMONT_SERVICE"] = f"http://127.0.0.1:{port}"
        # The nodes have one, too, for the program's trials.
        cls.start_outside("python3", "-m", "http.server", str(port), "--bind", "127.0.0.1")
        until(lambda: f"127.0.0.1:{port}" in shell("ss -tln"))

    @classmethod
    def offer_nodes(cls, **details):
        nodes = [{"code": str(i), "name": f"Node {i}", "region": "DE", "addresses": [address],
                  "port": 443, "sni": "localhost", "rate": "1", "tier": "FREE", "usable": True,
                  **details} for i, address in enumerate(NODES)]
        (cls.folder / "nodes.json").write_text(json.dumps(nodes))
        cls.order(f"nodes {cls.folder}/nodes.json")

    @classmethod
    def order(cls, *lines):
        cls.service.stdin.write("".join(line + "\n" for line in lines))
        cls.service.stdin.flush()

    def start_program(self, user="ada", before=":"):
        """As one of the computer's users. What is mounted before is there for him alone."""
        home = pathlib.Path(self.folder, user, "quillmont")
        if not home.exists():
            home.mkdir(parents=True, mode=0o700)
            config = {"patchZemraConfig": {"test-url": "http://gone.example:81/"}}  # once used
            (home / "shared_preferences.json").write_text(json.dumps({"config": config}))
        environment = {**os.environ, "XDG_DATA_HOME": str(home.parent),
                       "SSL_CERT_FILE": str(self.folder / "certificate.pem")}
        program = subprocess.Popen(["unshare", "--mount", "sh", "-ec", f'{before}\n exec "$0"',
                                    FOLDER / "Quillmont"], env=environment)
        self.addCleanup(program.wait)
        self.addCleanup(lambda: program.poll() is None and program.kill())
        return program

    @staticmethod
    def cores(program):
        return [int(pid) for pid in shell(f"pgrep --parent {program.pid} QuillmontCore || true").split()]

    def nodes(self, node):
        yield node
        for i in range(node.get_child_count()):
            if child := node.get_child_at_index(i):
                yield from self.nodes(child)

    def find(self, role, name, seconds=120):
        end = time.monotonic() + seconds
        seen = []
        while time.monotonic() < end:
            with contextlib.suppress(self.errors):  # it changes while we look
                seen = [(node.get_role_name(), node.get_name(), node)
                        for node in self.nodes(self.atspi.get_desktop(0))]
                for its_role, its_name, node in seen:
                    if (its_role, its_name) == (role, name):
                        return node
            time.sleep(0.05)
        raise AssertionError(f"no {role} {name!r} in {[node[:2] for node in seen if node[1]]}")

    def says(self, part):
        while True:
            with contextlib.suppress(self.errors):  # it changes while we look
                return any(part in node.get_name() + node.get_description()
                           for node in self.nodes(self.atspi.get_desktop(0)))

    def read(self, part):
        """Waits until the window says this, maybe among other words."""
        until(lambda: self.says(part), 20)

    def press(self, name, role="push button"):
        self.find(role, name).do_action(0)

    def write(self, name, text, role="text"):
        field = self.find(role, name)
        field.do_action(0)
        until(lambda: field.get_state_set().contains(self.atspi.StateType.FOCUSED))
        subprocess.run(["xdotool", "type", text], check=True)

    def sign_in(self):
        self.write("Email", "ada@example.com")
        self.write("Password", "correct-horse", "password text")
        self.press("Log in")
        self.find("push button", "Not connected")

    def take_picture(self, name):
        if folder := os.environ.get("PICTURES"):
            time.sleep(1)
            subprocess.run(["import", "-window", "root", f"{folder}/{name}.png"], check=True)

    def test_a_person_signs_in_and_connects(self):
        before = state_of_network()
        program = self.start_program()
        self.find("text", "Email")
        self.take_picture("1-sign-in")
        self.sign_in()
        self.take_picture("2-home")
        self.press("Not connected")
        self.find("push button", "Connected")
        self.take_picture("3-connected")
        for host in ("web.example", "203.0.113.7", "[2001:db8::7]"):
            self.assertIn(b"tun_test.py", self.fetch(f"http://{host}/"))

        def is_seen():
            return window_of("quillmont") != 0
        self.press("Close")  # which doesn't end the connection where there is no tray
        until(lambda: not is_seen())
        self.fetch("http://web.example/")
        self.assertEqual(self.start_program().wait(timeout=60), 0)
        until(is_seen)

        self.press("Node 0")  # another one, while connected
        self.take_picture("4-nodes")
        self.press("Node 1")
        self.find("push button", "Node 1")
        self.find("push button", "Connected")
        self.fetch("http://web.example/")

        self.press("Settings", "page tab")
        self.take_picture("5-settings")
        self.press("Theme")
        self.press("Dark", "menu item")
        self.press("Language")
        self.press("简体中文", "menu item")
        self.find("heading", "设置")
        self.take_picture("6-settings-dark-chinese")
        self.press("首页", "page tab")

        [core] = self.cores(program)
        os.kill(core, signal.SIGKILL)  # it comes back, and so does the connection
        until(lambda: self.cores(program) not in ([], [core]))
        self.find("push button", "已连接")
        self.fetch("http://web.example/")

        self.press("已连接")
        self.find("push button", "未连接")
        self.assertEqual(state_of_network(), before)
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)

        program = self.start_program()  # it remembers all of that
        self.find("push button", "未连接")
        self.find("push button", "Node 1")
        self.take_picture("7-again")
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)

    def test_a_failed_start_is_told_in_the_users_language(self):
        program = self.start_program("dan", "export LC_ALL=zh_CN.UTF-8 XDG_DATA_HOME=/dev/null")
        self.read("启动失败")
        with contextlib.suppress(self.errors):  # it may be gone before it has answered
            self.press("退出")
        self.assertEqual(program.wait(timeout=60), 0)

    def test_what_fails_is_told_with_its_reason(self):
        program = self.start_program("bob", f"""
            mount -t tmpfs none /dev/net
            mount --bind /dev/null {FOLDER}/QuillmontCore""")

        def mend(path):
            shell(f"nsenter --mount=/proc/{program.pid}/ns/mnt umount {path}")
        self.read("The connection service didn't start. Try again.")
        self.take_picture("8-core-missing")
        mend(FOLDER / "QuillmontCore")
        self.sign_in()
        self.press("Not connected")
        self.read("modprobe tun")
        self.take_picture("9-device-missing")
        mend("/dev/net")
        self.press("Not connected")
        self.find("push button", "Connected")

        os.kill(self.cores(program)[0], signal.SIGKILL)
        self.read("The connection service stopped unexpectedly.")
        self.take_picture("10-core-lost")
        self.find("push button", "Connected")
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)

    def test_a_core_that_hangs_holds_nobody_up(self):
        before = state_of_network()
        program = self.start_program("fay")
        self.sign_in()

        def connect_and_hang():
            self.press("Not connected")
            self.find("push button", "Connected")
            os.kill(self.cores(program)[0], signal.SIGSTOP)
        connect_and_hang()
        self.press("Connected")
        until(lambda: self.says("Not connected"), 12)
        until(lambda: state_of_network() == before)  # the next core removes it, in its own time

        connect_and_hang()
        self.read("The connection service stopped unexpectedly.")
        self.find("push button", "Connected")

        os.kill(self.cores(program)[0], signal.SIGSTOP)
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=20), 0)
        self.assertEqual(state_of_network(), before)

    def test_a_full_disk_is_told(self):
        disk = self.folder / "disk"
        disk.mkdir()
        program = self.start_program("gus", f"""
            mount -t tmpfs -o size=1m none {disk}
            cp -a $XDG_DATA_HOME/quillmont {disk}
            export XDG_DATA_HOME={disk}""")
        inside = f"nsenter --mount=/proc/{program.pid}/ns/mnt"
        self.sign_in()
        fill = f"dd if=/dev/zero of={disk}/all bs=4k oflag=append conv=notrunc status=none"
        filler = subprocess.Popen(  # what is let go of meanwhile, too
            f"exec {inside} sh -c 'while :; do {fill}; sleep 0.1; done'", shell=True,
            stderr=subprocess.DEVNULL)
        self.addCleanup(filler.wait)
        self.addCleanup(filler.kill)
        time.sleep(1)
        self.press("Not connected")
        self.read("There is no space left on the disk.")
        filler.kill()
        filler.wait()
        shell(f"{inside} rm {disk}/all")
        self.press("Not connected")
        self.find("push button", "Connected")
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)

    def test_who_comes_back_finds_what_is_new(self):
        program = self.start_program("eve")
        self.sign_in()
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)

        def return_to_window():
            window = shell("xdotool search --name '^quillmont$'").split()[-1]
            shell(f"xdotool windowminimize --sync {window} sleep 0.5 windowactivate --sync {window}")

        self.order("release 99.0")
        self.offer_nodes(usable=False, unusable_reason="NO_TRAFFIC")
        shell(f"""ip route del default; ip -6 route del default
                  nft 'table ip away {{ chain out {{ type filter hook output priority 0;
                       oif lo tcp dport {self.port} reject with tcp reset; }}; }}'""")
        no_browser = "mount --bind /dev/null /usr/bin/xdg-open"
        program = self.start_program("eve", no_browser)  # as at login, before there is a network
        self.read("Can't reach the server")
        self.take_picture("11-no-network")
        shell("""nft delete table ip away
                 ip route add default via 10.77.0.1; ip -6 route add default via fd77::1""")
        self.find("push button", "Get VIP data")
        until(lambda: not self.says("Can't reach the server"))
        until(lambda: return_to_window() or self.says("New version 99.0 available"), 30)
        self.take_picture("12-new-version")
        self.press("Later")

        self.press("Choose a node")
        self.read("You have no VIP data.")
        self.take_picture("13-no-data")
        self.press("Node 1")
        self.press("Get VIP data")
        self.read("No browser could be opened.")
        self.offer_nodes()
        until(lambda: return_to_window() or not self.says("You have no VIP data."), 30)
        program.send_signal(signal.SIGTERM)
        self.assertEqual(program.wait(timeout=60), 0)


if __name__ == "__main__":
    unittest.main()
