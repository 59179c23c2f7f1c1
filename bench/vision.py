#!/usr/bin/env python3
"""CPU time per GB of two cores, client and server of VLESS, that carry downloads within TLS: sealed a
second time, and with Vision.

    bench/run vision [GB]
"""
import pathlib
import socket
import ssl
import sys
import tempfile
import threading
import time

from program_use import cpu_seconds

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import Core, free_port  # noqa: E402
from https_test import make_certificate  # noqa: E402
from protocols_test import connect  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 4
BLOCK = bytes(1 << 20)


def serve(listener, context):
    while True:
        with context.wrap_socket(listener.accept()[0], server_side=True) as connection:
            connection.recv(1)
            for _ in range(int(GB * 1000)):
                connection.sendall(BLOCK)


def download(proxy, port, context):
    buffer = bytearray(1 << 20)
    with context.wrap_socket(connect(proxy, port)) as connection:
        connection.sendall(b"s")
        while connection.recv_into(buffer):
            pass


def main():
    with tempfile.TemporaryDirectory() as folder:
        make_certificate(pathlib.Path(folder))
        files = {path.name: path.read_bytes() for path in pathlib.Path(folder).iterdir()}
        inside = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        inside.load_cert_chain(f"{folder}/certificate.pem", f"{folder}/key.pem")
    listener = socket.create_server(("127.0.0.1", 0))
    threading.Thread(target=serve, args=(listener, inside), daemon=True).start()
    trusting = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
    trusting.check_hostname, trusting.verify_mode = False, ssl.CERT_NONE
    for name, flow in ("TLS", ""), ("Vision", "flow: xtls-rprx-vision"):
        server, proxy = free_port(), free_port()
        with Core(f"""
listeners:
  - {{name: in, type: vless, listen: 127.0.0.1, port: {server}, certificate: certificate.pem,
     private-key: key.pem, users: [{{uuid: user, {flow}}}]}}
""", files) as near, Core(f"""
mixed-port: {proxy}
proxies: [{{name: node, type: vless, server: 127.0.0.1, port: {server}, uuid: user, tls: true,
           skip-cert-verify: true, {flow}}}]
rules: ["MATCH,node"]
""") as far:
            begin = time.monotonic()
            download(proxy, listener.getsockname()[1], trusting)
            seconds = time.monotonic() - begin
            client, node = (cpu_seconds(core.process.pid) / GB for core in (far, near))
            print(f"{name:6}  client {client:5.3f} and server {node:5.3f} s CPU/GB, "
                  f"{GB / seconds:5.2f} GB/s", flush=True)


if __name__ == "__main__":
    main()
