"""What servers with a real network device behind them share."""
import fcntl
import os
import struct
import subprocess


def open_device(name, addresses, mtu):
    device = os.open("/dev/net/tun", os.O_RDWR | os.O_NONBLOCK)
    fcntl.ioctl(device, 0x400454CA, struct.pack("16sH22x", name.encode(), 0x1001))
    commands = [f"addr add {address} dev {name}" for address in addresses]
    for command in [*commands, f"link set {name} up mtu {mtu} txqueuelen 5000"]:
        subprocess.run(["ip", *command.split()], check=True)
    return device
