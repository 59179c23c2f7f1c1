#!/usr/bin/env python3
"""CPU time per GB and per short connection, and memory per idle one: the core's relay beside nginx
and haproxy.

    bench/run relay [GB]
"""
import contextlib
import os
import pathlib
import resource
import socket
import subprocess
import sys
import tempfile
import threading
import time

from program_use import cpu_seconds, processes

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from core_program import free_port  # noqa: E402

GB = float(sys.argv[1]) if len(sys.argv) > 1 else 4
FILES = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
IDLE = min(10_000, FILES // 2 - 2500)  # haproxy wants some to spare
STREAMS = 4
SHORT = 5000


def serve(listener):
    """Sends zeros to whoever sends an 's', and keeps the others, whom it greets."""
    block = bytes(1 << 20)

    def send(connection):
        with connection, contextlib.suppress(OSError):
            if connection.recv(1) == b"s":
                for _ in range(int(GB / STREAMS * 1000)):
                    connection.sendall(block)
            else:
                connection.sendall(b"k")
                connection.recv(1)

    while True:
        connection, _ = listener.accept()
        threading.Thread(target=send, args=(connection,), daemon=True).start()


def memory(root):
    total = 0
    for pid in processes(root):
        for line in pathlib.Path(f"/proc/{pid}/smaps_rollup").read_text().splitlines():
            if line.startswith("Pss:"):
                total += int(line.split()[1]) * 1024
    return total


def download(connect):
    buffer = bytearray(1 << 20)
    with connect() as connection:
        connection.sendall(b"s")
        while connection.recv_into(buffer):
            pass


def stay_idle(connect):
    connection = connect()
    connection.sendall(b"i")
    connection.recv(1)  # else it would still be on its way to the target
    return connection


def measure(name, process, connect):
    before, start = cpu_seconds(process.pid), time.monotonic()
    threads = [threading.Thread(target=download, args=(connect,)) for _ in range(STREAMS)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    seconds, cpu = time.monotonic() - start, cpu_seconds(process.pid) - before

    before = cpu_seconds(process.pid)
    for _ in range(SHORT):
        stay_idle(connect).close()
    short = (cpu_seconds(process.pid) - before) / SHORT

    empty = memory(process.pid)
    idle = [stay_idle(connect) for _ in range(IDLE)]
    time.sleep(1)
    per_connection = (memory(process.pid) - empty) / IDLE
    for connection in idle:
        connection.close()
    print(f"{name:8} {cpu / GB:6.3f} s CPU/GB  {GB / seconds:5.2f} GB/s  "
          f"{per_connection / 1024:5.1f} KiB per idle connection  "
          f"{short * 1e6:4.0f} µs CPU per short one", flush=True)


def main():
    resource.setrlimit(resource.RLIMIT_NOFILE, (FILES, FILES))
    listener = socket.create_server(("127.0.0.1", 0), backlog=1024)
    target = listener.getsockname()[1]
    threading.Thread(target=serve, args=(listener,), daemon=True).start()

    with tempfile.TemporaryDirectory() as folder:
        folder = pathlib.Path(folder)
        ports = {name: free_port() for name in ("core", "nginx", "haproxy")}
        (folder / "core.yaml").write_text(f"mixed-port: {ports['core']}\n")
        (folder / "nginx.conf").write_text(f"""
            load_module /usr/lib/nginx/modules/ngx_stream_module.so;
            daemon off; worker_processes {STREAMS}; worker_rlimit_nofile 200000;
            pid {folder}/nginx.pid; error_log {folder}/nginx.log;
            events {{ worker_connections {FILES}; }}
            stream {{ access_log off; server {{ listen 127.0.0.1:{ports['nginx']};
                      proxy_pass 127.0.0.1:{target}; proxy_buffer_size 32k; }} }}""")
        (folder / "haproxy.cfg").write_text(f"""
global
    nbthread {STREAMS}
    maxconn {IDLE + 100}
defaults
    mode tcp
    option splice-auto
    timeout connect 5s
    timeout client 1h
    timeout server 1h
listen relay
    bind 127.0.0.1:{ports['haproxy']}
    server target 127.0.0.1:{target}
""")
        commands = {
            "core": [os.environ["QUILLMONT_CORE"], "run", "-d", folder, "-c", folder / "core.yaml"],
            "nginx": ["nginx", "-c", folder / "nginx.conf", "-p", folder],
            "haproxy": ["haproxy", "-f", folder / "haproxy.cfg"],
        }
        for name, command in commands.items():
            process = subprocess.Popen(command, stderr=subprocess.DEVNULL,
                                       env={**os.environ, "TORVALE_WORKERS": str(STREAMS)})

            def connect(port=ports[name], through_core=name == "core"):
                connection = socket.create_connection(("127.0.0.1", port))
                if through_core:
                    connection.sendall(f"CONNECT 127.0.0.1:{target} HTTP/1.1\r\n\r\n".encode())
                    connection.recv(4096)
                return connection

            time.sleep(1)
            try:
                measure(name, process, connect)
            finally:
                process.terminate()
                process.wait()


main()
