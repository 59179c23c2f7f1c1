#!/usr/bin/env python3
"""Throughput and CPU time per GB of two cores that carry uploads in numbered posts, beside one plain
HTTP/2 stream.

    bench/run xhttp [GB]
"""
import pathlib
import sys
import tempfile
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import Core, free_port, tcp_server  # noqa: E402
from https_test import make_certificate  # noqa: E402
from protocols_test import XHTTP_NODE, XHTTP_SERVER, serve, upload  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 1


def main():
    with tempfile.TemporaryDirectory() as folder:
        make_certificate(pathlib.Path(folder))
        files = {path.name: path.read_bytes() for path in pathlib.Path(folder).iterdir()}
    with tcp_server(serve) as destination:
        for name, options in (("one stream", "mode: stream-one"), ("posts", "mode: packet-up"),
                              ("posts without a pause",
                               "mode: packet-up, sc-min-posts-interval-ms: 0-1")):
            server, proxy = free_port(), free_port()
            with Core(f"""
listeners:
  - name: in
    type: vless
    listen: 127.0.0.1
    port: {server}{XHTTP_SERVER}""", files) as near, Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, {XHTTP_NODE}
           xhttp-opts: {{path: /stream, {options}}}}}]
rules: ["MATCH,node"]
""") as far:
                begin = time.monotonic()
                assert upload(proxy, destination, int(GB * 1000) << 20, True)
                seconds = time.monotonic() - begin
                client, node = (cpu_seconds(core.process.pid) / GB for core in (far, near))
                print(f"{name:21}  client {client:5.3f} and server {node:5.3f} s CPU/GB, "
                      f"{GB / seconds:5.2f} GB/s", flush=True)


if __name__ == "__main__":
    main()
