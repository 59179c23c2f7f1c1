"""A running core gets new profiles."""
import hashlib
import os
import pathlib
import signal
import subprocess
import time
import unittest

from core_program import Core, free_port, tcp_server

PIECE = os.urandom(1 << 20)


def many_rules(count):
    return "rules:\n" + "".join(f"- DOMAIN-SUFFIX,host-{i}.example.com,REJECT\n"
                                for i in range(count))


def listening_socket(port):
    """The inode of the socket that listens on this port of 127.0.0.1."""
    for line in pathlib.Path("/proc/net/tcp").read_text().splitlines()[1:]:
        fields = line.split()
        if fields[1] == f"0100007F:{port:04X}" and fields[3] == "0A":
            return fields[9]
    raise AssertionError(f"nobody listens on {port}")


class Apply(unittest.TestCase):
    def reload(self, core, outcome="[INFO] reloaded the config"):
        before = core.log.count(outcome)
        core.process.send_signal(signal.SIGHUP)
        end = time.monotonic() + 20
        while core.log.count(outcome) == before:
            self.assertLess(time.monotonic(), end, core.log)
            time.sleep(0.01)

    def test_a_download_lives_through_reloads_on_the_same_socket(self):
        pieces = int(os.environ.get("DOWNLOAD_MIB", 200))

        def serve(connection):
            connection.recv(65536)
            connection.sendall(b"HTTP/1.0 200 OK\r\n\r\n")
            for _ in range(pieces):
                connection.sendall(PIECE)

        port = free_port()
        with tcp_server(serve) as server, Core(f"mixed-port: {port}\n" + many_rules(20000)) as core:
            socket = listening_socket(port)
            download = subprocess.Popen(
                ["curl", "--silent", "--limit-rate", "200M", "--proxy", f"socks5://127.0.0.1:{port}",
                 f"http://127.0.0.1:{server}/"], stdout=subprocess.PIPE)
            received = hashlib.sha256(download.stdout.read(len(PIECE)))
            for _ in range(20):
                self.reload(core)
            while data := download.stdout.read(1 << 20):
                received.update(data)
            download.stdout.close()
            self.assertEqual(download.wait(), 0)
            expected = hashlib.sha256()
            for _ in range(pieces):
                expected.update(PIECE)
            self.assertEqual(received.digest(), expected.digest())
            self.assertEqual(listening_socket(port), socket)

    def test_a_stop_in_the_middle_of_a_reload(self):
        with Core(f"mixed-port: {free_port()}\n") as core:
            (core.home / "profile.yaml").write_text(many_rules(200000))
            core.process.send_signal(signal.SIGHUP)
            time.sleep(0.05)
            start = time.monotonic()
            self.assertEqual(core.stop(), 0)
            self.assertLess(time.monotonic() - start, 4)
            self.assertEqual(sorted(os.listdir(core.home)), ["config.yaml", "profile.yaml"])


if __name__ == "__main__":
    unittest.main()
