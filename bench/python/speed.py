"""Speed as Python sees it, as ratios: the same work done by torvex and by a peer, in turns in one process.

    python speed.py LIBRARY      the library runs the engine alone, without Python around it (runs.cpp)
"""

import ctypes
import math
import re
import sys
import warnings

import numpy
import pandas
import ratio
import torvex
from ratio import compare

warnings.simplefilter("ignore")  # runs of a single bar are odd on purpose

ROWS = 1_000_000
CALLS = 100_000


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
        compare(name, 1.2, ROWS, lambda: indicator.feed(columns), lambda: engine.run(*arguments))


def feeds_against_pandas(columns):
    frame = pandas.DataFrame(columns)
    close = frame["close"]
    peers = {
        "sma": (3, lambda: close.rolling(20).mean()),
        "ema": (2, lambda: close.ewm(span=20, adjust=False).mean()),
        "stddev": (3, lambda: close.rolling(20).std()),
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


def sharpe_against_numpy():
    returns = numpy.random.default_rng(1).normal(0.0005, 0.01, ROWS)
    sharpe = lambda: torvex.metrics.sharpe(returns, 0.02, 252)
    compare("sharpe", 4, ROWS, sharpe, lambda: (returns.mean(), returns.std()))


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


def short_frames_against_pandas():
    """Of some years of days, where to find the columns and the dates takes most of the time."""
    frame = pandas.DataFrame(random_walk(2500), pandas.date_range("2016-01-01", periods=2500))
    average = torvex.sma(CLOSE, 20)

    def feed():
        average.reset()
        average.feed(frame)

    def average_by_pandas(days=20):
        columns = {name: frame[name].to_numpy() for name in frame}
        return pandas.Series(columns["close"], frame.index).rolling(days).mean()

    compare("a feed", 1, len(frame), feed, average_by_pandas)
    compare("a run", 1.1, len(frame), lambda: run(frame), lambda: average_by_pandas(50) > average_by_pandas(200))


def basket_against_its_python():
    """As a document and as built in Python: over many bars, and over one, which is all about making the rules."""
    symbols, walk = [f"S{number}" for number in range(500)], random_walk(700)
    candles = [torvex.Candle(*row) for row in zip(*walk.values())]
    bars = [torvex.Snapshot(dict(zip(symbols, candles[row:]))) for row in range(200)]
    written = torvex.load_spec(
        "{selection: !top_bottom {longs: 20, shorts: 20}, score: !roc {period: 20}, sizing: 0.02, rebalance_on: !every 5}"
    )
    built = torvex.BasketStrategy().scored_by(lambda symbol: torvex.close(torvex.pick(symbol)).roc(20))
    built = built.sized_by(lambda symbol: torvex.value(0.02)).top_bottom(20, 20).rebalance_on(torvex.every(5))
    for name, part in {"its bars": bars, "its start": bars[:1]}.items():
        runs = [lambda rules=rules: rules.run(torvex.PaperWallet(10_000.0), part) for rules in (written, built)]
        compare(name, 1.2, len(symbols) * len(part), *runs)


def kilobytes(of):
    with open("/proc/self/status") as status:
        return int(re.search(rf"{of}:\s+(\d+)", status.read())[1])


def highest(call):
    """The highest resident memory during a call, in MB."""
    with open("/proc/self/clear_refs", "w") as peak:
        peak.write("5")  # starts the highest anew
    before = kilobytes("VmRSS")
    call()
    return (kilobytes("VmHWM") - before) / 1024


def memory():
    """Beside what the output takes."""
    columns = random_walk(8 * ROWS)
    calls = {
        "sma": (1, INDICATORS["sma"].feed),
        "macd": (3, INDICATORS["macd"].feed),
        "a run, with its equity curve": (1, run),
    }
    for name, (lines, call) in calls.items():
        call(random_walk(1000))
        ratio.report(name, 1.02, highest(lambda: call(columns)), lines * 8 * ROWS * 8 / 2**20, "MB")


def memory_of_a_sweep():
    """Of 100,000 points with all their metrics, as a share of 100 MB."""
    crossing = "!ma_crossover {root: GOLD, fast: !param FAST, slow: !param SLOW}"
    days = [{"GOLD": torvex.Candle(*[100.0 + day % 3] * 5)} for day in range(10)]
    grid = [{"FAST": "1..200", "SLOW": "201..700"}]
    taken = highest(lambda: torvex.optimize(crossing, days, grid=grid, best_by="sharpe", smooth="gaussian:20"))
    ratio.report("a sweep of 100,000 points", 1.0, taken, 100, "MB")


if __name__ == "__main__":
    columns, engine = random_walk(ROWS), ctypes.CDLL(sys.argv[1])
    print("how many times as long a feed takes as the engine alone")
    feeds_against_the_engine(columns, engine)
    print("as pandas")
    feeds_against_pandas(columns)
    print("how many times as long an update takes as math.sqrt")
    update_against_a_function()
    print("how many times as long a metric takes as numpy's mean and std")
    sharpe_against_numpy()
    print("how many times as long a run of a strategy takes as the engine alone")
    run_against_the_engine(columns, engine)
    print("how many times as long a short frame takes as pandas takes for its averages")
    short_frames_against_pandas()
    print("how many times as long a basket of 500 symbols takes as a document as in Python")
    basket_against_its_python()
    print("how many times as much memory a call takes as its output")
    memory()
    print("how much of 100 MB a sweep takes")
    memory_of_a_sweep()
    sys.exit(ratio.over_the_limit > 0)
