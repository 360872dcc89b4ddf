"""An X server, a session bus and an accessibility bus, and what a screen reader finds there."""

import os
import re
import subprocess

import gi
from sandbox import TIMEOUT, poll, wait_for

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi, GLib

# Without service folders, so that the bus activates none of the desktop services that the machine happens to have.
BUS_CONFIGURATION = """<busconfig>
  <type>session</type>
  <listen>unix:dir={folder}</listen>
  <policy context="default"><allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy>
</busconfig>"""


BUTTON = "(?:push )?button"  # newer accessibility libraries shorten the role


class Desktop:
    """One for each process, since the accessibility library connects only once."""

    def __init__(self, sandbox):
        self._sandbox = sandbox
        environment = sandbox.environment
        environment["DISPLAY"] = ":" + self._start_server(
            "Xvfb", "-displayfd", "1", "-nolisten", "tcp", "-noreset", "-screen", "0", "1280x800x24")
        configuration = sandbox.folder / "bus.conf"
        configuration.write_text(BUS_CONFIGURATION.format(folder=environment["XDG_RUNTIME_DIR"]))
        environment["DBUS_SESSION_BUS_ADDRESS"] = self._start_server(
            "dbus-daemon", "--print-address", f"--config-file={configuration}")
        environment["QT_LINUX_ACCESSIBILITY_ALWAYS_ON"] = "1"
        environment["GSETTINGS_BACKEND"] = "memory"
        sandbox.start("/usr/libexec/at-spi-bus-launcher", "--launch-immediately", stdout=subprocess.DEVNULL)
        wait_for("the accessibility bus", lambda: "org.a11y.Bus" in sandbox.run(
            "dbus-send", "--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.ListNames"))
        os.environ.clear()  # of the addresses of the user's own desktop
        os.environ.update({name: str(value) for name, value in environment.items()})
        Atspi.init()

    def appears(self, role, name, within):
        """The first enabled element whose name matches the regular expression `name`, or None."""
        pattern = re.compile(f"{role}: (?:{name})")
        return poll(lambda: next((found for found, text in self._elements() if pattern.fullmatch(text)), None), within)

    def find(self, role, name):
        element = self.appears(role, name, within=TIMEOUT)
        assert element is not None, "\n  ".join([f"no {role} '{name}' among", *(text for _, text in self._elements())])
        return element

    def press(self, name, role=BUTTON):
        wait_for(f"'{name}' to be pressed", lambda: self._attempt(self.find(role, name).do_action, 0))

    def focus(self, role, name):
        """Without a window manager, the keyboard follows the pointer."""
        element = self.find(role, name)
        area = element.get_extents(Atspi.CoordType.SCREEN)
        self._xdotool("mousemove", str(area.x + area.width // 2), str(area.y + area.height // 2), "click", "1")
        wait_for(f"the focus on '{name}'", lambda: self._attempt(self._has, element, Atspi.StateType.FOCUSED))

    def type(self, text):
        self._xdotool("type", text)

    def key(self, keys):
        self._xdotool("key", keys)

    def _xdotool(self, *arguments):
        self._sandbox.run("xdotool", *arguments)

    def _start_server(self, *command):
        """The address that the server prints once it is ready."""
        with self._sandbox.start(*command, stdout=subprocess.PIPE, text=True).stdout as output:
            address = output.readline().strip()
        assert address, f"{command[0]} did not start"
        return address

    def _elements(self):
        return self._attempt(lambda: [found for program in self._children(Atspi.get_desktop(0))
                                      for found in self._descendants(program)]) or []

    def _descendants(self, parent):
        for child in self._children(parent):
            if self._has(child, Atspi.StateType.VISIBLE):
                if self._has(child, Atspi.StateType.ENABLED):
                    yield child, f"{child.get_role_name()}: {child.get_name()}"
                yield from self._descendants(child)

    @staticmethod
    def _children(parent):
        return filter(None, map(parent.get_child_at_index, range(parent.get_child_count())))

    @staticmethod
    def _has(element, state):
        element.clear_cache()
        return element.get_state_set().contains(state)

    @staticmethod
    def _attempt(call, *arguments):
        """None if an element went away meanwhile, or its program was too busy to answer."""
        try:
            return call(*arguments)
        except GLib.Error:
            return None
