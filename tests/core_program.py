"""What end-to-end tests share: the built core as a child process, and small servers beside it."""
import contextlib
import http.client
import http.server
import json
import os
import pathlib
import random
import signal
import socket
import ssl
import subprocess
import tempfile
import threading
import time

PROGRAM = os.environ["QUILLMONT_CORE"]


claims = []  # sockets whose names say which ports this program has taken for itself


def free_port():
    """Below the ports that the system gives to clients, and claimed, so that neither they nor the
    tests beside this one take it meanwhile."""
    while True:
        port = random.randrange(20000, 32000)
        claim = socket.socket(socket.AF_UNIX)
        with contextlib.suppress(OSError), socket.socket() as s:
            s.bind(("127.0.0.1", port))
            claim.bind(f"\0claimed port {port}")
            claims.append(claim)
            return port
        claim.close()


def skip_if_sanitized(test, core):
    """For tests of memory: sanitizers keep what is freed."""
    if "jemalloc" not in pathlib.Path(f"/proc/{core.pid}/maps").read_text():
        test.skipTest("sanitizers keep what is freed")


def curl(*arguments, seconds=60):
    """The body of the answer; fails when curl does."""
    command = ["curl", "--silent", "--show-error", "--max-time", str(seconds), *arguments]
    return subprocess.run(command, check=True, capture_output=True).stdout


def ask_controller(port, method, path, body=None, headers=None):
    """Asks the controller at this port; gives the reply and its text."""
    connection = http.client.HTTPConnection("127.0.0.1", port, timeout=60)
    connection.request(method, path, None if body is None else json.dumps(body), headers or {})
    reply = connection.getresponse()
    text = reply.read()
    connection.close()
    return reply, text


def until(check, seconds=180):
    end = time.monotonic() + seconds
    while not (result := check()):
        if time.monotonic() > end:
            raise AssertionError("it never came true")
        time.sleep(0.02)
    return result


class Core:
    """`QuillmontCore run` with a profile, in a home of its own. Use it in a `with` statement.

    `files` is what lies in the home before, by name.
    """

    def __init__(self, profile, files=None):
        self.profile = profile
        self.files = files or {}
        self.log = ""

    def __enter__(self):
        self._folder = tempfile.TemporaryDirectory()
        self.home = pathlib.Path(self._folder.name)
        (self.home / "profile.yaml").write_text(self.profile)
        for name, content in self.files.items():
            (self.home / name).write_bytes(content)
        command = [PROGRAM, "run", "-d", str(self.home), "-c", str(self.home / "profile.yaml")]
        self.process = subprocess.Popen(command, stderr=subprocess.PIPE, text=True)
        self._reader = threading.Thread(target=self._read_log, daemon=True)
        self._reader.start()
        try:
            self.wait_for_log("[INFO] started")
        except AssertionError:
            self.__exit__()
            raise
        return self

    def _read_log(self):
        for line in self.process.stderr:
            self.log += line

    def wait_for_log(self, text, seconds=180):
        end = time.monotonic() + seconds
        while text not in self.log:
            if time.monotonic() > end or self.process.poll() is not None:
                raise AssertionError(f"no {text!r} in the log:\n{self.log}")
            time.sleep(0.01)

    def reload(self, outcome="[INFO] reloaded the config"):
        before = self.log.count(outcome)
        self.process.send_signal(signal.SIGHUP)
        until(lambda: self.log.count(outcome) > before)

    def stop(self):
        """Asks it to stop and gives its exit status."""
        self.process.terminate()
        status = self.process.wait(timeout=60)
        self._reader.join()
        assert "cleanup did not finish" not in self.log, self.log
        return status

    def __exit__(self, *_):
        if self.process.poll() is None:
            self.process.kill()
            self.process.wait()
        self._reader.join()
        self.process.stderr.close()
        self._folder.cleanup()


@contextlib.contextmanager
def tcp_server(serve, host="127.0.0.1"):
    """A server that calls `serve(connection)` in a thread for each; gives its port, where nobody
    else has a UDP socket either."""
    listener = socket.create_server((host, free_port()))

    def accept():
        with contextlib.suppress(OSError):
            while True:
                connection, _ = listener.accept()
                threading.Thread(target=handle, args=(connection,), daemon=True).start()

    def handle(connection):
        with connection, contextlib.suppress(OSError):
            serve(connection)

    threading.Thread(target=accept, daemon=True).start()
    try:
        yield listener.getsockname()[1]
    finally:
        listener.shutdown(socket.SHUT_RDWR)
        listener.close()


class Site(http.server.BaseHTTPRequestHandler):
    """For `web_server`: what a site's requests have in common. Visitors may leave at any time."""
    def handle(self):
        with contextlib.suppress(OSError):
            super().handle()

    def log_message(self, *_):
        pass


@contextlib.contextmanager
def web_server(site, folder=None):
    """A server that answers as `site` does, over TLS if a folder has its certificate."""
    with http.server.ThreadingHTTPServer(("127.0.0.1", 0), site) as server:
        if folder:
            tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            tls.load_cert_chain(folder / "certificate.pem", folder / "key.pem")
            server.socket = tls.wrap_socket(server.socket, server_side=True,
                                            do_handshake_on_connect=False)
        threading.Thread(target=server.serve_forever, daemon=True).start()
        try:
            yield server
        finally:
            server.shutdown()


NGINX = """
daemon off;
error_log {folder}/error.log warn;
pid {folder}/nginx.pid;
worker_rlimit_nofile 8192;
events {{ worker_connections 4096; }}
http {{
    log_format heads '$request_method $request_uri $server_protocol $host $http_x_mark';
    access_log {folder}/access.log heads;
    client_body_temp_path {folder};
    proxy_temp_path {folder};
    fastcgi_temp_path {folder};
    uwsgi_temp_path {folder};
    scgi_temp_path {folder};
    server {{
        listen 127.0.0.1:{port} ssl http2 backlog=4096;
        ssl_certificate {folder}/certificate.pem;
        ssl_certificate_key {folder}/key.pem;
        client_max_body_size 0;
        {site}
    }}
}}
"""


@contextlib.contextmanager
def nginx(folder, site):
    """A web server as sites have them, with a certificate in this folder. `site` is the rest of its
    settings. Gives its port."""
    port = free_port()
    (folder / "nginx.conf").write_text(NGINX.format(folder=folder, port=port, site=site))
    server = subprocess.Popen(["nginx", "-p", folder, "-c", folder / "nginx.conf"],
                              stderr=subprocess.DEVNULL)
    try:
        until(lambda: can_connect(port))
        yield port
    finally:
        server.terminate()
        server.wait()


def can_connect(port):
    with contextlib.suppress(OSError), socket.create_connection(("127.0.0.1", port), timeout=1):
        return True


def relay(one, other):
    """Carries the bytes of both, until both have ended."""
    def carry(source, sink):
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 16):
                sink.sendall(data)
            sink.shutdown(socket.SHUT_WR)

    upwards = threading.Thread(target=carry, args=(one, other))
    upwards.start()
    carry(other, one)
    upwards.join()


def answer_with(body):
    """For `tcp_server`: answers one HTTP request on each connection."""
    def serve(connection):
        request = b""
        while b"\r\n\r\n" not in request:
            data = connection.recv(65536)
            if not data:
                return
            request += data
        connection.sendall(b"HTTP/1.0 200 OK\r\n\r\n" + body)

    return serve
