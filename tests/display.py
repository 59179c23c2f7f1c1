"""Displays for programs with windows."""
import contextlib
import os
import pathlib
import subprocess
import tempfile

from core_program import until


@contextlib.contextmanager
def display(scale=1):
    """An X display with a window manager and screen readers. Gives the environment of a program that is
    shown there."""
    with contextlib.ExitStack() as running:

        def start(*command, **options):
            process = subprocess.Popen(command, stderr=subprocess.DEVNULL, **options)
            running.enter_context(process)
            running.callback(process.terminate)
            return process

        size = f"{800 * scale}x{900 * scale}x24"
        read, write = os.pipe()
        start("Xvfb", "-displayfd", str(write), "-screen", "0", size, pass_fds=[write])
        os.close(write)
        with open(read) as number:
            name = ":" + number.readline().strip()
        environment = dict(
            os.environ,
            XDG_RUNTIME_DIR=running.enter_context(tempfile.TemporaryDirectory()),
            DISPLAY=name,
            QT_SCALE_FACTOR=str(scale),
            QT_LINUX_ACCESSIBILITY_ALWAYS_ON="1",
        )
        # What it starts for screen readers would meet that of other displays in the user's folders.
        bus = start("dbus-daemon", "--session", "--nofork", "--print-address", env=environment,
                    stdout=subprocess.PIPE, text=True)
        environment["DBUS_SESSION_BUS_ADDRESS"] = bus.stdout.readline().strip()
        manager = start("openbox", "--startup", "echo ready", env=environment, stdout=subprocess.PIPE)
        manager.stdout.readline()  # it misses windows that come before
        yield environment


@contextlib.contextmanager
def wayland():
    """A Wayland desktop without a tray. Gives the environment of its programs, with which `swaymsg`
    tells what is on it."""
    with contextlib.ExitStack() as running:
        folder = running.enter_context(tempfile.TemporaryDirectory())
        user = os.getuid() or 65534  # it refuses to run as root
        os.chown(folder, user, -1)
        settings = pathlib.Path(folder, "settings")
        settings.write_text("xwayland disable\ndefault_border none\nworkspace_layout tabbed\n")
        environment = {**os.environ, "XDG_RUNTIME_DIR": folder, "SWAYSOCK": f"{folder}/sway",
                       "WLR_BACKENDS": "headless", "WLR_LIBINPUT_NO_DEVICES": "1",
                       "WLR_RENDERER": "pixman", "DBUS_SESSION_BUS_ADDRESS": "none:"}
        sway = running.enter_context(subprocess.Popen(
            ["sway", "--config", settings], env=environment, user=user, group=user,
            stderr=subprocess.DEVNULL))
        running.callback(sway.terminate)
        until(lambda: subprocess.run(["swaymsg", "--type", "get_version"], env=environment,
                                     capture_output=True, check=False).returncode == 0)
        [socket] = pathlib.Path(folder).glob("wayland-?")
        yield {"SWAYSOCK": environment["SWAYSOCK"], "WAYLAND_DISPLAY": str(socket),
               "QT_QPA_PLATFORM": "wayland"}
