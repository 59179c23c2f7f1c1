"""A private network for tests: its coordinator, and a machine beside the core's."""
import os
import pathlib
import subprocess

from core_program import PROGRAM, free_port, until

LAB = pathlib.Path(PROGRAM).parent / "tailnet-lab"
AUTH_KEY = "let me in"


class LabProgram:
    """`tailnet-lab`, which says on its output what happens. Use it in a `with` statement."""

    def __init__(self, *arguments):
        self.arguments = arguments
        self._printed = b""

    def __enter__(self):
        self.process = subprocess.Popen([LAB, *self.arguments], stdout=subprocess.PIPE)
        os.set_blocking(self.process.stdout.fileno(), False)
        return self

    @property
    def output(self):
        self._printed += self.process.stdout.read() or b""
        return self._printed.decode()

    def wait_for(self, text):
        until(lambda: text in self.output or self.process.poll() is not None)
        assert text in self.output, self.output

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()
        self.process.stdout.close()


class Tailnet(LabProgram):
    """The coordinator. Machines are called NAME.tailnet.test."""

    def __init__(self, *options):
        port = free_port()
        self.url = f"http://127.0.0.1:{port}"
        super().__init__("serve", str(port), "--auth-key", AUTH_KEY, *options)

    def __enter__(self):
        super().__enter__().wait_for(self.url)
        return self

    def machine(self, name, network, *options):
        """One whose network device stands in that network namespace: whatever listens there can be
        reached."""
        return Machine(self.url, name, network, *options)

    def profile(self, **settings):
        """The section that lets the core take part."""
        settings = {"enable": True, "hostname": "laptop", "control_url": self.url,
                    "auth_key": AUTH_KEY, "ephemeral": True} | settings
        lines = [f"    {key.replace('_', '-')}: {str(value).lower() if value in (True, False) else value}"
                 for key, value in settings.items()]
        return "\n".join(["mesh:", "  tailscale:", *lines, ""])


class Machine(LabProgram):
    def __init__(self, url, name, network, *options):
        self.name = f"{name}.tailnet.test"
        super().__init__("peer", url, "--name", name, "--auth-key", AUTH_KEY, "--netns", network,
                         "--tun", name, *options)

    def __enter__(self):
        super().__enter__().wait_for(" is up")
        return self
