"""What a program that is measured uses, together with its children."""
import os
import pathlib
import subprocess


def processes(root):
    children = subprocess.run(["pgrep", "-P", str(root)], capture_output=True, text=True).stdout
    return [root, *map(int, children.split())]


def cpu_seconds(root):
    ticks = 0
    for pid in processes(root):
        fields = pathlib.Path(f"/proc/{pid}/stat").read_text().rsplit(")", 1)[1].split()
        ticks += int(fields[11]) + int(fields[12])
    return ticks / os.sysconf("SC_CLK_TCK")
