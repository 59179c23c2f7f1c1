#!/usr/bin/env python3
"""Speed and CPU time per GB of two cores, client and server, that carry a download over each of the
protocols that run over QUIC; also with packets lost. Beside them stands one connection alone, with
nothing before and behind it.

    bench/run quic_nodes [GB [LOSS in percent]]
"""
import contextlib
import json
import os
import pathlib
import socket
import subprocess
import sys
import tempfile
import threading
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
import protocols_test  # noqa: E402
from https_test import make_certificate  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 1
LOSS = int(sys.argv[2]) if len(sys.argv) > 2 else 0
BLOCK = bytes(1 << 20)


def serve(listener):
    while True:
        with listener.accept()[0] as connection:
            connection.recv(1)
            for _ in range(int(GB * 1000)):
                connection.sendall(BLOCK)


def measure(name, destination, files):
    *cores, port = protocols_test.ends(name, files)
    with contextlib.ExitStack() as stack:
        for core in cores:
            stack.enter_context(core)
        before = [cpu_seconds(core.process.pid) for core in cores]
        began, size, buffer = time.monotonic(), 0, bytearray(1 << 20)
        with protocols_test.connect(port, destination) as connection:
            connection.sendall(b"s")
            while count := connection.recv_into(buffer):
                size += count
        seconds, gb = time.monotonic() - began, size / 1e9
        server, client = (cpu_seconds(core.process.pid) - was
                          for core, was in zip(cores, before))
        print(f"{name:12} {size / 1e6 / seconds:6.0f} MB/s; CPU seconds per GB: "
              f"client {client / gb:.2f}, server {server / gb:.2f}", flush=True)


def measure_alone():
    """Both ends together, in one program."""
    output = subprocess.run([os.environ["QUILLMONT_QUIC_BENCH"], "--benchmark_format=json"],
                            check=True, capture_output=True, text=True).stdout
    result = json.loads(output)["benchmarks"][0]
    gb = result["bytes_per_second"] * result["real_time"] / 1e12
    print(f"{'alone':12} {result['bytes_per_second'] / 1e6:6.0f} MB/s; CPU seconds per GB: "
          f"{result['cpu_time'] / 1e3 / gb:.2f}", flush=True)


def main():
    listener = socket.create_server(("127.0.0.1", 0))
    threading.Thread(target=serve, args=(listener,), daemon=True).start()
    if LOSS:
        subprocess.run(["nft", "-f", "-"], check=True, text=True, input=f"""
table inet lossy {{
    chain input {{
        type filter hook input priority 0
        meta l4proto udp numgen random mod 100 < {LOSS} drop
    }}
}}
""")
    with tempfile.TemporaryDirectory() as folder:
        make_certificate(pathlib.Path(folder))
        files = {path.name: path.read_bytes() for path in pathlib.Path(folder).iterdir()}
    for name in "hysteria2", "tuic", "shadowquic":
        measure_alone()
        measure(name, listener.getsockname()[1], files)


if __name__ == "__main__":
    main()
