"""A DNS server on this machine that checks signatures."""
import contextlib
import pathlib
import shutil
import subprocess
import tempfile
import unittest

from core_program import PROGRAM, Core, until
from networks import MachineWithInternet, shell
from tun_test import TUN

KEY = "signed. DNSKEY 257 3 15 05mBaP8ARYewrfS+dZRfwLqx02bBW0pH87f4DbxwHVc="  # nobody has its other half
ROOT = {".": """
    net. NS ns.net.
    ns.net. A 203.0.113.7
    example. NS ns.host.net.
    signed. NS ns.host.net."""}
ZONES = {
    "net.": "ns.host.net. A 203.0.113.7",
    "example.": "*.example. A 203.0.113.7",
    "signed.": f"""
        {KEY}
        signed. RRSIG DNSKEY 15 1 3600 20900101000000 20240101000000 30629 signed. (
            OHKuhA7XRIPwIpDzUNDfmvXVzxQuvt4Qn2DSniTCgUrCOIBh0uNWH/AnHfQKoHtICHpDe+d70ec3fwpn0H4yAQ== )
        web.signed. A 203.0.113.7
        web.signed. RRSIG A 15 2 3600 20900101000000 20240101000000 30629 signed. (
            B290brZ/N9kCwb8brJVPpOjP/BZz3dFJue9q9ywk+zFDBqpMbjRxMl7JhY5p7SMc96nZ5+lW2FheArYgbRfxCw== )""",
}

NODE = """
listeners: [{name: node, type: shadowsocks, listen: 203.0.113.7, port: 8388, cipher: aes-128-gcm, password: secret}]
dns: {enable: true, nameserver: [203.0.113.53]}
hosts: {web.signed: 203.0.113.7}
"""
PROFILE = f"""
{TUN}
dns: {{enable: true, nameserver: [127.0.0.1], enhanced-mode: MODE}}
proxies: [{{name: node, type: ss, server: node.example, port: 8388, cipher: aes-128-gcm, password: secret, udp: UDP}}]
rules: ['DOMAIN,direct.example,DIRECT', 'MATCH,node']
"""


# Whom the server on this machine asks.
ALL_ZONES = 'stub-zone: name: "." stub-addr: 203.0.113.99'
ANOTHER = 'forward-zone: name: "." forward-addr: 203.0.113.7'


def dns_server(folder, address, *sections):
    """The command for it."""
    file = folder / f"{address}.conf"
    file.write_text("\n".join([f"""
        server: username: "" chroot: "" pidfile: "" use-syslog: no
            interface: {address} access-control: 0.0.0.0/0 allow trust-anchor: "{KEY}\"""", *sections, ""]))
    return folder / "unbound", "-d", "-c", file


def zone(folder, name, records):
    """The section for one that a server has."""
    file = folder / f"{name}zone"
    lines = ["$TTL 3600", f"{name} SOA . . 1 9 9 9 9", f"{name} NS ns.host.net.", *records.splitlines(), ""]
    file.write_text("\n".join(map(str.strip, lines)))
    return f'auth-zone: name: "{name}" zonefile: "{file}" for-upstream: no'


class OwnDnsServer(MachineWithInternet):
    def test_names_resolve_and_go_through_the_node(self):
        """All but that of the node itself, and those that go directly."""
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        folder = pathlib.Path(folder.name)
        shutil.copy("/usr/sbin/unbound", folder)  # AppArmor keeps the original from reading other folders
        for address, zones in ("203.0.113.99", ROOT), ("203.0.113.7", ZONES):
            self.start_outside(*dns_server(folder, address, *(zone(folder, *one) for one in zones.items())))
            until(lambda: "NOERROR" in shell(f"dig +tries=1 +timeout=1 +norec example @{address} || true"))
        (folder / "node.yaml").write_text(NODE)
        self.start_outside(PROGRAM, "run", "-d", folder, "-c", folder / "node.yaml")

        for mode, asks, udp in (("fake-ip", ALL_ZONES, "true"), ("redir-host", ALL_ZONES, "false"),
                                ("fake-ip", ANOTHER, "true")):
            own = subprocess.Popen(dns_server(folder, "127.0.0.1", asks), stderr=subprocess.DEVNULL)
            with self.subTest(mode=mode, asks=asks, udp=udp), own, contextlib.ExitStack() as end, \
                    Core(PROFILE.replace("MODE", mode).replace("UDP", udp)) as core, self.wire() as wire:
                end.callback(own.kill)
                wire.setblocking(False)
                seen = b""
                for host in ("web.signed", "web.example", "direct.example"):
                    until(lambda: shell(f"dig +short {host} @127.0.0.1 || true") == "203.0.113.7\n", seconds=30)
                    self.fetch(f"http://{host}/", "--resolve", f"{host}:80:203.0.113.7")
                    core.wait_for_log(f"--> {host}:80")
                    with contextlib.suppress(BlockingIOError):
                        while True:
                            seen += wire.recv(65536)
                self.assertIn(b"\4node\7example", seen)
                self.assertIn(b"\6direct\7example", seen)
                self.assertNotIn(b"\3web", seen)


if __name__ == "__main__":
    unittest.main()
