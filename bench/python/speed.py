"""Speed as Python sees it, as ratios: the same work done by torvex and by a peer, in turns in one process.

    python speed.py LIBRARY      the library runs the engine alone, without Python around it (runs.cpp)
"""

import ctypes
import math
import re
import sys
import time

import numpy
import pandas
import torvex

ROWS = 1_000_000
CALLS = 100_000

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

    # Time on processors, and the fastest of several turns: other processes may use the machine meanwhile.
    turns = [(nanoseconds(ours), nanoseconds(peer)) for _ in range(25)]
    report(name, limit, *map(min, zip(*turns)), "ns")


def random_walk(rows):
    """Bars of float64, each of which opens where the last one closed."""
    random = numpy.random.default_rng(1)
    close = 1000 + random.normal(0, 0.1, rows).cumsum()
    open = numpy.concatenate([[1000.0], close[:-1]])
    room = random.uniform(0, 0.1, rows)
    high, low = numpy.maximum(open, close) + room, numpy.minimum(open, close) - room
    return {"open": open, "high": high, "low": low, "close": close, "volume": random.uniform(100, 200, rows)}


CLOSE = torvex.close()
INDICATORS = {
    "sma": torvex.sma(CLOSE, 20),
    "ema": torvex.ema(CLOSE, 20),
    "rsi": torvex.rsi(CLOSE),
    "atr": torvex.atr(),
    "stddev": torvex.stddev(CLOSE, 20),
    "macd": torvex.macd(CLOSE),
    "bollinger": torvex.bollinger(CLOSE),
}


def feeds_against_the_engine(columns, engine):
    bars, outputs = numpy.column_stack(list(columns.values())), numpy.empty((3, ROWS))
    addresses = [array.ctypes.data_as(ctypes.c_void_p) for array in (bars, outputs)]
    for name, indicator in INDICATORS.items():
        arguments = name.encode(), addresses[0], ctypes.c_size_t(ROWS), addresses[1]
        compare(name, 2.5, ROWS, lambda: indicator.feed(columns), lambda: engine.run(*arguments))


def feeds_against_pandas(columns):
    frame = pandas.DataFrame(columns)
    close = frame["close"]
    peers = {
        "sma": (5, lambda: close.rolling(20).mean()),
        "ema": (2, lambda: close.ewm(span=20, adjust=False).mean()),
        "stddev": (1.5, lambda: close.rolling(20).std()),
    }
    for name, (times_as_fast, peer) in peers.items():
        compare(name, 1 / times_as_fast, ROWS, lambda: INDICATORS[name].feed(frame), peer)


def update_against_a_function():
    """Both as a loop calls them, and the cost of the loop with each."""
    samples = [1.5] * CALLS

    def calls(function):
        def work():
            for sample in samples:
                function(sample)

        return work

    compare("update", 3, CALLS, calls(torvex.ema(torvex.identity(), 20).update), calls(math.sqrt))


FAST, SLOW = torvex.sma(CLOSE, 50), torvex.sma(CLOSE, 200)
RISES, FALLS = FAST.crosses_above(SLOW), FAST.crosses_below(SLOW)
CROSSING = torvex.Strategy("GOLD").long_on(RISES, FALLS).short_on(FALLS, RISES)


def run(columns):
    return CROSSING.run(torvex.PaperWallet(10_000.0), columns)


def run_against_the_engine(columns, engine):
    bars = numpy.column_stack(list(columns.values()))
    arguments = bars.ctypes.data_as(ctypes.c_void_p), ctypes.c_size_t(ROWS)
    assert engine.trade(*arguments) == len(run(columns).fills)
    compare("a crossing of two averages", 1.5, ROWS, lambda: run(columns), lambda: engine.trade(*arguments))


def memory():
    """The highest resident memory during a call, beside what its output takes."""

    def kilobytes(of):
        with open("/proc/self/status") as status:
            return int(re.search(rf"{of}:\s+(\d+)", status.read())[1])

    columns = random_walk(8 * ROWS)
    calls = {
        "sma": (1, INDICATORS["sma"].feed),
        "macd": (3, INDICATORS["macd"].feed),
        "a run, with its equity curve": (1, run),
    }
    for name, (lines, call) in calls.items():
        call(random_walk(1000))
        with open("/proc/self/clear_refs", "w") as peak:
            peak.write("5")  # starts the highest anew
        before = kilobytes("VmRSS")
        call(columns)
        report(name, 1.02, (kilobytes("VmHWM") - before) / 1024, lines * 8 * ROWS * 8 / 2**20, "MB")


if __name__ == "__main__":
    columns, engine = random_walk(ROWS), ctypes.CDLL(sys.argv[1])
    print("how many times as long a feed takes as the engine alone")
    feeds_against_the_engine(columns, engine)
    print("as pandas")
    feeds_against_pandas(columns)
    print("how many times as long an update takes as math.sqrt")
    update_against_a_function()
    print("how many times as long a run of a strategy takes as the engine alone")
    run_against_the_engine(columns, engine)
    print("how many times as much memory a call takes as its output")
    memory()
    sys.exit(over_the_limit > 0)
