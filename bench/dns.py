#!/usr/bin/env python3
"""Cached answers per second and per second of CPU time: the core's DNS server beside dnsmasq.

    bench/run dns
"""
import pathlib
import re
import subprocess
import sys
import tempfile

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import Core, free_port  # noqa: E402
from dns_test import dnsmasq  # noqa: E402

NAMES = [f"host{number}.test" for number in range(1000)]
SECONDS = 5


def measure(title, process, port, questions):
    command = ["dnsperf", "-s", "127.0.0.1", "-p", str(port), "-d", questions, "-c", "8",
               "-T", "2", "-q", "200"]
    subprocess.run([*command, "-n", "1"], check=True, capture_output=True)
    before = cpu_seconds(process)
    report = subprocess.run([*command, "-l", str(SECONDS)], check=True, capture_output=True,
                            text=True).stdout
    used = cpu_seconds(process) - before
    answered = int(re.search(r"Queries completed:\s+(\d+)", report)[1])
    lost = int(re.search(r"Queries lost:\s+(\d+)", report)[1])
    print(f"{title:10} {answered / SECONDS:10,.0f}/s {answered / used:10,.0f} per CPU second, "
          f"{lost} lost", flush=True)


def main():
    records = [f"--host-record={name},192.0.2.{index % 256}" for index, name in enumerate(NAMES)]
    with dnsmasq(*records) as (_, upstream), \
            dnsmasq(f"--server=127.0.0.1#{upstream}", "--cache-size=10000") as (other, other_port), \
            tempfile.NamedTemporaryFile("w") as questions:
        questions.write("".join(f"{name} A\n" for name in NAMES))
        questions.flush()
        port = free_port()
        for mode in ("normal", "redir-host", "fake-ip"):
            profile = f"""
dns:
  enable: true
  listen: '127.0.0.1:{port}'
  enhanced-mode: {mode}
  default-nameserver: [127.0.0.1]
  nameserver: ['127.0.0.1:{upstream}']
"""
            with Core(profile) as core:
                measure(mode, core.process.pid, port, questions.name)
        measure("dnsmasq", other.pid, other_port, questions.name)


main()
