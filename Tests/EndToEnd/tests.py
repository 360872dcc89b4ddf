"""The built programs as their users meet them. By hand: CORVANE_PROGRAMS=build/check/bin /usr/bin/python3 tests.py"""

import unittest

from desktop import BUTTON, Desktop
from sandbox import PROGRAMS, TIMEOUT, Sandbox, living_children, wait_for


class OnTheDesktop(unittest.TestCase):
    def test_from_the_first_start_to_a_restored_file(self):
        with Sandbox() as self.sandbox:
            self.desktop = Desktop(self.sandbox)
            self.documents = self.sandbox.make_folder("home/Documents")
            self.recipe = "Quinces, sugar, one lemon.\nCrème fraîche to serve.\n".encode()

            self.start_for_the_first_time()
            self.open_the_popover_from_the_trays_menu()
            self.back_up_twice()
            self.quit()
            self.see_the_changes()
            self.search_and_restore()
            self.follow_a_link_from_a_second_start()
            self.quit()

    def start_for_the_first_time(self):
        self.application = self.sandbox.start(PROGRAMS / "Quillmere")
        self.desktop.find(BUTTON, "Backup Health: Warning: No backup disk set up.*")

    def open_the_popover_from_the_trays_menu(self):
        menu = ("dbus-send", "--print-reply", f"--dest=org.kde.StatusNotifierItem-{self.application.pid}-1",
                "/StatusNotifierItem/Menu")
        layout = self.sandbox.run(*menu, "com.canonical.dbusmenu.GetLayout", "int32:0", "int32:-1", "array:string:")
        self.assertIn('"Show Status"', layout)
        self.sandbox.run(*menu, "com.canonical.dbusmenu.Event", "int32:1", "string:clicked", "variant:int32:0", "uint32:0")
        self.desktop.press("Open Quillmere")

    def back_up_twice(self):
        tmutil = PROGRAMS / "tmutil"
        (self.documents / "Quince jelly.txt").write_bytes(self.recipe)
        (self.documents / "Letter.txt").write_text("Dear Ada,\n")
        self.sandbox.run(tmutil, "setdestination", self.sandbox.make_folder("disk"))
        self.sandbox.run(tmutil, "disable")
        self.sandbox.run(tmutil, "startbackup", "--block")
        (self.documents / "Quince jelly.txt").unlink()
        (self.documents / "Letter.txt").write_text("Dear Ada,\ndo come in May.\n")
        self.sandbox.run(tmutil, "startbackup", "--block")

    def see_the_changes(self):
        # The index is checked at the start, and then only every five minutes. That check is deferred if the recorder
        # hasn't caught up yet, so it can take another start.
        changed = ("list item", "Letter.txt, Documents, Changed, .*")
        for seconds in (10, 30, 0):
            self.application = self.sandbox.start(PROGRAMS / "Quillmere", "quillmere://open/glance")
            if not seconds or self.desktop.appears(*changed, within=seconds):
                break
            self.quit()
        self.desktop.find(*changed)
        self.desktop.find("list item", "Quince jelly.txt, Documents, Deleted, .*")

    def search_and_restore(self):
        self.desktop.focus("text", "Find a file, even if it’s gone")
        self.desktop.type("quince")
        self.desktop.find("list item", "Quince jelly.txt, Documents, Deleted .*, 1 version")
        self.desktop.press("Restore to…")
        self.desktop.press("Restore")
        restored = self.documents / "Quince jelly.txt"
        wait_for("the restored file", restored.exists)
        self.assertEqual(restored.read_bytes(), self.recipe)
        self.desktop.find("label", "Restored .*")

    def follow_a_link_from_a_second_start(self):
        self.sandbox.run(PROGRAMS / "Quillmere", "quillmere://open/health")
        self.desktop.find("frame", "Backup Health.*")
        self.assertIsNone(self.application.poll())

    def quit(self):
        self.desktop.focus("text", "Find a file, even if it’s gone")
        self.desktop.key("ctrl+q")
        self.assertEqual(self.application.wait(TIMEOUT), 0)


class WithoutADisplay(unittest.TestCase):
    """What ./run does after building."""

    def test_the_practice_machine_is_told_of_drawn_and_removed(self):
        with Sandbox() as sandbox:
            pictures = sandbox.folder / "pictures"
            told = sandbox.run(PROGRAMS / "practice", "--pictures", pictures, timeout=4 * TIMEOUT)

            for line in (r"Backed up \(Blue Disk",
                         r"Changed in the last 7 days: .*Budget\.csv",
                         r"Deleted: Leek soup\.txt, Blurred\.png, Old lease\.txt$",
                         r"Not backed up yet: .*Seed order\.txt",
                         r"Last copy at risk: .*(quince jelly|Evening walk|Insurance claim)",
                         r"Versions of Letter to Ada\.txt: [3-9]$"):
                self.assertRegex(told, "(?m)^" + line)
            for page in ("popover", "at-a-glance", "all-changes", "deleted", "last-copy-at-risk", "search", "history",
                         "find-in-backups", "backup-health"):
                self.assertGreater((pictures / f"{page}.png").stat().st_size, 5000, page)  # a blank one is smaller
            self.assertTrue(list(pictures.glob("CorvaneWidget-*.png")))

            self.assertEqual(living_children(), [])
            for folder in ("home", "config", "data", "tmp"):
                self.assertEqual(list((sandbox.folder / folder).iterdir()), [])


if __name__ == "__main__":
    unittest.main()
