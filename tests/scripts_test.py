"""Scripts of a profile, as a user runs them by hand."""
import contextlib
import gzip
import json
import os
import signal
import subprocess
import unittest

from core_program import Site, curl, free_port, until, web_server
from dns_test import dig, dnsmasq
from gui_client import HostedCore


class Page(Site):
    def do_GET(self):
        body = b"You are " + self.headers.get("User-Agent", "nobody").encode()
        self.send_response(302 if self.path == "/" else 200)
        if self.path == "/":
            self.send_header("Location", "/page")
        if "gzip" in self.headers.get("Accept-Encoding", ""):
            self.send_header("Content-Encoding", "gzip")
            body = gzip.compress(body)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)


def workers(core):
    found = subprocess.run(["pgrep", "--parent", str(core.process.pid)], capture_output=True)
    return [int(pid) for pid in found.stdout.split()]


class Scripts(unittest.TestCase):
    @contextlib.contextmanager
    def core(self, profile="mode: direct", kinds=None, **scripts):
        """A core whose profile has these scripts."""
        with HostedCore() as core:
            folder = core.home / "mitm" / "resources"
            folder.mkdir(parents=True)
            lines = ""
            for name, text in scripts.items():
                (folder / f"{name}.js").write_text(text)
                kind = (kinds or {}).get(name, "generic")
                lines += f"    - '{name} = type={kind}, timeout=60, script-path={name}.js'\n"
            core.run(f"{profile}\nmitm:\n  enable: true\n  script:\n{lines}")
            core.call("engine.start")
            yield core

    def test_scripts_by_hand(self):
        with web_server(Page) as site, self.core(
                ask=f"$httpClient.get({{url: 'http://127.0.0.1:{site.server_port}/', "
                    "headers: {'user-agent': 'me'}}, "
                    "(error, response, body) => { console.log(response.status); "
                    "$persistentStore.write(body, 'said'); $done({error, body}) })",
                recall="$done($persistentStore.read('said'))",
                broken="nothing.here") as core:
            self.assertEqual(core.call("mitm.runScript", name="ask")["result"],
                             {"logs": ["200"], "result": '{"error":null,"body":"You are me"}'})
            self.assertEqual(core.call("mitm.runScript", name="recall")["result"],
                             {"logs": [], "result": '"You are me"'})
            self.assertEqual(core.call("mitm.runScript", name="broken")["result"],
                             {"logs": [], "error": "ReferenceError: nothing is not defined"})

    def test_scripts_hear_of_each_start_of_the_engine(self):
        with self.core(
                kinds={"count": "event, event-name=engine-started"},
                count="$persistentStore.write(($persistentStore.read('n') || '') + 'x', 'n'); $done()",
                recall="$done($persistentStore.read('n'))") as core:
            for starts in ['"x"', '"xx"']:
                until(lambda: core.call("mitm.runScript", name="recall")["result"]["result"] == starts)
                core.call("engine.stop")
                core.call("config.apply")
                core.call("engine.start")

    def test_an_edited_script_runs_from_the_next_apply_on(self):
        with self.core(mine="$done('before')") as core:
            self.assertEqual(core.call("mitm.runScript", name="mine")["result"]["result"],
                             '"before"')
            (core.home / "mitm" / "resources" / "mine.js").write_text("$done('after!')")
            core.call("config.apply")
            self.assertEqual(core.call("mitm.runScript", name="mine")["result"]["result"],
                             '"after!"')

    def test_scripts_find_names_and_judge_connections(self):
        port = free_port()
        with web_server(Page) as site, self.core(
                f"""
mixed-port: {port}
dns: {{enable: true, nameserver: [127.0.0.1:1]}}
hosts: {{'*.inner.test': 'script:find'}}
rules: ['SCRIPT,judge,REJECT', 'MATCH,DIRECT']""",
                {"find": "dns", "judge": "rule"},
                find="$done({address: '127.0.0.1'})",
                judge="$done({matched: $request.hostname === 'bad.inner.test'})"):
            url = f"http://good.inner.test:{site.server_port}/page"
            through = ["--fail", "--proxy", f"http://127.0.0.1:{port}", "--user-agent", "me"]
            self.assertEqual(curl(*through, url), b"You are me")
            with self.assertRaises(subprocess.CalledProcessError):
                curl(*through, url.replace("good", "bad"))

    def test_a_script_asks_under_the_names_that_it_finds(self):
        port = free_port()
        with web_server(Page) as site, \
                dnsmasq("--host-record=own.test,127.0.0.1") as (_, upstream), self.core(f"""
dns: {{enable: true, listen: '127.0.0.1:{port}', nameserver: ['127.0.0.1:{upstream}']}}
hosts: {{'*.test': 'script:find'}}""",
                {"find": "dns"},
                find=f"$httpClient.get('http://own.test:{site.server_port}/', (error, answer) => "
                     "$done({address: error ? '192.0.2.1' : '192.0.2.2'}))"):
            self.assertEqual(dig(port, "own.test"), "192.0.2.2")

    def test_what_scripts_keep_outlives_a_killed_core(self):
        with self.core(keep="$persistentStore.write('there', 'key'); $done()") as core:
            core.call("mitm.runScript", name="keep")
            store = core.home / "mitm" / "store.json"
            until(store.exists)
            core.process.kill()
            core.process.wait()
            self.assertEqual(json.loads(store.read_text()), {"key": "there"})

    def test_nothing_is_left_of_a_killed_core(self):
        with self.core(once="$done(1)") as core:
            core.call("mitm.runScript", name="once")
            left = workers(core)
            self.assertTrue(left)
            os.kill(core.process.pid, signal.SIGKILL)
            for pid in left:
                until(lambda: not os.path.exists(f"/proc/{pid}/exe") or
                      not os.access(f"/proc/{pid}/exe", os.F_OK))


if __name__ == "__main__":
    unittest.main()
