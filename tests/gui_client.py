"""Plays the GUI: starts the core in hosted mode and speaks JSON-RPC with it."""
import hashlib
import hmac
import json
import os
import pathlib
import secrets
import socket
import struct
import subprocess
import tempfile

from core_program import PROGRAM

LABEL = b"quillmont-ipc"


class RpcError(Exception):
    def __init__(self, error):
        super().__init__(error["message"])
        self.code = error["code"]
        self.data = error["data"]


class CoreLink:
    """The GUI's end of a connection that the core has made, from the proof of the token on."""

    def __init__(self, connection, token, home):
        self.home = home
        self._link = connection
        self._link.settimeout(180)
        self._last_id = 0
        self._events = []
        self._prove(token.encode())

    def _prove(self, token):
        opening = self._read_frame()
        nonce = os.urandom(16)

        def proof(role):
            return hmac.digest(token, LABEL + bytes([role]) + opening + nonce, hashlib.sha256)

        self._send_frame(nonce + proof(2))
        assert self._read_frame() == proof(1)

    def _send_frame(self, data):
        self._link.sendall(struct.pack("<I", len(data)) + data)

    def _read_exactly(self, size):
        data = b""
        while len(data) < size:
            piece = self._link.recv(size - len(data))
            if not piece:
                raise EOFError("the core closed the link")
            data += piece
        return data

    def _read_frame(self):
        return self._read_exactly(struct.unpack("<I", self._read_exactly(4))[0])

    def call(self, method, **params):
        self._last_id += 1
        request = {"jsonrpc": "2.0", "id": self._last_id, "method": method, "params": params}
        self._send_frame(json.dumps(request).encode())
        while True:
            message = json.loads(self._read_frame())
            if message.get("method") == "$/event":
                self._events.append(message["params"])
            elif message["id"] == self._last_id:
                if "error" in message:
                    raise RpcError(message["error"])
                return message["result"]

    def greet(self):
        return self.call("core.hello", protocol={"min": 1, "max": 1},
                         client={"name": "test", "version": "1"})

    def run(self, profile):
        """The first calls of a session, up to the applied profile."""
        self.greet()
        self.call("core.init", home=str(self.home))
        (self.home / "config.yaml").write_text(profile)
        self.call("config.apply")

    def next_event(self, subscription):
        """The next batch of a subscription, for which it gets new credit."""
        while True:
            for event in self._events:
                if event["sub"] == subscription:
                    self._events.remove(event)
                    self._send_frame(json.dumps({"method": "$/credit",
                                                 "params": {"sub": subscription, "n": 1}}).encode())
                    return event
            self._events.append(json.loads(self._read_frame())["params"])


class HostedCore(CoreLink):
    """The core with a proven link, and a home of its own. Use it in a `with` statement."""

    def __init__(self, over="socket"):
        self._over = over

    def __enter__(self):
        self._folder = tempfile.TemporaryDirectory()
        home = pathlib.Path(self._folder.name)
        if self._over == "socket":
            endpoint = str(home / "link.sock")
            server = socket.socket(socket.AF_UNIX)
            server.bind(endpoint)
            server.listen()
        else:
            server = socket.create_server(("127.0.0.1", 0))
            endpoint = str(server.getsockname()[1])
        server.settimeout(180)
        token = secrets.token_hex(16)
        self.process = subprocess.Popen([PROGRAM, endpoint], stdin=subprocess.PIPE, text=True)
        self.process.stdin.write(token + "\n")
        self.process.stdin.flush()
        with server:
            super().__init__(server.accept()[0], token, home)
        return self

    def close(self):
        """Hangs up and gives the core's exit status."""
        self._link.close()
        return self.process.wait(timeout=60)

    def __exit__(self, *_):
        self._link.close()
        if self.process.poll() is None:
            self.process.kill()
            self.process.wait()
        self.process.stdin.close()
        self._folder.cleanup()
