#!/usr/bin/env python3
"""Plays systemctl, and as much of systemd as one service sees, where systemd itself doesn't run.

Unit files are the real ones, as they were at the last daemon-reload.
"""
import configparser
import os
import pathlib
import shutil
import signal
import socket
import subprocess
import sys
import time

UNITS = pathlib.Path("/etc/systemd/system")
LOADED = pathlib.Path("/run/systemd/system")
WANTED = UNITS / "multi-user.target.wants"


def read_unit(name):
    unit = configparser.ConfigParser(interpolation=None, delimiters="=")
    unit.optionxform = str
    if not unit.read(LOADED / name):
        sys.exit(f"Unit {name} not found.")
    return unit["Service"]


def command_of(service):
    capabilities = ",".join("+" + one.removeprefix("CAP_").lower()
                            for one in service["AmbientCapabilities"].split())
    assert service["CapabilityBoundingSet"] == service["AmbientCapabilities"]
    assert service["NoNewPrivileges"] == "yes" and service["Type"] == "notify"
    user = service["User"]
    return ["setpriv", f"--reuid={user}", f"--regid={user}", "--clear-groups", "--no-new-privs",
            *(f"--{kind}=-all,{capabilities}" for kind in ("inh-caps", "ambient-caps", "bounding-set")),
            *service["ExecStart"].split()]


def supervise(name, service, started):
    """Runs the service until it ends well or is stopped; tells `started` how the first start went."""
    runtime = pathlib.Path("/run", service["RuntimeDirectory"])
    stopping = []

    def stop(*_):
        stopping.append(True)
        main.terminate()

    while True:
        runtime.mkdir()
        os.chown(runtime, int(service["User"]), int(service["User"]))
        notifications = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
        notifications.bind(f"\0{name}-{os.getpid()}-{time.monotonic_ns()}")
        notifications.settimeout(0.02)
        main = subprocess.Popen(command_of(service), env={
            "PATH": os.environ["PATH"], "RUNTIME_DIRECTORY": str(runtime),
            "NOTIFY_SOCKET": "@" + notifications.getsockname()[1:].decode()})
        signal.signal(signal.SIGTERM, stop)
        if stopping:  # while it was being started
            main.terminate()
        while main.poll() is None:
            try:
                if notifications.recv(100) == b"READY=1" and started:
                    started = os.close(started)
            except TimeoutError:
                pass
        notifications.close()
        shutil.rmtree(runtime)
        if started:
            os.write(started, b"failed")
            started = os.close(started)
        again = time.monotonic() + float(service["RestartSec"])
        while time.monotonic() < again:
            if stopping or main.returncode == 0 or service["Restart"] != "on-failure":
                return
            time.sleep(0.01)


def start(name):
    service = read_unit(name)
    result, started = os.pipe()
    if os.fork() == 0:
        os.setsid()
        os.close(result)
        (LOADED / f"{name}.pid").write_text(str(os.getpid()))
        output = os.open("/dev/null", os.O_RDWR)
        os.dup2(output, 1)
        os.dup2(output, 2)
        supervise(name, service, started)
        (LOADED / f"{name}.pid").unlink()
        os._exit(0)
    os.close(started)
    if os.read(result, 100):
        sys.exit(f"Job for {name} failed because the control process exited with error code.")


def stop(name):
    try:
        supervisor = int((LOADED / f"{name}.pid").read_text())
    except FileNotFoundError:
        return
    os.kill(supervisor, signal.SIGTERM)
    while os.path.exists(LOADED / f"{name}.pid"):
        time.sleep(0.01)


def run(command, name=None):
    if command == "daemon-reload":
        for old in LOADED.glob("*.service"):
            old.unlink()
        for unit in UNITS.glob("*.service"):
            shutil.copy(unit, LOADED)
    elif command == "enable":
        WANTED.mkdir(exist_ok=True)
        (WANTED / name).unlink(missing_ok=True)
        (WANTED / name).symlink_to(UNITS / name)
    elif command == "disable":
        if not (UNITS / name).exists():
            sys.exit(f"Failed to disable unit: Unit file {name} does not exist.")
        (WANTED / name).unlink(missing_ok=True)
        if "--now" in sys.argv:
            stop(name)
    elif command == "restart":
        stop(name)
        start(name)
    elif command not in ("show", "reset-failed"):
        sys.exit(f"Unknown command verb {command}.")


if __name__ == "__main__":
    run(*(argument for argument in sys.argv[1:] if not argument.startswith("--")))
