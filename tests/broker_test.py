"""The message broker between applications of a real node."""
import os, signal, unittest

from support.courier import LOCAL, Courier, dialogue
from support.node import Application, log, run, wait_for


class Broker(unittest.TestCase):
    def comes_and_goes(self):
        application = Application("broker", "online")
        self.assertEqual((["1", "1"], 0), application.end())
        return wait_for(lambda: f"Removed EE ( pid = {application.pid}" in log(), 5)

    def test_the_global_zone_works_on_a_single_node(self):
        # Several attempts: on a busy machine, an application may end before the daemon has registered it.
        self.assertTrue(any(self.comes_and_goes() for _ in range(10)))
        self.assertNotIn("doesn't exist", log())  # the daemon must not complain about the application's ended threads

    def test_publications_reach_other_applications_in_both_zones(self):
        for zone in ("1", "15"):
            id = "0x70" + zone
            publisher = Application("broker", "online", "publish", id, "2", zone, "kept", "stay")
            self.assertEqual(("1 1", "ready"), (publisher.line(), publisher.line()))
            subscriber = Application("broker", "online", "subscribe", id, "0", zone, "receive", "2")
            self.assertEqual(("1 1", "kept"), (subscriber.line(), subscriber.line()))
            second = Application("broker", "online", "publish", id, "2", zone, "new")
            self.assertEqual((["new"], 0), subscriber.end())
            self.assertEqual(0, second.end()[1])
            os.kill(publisher.pid, signal.SIGTERM)
            publisher.end()

    def test_more_is_kept_than_the_pool_has_room_for(self):
        ids, text = range(0x7100, 0x7150), "x" * 60000
        with Courier() as publisher, Courier() as late, Courier() as halted:
            for id in ids:
                halted.subscribe(id)
            os.kill(halted.process.pid, signal.SIGSTOP)
            for id in ids:
                publisher.publish(id, text, mode=1)
            for id in ids:
                late.subscribe(id)
            os.kill(halted.process.pid, signal.SIGCONT)
            for subscriber in (late, halted):
                self.assertEqual(set(ids), {subscriber.receive().id for _ in ids})

    def test_many_that_subscribe_before_they_read_leave_room_in_the_pool(self):
        ids = range(0x7200, 0x7240)
        with Courier() as publisher:
            for id in ids:
                publisher.publish(id, "x" * 16000, mode=1)
            late = [dialogue(self, Courier) for _ in range(12)]
            for subscriber in late:
                for id in ids:
                    subscriber.subscribe(id)
            for subscriber in late:
                self.assertEqual(set(ids), {subscriber.receive().id for _ in ids})

    def test_what_waits_for_a_killed_subscriber_does_not_reach_the_next_owner_of_its_address(self):
        with Courier() as publisher, Courier() as next:
            killed = Courier()
            killed.order("own", 0x777)
            killed.subscribe(0x7400)
            os.kill(killed.process.pid, signal.SIGSTOP)
            for _ in range(200):  # several times the pool
                publisher.publish(0x7400, "x" * 60000)
            killed.kill()
            publisher.publish(0x7401, "new", mode=1)
            next.order("own", 0x777)
            next.subscribe(0x7400)
            next.subscribe(0x7401)
            self.assertEqual(b"new", next.receive().payload)

    def test_a_job_waits_for_the_next_worker_if_the_only_one_was_just_killed(self):
        Application("broker", "online").end()
        with Courier() as next:
            for zone in 1, 15:
                killed, id = Courier(), 0x7500 + zone
                killed.subscribe(id, zone=zone)
                killed.publish(id, "subscribed", zone=zone)
                self.assertEqual(b"subscribed", killed.receive().payload)
                killed.kill()
                next.publish(id, "job", mode=3, zone=zone)
                next.subscribe(id, zone=zone)
                self.assertEqual(b"job", next.receive().payload)

    def test_a_new_process_keeps_publications_of_former_owners_of_its_addresses(self):
        ids = range(0x7300, 0x7380)
        with Courier() as publisher:
            for number, id in enumerate(ids):
                publisher.order("pose", LOCAL | 0x1701 + number)
                publisher.publish(id, "kept", mode=1)
            with Courier() as late:
                for id in ids:
                    late.subscribe(id)
                self.assertEqual(set(ids), {late.receive().id for _ in ids})


run()
