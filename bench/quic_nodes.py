#!/usr/bin/env python3
"""Speed and CPU time per GB of two cores, client and server, that carry a download over each of the
protocols that run over QUIC; also with packets lost.

    bench/run quic_nodes [GB [LOSS in percent]]
"""
import pathlib
import socket
import subprocess
import sys
import threading
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
import protocols_test  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 1
LOSS = int(sys.argv[2]) if len(sys.argv) > 2 else 0
BLOCK = bytes(1 << 20)


def serve(listener):
    while True:
        with listener.accept()[0] as connection:
            connection.recv(1)
            for _ in range(int(GB * 1000)):
                connection.sendall(BLOCK)


class Measure(protocols_test.Protocols):
    test_everything_arrives = None

    def runTest(self):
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
        for name in ("hysteria2", "tuic", "shadowquic"):
            cores = []
            start, self.enterContext = self.enterContext, lambda core: cores.append(start(core))
            port = self.start(name)
            self.enterContext = start
            before = [cpu_seconds(core.process.pid) for core in cores]
            began, size, buffer = time.monotonic(), 0, bytearray(1 << 20)
            with protocols_test.connect(port, listener.getsockname()[1]) as connection:
                connection.sendall(b"s")
                while count := connection.recv_into(buffer):
                    size += count
            seconds, gb = time.monotonic() - began, size / 1e9
            server, client = (cpu_seconds(core.process.pid) - was
                              for core, was in zip(cores, before))
            print(f"{name:12} {size / 1e6 / seconds:6.0f} MB/s; CPU seconds per GB: "
                  f"client {client / gb:.2f}, server {server / gb:.2f}")


if __name__ == "__main__":
    test = Measure()
    result = test.defaultTestResult()
    test.run(result)
    for _, text in result.errors + result.failures:
        print(text)
