"""The message broker's global zone between two whole nodes, one of which is killed and starts again."""
import contextlib, os, re, signal, struct, subprocess, sys, time, unittest

from support.bulk import end_daemon, start_daemon
from support.courier import Courier
from support.ids import *
from support.node import OTHER_ORDER, Application, daemon_of, log, run, text, wait_for
from support.shell import ask
from support.wire import BoardWire

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]
TELL_OF_CORE = r"""import socket, sys
daemon = socket.socket(socket.AF_UNIX)
daemon.connect("\0core_notifier_aaerror".ljust(108, "\0"))
daemon.send(bytes.fromhex(sys.argv[1]))"""


class On(Application):
    def __init__(self, node, *words):
        self.process = subprocess.Popen([f"{node}/enter", "broker", *words], stdout=subprocess.PIPE,
                                        stdin=subprocess.DEVNULL, text=True)


def restart(node, meanwhile):
    end_daemon(1 + NODES.index(node))
    os.environ["QOX_CE_PID"] = str(os.getpgrp())  # the test's programs join this group, because the daemon's group has ended
    meanwhile()
    start_daemon(1 + NODES.index(node))


@contextlib.contextmanager
def cut_off(node):
    """Until its end, the link loses all messages to this node, but none from it."""
    door = f"{os.environ['QOX_SYSCOM_NET']}/{node}.fffe"
    os.rename(door, f"{door}-")
    try:
        yield
    finally:
        os.rename(f"{door}-", door)


def text_after(courier, known):
    """Returns the first text other than the known one, which may arrive again after the link has lost messages."""
    while (text := courier.receive().payload) == known:
        pass
    return text


class GlobalZone(unittest.TestCase):
    def test_what_a_node_holds_survives_the_restart_of_the_other(self):
        for restarted, survivor, id in ((NODES[1], NODES[0], 0x7100), (NODES[0], NODES[1], 0x7200)):
            # The first node has the broker server.
            holder = On(survivor, "online", "subscribe", hex(id + 1), "0", "15", "publish", hex(id), "1", "15", "kept",
                        "subscribe", hex(id), "2", "15", "receive", "2")
            self.assertEqual(("1 1", "kept"), (holder.line(), holder.line()))
            with Courier(f"{survivor}/enter") as late:
                def meanwhile():  # the other node has not noticed the end yet
                    late.subscribe(id + 3, zone=15)
                    late.publish(id + 2, "late", mode=1, zone=15)

                restart(restarted, meanwhile)
                other = On(restarted, "online", "subscribe", hex(id), "0", "15", "receive", "1", "subscribe", hex(id + 2), "0",
                           "15", "receive", "1", "publish", hex(id + 1), "0", "15", "new", "publish", hex(id + 3), "0", "15",
                           "newer")
                self.assertEqual((["1", "1", "kept", "late"], 0), other.end())
                self.assertEqual((["new"], 0), holder.end())
                self.assertEqual(b"newer", late.receive().payload)

    def test_a_living_node_that_another_one_removes_keeps_all_that_it_has(self):
        id = 0x76B0
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for nid, removed, other in ((0x1011, here, there), (0x1021, there, here)):
                id += 2
                removed.subscribe(id, zone=15)
                removed.publish(id + 1, "kept", mode=1, zone=15)
                other.subscribe(id + 1, mode=3, zone=15)
                self.assertEqual(b"kept", other.receive(id + 1).payload)
                other.order("flush", nid << 16 | 0xFFFF, 2, 15)
                other.publish(id, "heard", mode=1, zone=15)
                self.assertEqual(b"heard", removed.receive(id).payload)
                other.subscribe(id + 1, zone=15)
                self.assertEqual(b"kept", other.receive(id + 1).payload)

    def test_a_short_outage_of_the_link_loses_nothing_that_is_kept(self):
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            here.subscribe(0x7600, zone=15)
            there.publish(0x7600, "before", mode=1, zone=15)
            self.assertEqual(b"before", here.receive().payload)
            with cut_off("1011"):
                for text in ("older", "newer"):
                    there.publish(0x7600, text, mode=1, zone=15)
                there.subscribe(0x7601, zone=15)
            # On a busy machine, the older text may leave only after the link is back.
            self.assertEqual(b"newer", text_after(here, b"older"))
            here.publish(0x7601, "heard", mode=1, zone=15)  # kept, because the subscription may arrive after it
            self.assertEqual(b"heard", there.receive().payload)

    def test_a_node_that_has_missed_kept_publications_gets_them_afterwards(self):
        id = 0x7620
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            there.subscribe(id, zone=15)
            there.subscribe(id + 1, zone=15)
            there.subscribe(id + 3, mode=3, zone=15)
            there.subscribe(id + 5, mode=1, zone=15)
            there.publish(id + 1, "replaced", mode=1, zone=15)
            there.publish(id + 2, "asked", mode=1, zone=15)
            here.publish(id + 4, "newer", mode=1, zone=15)
            here.publish(id, "older", mode=1, zone=15)
            self.assertCountEqual([b"replaced", b"older"], [there.receive().payload for _ in range(2)])
            with cut_off("1021"):
                for number in (id, id + 1, id + 3, id + 5):
                    here.publish(number, "newer", mode=1, zone=15)
                here.subscribe(id + 2, zone=15)
                there.subscribe(id + 4, zone=15)
                self.assertTrue(wait_for(lambda: f"0x{AASYSMB_SND_CMD_MSG:04x}" in ask("dropped -c")))
            self.assertEqual(b"asked", here.receive().payload)
            self.assertEqual([(number, b"newer") for number in (id, id + 1, id + 3, id + 4, id + 5)],
                             sorted((message.id, message.payload) for message in [there.receive() for _ in range(5)]))
            with Courier(f"{NODES[1]}/enter") as late:
                late.subscribe(id + 1, zone=15)
                late.subscribe(id, zone=15)
                self.assertEqual([b"newer"] * 2, [late.receive().payload, late.receive().payload])

    def test_what_one_subscriber_takes_waits_until_a_silent_link_is_back(self):
        kept, replaced = ids = 0x7690, 0x7691
        with BoardWire(0x1011) as up, BoardWire(0x1021) as down, \
                Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for id in ids:
                there.publish(id, "newest" if id == kept else "older", mode=3, zone=15)
            self.assertTrue(wait_for(lambda: all(f"{id:#06x}, mode=0x0003" in ask("mb -sl") for id in ids)))
            for wire in (up, down):
                wire.set(loss=100)
            there.publish(replaced, "newest", mode=3, zone=15)
            for id in ids:
                here.subscribe(id, zone=15)
            time.sleep(1)  # the cut itself
            for wire in (up, down):
                wire.set()
            texts = here.receive(), here.receive()
            self.assertEqual([(id, b"newest") for id in ids], sorted((text.id, text.payload) for text in texts))

    def test_a_link_that_always_loses_a_little_delivers_what_is_kept(self):
        ids = range(0x7660, 0x7680)
        with BoardWire(0x1021) as wire, Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for id in (0x765F, *ids):
                there.subscribe(id, zone=15)
            wire.set(loss=10)
            for id in ids:
                here.publish(id, "kept", mode=1, zone=15)
            missing = set(ids)

            def has_all():
                here.publish(0x765F, "often", zone=15)
                while message := there.receive(seconds=0.01):
                    missing.discard(message.id)
                return not missing

            self.assertTrue(wait_for(has_all), missing)

    def test_a_new_subscriber_ends_with_the_newest_text_whatever_way_the_others_take(self):
        ids = range(0x7650, 0x7690)
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for id in ids:
                there.publish(id, "stored", mode=1, zone=15)
            here.subscribe(ids[-1], zone=15)
            self.assertEqual(b"stored", here.receive().payload)
            for id in ids[:-1]:
                here.subscribe(id, zone=15)
                for text in ("newer", "newest"):
                    here.publish(id, text, mode=1, zone=15)
            last = {}
            while message := here.receive(seconds=2):
                last[message.id] = message.payload
            self.assertEqual(dict.fromkeys(ids[:-1], b"newest"), last)

    def test_a_job_that_is_published_before_an_unsubscription_is_done_once(self):
        stored, jobs = 0x76A0, 0x76A1
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for id in (stored, jobs):
                here.publish(id, "stored", mode=1, zone=15)
            there.subscribe(jobs, zone=15)
            self.assertEqual(b"stored", there.receive().payload)
            os.kill(master := daemon_of(NODES[0]), signal.SIGSTOP)  # it answers after all three commands
            self.assertTrue(wait_for(lambda: "State:\tT" in text(f"/proc/{master}/status")))
            there.subscribe(stored, mode=3, zone=15)
            there.publish(jobs, "job", zone=15)
            there.order("unsubscribe", stored, 15)
            os.kill(master, signal.SIGCONT)
            there.publish(jobs, "next", zone=15)
            self.assertEqual([b"job", b"next"], [text_after(there, b"stored") for _ in range(2)])

    def test_a_refused_publication_is_not_taken_for_a_loss(self):
        refusals = lambda: log(NODES[0]).count("Discarding publication")
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            holder = On(NODES[0], "publish", "0x7630", "1", "15", "id", "subscribe", "0x7631", "0", "15", "receive", "1",
                        "unpublish", "0x7630", "15")
            here.subscribe(0x7630, zone=15)
            self.assertEqual(b"id", here.receive().payload)
            here.subscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, mode=1, zone=15)
            known = refusals()
            there.publish(0x7630, "publisher", mode=2, zone=15)
            for mode in (1, 2):  # the second one is refused, because the publisher already has a text with another mode
                there.publish(0x7632, "both", mode, zone=15)
            self.assertTrue(wait_for(lambda: refusals() > known + 1))
            here.publish(0x7631, "withdraw", mode=1, zone=15)
            holder.end()
            # Neither the refused text nor a node list, which would make all nodes publish again.
            self.assertIsNone(here.receive(seconds=7))

    def test_the_newest_publication_wins_over_those_that_a_cut_link_delayed(self):
        ids = heard, unanswered, lost = 0x7640, 0x7641, 0x7642
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            there.subscribe(0x7643)
            for id in ids:
                here.subscribe(id, zone=15)
                there.subscribe(id, zone=15)
            there.publish(heard, "older", mode=1, zone=15)
            self.assertEqual([b"older"] * 2, [here.receive().payload, there.receive().payload])
            resumed = lambda: log(NODES[0]).count("Node 0x1021 synchronized")
            with cut_off("1021"):
                there.publish(unanswered, "older", mode=1, zone=15)
                self.assertEqual(b"older", here.receive().payload)
                with cut_off("1011"):
                    there.publish(lost, "older", mode=1, zone=15)
                    there.publish(0x7643, "handled")
                    self.assertEqual(b"handled", there.receive().payload)
                    for id in ids:
                        here.publish(id, "newer", mode=1, zone=15)
                    known = resumed()
            self.assertTrue(wait_for(lambda: resumed() > known))

        def kept(node, id):
            with Courier(f"{node}/enter") as late:
                late.subscribe(id, zone=15)
                return late.receive().payload

        for node in NODES:  # the server writes the log line before it forwards the texts
            for id in ids:
                self.assertTrue(wait_for(lambda: kept(node, id) == b"newer", 10), (node, hex(id)))

    def test_after_an_outage_all_hold_the_same_text_of_two_publishers(self):
        id = 0x7610
        with Courier(f"{NODES[0]}/enter") as here, Courier(f"{NODES[1]}/enter") as there:
            for courier in (here, there):
                courier.subscribe(id, zone=15)
            here.publish(id, "before", mode=1, zone=15)
            self.assertEqual([b"before"] * 2, [here.receive().payload, there.receive().payload])
            missed = lambda: log(NODES[1]).count("has stopped answering")
            known = missed()
            with cut_off("1011"):
                self.assertTrue(wait_for(lambda: missed() > known, 60))
                there.publish(id, "alone", mode=1, zone=15)
                self.assertEqual(b"alone", text_after(there, b"before"))
                here.publish(id, "later", mode=1, zone=15)
                self.assertEqual(b"later", text_after(here, b"before"))
            self.assertEqual(b"later", there.receive().payload)
            for node in NODES:
                new = On(node, "online", "subscribe", hex(id), "0", "15", "receive", "1")
                self.assertEqual((["1", "1", "later"], 0), new.end())
            for courier in (here, there):  # the text may arrive again after the connection is renewed
                while again := courier.receive(seconds=0):
                    self.assertEqual(b"later", again.payload)

    def test_a_master_that_stalls_keeps_its_connections_and_one_that_died_is_given_up(self):
        listener = On(NODES[0], "online", "subscribe", "0x7300", "0", "15", "receive", "3")
        On(NODES[1], "online", "publish", "0x7300", "1", "15", "kept").end()
        self.assertEqual(("1 1", "kept"), (listener.line(), listener.line()))
        os.kill(daemon_of(NODES[0]), signal.SIGSTOP)
        time.sleep(7.5)  # the stall itself
        On(NODES[1], "publish", "0x7300", "0", "15", "during").end()
        os.kill(daemon_of(NODES[0]), signal.SIGCONT)
        On(NODES[1], "online", "publish", "0x7300", "0", "15", "after").end()
        self.assertEqual((["during", "after"], 0), listener.end())
        missed = lambda: log(NODES[1]).count("has stopped answering")
        before, complaints = missed(), lambda: log(NODES[1]).count("msgId=0x8d5")
        logged = complaints()

        def calls():  # counts the dropped messages to the server
            return ask("dropped -c", [f"{NODES[1]}/enter"]).count("0x08d5")

        def meanwhile():
            self.assertTrue(wait_for(lambda: missed() > before, 20))
            known = calls()
            self.assertTrue(wait_for(lambda: calls() >= known + 3, 30))
            self.assertLess(complaints(), logged + 3)  # one line, which log() may find twice

        restart(NODES[0], meanwhile)

    def test_a_master_that_is_silent_for_half_a_minute_is_given_up(self):
        On(NODES[1], "online").end()
        missed = lambda: log(NODES[1]).count("has stopped answering")
        before, master = missed(), daemon_of(NODES[0])
        os.kill(master, signal.SIGSTOP)
        On(NODES[1], "publish", "0x7500", "1", "15", "older").end()  # the master reads it after SIGCONT
        try:
            self.assertTrue(wait_for(lambda: missed() > before, 90))
            here = On(NODES[1], "subscribe", "0x7500", "0", "15", "publish", "0x7500", "1", "15", "alone", "receive", "2")
            self.assertEqual((["older", "alone"], 0), here.end())
        finally:
            os.kill(master, signal.SIGCONT)
        On(NODES[1], "online").end()
        there = On(NODES[0], "online", "subscribe", "0x7500", "0", "15", "receive", "1")
        self.assertEqual((["1", "1", "alone"], 0), there.end())

    def test_what_is_kept_for_one_receiver_is_not_given_to_an_ended_process(self):
        for id, dead, taker in (("0x7400", NODES[1], NODES[0]), ("0x7401", NODES[0], NODES[1])):
            victim = On(dead, "online", "subscribe", id, "0", "15", "publish", id, "0", "15", "booked", "receive", "1")
            self.assertEqual(("1 1", "booked"), (victim.line(), victim.line()))
            victim.end()  # without unsubscribing
            On(NODES[0], "online", "publish", id, "3", "15", "prize").end()
            self.assertEqual((["1", "1", "prize"], 0), On(taker, "online", "subscribe", id, "0", "15", "receive", "1").end())

    def test_a_node_that_is_off_receives_nothing_and_sends_no_answers(self):
        victim = On(NODES[1], "online", "subscribe", "0x7700", "0", "15", "publish", "0x7701", "1", "15", "stored",
                    "subscribe", "0x7701", "2", "15", "receive", "1")
        self.assertEqual((["1", "1", "stored"], 0), victim.end())

        def meanwhile():
            here = On(NODES[0], "subscribe", "0x7701", "3", "15", "publish", "0x7700", "3", "15", "prize", "subscribe",
                      "0x7700", "2", "15", "receive", "1", "publish", "0x7701", "0", "15", "first", "receive", "1")
            self.assertEqual((["prize", "first"], 0), here.end())

        restart(NODES[1], meanwhile)

    def test_a_notice_from_the_other_node_contains_its_byte_order(self):
        core = 0x1021, b"thing", 99, 6, 1700000000, b"/cores", 1
        for id, crashed, order, other, other_order in (
                (AAERROR_CORE_DUMP_STARTED_IND_MSG, NODES[0], "=", NODES[1], OTHER_ORDER),
                (AAERROR_CORE_DUMP_COMPLETED_IND_MSG, NODES[1], OTHER_ORDER, NODES[0], "=")):
            record = struct.pack(f"{order}H2xI256sIII256sI", id, *core)
            subprocess.run([f"{crashed}/enter", sys.executable, "-c", TELL_OF_CORE, record.hex()], check=True)
            with Courier(f"{other}/enter") as courier:
                courier.subscribe(id, zone=15)
                notice = courier.receive()
                order = {0: other_order, 2: ">", 3: "<"}[notice.apf]
                self.assertEqual(struct.pack(f"{order}I256sIII256sI", *core), notice.payload)

    def test_every_node_prints_what_the_server_knows(self):
        for node in ("0x1011", "0x1021"):
            for option, expected in (("-nlx", r"\d\. 0x1021 .* OK\r\n"), ("-sl", r"Node 0x1021\r\n-+\r\n  pub: customer=0x1021"),
                                     ("-si", r"start: 0d 00:[^$]*\nMax processing=.* apf=0x0 time=20\d\d-")):
                self.assertTrue(wait_for(lambda: re.search(expected, ask(f"mb {option}#{node}")), 20), (node, option))


run(nodes=2)
