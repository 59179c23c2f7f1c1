"""A running core gets new profiles."""
import hashlib
import os
import pathlib
import shutil
import signal
import socket
import struct
import subprocess
import tempfile
import threading
import time
import unittest

from core_program import PROGRAM, Core, free_port, tcp_server, until

PIECE = os.urandom(1 << 18)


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


def is_open(port):
    with socket.socket() as client:
        return client.connect_ex(("127.0.0.1", port)) == 0


def question(name):
    labels = b"".join(bytes([len(label)]) + label.encode() for label in name.split("."))
    return labels + b"\0\0\1\0\1"  # its address


def answer_questions(server):
    """A DNS server that gives the same address for every name."""
    while True:
        query, client = server.recvfrom(2048)
        asked = query[12:query.index(b"\0", 12) + 5]
        server.sendto(query[:2] + b"\x81\x80\0\1\0\1\0\0\0\0" + asked +
                      b"\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\xc0\0\2\1", client)


class Apply(unittest.TestCase):
    def test_a_download_lives_through_reloads_on_the_same_socket(self):
        is_over = threading.Event()
        sent = hashlib.sha256()

        def serve(connection):
            connection.recv(65536)
            connection.sendall(b"HTTP/1.0 200 OK\r\n\r\n")
            while not is_over.is_set():
                sent.update(PIECE)
                connection.sendall(PIECE)

        port = free_port()
        with tcp_server(serve) as server, Core(f"mixed-port: {port}\n" + many_rules(1000)) as core:
            inode = listening_socket(port)
            download = subprocess.Popen(
                ["curl", "--silent", "--max-time", "60", "--limit-rate", "200M",
                 "--proxy", f"socks5://127.0.0.1:{port}", f"http://127.0.0.1:{server}/"],
                stdout=subprocess.PIPE)
            with download, subprocess.Popen("sha256sum", stdin=download.stdout,
                                            stdout=subprocess.PIPE, text=True) as received:
                for _ in range(20):
                    core.reload()
                is_over.set()
                self.assertEqual(received.communicate()[0].split()[0], sent.hexdigest())
            self.assertEqual(download.returncode, 0)
            self.assertEqual(listening_socket(port), inode)

    def test_no_dns_question_is_lost(self):
        upstream = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        upstream.bind(("127.0.0.1", 0))
        threading.Thread(target=answer_questions, args=(upstream,), daemon=True).start()
        port = free_port()
        is_over = threading.Event()
        answered, unanswered = [], []

        def ask():
            for i in range(1 << 16):
                if is_over.is_set():
                    break
                with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
                    client.settimeout(60)
                    query = i.to_bytes(2, "big") + b"\1\0\0\1" + bytes(6) + question(f"n{i}.test")
                    client.sendto(query, ("127.0.0.1", port))
                    try:
                        is_right = client.recv(2048).endswith(b"\xc0\0\2\1")
                    except TimeoutError:
                        is_right = False
                    (answered if is_right else unanswered).append(i)

        with Core(f"dns: {{enable: true, listen: '127.0.0.1:{port}', "
                  f"nameserver: ['127.0.0.1:{upstream.getsockname()[1]}']}}\n") as core:
            asking = threading.Thread(target=ask, daemon=True)
            asking.start()
            for _ in range(20):
                before = len(answered)
                core.reload()
                until(lambda: len(answered) > before or unanswered)
            is_over.set()
            asking.join()
            self.assertEqual(unanswered, [])

    def test_a_stop_in_the_middle_of_a_reload(self):
        with Core(f"mixed-port: {free_port()}\n") as core:
            (core.home / "profile.yaml").write_text(many_rules(100000))
            core.process.send_signal(signal.SIGHUP)
            time.sleep(0.03)
            self.assertEqual(core.stop(), 0)
            self.assertEqual(sorted(os.listdir(core.home)), ["config.yaml", "profile.yaml"])

    def test_warnings_about_the_profile_come_before_the_start(self):
        with Core("foo: 1\n") as core:
            self.assertIn("[WARNING] foo: unknown key\n", core.log.partition("[INFO] started")[0])
            core.wait_for_log("[INFO] [Config] foo: unknown key\n")

    def test_a_second_core_is_told_what_it_lacks(self):
        port = free_port()
        with Core(f"mixed-port: {port}\n") as first:
            command = [PROGRAM, "run", "-d", str(first.home)]
            with subprocess.Popen(command, stderr=subprocess.PIPE, text=True) as second:
                log = ""
                while "[INFO] started" not in log:
                    line = second.stderr.readline()
                    self.assertTrue(line, log)
                    log += line
                second.terminate()
                log += second.stderr.read()
        self.assertIn(f"another core uses {first.home} too", log)
        self.assertIn(f"does not listen at 127.0.0.1:{port}: another program has that port", log)

    def test_nobody_has_to_read_what_it_says(self):
        said = "".join(f"nobody-knows-{i}: 1\n" for i in range(300))
        for reader_stays in True, False:
            with self.subTest(reader_stays), tempfile.TemporaryDirectory() as home:
                ports = free_port(), free_port()
                pathlib.Path(home, "config.yaml").write_text(f"mixed-port: {ports[0]}\n{said}")
                with subprocess.Popen([PROGRAM, "run", "-d", home], stderr=subprocess.PIPE,
                                      pipesize=4096) as core:
                    until(lambda: is_open(ports[0]))
                    self.assertTrue(any(b"[INFO] started" in line for line in core.stderr))
                    if not reader_stays:
                        core.stderr.close()
                    pathlib.Path(home, "config.yaml").write_text(f"mixed-port: {ports[1]}\n{said}")
                    core.send_signal(signal.SIGHUP)
                    until(lambda: is_open(ports[1]))
                    core.terminate()
                    self.assertEqual(core.wait(timeout=60), 0)

    @unittest.skipIf(os.getuid() != 0, "gives programs rights")
    def test_rights_over_the_network_hide_no_profile_from_their_user(self):
        net_admin, read_search, nobody = 12, 2, 65534
        for right, may_read in (net_admin, True), (read_search, False):
            with self.subTest(right), tempfile.TemporaryDirectory() as folder:
                program, home, profile = shutil.copy(PROGRAM, folder), f"{folder}/home", f"{folder}/profile.yaml"
                os.setxattr(program, "security.capability", struct.pack("<5I", 0x02000001, 1 << right, 0, 0, 0))
                os.mkdir(home)
                pathlib.Path(profile).write_text("mode: direct")
                for path in folder, home, profile:
                    os.chown(path, nobody, nobody)
                with subprocess.Popen([program, "run", "-d", home, "-c", profile], user=nobody, group=nobody,
                                      extra_groups=[], stderr=subprocess.PIPE, text=True) as core:
                    has_started = any("[INFO] started" in line for line in core.stderr)
                    core.kill()
                self.assertEqual(has_started, may_read)

    def test_a_stop_while_a_file_never_answers(self):
        with tempfile.TemporaryDirectory() as home:
            pathlib.Path(home, "config.yaml").touch()
            certificates = os.path.join(home, "certificates")
            os.mkfifo(certificates)
            core = subprocess.Popen([PROGRAM, "run", "-d", home],
                                    env={**os.environ, "SSL_CERT_FILE": certificates})
            with open(certificates, "wb"):  # as soon as the core reads it
                core.terminate()
                try:
                    self.assertEqual(core.wait(timeout=60), 0)
                finally:
                    core.kill()
                    core.wait()


if __name__ == "__main__":
    unittest.main()
