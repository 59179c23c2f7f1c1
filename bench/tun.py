#!/usr/bin/env python3
"""Throughput and CPU time per GB through the network device, beside a plain forwarder that only
copies packets from one device to another, with the same offloads.

    bench/run tun [SECONDS]
"""
import ctypes
import fcntl
import json
import multiprocessing
import os
import pathlib
import select
import struct
import subprocess
import sys
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import Core  # noqa: E402

SECONDS = sys.argv[1] if len(sys.argv) > 1 else "5"
CLONE_NEWNET = 0x40000000
PROFILE = """
mode: direct
tun: {enable: true, auto-route: true, mtu: 1500}
"""


def shell(command):
    subprocess.run(command, shell=True, check=True)


def open_device(name):
    """With headers for offloads, and large packets for TCP over IPv4."""
    tunsetiff, tunsetoffload, flags, offloads = 0x400454CA, 0x400454D0, 0x5001, 0x3
    device = os.open("/dev/net/tun", os.O_RDWR | os.O_NONBLOCK)
    fcntl.ioctl(device, tunsetiff, struct.pack("16sH22x", name.encode(), flags))
    fcntl.ioctl(device, tunsetoffload, offloads)
    return device


def forward(devices):
    buffer = bytearray(65_546)
    view = memoryview(buffer)
    poll = select.epoll()
    for device in devices:
        poll.register(device, select.EPOLLIN)
    other = dict(zip(devices, reversed(devices)))
    while True:
        for device, _ in poll.poll():
            try:
                for _ in range(64):
                    os.write(other[device], view[:os.readv(device, [buffer])])
            except BlockingIOError:
                pass


def measure(name, pid, server):
    for streams in (1, 32):
        for way, option in (("up", []), ("down", ["--reverse"])):
            before = cpu_seconds(pid)
            report = json.loads(subprocess.run(
                ["iperf3", "--json", "--client", server, "--time", SECONDS, "--parallel",
                 str(streams), *option], check=True, capture_output=True).stdout)
            received = report["end"]["sum_received"]
            cpu = (cpu_seconds(pid) - before) / received["bytes"] * 1e9
            print(f"{name:10} {streams:2} streams {way:5}"
                  f"{received['bits_per_second'] / 1e9:6.1f} Gbit/s {cpu:6.2f} CPU s/GB")


def main():
    ctypes.CDLL(None).unshare(CLONE_NEWNET)
    server = subprocess.Popen(["unshare", "--net", "sleep", "1000"])
    time.sleep(0.5)
    there = f"nsenter --net=/proc/{server.pid}/ns/net"
    devices = [open_device("near"), open_device("far")]
    shell(f"""
        ip link set lo up
        ip link set far netns {server.pid}
        ip addr add 10.1.0.1/24 dev near && ip link set near up
        ip link add cable type veth peer name end netns {server.pid}
        ip addr add 10.2.0.1/24 dev cable && ip link set cable up
        ip route add default via 10.2.0.2
        {there} sh -ec '
            ip link set lo up
            ip addr add 10.1.0.2/24 dev far && ip link set far up
            ip addr add 10.2.0.2/24 dev end && ip link set end up
            ip addr add 203.0.113.7 dev lo'
        {there} iperf3 --server --daemon""")
    forwarder = multiprocessing.Process(target=forward, args=(devices,), daemon=True)
    forwarder.start()
    try:
        measure("forwarder", forwarder.pid, "10.1.0.2")
        with Core(PROFILE) as core:
            measure("the core", core.process.pid, "203.0.113.7")
            core.stop()
    finally:
        subprocess.run(f"kill $({there} ss -lntp | sed -n 's/.*pid=\\([0-9]*\\).*/\\1/p')", shell=True)
        server.kill()


if __name__ == "__main__":
    main()
