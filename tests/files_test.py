"""The file service in a whole node."""
import os, signal, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import Application, log, run, wait_for


class Files(unittest.TestCase):
    def test_traces_are_switched_on_while_streams_are_used(self):
        path = os.path.join(os.environ["QOX_NODE"], "ffs2", "file")
        with open(path, "w") as file:
            file.write("text")
        application = Application("files", "/ffs2/file")
        self.assertTrue(wait_for(lambda: f'Before reading from "{path}"' in log()))
        self.assertNotIn(f'Before fclose() file {path}', log())
        os.kill(application.pid, signal.SIGTERM)
        self.assertEqual(([], 0), application.end())
        self.assertTrue(wait_for(lambda: "Listener shutdown succeeded." in log()))


run()
