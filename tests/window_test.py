"""A journey in a real window: found by its screen reader's names, written in by keys."""
import os
import subprocess
import time
import unittest

from display import display

DEADLINE = 30


def until(look):
    """Waits for something, and gives it."""
    end = time.monotonic() + DEADLINE
    while time.monotonic() < end:
        if found := look():
            return found
        time.sleep(0.05)
    raise TimeoutError(look.__doc__)


class Window(unittest.TestCase):
    def test_a_guest_is_added_by_keys_and_by_a_screen_reader(self):
        with display() as environment:
            os.environ.update(environment)
            import gi  # looks for the display at once
            gi.require_version("Atspi", "2.0")
            from gi.repository import Atspi

            def nodes(node):
                yield node
                for i in range(node.get_child_count()):
                    if child := node.get_child_at_index(i):
                        yield from nodes(child)

            def find(role, name):
                def look():
                    try:
                        return next((node for node in nodes(Atspi.get_desktop(0))
                                     if (node.get_role_name(), node.get_name()) == (role, name)), None)
                    except gi.repository.GLib.Error:  # it changes while we look
                        return None
                look.__doc__ = f"no {role} {name}"
                return until(look)

            program = subprocess.Popen([os.environ["QUILLMONT_TRIAL"]], stdout=subprocess.PIPE)
            try:
                program.stdout.readline()
                find("label", "Guest 1")
                find("text", "Name").do_action(0)  # takes the focus
                until(lambda: find("text", "Name").get_state_set().contains(
                    Atspi.StateType.FOCUSED))
                subprocess.run(["xdotool", "type", "Ada Lovelace"], check=True)
                until(lambda: Atspi.Text.get_text(find("text", "Name"), 0, -1) == "Ada Lovelace")

                def place():
                    """where the caret was put isn't where it is"""
                    return Atspi.Text.get_caret_offset(find("text", "Name"))
                subprocess.run(["xdotool", "key", "Home"], check=True)
                until(lambda: place() == 0)
                self.assertTrue(Atspi.Text.set_caret_offset(find("text", "Name"), 3))
                until(lambda: place() == 3)
                subprocess.run(["xdotool", "type", " King"], check=True)
                until(lambda: Atspi.Text.get_text(find("text", "Name"), 0, -1)
                      == "Ada King Lovelace")
                Atspi.Text.set_selection(find("text", "Name"), 0, 3, 8)
                until(lambda: place() == 8)
                subprocess.run(["xdotool", "key", "Delete"], check=True)
                until(lambda: Atspi.Text.get_text(find("text", "Name"), 0, -1) == "Ada Lovelace")
                find("push button", "Add").do_action(0)
                find("label", "Ada Lovelace")
                until(lambda: Atspi.Text.get_text(find("text", "Name"), 0, -1) == "")
            finally:
                program.kill()
                program.communicate()


if __name__ == "__main__":
    unittest.main()
