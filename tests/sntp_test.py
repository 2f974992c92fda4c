"""The network time service, with a scripted ntpd."""
import glob, io, json, os, shutil, struct, subprocess, threading, time, unittest, zipfile

from support import node
from support.clocks import IN_SYNC, NOT_OK, OK, Clocks, own_sbin
from support.courier import LOCAL, Courier, dialogue, unpack, words
from support.ids import *
from support.node import text, wait_for
from support.snapshot import snapshot

SERVICE = LOCAL | AASNTP_CPID
RAM = os.environ.get("QOX_NODE", "") + "/ram"
SCRIPTED = os.path.join(node.TOP, "tests", "support", "ntpd.py")
SERVERS = ["10.7.0.1", "10.7.0.2", "10.7.0.3"]
HEALTHY = dict(stratum=2, reach="0xff", offset=0.135807, delay=0.430953, rootdelay=3.906, dispersion=187.527768,
               jitter=0.023691, rootdisp=7.812, filtoffset=0)

setUpModule = own_sbin


def runs():
    return text("/run/ntpd.runs").splitlines()


def play(*peers, followed=0, **more):
    with open("/run/ntpd.new", "w") as file:
        json.dump(dict(peers=[{**HEALTHY, "srcadr": server, **peer} for server, peer in zip(SERVERS, peers)],
                       followed=followed, **more), file)
    os.rename("/run/ntpd.new", "/run/ntpd.json")


class Sntp(unittest.TestCase):
    def setUp(self):
        self.clocks = dialogue(self, Clocks)
        self.addCleanup(self.clocks, "stop")
        self.assertEqual(1, self.clocks("base", 1))
        subprocess.run(["rm", "-f", "/run/ntpd.runs", "/run/sbin/ntpd"], check=True)
        shutil.copy(SCRIPTED, "/run/sbin/ntpd")

    def await_runs(self, kinds):
        """Waits for these runs of ntpd: q is a one-shot run, n a standard one."""
        now = lambda: "".join("q" if " -q " in run else "n" for run in runs())
        wait_for(lambda: now() == kinds, 20)
        self.assertEqual(kinds, now())

    def start(self, *peers):
        play(*peers)
        self.assertEqual(0, self.clocks("configure", 2 * 10**9, *SERVERS[:len(peers)]))
        self.await_runs("qn")

    def states(self):
        result, *servers = self.clocks("states")
        self.assertEqual(0, result)
        return servers[::3]

    def test_from_start_to_stop(self):
        self.start({}, {}, {"stratum": 16})
        self.assertEqual([f"-U 30 -g -q -u ntp:ntp -c {RAM}/ntp.oneshot.conf",
                          f"-U 30 -n -u ntp:ntp -c {RAM}/ntp.conf -4"], runs())
        self.assertIn("tos maxdist 2\nrestrict 10.7.0.1 nomodify notrap nopeer noquery\n"
                      "server 10.7.0.1 minpoll 4 maxpoll 10 burst iburst \n", text(f"{RAM}/ntp.conf"))
        self.assertNotIn("maxdist", text(f"{RAM}/ntp.oneshot.conf"))
        self.assertEqual([IN_SYNC, OK, NOT_OK], self.states())
        offset, distance = self.clocks("states")[2:4]
        self.assertEqual((135000, 1), (offset, self.clocks("connected")))
        self.assertAlmostEqual(197530000, distance, delta=2000)
        system_log = lambda: "".join(map(text, glob.glob(f"{RAM}/../logs/*/*AaSNTP_NTPD*")))
        self.assertTrue(wait_for(lambda: "10.7.0.3</QOXMCU_65>, state:3, stratum:16" in system_log()))
        self.assertEqual(2, len(zipfile.ZipFile(io.BytesIO(snapshot("ntp.conf.zip")["ntp.conf.zip"])).namelist()))
        self.assertEqual([7, 6, 0, 6], [self.clocks(order) for order in ("start", "status", "stop", "stop")])
        self.assertEqual([NOT_OK] * 3, self.states())

    def test_a_false_ticker_is_left_out_until_it_recovers(self):
        left_out = lambda: [line.split()[1] for line in text(f"{RAM}/ntp.conf").splitlines() if "noselect" in line]
        self.start({}, {"filtoffset": 10}, {"filtoffset": 2000})
        self.assertEqual(([IN_SYNC, OK, OK], ["10.7.0.3"]), (self.states(), left_out()))
        play({"filtoffset": -2000}, {}, {})
        self.assertEqual(([NOT_OK] * 3, ["10.7.0.1"]), (self.states(), left_out()))
        self.await_runs("qnqn")

    def test_a_server_that_is_not_reached_yet_restarts_nothing(self):
        self.start({}, {}, {})
        play({}, {}, {"reach": "0x0"}, followed=-1)
        self.assertEqual([OK] * 3, self.states())
        play({}, {}, {"filtoffset": 2000}, followed=2)
        self.assertEqual([NOT_OK] * 3, self.states())
        self.await_runs("qnqn")

    def test_a_far_or_lost_server_restarts_ntpd(self):
        self.start({"filtoffset": 1500})
        self.assertEqual([NOT_OK], self.states())
        self.await_runs("qnn")
        self.assertTrue(wait_for(lambda: "off: 1500" in node.log()))
        play({})
        self.assertEqual([IN_SYNC], self.states())
        play({"reach": "0xfe"})
        self.assertEqual([NOT_OK], self.states())
        self.await_runs("qnnqn")

    def test_bad_requests_leave_a_running_ntpd_alone(self):
        self.start({})
        before, courier = text(f"{RAM}/ntp.conf"), dialogue(self, Courier)
        request = lambda count, *servers: (struct.pack("=256siII", b"0.0.0.0", 255, 0, count)
                                           + b"".join(s.ljust(256, b"\0") for s in servers)).ljust(2064, b"\0")
        for bad in (request(7, *[b"10.0.0.9"] * 6), request(1, b"10.0.0.9\nlogfile /run/hit"), request(1, b"1" * 256),
                    request(2, b"10.0.0.9", b"::1"), request(1, b"10.0.0.9")[:600]):
            self.assertEqual(words(3), courier.ask(SERVICE, AASNTP_BASE_CONFIGUREANDSTART_REQ_MSG, bad))
        for forged in (AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG, AASNTP_BASE_NTPD_EXITSTATUS_NOTIF_MSG):
            courier.send(SERVICE, forged, words(0))
        self.assertEqual(([IN_SYNC], before, 2), (self.states(), text(f"{RAM}/ntp.conf"), len(runs())))

    def test_an_ntpd_that_gives_wrong_answers_hangs_or_ends(self):
        self.start({})
        play({"offset": "1e300", "rootdelay": "nan", "dispersion": "inf", "filtoffset": "inf"})
        self.assertEqual([NOT_OK], self.states())
        for fault in ({"lies": 500}, {"hangs": 1}):
            play({}, **fault)
            self.assertEqual(8, self.clocks("states")[0])
        self.assertEqual(0, self.clocks("stop"))
        os.unlink("/run/ntpd.runs")
        self.start({})
        subprocess.run(["killall", "-9", "ntpd"], check=True)  # the node sees only its own processes
        self.await_runs("qnqn")

    def test_an_ntpd_that_cannot_start_is_tried_ever_more_rarely(self):
        play({}, exit=255)
        began = time.monotonic()
        self.assertEqual(0, self.clocks("configure", 0, SERVERS[0]))
        self.await_runs("qqq")
        self.assertGreater(time.monotonic() - began, 2.8)
        self.assertEqual([0, 6], [self.clocks("stop") for _ in range(2)])
        os.unlink("/run/sbin/ntpd")
        self.assertEqual(1, self.clocks("configure", 0, SERVERS[0]))

    def test_the_older_interface(self):
        play({})
        self.clocks("base", 0)
        self.assertEqual([7, 3, 0, 1], [self.clocks("states"), self.clocks("sylk", "nowhere", SERVERS[0]),
                                        self.clocks("sylk", "10.0.0.1", SERVERS[0]), self.clocks("status")])
        self.assertIn("interface ignore wildcard\ninterface listen 10.0.0.1\ndscp 46\n", text(f"{RAM}/ntp.conf"))
        self.assertEqual([0, 5, 2], [self.clocks(order) for order in ("start", "start", "status")])
        self.await_runs("qn")
        self.assertEqual(([0, SERVERS[0], 1, 1], [0, SERVERS[0]]), (self.clocks("peers"), self.clocks("server")))
        self.assertEqual([0, 4], [self.clocks("stop"), self.clocks("status")])


class AfterARestart(unittest.TestCase):  # its name makes it run first
    setUp, start, await_runs = Sntp.setUp, Sntp.start, Sntp.await_runs

    def test_the_ntpd_of_a_killed_daemon_is_ended(self):
        play({})
        former = threading.Thread(target=subprocess.run, args=(["/usr/sbin/ntpd", "-n"],), daemon=True)
        former.start()
        self.assertTrue(wait_for(lambda: runs() == ["-n"]))
        os.unlink("/run/ntpd.runs")
        self.start({})
        former.join(10)
        self.assertFalse(former.is_alive())


if __name__ == "__main__":
    os.environ["QOX_SETTINGS"] = " ".join(f"qox.service.aasyslog.system.log.{setting}"
                                          for setting in ("path=/logs/", "time.window=1", "time.window.size=100000"))
    node.run()
