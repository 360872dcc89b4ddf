"""A temporary folder and an environment for the programs of one test. Nothing of it outlasts the test."""

import contextlib
import ctypes
import os
import signal
import subprocess
import tempfile
import time
from pathlib import Path

PROGRAMS = Path(os.environ["CORVANE_PROGRAMS"]).resolve()
TIMEOUT = 120  # seconds; only a failing test waits that long
PR_SET_CHILD_SUBREAPER = 36


def poll(condition, seconds=TIMEOUT):
    """The first true value of `condition()`, or its last value when the time is up."""
    deadline = time.monotonic() + seconds
    while not (value := condition()) and time.monotonic() < deadline:
        time.sleep(0.2)
    return value


def wait_for(what, condition):
    assert poll(condition), f"timed out waiting for {what}"


def living_children():
    """Also the services that have detached themselves, since this process is their subreaper."""
    children = []
    for stat in Path("/proc").glob("[0-9]*/stat"):
        with contextlib.suppress(OSError):  # it has just ended
            state, parent = stat.read_bytes().rpartition(b")")[2].split()[:2]
            if int(parent) == os.getpid() and state != b"Z":
                children.append(int(stat.parent.name))
    return children


class Sandbox:
    def __init__(self):
        ctypes.CDLL(None).prctl(PR_SET_CHILD_SUBREAPER, 1, 0, 0, 0)
        signal.signal(signal.SIGTERM, signal.default_int_handler)
        self._temporary = tempfile.TemporaryDirectory(prefix="quillmere-test-")
        self._started = []
        self.folder = Path(self._temporary.name).resolve()
        self.home = self.make_folder("home")
        # The application ends without running destructors, so leaks are left to the other tests.
        sanitizers = f"detect_leaks=0:log_path={self.folder}/sanitizer"
        # The store lies outside the home folder, where the application's own writes would defer its first index run.
        self.environment = {
            "PATH": "/usr/bin:/bin",
            "LANG": "C.UTF-8",
            "HOME": self.home,
            "TMPDIR": self.make_folder("tmp"),
            "XDG_DATA_HOME": self.make_folder("data"),
            "XDG_CONFIG_HOME": self.make_folder("config"),
            "XDG_CACHE_HOME": self.make_folder("cache"),
            "XDG_RUNTIME_DIR": self.make_folder("run"),
            "ASAN_OPTIONS": sanitizers,
            "UBSAN_OPTIONS": sanitizers,
        }

    def __enter__(self):
        return self

    def __exit__(self, *_):
        wait_for("all processes to end", self._kill_children)
        for process in self._started:
            process.wait()
        reports = [report.read_text() for report in self.folder.glob("sanitizer.*")]
        self._temporary.cleanup()
        if errors := [report for report in reports if "ERROR" in report or "runtime error" in report]:
            raise AssertionError("\n".join(errors))

    def make_folder(self, name):
        (self.folder / name).mkdir(mode=0o700)
        return self.folder / name

    def start(self, *command, **options):
        self._started.append(subprocess.Popen(command, env=self.environment, stdin=subprocess.DEVNULL, **options))
        return self._started[-1]

    def run(self, *command, timeout=TIMEOUT):
        """The output of a command that must succeed."""
        with tempfile.TemporaryFile("w+", encoding="utf-8") as output:  # a service would keep a pipe open
            status = self.start(*command, stdout=output).wait(timeout)
            output.seek(0)
            if status != 0:
                raise AssertionError(f"{command} ended with {status}:\n{output.read()}")
            return output.read()

    @staticmethod
    def _kill_children():
        children = living_children()
        for child in children:
            os.kill(child, signal.SIGKILL)
        return not children
