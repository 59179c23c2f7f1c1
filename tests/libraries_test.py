"""OpenSSL beside BoringSSL in one process crashes it: their functions have the same names."""
import pathlib
import unittest

from core_program import Core, free_port


class Libraries(unittest.TestCase):
    def test_the_core_never_loads_openssl(self):
        with Core(f"mixed-port: {free_port()}\n") as core:
            loaded = pathlib.Path(f"/proc/{core.process.pid}/maps").read_text()
        self.assertIn("libc.so", loaded)
        self.assertNotRegex(loaded, r"lib(crypto|ssl)\.so\.3")


if __name__ == "__main__":
    unittest.main()
