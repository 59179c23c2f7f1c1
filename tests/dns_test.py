"""The core's DNS server, asked with dig, with real servers behind it."""
import contextlib
import json
import os
import pathlib
import socket
import subprocess
import time
import unittest
import unittest.mock

from core_program import Core, curl, free_port, skip_if_sanitized, until
from gui_client import HostedCore

ASKED = {
    "a.test A": "--host-record=a.test,192.0.2.1,2001:db8::1",
    "a.test AAAA": "",
    "alias.test A": "--cname=alias.test,a.test",
    "test MX": "--mx-host=test,mail.test,10",
    "test CAA": "--caa-record=test,0,issue,ca.test",
    "text.test TXT": '--txt-record=text.test,one "two",three',
    "_sip._tcp.test SRV": "--srv-host=_sip._tcp.test,a.test,5060,1,2",
    "web.test HTTPS": "--dns-rr=web.test,65,000100000100030268320004000401020304",
    "odd.test TYPE999": "--dns-rr=odd.test,999,010203",
    "long.test TXT": "--txt-record=long.test," + ",".join(
        letter * 100 for letter in "abcdefghijklmnopqrstuvwxyz"),
}


@contextlib.contextmanager
def dnsmasq(*options):
    """Runs it until the end of the block; gives its process and port, once it answers."""
    port = free_port()
    command = ["/usr/sbin/dnsmasq", "--no-daemon", f"--port={port}", "--listen-address=127.0.0.1",
               "--bind-interfaces", "--conf-file=/dev/null", "--no-resolv", "--no-hosts",
               "--local-ttl=300", "--user=", "--pid-file=", "--host-record=ready.test,192.0.2.0",
               *options]
    with subprocess.Popen(command, stderr=subprocess.DEVNULL) as process:
        try:
            while process.poll() is None and not dig(port, "ready.test", "+tries=1", "+time=1"):
                time.sleep(0.02)
            yield process, port
        finally:
            process.kill()


def dig(port, *arguments, at="127.0.0.1"):
    command = ["dig", f"@{at}", "-p", str(port), "+short", *arguments]
    return subprocess.run(command, capture_output=True, text=True, timeout=60).stdout.strip()


def profile(port, upstream, more=""):
    return f"""
hosts: {{router.test: 192.0.2.9}}
dns:
  enable: true
  ipv6: true
  listen: ':{port}'
  default-nameserver: [127.0.0.1]
  nameserver: ['127.0.0.1:{upstream}']
{more}
ipv6: true
"""


class Dns(unittest.TestCase):
    def test_answers_are_those_of_the_server_behind(self):
        with dnsmasq("--local=/test/", *filter(None, ASKED.values())) as (_, upstream):
            port = free_port()
            with Core(profile(port, upstream)) as core:
                for question in ASKED:
                    for way in ("+notcp", "+tcp", "+noedns"):
                        with self.subTest(question=question, way=way):
                            direct = dig(upstream, *question.split(), way)
                            self.assertTrue(direct)
                            self.assertEqual(dig(port, *question.split(), way), direct)
                self.assertEqual(dig(port, "router.test"), "192.0.2.9")
                # A client takes no answer from another address than the one that it asked.
                for address in ("127.0.0.1", "127.0.0.9", "::1"):
                    self.assertEqual(dig(port, "a.test", at=address), "192.0.2.1")
                self.assertIn("status: NXDOMAIN", dig(port, "none.test", "+noshort", "+comments"))
                self.assertEqual(core.stop(), 0)

    def test_a_closed_port_costs_no_time_where_rules_choose_the_way(self):
        with dnsmasq("--address=/test/192.0.2.1") as (_, upstream):
            port = free_port()
            servers = f"""
  respect-rules: true
  proxy-server-nameserver: ['127.0.0.1:{upstream}']
  fallback: ['127.0.0.1:{upstream}']"""
            with Core(profile(port, free_port(), servers) + "rules: ['MATCH,DIRECT']"):
                began = time.monotonic()
                for i in range(4):
                    self.assertEqual(dig(port, f"n{i}.test"), "192.0.2.1")
                self.assertLess(time.monotonic() - began, 15)

    def test_fake_addresses_survive_a_restart(self):
        with dnsmasq("--local=/test/", *filter(None, ASKED.values())) as (_, upstream):
            port = free_port()
            text = profile(port, upstream, "  enhanced-mode: fake-ip") + \
                "profile: {store-fake-ip: true}"
            with Core(text) as core:
                first = dig(port, "first.test"), dig(port, "second.test")
                self.assertEqual(first, ("198.18.0.4", "198.18.0.5"))
                self.assertEqual(core.stop(), 0)
                saved = pathlib.Path(core.home, "fake-ip.cache").read_bytes()
            with Core(text, files={"fake-ip.cache": saved}):
                self.assertEqual((dig(port, "third.test"), dig(port, "second.test")),
                                 ("198.18.0.6", "198.18.0.5"))

            with HostedCore() as core:
                (core.home / "fake-ip.cache").write_bytes(saved)
                core.run(text)
                self.assertEqual(dig(port, "second.test"), "198.18.0.5")
                core.call("dns.flushFakeIp")
                core.call("config.apply")
                self.assertEqual(dig(port, "second.test"), "198.18.0.4")

    def test_the_gui_sees_what_dig_shows(self):
        with dnsmasq("--local=/test/", *filter(None, ASKED.values())) as (_, upstream), \
                HostedCore() as core:
            core.run(profile(free_port(), upstream))
            core.call("engine.start")
            watch = core.call("dns.watch")["sub"]
            for question in ASKED:
                with self.subTest(question):
                    name, kind = question.split()
                    answers = core.call("dns.query", name=name, qtype=kind)["answers"]
                    shown = dig(upstream, name, kind).splitlines()
                    self.assertEqual([answer["data"] for answer in answers], shown)
                    entry = core.next_event(watch)["data"][0]
                    self.assertEqual((entry["domain"], entry["type"], entry["upstream"]),
                                     (name, kind, f"udp://127.0.0.1:{upstream}"))
            cache = core.call("core.stats", view="detail")["dns"]["mainCache"]
            self.assertEqual(cache["used"], len(ASKED))

    def test_memory_of_a_burst_is_given_back(self):
        for allocator, ask_for_it in (("dirty_decay_ms:1000", lambda core: None),
                                      ("dirty_decay_ms:-1",
                                       lambda core: core.call("core.setPressure", level=2))):
            with self.subTest(allocator), socket.socket(type=socket.SOCK_DGRAM) as server, \
                    socket.socket(type=socket.SOCK_DGRAM) as client, \
                    unittest.mock.patch.dict(os.environ, MALLOC_CONF=allocator), \
                    HostedCore() as core:
                process = pathlib.Path(f"/proc/{core.process.pid}")
                skip_if_sanitized(self, core.process)

                def memory():
                    return int((process / "statm").read_text().split()[1])

                server.bind(("127.0.0.1", 0))
                server.settimeout(60)
                port = free_port()
                core.run(profile(port, server.getsockname()[1]))
                before = memory()
                client.connect(("127.0.0.1", port))
                asked = {}
                for start in range(0, 3000, 50):  # all are asked before the first is given up
                    for number in range(start, start + 50):
                        client.send(b"\0\0\1\0\0\1\0\0\0\0\0\0\4%04d\0\0\1\0\1" % number)
                    while len(asked) < start + 50:  # some come again
                        question, sender = server.recvfrom(2000)
                        asked[question] = sender
                most = memory()
                self.assertGreater(most, 2 * before)
                for question, sender in asked.items():
                    server.sendto(question[:2] + b"\x81\x83" + question[4:], sender)
                until(lambda: ask_for_it(core) or memory() < before + (most - before) / 3)

    def test_dashboards_can_ask(self):
        with dnsmasq("--local=/test/", *filter(None, ASKED.values())) as (_, upstream):
            port = free_port()
            more = f"external-controller: 127.0.0.1:{port}"
            with Core(profile(free_port(), upstream, more)) as core:
                core.wait_for_log("RESTful API listening at")

                def ask(query):
                    url = f"http://127.0.0.1:{port}/dns/query?{query}"
                    return json.loads(curl(url))

                answer = ask("name=a.test")
                self.assertNotIn("message", answer)
                self.assertEqual(answer["Question"], [{"Name": "a.test", "Qtype": 1, "Qclass": 1}])
                self.assertEqual([one["data"] for one in answer["Answer"]], ["192.0.2.1"])
                missing = ask("name=none.test&type=MX")
                self.assertEqual((missing["Status"], "Answer" in missing), (3, False))
                self.assertEqual(ask("name=a.test&type=aaaa"), {"message": "invalid query type"})
                self.assertEqual(ask("name=" + 64 * "a"), {"message": "invalid name"})


if __name__ == "__main__":
    unittest.main()
