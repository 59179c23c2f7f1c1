#!/usr/bin/env python3
"""Throughput and CPU time per GB of two cores that carry downloads in one TLS connection: bare, and in
each framing for many streams.

    bench/run mux [GB]
"""
import concurrent.futures
import pathlib
import sys
import tempfile
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import Core, free_port, tcp_server  # noqa: E402
from https_test import make_certificate  # noqa: E402
from protocols_test import connect, receive  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 2
BLOCK = bytes(1 << 20)


def serve(connection):
    for _ in range(int(receive(connection, 8))):
        connection.sendall(BLOCK)


def download(proxy, port, blocks):
    buffer = bytearray(1 << 20)
    with connect(proxy, port) as connection:
        connection.sendall(f"{blocks:08}".encode())
        left = blocks << 20
        while left:
            left -= connection.recv_into(buffer)


def main():
    with tempfile.TemporaryDirectory() as folder:
        make_certificate(pathlib.Path(folder))
        files = {path.name: path.read_bytes() for path in pathlib.Path(folder).iterdir()}
    with tcp_server(serve) as port:
        for framing in "bare", "h2mux", "smux", "yamux":
            server, proxy = free_port(), free_port()
            mux = f"smux: {{enabled: true, protocol: {framing}, max-streams: 200}}"
            with Core(f"""
listeners:
  - {{name: in, type: trojan, listen: 127.0.0.1, port: {server}, certificate: certificate.pem,
     private-key: key.pem, users: [{{username: a, password: b}}]}}
""", files) as near, Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: trojan, server: 127.0.0.1, port: {server}, password: b,
           skip-cert-verify: true, {"" if framing == "bare" else mux}}}]
rules: ["MATCH,node"]
""") as far:
                for streams in 1, 50:
                    used = [cpu_seconds(core.process.pid) for core in (far, near)]
                    begin = time.monotonic()
                    with concurrent.futures.ThreadPoolExecutor(streams) as pool:
                        list(pool.map(lambda _: download(proxy, port, int(GB * 1000) // streams),
                                      range(streams)))
                    seconds = time.monotonic() - begin
                    client, node = ((cpu_seconds(core.process.pid) - before) / GB
                                    for core, before in zip((far, near), used))
                    print(f"{framing:5} {streams:2} streams  client {client:5.3f} and server "
                          f"{node:5.3f} s CPU/GB, {GB / seconds:5.2f} GB/s", flush=True)


if __name__ == "__main__":
    main()
