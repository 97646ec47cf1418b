"""Speed as a ratio: the same work done by torvex and by a peer, in turns in one process."""

import math
import time

over_the_limit = 0


def report(name, limit, ours, peer, unit):
    """Prints how many times as much `ours` is as `peer`, and whether that stays within the limit."""
    global over_the_limit
    ratio = ours / peer
    over_the_limit += ratio > limit
    mark = " OVER" if ratio > limit else "     "
    print(f"{name:44} {ratio:7.2f}  (at most {limit:5.2f}){mark}  {ours:8.2f} {unit} against {peer:8.2f}", flush=True)


def compare(name, limit, count, ours, peer):
    """`count` is the number of items that one call works through."""

    def nanoseconds(work):
        start = time.process_time_ns()
        work()
        return (time.process_time_ns() - start) / count

    # Time on processors, and the fastest of several turns: other processes may use the machine meanwhile. Some disturb
    # for seconds, so what seems too slow is given more time.
    best, turn, start = (math.inf, math.inf), 0, time.monotonic()
    while turn < 25 or (best[0] > limit * best[1] and time.monotonic() < start + 20):
        best = min(best[0], nanoseconds(ours)), min(best[1], nanoseconds(peer))
        turn += 1
    report(name, limit, *best, "ns")
