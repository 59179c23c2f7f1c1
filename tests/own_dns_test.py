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

KEY = "signed. DNSKEY 257 3 15 7yTv9dX5CQyXWNnwnHCUzlWbZubCe6T1g+6/++/0Vbg="  # nobody has its other half
ROOT = {".": """
    net. NS ns.net.
    ns.net. A 203.0.113.7
    example. NS ns.host.net.
    signed. NS ns.host.net."""}
ZONES = {
    "net.": "ns.host.net. A 203.0.113.7",
    "example.": "*.example. A 203.0.113.7",
    "open.signed.": "*.open.signed. A 203.0.113.7",  # itself without signatures
    "signed.": f"""
        {KEY}
        signed. RRSIG DNSKEY 15 1 3600 20900101000000 20240101000000 4676 signed. (
            qgNvzwJmAwehCbldWPjcYenS/3bCDEef1mlDKWB7jWBqP7Z0IaK54GJMvJDi4GXubYhnvAo7jjTkAbPN6tMUDg== )
        signed. RRSIG SOA 15 1 3600 20900101000000 20240101000000 4676 signed. (
            OzeBZSziCZS6LnYfcrUq+FcivOYBTXHAE6B344UoVs51yYNwEBkUMt0SuLPlo18CLqJPmbhJOzMv0qMaUVD1Bw== )
        web.signed. A 203.0.113.7
        web.signed. RRSIG A 15 2 3600 20900101000000 20240101000000 4676 signed. (
            CsceyOPSvojmtQqvSX1qbB17sLBXd4txNOFSJe+WU+9s1PzIthnZPEHMFow3F1bg0rgKvPyaiwhmnHIgKxQWBw== )
        signed. NSEC open.signed. NS SOA RRSIG NSEC DNSKEY
        signed. RRSIG NSEC 15 1 3600 20900101000000 20240101000000 4676 signed. (
            /vyGwGOMY0t6bb9x/oLs312tAlf2nI4A0xjMeBupD/Hl8RBIf2nK8o5rPxXJtfxEKWtf/EjlJEdd/DJwfXKsCw== )
        open.signed. NS ns.host.net.
        open.signed. NSEC web.signed. NS RRSIG NSEC
        open.signed. RRSIG NSEC 15 2 3600 20900101000000 20240101000000 4676 signed. (
            bKm6WE6mAK8zE8o+3iRHn/Vv0Govm1JniUqKvmgbu13EFmr3OObcduTVTePS1Sc7XRmz6xYJnh8qdSF0T+sYAw== )
        web.signed. NSEC signed. A RRSIG NSEC
        web.signed. RRSIG NSEC 15 2 3600 20900101000000 20240101000000 4676 signed. (
            rrLgfxnuxEjP7ih5Pk6nSaQjlINIpsHA3vYaqKybrXLXy+KJvP8LINXtG2WcpSA92uw+hB4nszb05VFlO3fdCQ== )""",
}

NODE = """
listeners: [{name: node, type: shadowsocks, listen: 203.0.113.7, port: 8388, cipher: aes-128-gcm, password: secret}]
dns: {enable: true, nameserver: [203.0.113.7]}
"""
PROFILE = f"""
{TUN}
dns: {{enable: true, enhanced-mode: MODE, nameserver: SERVERS}}
proxies: [{{name: node, type: ss, server: node.example, port: 8388, cipher: aes-128-gcm, password: secret, udp: UDP}}]
rules: ['DOMAIN,direct.example,DIRECT', 'MATCH,node']
"""


# Whom the server on this machine asks.
ALL_ZONES = 'stub-zone: name: "." stub-addr: 203.0.113.99'
ANOTHER = 'forward-zone: name: "." forward-addr: 203.0.113.7'
WITHOUT_SIGNATURES = 'forward-zone: name: "." forward-addr: 203.0.113.53'
NEIGHBOUR = 'forward-zone: name: "." forward-addr: 10.77.0.1'

# Whom the core asks.
OWN = "[127.0.0.1]"
BEYOND_NODE = "['203.0.113.7#node'], proxy-server-nameserver: [127.0.0.1], direct-nameserver: [127.0.0.1]"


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

        for mode, asks, servers, udp in (("fake-ip", ALL_ZONES, OWN, "true"), ("redir-host", ALL_ZONES, OWN, "false"),
                                         ("fake-ip", ANOTHER, OWN, "true"), ("fake-ip", NEIGHBOUR, BEYOND_NODE, "true"),
                                         ("fake-ip", WITHOUT_SIGNATURES, BEYOND_NODE, "true")):
            profile = PROFILE.replace("MODE", mode).replace("SERVERS", servers).replace("UDP", udp)
            own = subprocess.Popen(dns_server(folder, "127.0.0.1", asks), stderr=subprocess.DEVNULL)
            with self.subTest(mode=mode, asks=asks, udp=udp), own, contextlib.ExitStack() as end, \
                    Core(profile) as core, self.wire() as wire:
                end.callback(own.kill)
                until(lambda: shell("dig +short +tries=1 +timeout=1 version.bind chaos txt @127.0.0.1 || true"))
                wire.setblocking(False)
                seen = b""
                for host in ("web.signed", "web.example", "web.open.signed", "direct.example"):
                    address = shell(f"dig +short +tries=1 +timeout=30 {host} @127.0.0.1").strip()
                    # It misses the signature of a fake one only where there should be one.
                    is_real = host == "web.signed" or asks == ALL_ZONES
                    self.assertRegex(address, r"^203\.0\.113\.7$" if is_real else r"^198\.18\.")
                    self.fetch(f"http://{host}/", "--resolve", f"{host}:80:{address}")
                    core.wait_for_log(f"--> {host}:80")
                    with contextlib.suppress(BlockingIOError):
                        while True:
                            seen += wire.recv(65536)
                self.assertIn(b"\4node\7example", seen)
                self.assertIn(b"\6direct\7example", seen)
                self.assertNotIn(b"\3web", seen)
                if servers == BEYOND_NODE:
                    # Others check each name by themselves.
                    for host, address in ("web.signed", "203.0.113.7"), ("other.example", "198.18."):
                        self.assertIn(address, shell(f"dig +short +cdflag +dnssec {host} @203.0.113.53"))


if __name__ == "__main__":
    unittest.main()
