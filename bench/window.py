"""What a window costs without a GPU: its first frame, memory, rest, and frames while a list of 2,000
rows scrolls at scale 2.  window.py [STARTS]"""
import os
import pathlib
import statistics
import subprocess
import sys
import time

sys.path.append(str(pathlib.Path(__file__).parent.parent / "tests"))
from display import display  # noqa: E402
from program_use import cpu_seconds  # noqa: E402

PROGRAM = os.environ["QUILLMONT_TRIAL"]


def memory(pid):
    """The program's share, in megabytes."""
    lines = pathlib.Path(f"/proc/{pid}/smaps_rollup").read_text().splitlines()
    return int(next(line for line in lines if line.startswith("Pss:")).split()[1]) / 1024


def started(environment, *arguments):
    start = time.monotonic()
    program = subprocess.Popen([PROGRAM, *arguments], env=environment, stdout=subprocess.PIPE,
                               text=True)
    program.stdout.readline()
    return program, time.monotonic() - start


with display(scale=2) as environment:
    del environment["QT_LINUX_ACCESSIBILITY_ALWAYS_ON"]
    time.sleep(0.5)
    times = []
    for _ in range(int(sys.argv[1]) if len(sys.argv) > 1 else 10):
        program, taken = started(environment)
        times.append(taken * 1000)
        time.sleep(0.3)
        program.kill()
        program.communicate()
    print(f"first frame: {statistics.median(times):.0f} ms after the start, at most {max(times):.0f}")

    program, _ = started(environment)
    time.sleep(1)
    before = cpu_seconds(program.pid)
    time.sleep(5)
    print(f"at rest: {cpu_seconds(program.pid) - before:.2f} s of processor time in 5 s, "
          f"{memory(program.pid):.0f} MB")
    program.kill()
    program.communicate()

    program, _ = started(environment, "--scroll")
    before = cpu_seconds(program.pid)
    print(program.stdout.readline().strip())
    print(f"in 3 s: {cpu_seconds(program.pid) - before:.2f} s of processor time, "
          f"{memory(program.pid):.0f} MB")
    program.kill()
    program.communicate()
