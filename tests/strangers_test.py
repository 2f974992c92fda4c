"""A local user who belongs to nobody of the node gets no more than the system means to give."""
import os, subprocess, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import Application, log, run, wait_for

STRANGER = ["setpriv", "--reuid=65534", "--regid=65534", "--clear-groups"]
RAT_FILE = "/tmp/rat_psconfig.xml"


@unittest.skipUnless("QOX_ROOT" in os.environ, "a user namespace has no other user")
class Strangers(unittest.TestCase):
    def test_tags_of_the_rat_file_are_applied_when_it_is_ours(self):
        self.addCleanup(os.unlink, RAT_FILE)
        words = ["sh", "-c", f"""echo '<config><tag name="t.rat" type="u32">7</tag></config>' >{RAT_FILE}"""]
        subprocess.run(STRANGER + words, check=True)
        self.assertEqual((["-"], 0), Application("tags", "get", "t.rat").end())
        self.assertTrue(wait_for(lambda: f"{RAT_FILE} is not applied" in log()))
        os.unlink(RAT_FILE)
        subprocess.run(words, check=True)
        self.assertEqual((["7"], 0), Application("tags", "get", "t.rat").end())


run()
