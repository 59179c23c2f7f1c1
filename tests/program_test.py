"""The program with the window: one of it, with one core, and nothing left behind it."""
import contextlib
import json
import os
import pathlib
import signal
import subprocess
import tempfile
import time
import unittest
import unittest.mock

from compositor import Compositor, window_of
from core_program import until
from display import display, wayland

PROGRAM = os.environ["QUILLMONT"]


class ProgramTest(unittest.TestCase):
    def setUp(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        self.data, self.runtime = pathlib.Path(folder, "data"), pathlib.Path(folder, "runtime")
        self.runtime.mkdir(mode=0o700)
        self.environment = {**os.environ, "QT_QPA_PLATFORM": "offscreen",
                            "XDG_DATA_HOME": str(self.data), "XDG_CONFIG_HOME": str(self.data),
                            "XDG_RUNTIME_DIR": str(self.runtime),
                            "DBUS_SESSION_BUS_ADDRESS": "none:"}

    def start(self, **options):
        program = subprocess.Popen([PROGRAM], env=self.environment, **options)
        self.addCleanup(program.wait)
        self.addCleanup(lambda: program.poll() is None and program.kill())
        return program

    def cores(self, program):  # the leak sanitizer has a child too, as a program ends
        path = pathlib.Path(f"/proc/{program.pid}/task/{program.pid}/children")
        with contextlib.suppress(FileNotFoundError, ProcessLookupError):
            return [int(pid) for pid in path.read_text().split()
                    if pathlib.Path(f"/proc/{pid}/cmdline").read_text().count("QuillmontCore")]
        return []

    def test_one_program_and_one_core(self):
        both = [self.start(), self.start()]
        first = until(lambda: next((p for p in both if self.cores(p)), None))
        both.remove(first)
        self.assertEqual(both[0].wait(timeout=60), 0)
        [core] = self.cores(first)

        asked = time.monotonic()
        first.send_signal(signal.SIGTERM)
        self.assertEqual(first.wait(timeout=60), 0)
        self.assertLess(time.monotonic() - asked, 5)  # though no name server has answered yet
        self.assertFalse(pathlib.Path(f"/proc/{core}").exists())
        self.assertEqual(list((self.runtime / "quillmont").iterdir()), [])
        self.assertEqual((self.data / "quillmont").stat().st_mode & 0o777, 0o700)

    def test_a_killed_program_takes_its_core_with_it(self):
        program = self.start()
        [core] = until(lambda: self.cores(program))
        program.kill()
        until(lambda: not pathlib.Path(f"/proc/{core}").exists())

        again = self.start()
        until(lambda: self.cores(again))
        again.terminate()
        self.assertEqual(again.wait(timeout=60), 0)

    def test_outlives_whoever_reads_its_log(self):
        program = self.start(stderr=subprocess.PIPE)
        program.stderr.close()
        until(lambda: self.cores(program))
        program.terminate()
        self.assertEqual(program.wait(timeout=60), 0)

    def test_does_what_the_user_has_set(self):
        settings = self.data / "quillmont" / "shared_preferences.json"
        settings.parent.mkdir(mode=0o700, parents=True)
        place = {"width": 500, "height": 650, "left": 5000, "top": 5000}  # on no screen
        settings.write_text(json.dumps({"config": {"windowGeometry": place,
                                                   "appSettingProps": {"autoLaunch": True,
                                                                       "hidden": "no"}}}))
        menu = self.data / "applications" / "quillmont.desktop"
        menu.parent.mkdir()
        menu.write_text("[Desktop Entry]\nHidden=true\n")  # by the user
        log = self.enterContext(tempfile.TemporaryFile("w+"))
        program = self.start(stderr=log)
        entry = self.data / "autostart" / "quillmont.desktop"
        until(entry.exists)
        self.assertIn(f'Exec="{PROGRAM}"', entry.read_text())
        program.terminate()
        self.assertEqual(program.wait(timeout=60), 0)
        place = json.loads(settings.read_text())["config"]["windowGeometry"]
        self.assertEqual((place["width"], place["height"]), (500, 650))
        self.assertLess(max(place["left"], place["top"]), 800)
        self.assertEqual(menu.read_text(), "[Desktop Entry]\nHidden=true\n")
        log.seek(0)
        self.assertIn("[WARNING] Discarded damaged app settings values hidden: ", log.read())

        self.environment["QUILLMONT_TRIAL_SCRIPT"] = "/here/trial"
        trial = self.start()
        until(lambda: 'Exec="/here/trial"' in entry.read_text())
        trial.terminate()
        self.assertEqual(trial.wait(timeout=60), 0)

    def test_the_desktop_shows_through_only_while_it_is_softened(self):
        self.environment.update(self.enterContext(display()), QT_QPA_PLATFORM="xcb")
        self.enterContext(unittest.mock.patch.dict(os.environ, self.environment))
        settings = self.data / "quillmont" / "shared_preferences.json"
        settings.parent.mkdir(mode=0o700, parents=True)
        place = {"width": 700, "height": 650, "left": 50, "top": 50}
        settings.write_text(json.dumps({"config": {"windowGeometry": place,
                                                   "themeProps": {"sidebarBlur": True}}}))
        compositor = Compositor(os.environ["DISPLAY"])
        self.start()

        def is_seen(asked, bar):
            """The window asks for it, and its bar, unlike its page, has so much alpha."""
            window = window_of("quillmont")
            alphas = [pixel >> 24 for y in (10, 300) for pixel in compositor.pixels(window, 300, y)]
            return compositor.is_asked(window) == asked and alphas == [bar, 255]

        def press(x, y):
            subprocess.run(["xdotool", "mousemove", str(x), str(y), "click", "1"], check=True)

        def is_large():
            window = str(window_of("quillmont"))
            return b"800x900" in subprocess.check_output(["xdotool", "getwindowgeometry", window])

        until(lambda: is_seen(True, 204), 30)
        press(681, 66)  # "Maximize"
        until(is_large, 30)
        compositor.withdraw()
        until(lambda: is_seen(False, 255), 30)
        press(731, 16)  # "Restore down"
        until(lambda: not is_large(), 30)
        compositor.offer()
        until(lambda: is_seen(True, 204), 30)

    def test_leaves_the_keyboard_where_it_is_as_a_compositor_ends_and_begins(self):
        self.environment.update(self.enterContext(display()), QT_QPA_PLATFORM="xcb")
        self.enterContext(unittest.mock.patch.dict(os.environ, self.environment))
        compositor = Compositor(os.environ["DISPLAY"])
        self.start()

        def active():
            return int(subprocess.run(["xdotool", "getactivewindow"], capture_output=True).stdout or 0)

        def other_window():
            """Once the program, which may ask for the keyboard while it starts, leaves it there."""
            taken = compositor.take_keyboard()
            time.sleep(1)
            return taken if active() == taken else 0

        until(lambda: active() and active() == window_of("quillmont"), 30)
        other = until(other_window, 30)
        for change in compositor.end, compositor.begin:
            before = window_of("quillmont")
            change()
            until(lambda: window_of("quillmont") not in (0, before), 30)
            time.sleep(0.5)
            self.assertEqual(active(), other)

    def test_comes_forward_on_wayland(self):
        self.environment.update(self.enterContext(wayland()))
        settings = self.data / "quillmont" / "shared_preferences.json"
        settings.parent.mkdir(mode=0o700, parents=True)
        place = {"width": 700, "height": 650, "left": 50, "top": 60}  # on another desktop
        settings.write_text(json.dumps({"config": {"windowGeometry": place}}))

        def windows(node):
            if node.get("pid") and node["type"] != "root":
                yield node
            for child in node["nodes"] + node["floating_nodes"]:
                yield from windows(child)

        def in_front():
            tree = subprocess.check_output(["swaymsg", "--raw", "--type", "get_tree"],
                                           env=self.environment)
            return next((window["pid"] for window in windows(json.loads(tree)) if window["focused"]), 0)

        first = self.start()
        until(lambda: in_front() == first.pid)
        entry = (self.data / "applications" / "quillmont.desktop").read_text()
        icon = next(line for line in entry.split("\n") if line.startswith("Icon="))
        self.assertTrue(pathlib.Path(icon.removeprefix("Icon=")).read_bytes().startswith(b"\x89PNG"))

        other = dict(self.environment, XDG_DATA_HOME=str(self.data / "other"))
        with unittest.mock.patch.dict(self.environment, other):
            covers = self.start()
        until(lambda: in_front() == covers.pid)
        self.assertEqual(self.start().wait(timeout=60), 0)
        until(lambda: in_front() == first.pid)

        first.terminate()
        first.wait(timeout=60)
        known = json.loads(settings.read_text())["config"]["windowGeometry"]
        self.assertEqual((known["left"], known["top"]), (50, 60))

    def test_a_home_that_cannot_be_written_is_told_in_a_window(self):
        self.data.write_text("no folder")
        program = self.start(stderr=subprocess.PIPE, text=True)
        self.assertIn("Startup failed: ", self.enterContext(program.stderr).readline())
        with self.assertRaises(subprocess.TimeoutExpired):
            program.wait(timeout=1)  # it shows why, until it's closed
        self.assertEqual(self.cores(program), [])
        program.terminate()
        self.assertEqual(program.wait(timeout=60), 0)


if __name__ == "__main__":
    unittest.main()
