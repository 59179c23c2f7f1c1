"""An X display with a window manager and screen readers, for programs with windows."""
import contextlib
import os
import subprocess
import tempfile


@contextlib.contextmanager
def display(scale=1):
    """Gives the environment of a program that is shown there."""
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
