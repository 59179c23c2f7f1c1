"""A stand-in for a desktop's compositor, which says that it softens what lies behind windows."""
import ctypes
import ctypes.util
import subprocess

BLUR, COMPOSITOR = b"_KDE_NET_WM_BLUR_BEHIND_REGION", b"_NET_WM_CM_S0"
IGNORE = ctypes.CFUNCTYPE(ctypes.c_int, ctypes.c_void_p, ctypes.c_void_p)(lambda *_: 0)


class Image(ctypes.Structure):
    _fields_ = [(name, ctypes.c_int) for name in ("width", "height", "offset", "format")] + [
        ("data", ctypes.POINTER(ctypes.c_uint32))]


class Compositor:
    def __init__(self, display):
        x11 = self.x11 = ctypes.CDLL(ctypes.util.find_library("X11"))
        x11.XSetErrorHandler(IGNORE)  # windows come and go
        for function in (x11.XOpenDisplay, x11.XGetImage):
            function.restype = ctypes.c_void_p
        for function in (x11.XInternAtom, x11.XDefaultRootWindow, x11.XCreateSimpleWindow):
            function.restype = ctypes.c_ulong
        self.display = ctypes.c_void_p(x11.XOpenDisplay(display.encode()))
        self.root = ctypes.c_ulong(x11.XDefaultRootWindow(self.display))
        self.blur, self.role = (ctypes.c_ulong(x11.XInternAtom(self.display, name, 0))
                                for name in (BLUR, COMPOSITOR))
        self.own = ctypes.c_ulong(x11.XCreateSimpleWindow(self.display, self.root, 0, 0, 9, 9, 0, 0, 0))
        self.begin()
        self.offer()

    def begin(self):
        self.x11.XSetSelectionOwner(self.display, self.role, self.own, ctypes.c_ulong(0))
        self.x11.XSync(self.display, 0)

    def end(self):
        self.x11.XSetSelectionOwner(self.display, self.role, ctypes.c_ulong(0), ctypes.c_ulong(0))
        self.x11.XSync(self.display, 0)

    def take_keyboard(self):
        """With a window of its own, which it gives."""
        self.x11.XMapWindow(self.display, self.own)
        self.x11.XSync(self.display, 0)
        subprocess.run(["xdotool", "windowactivate", "--sync", str(self.own.value)], check=True)
        return self.own.value

    def offer(self):
        self.x11.XChangeProperty(self.display, self.root, self.blur, self.blur, 8, 0, b"\0", 1)
        self.x11.XSync(self.display, 0)

    def withdraw(self):
        self.x11.XDeleteProperty(self.display, self.root, self.blur)
        self.x11.XSync(self.display, 0)

    def is_asked(self, window):
        """Whether it wants all that lies behind it softened."""
        kind, size, count, rest = (ctypes.c_ulong() for _ in range(4))
        data = ctypes.c_void_p()
        self.x11.XGetWindowProperty(
            self.display, ctypes.c_ulong(window), self.blur, ctypes.c_long(0), ctypes.c_long(1), 0,
            ctypes.c_ulong(0), *map(ctypes.byref, (kind, size, count, rest, data)))
        return kind.value != 0 and count.value == 0

    def pixels(self, window, x, y, width=1, height=1):
        """Of a window alone, one after the other: alpha, red, green and blue in a number each."""
        image = self.x11.XGetImage(self.display, ctypes.c_ulong(window), x, y, width, height,
                                   ctypes.c_ulong(0xFFFFFFFF), 2)
        return ctypes.cast(image, ctypes.POINTER(Image)).contents.data[:width * height] if image else []


def window_of(name):
    found = subprocess.run(["xdotool", "search", "--onlyvisible", "--name", f"^{name}$"],
                           capture_output=True, check=False).stdout.split()
    return int(found[-1]) if found else 0
