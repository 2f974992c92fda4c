"""The file service in a whole node."""
import os, signal, unittest

from support.node import Application, log, run, text, wait_for
from support.shell import ask

NODE = os.environ.get("QOX_NODE", "")


class Files(unittest.TestCase):
    def test_traces_are_switched_on_while_streams_are_used(self):
        path = os.path.join(NODE, "ffs2", "file")
        with open(path, "w") as file:
            file.write("text")
        application = Application("files", "/ffs2/file")
        self.assertTrue(wait_for(lambda: f'Before reading from "{path}"' in log()))
        self.assertFalse(f"Before fclose() file {path}" in log())
        os.kill(application.pid, signal.SIGTERM)
        self.assertEqual(([], 0), application.end())
        self.assertTrue(wait_for(lambda: "Listener shutdown succeeded." in log()))

    def test_the_log_is_written_without_traces(self):  # a traced write to the log would cause two more lines
        startup_log = os.path.join(NODE, "ram", "startup_DEFAULT.log")
        self.addCleanup(ask, "rad -mw 0x100AE 0")
        for number, traced_write in enumerate(("0x10", "0x11")):
            ask("rad -mw 0x100AE " + traced_write)
            self.assertTrue(wait_for(lambda: text(startup_log).count("Received AACONFIG_RAD_CHANGE_NOTIF") > number))
        self.assertFalse(f'writing to "{startup_log}"' in log())


run()
