"""The GUI's connection with a real core: nodes in the internet, and all of this machine's traffic."""
import contextlib
import json
import os
import pathlib
import subprocess
import tempfile
import threading
import unittest

from core_program import PROGRAM, until
from https_test import make_certificate
from networks import MachineWithInternet, shell, state_of_network

DRIVER = pathlib.Path(PROGRAM).with_name("connection_driver")
ADDRESSES = ("203.0.113.99", "203.0.113.53")


class Gui:
    """Gives orders to the connection, and notes its states."""

    def __init__(self, home, bootstrap, environment):
        self.states, self.log = [], ""
        self._errors = open(pathlib.Path(home).with_suffix(".log"), "w+")
        self.process = subprocess.Popen(
            [DRIVER, PROGRAM, home, bootstrap, "http://web.example/"], stdin=subprocess.PIPE,
            stdout=subprocess.PIPE, stderr=self._errors, text=True, env=environment)
        threading.Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self.process.stdout:
            self.states.append(line.strip())

    def order(self, text):
        self.process.stdin.write(text + "\n")
        self.process.stdin.flush()

    def wait_for(self, state, seconds=30):
        try:
            until(lambda: self.states and self.states[-1] == state, seconds)
        except AssertionError:
            self._errors.seek(0)
            raise AssertionError(f"{self.states}\n{self._errors.read()}") from None

    def close(self):
        """Ends the program in order and gives its exit status."""
        self.process.stdin.close()
        return self.process.wait(timeout=30)

    def kill(self):
        self.process.kill()
        self.process.wait()
        for file in (self.process.stdin, self.process.stdout, self._errors):
            file.close()


def start_node(machine, folder, address):
    """The process of a node in the internet; the folder has its certificate."""
    home = folder / address
    home.mkdir(exist_ok=True)
    for name in ("certificate.pem", "key.pem"):
        (home / name).write_bytes((folder / name).read_bytes())
    (home / "profile.yaml").write_text(f"""
        dns: {{enable: true, nameserver: [203.0.113.53]}}
        listeners: [{{name: node, type: hysteria2, listen: {address}, port: 443,
                      users: {{a: secret}}, certificate: certificate.pem, private-key: key.pem}}]
        rules: ['MATCH,DIRECT']""")
    node = machine.start_outside(PROGRAM, "run", "-d", home, "-c", home / "profile.yaml")
    until(lambda: f"{address}:443" in shell(f"nsenter --net={machine.its_network} ss -uln"))
    return node


class ConnectionTest(MachineWithInternet):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.folder = pathlib.Path(folder.name)
        make_certificate(cls.folder)
        node = {"code": "a", "name": "A", "addresses": ADDRESSES, "port": 443, "sni": "localhost",
                "rate": "1", "usable": True}
        (cls.folder / "bootstrap.json").write_text(json.dumps({"nodes": [node]}))
        cls.nodes = {address: start_node(cls, cls.folder, address) for address in ADDRESSES}

    def setUp(self):
        environment = {**os.environ, "SSL_CERT_FILE": str(self.folder / "certificate.pem"),
                       "XDG_RUNTIME_DIR": str(self.folder)}
        self.gui = Gui(self.folder / "home", self.folder / "bootstrap.json", environment)
        self.addCleanup(self.gui.kill)

    def test_traffic_goes_through_the_node(self):
        before = state_of_network()
        self.gui.order("connect a")
        self.gui.wait_for("connected")
        for host in ("web.example", "203.0.113.7", "[2001:db8::7]"):
            self.assertIn(b"tun_test.py", self.fetch(f"http://{host}/"))

        # Another network, after a while without any.
        shell("ip -6 route del default && ip route del default && ip addr del 10.77.0.2/24 dev cable")
        self.gui.wait_for("connected offline")
        shell("""ip addr add 10.77.0.3/24 dev cable && ip route add default via 10.77.0.1
                 ip -6 route add default via fd77::1""")
        self.gui.wait_for("connected")
        self.fetch("http://web.example/")
        shell("""ip addr del 10.77.0.3/24 dev cable && ip addr add 10.77.0.2/24 dev cable
                 ip route add default via 10.77.0.1""")
        self.fetch("http://web.example/", "--retry", "5", "--retry-all-errors")

        self.nodes[ADDRESSES[0]].terminate()
        while "connecting again" not in self.gui.states:  # whoever goes on reading notices
            with contextlib.suppress(subprocess.CalledProcessError):
                self.fetch("http://web.example/")
        self.gui.wait_for("connected", 60)
        self.fetch("http://web.example/")

        self.gui.order("disconnect")
        self.gui.wait_for("disconnected")
        self.assertEqual(state_of_network(), before)
        self.assertEqual(self.gui.close(), 0)


if __name__ == "__main__":
    unittest.main()
