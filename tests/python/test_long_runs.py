"""Runs with the interpreter lock released: how Ctrl-C, the user's own exceptions and the program's end stop them."""

import contextlib
import resource
import signal
import subprocess
import sys
import time

import pytest
from helpers import SLOW_TO_GO
from samples import CANDLES
from torvex import MonteCarloConfig, PaperWallet, Snapshot, load_spec

long_runs = pytest.importorskip("long_runs", reason="`make test` builds this module")


@pytest.mark.parametrize("signal_at, stepped", [(0, 4096), (4095, 4096), (4096, 8192), (8192, 10_000)])
def test_a_signal_ends_a_run_before_the_next_4096th_bar(signal_at, stepped):
    bars = []
    with pytest.raises(KeyboardInterrupt):
        long_runs.run(10_000, signal_at, bars)
    assert bars == [stepped]


def test_a_signal_ends_a_run_of_slow_bars_within_a_second():
    bars = []
    with pytest.raises(KeyboardInterrupt):
        long_runs.run(400, 3, bars, milliseconds=10)
    assert bars[0] < 100


def test_a_run_goes_on_after_an_earlier_one_was_stopped():
    bars = []
    long_runs.run(10_000, None, bars)
    assert bars == [10_000]


def test_a_signal_takes_the_place_of_what_a_sweep_ends_with():
    assert long_runs.sweep(signals=0) == 42
    with pytest.raises(KeyboardInterrupt):
        long_runs.sweep(signals=2)


@pytest.mark.parametrize(
    "method, repeats, options",
    [
        ("run_resumable", 5000, {}),
        ("warm_up", 5000, {}),
        ("evaluate", 5000, {}),
        ("evaluate", 1, {"montecarlo": MonteCarloConfig(permutations=1_000_000)}),
    ],
)
def test_a_signal_ends_the_run_of_a_document(method, repeats, options):
    def days():
        yield from [Snapshot({"BTC": candle}) for candle in CANDLES] * repeats
        signal.setitimer(signal.ITIMER_REAL, 0.05)  # the run begins now

    wallet = PaperWallet(1000.0)
    before = wallet.snapshot_state()
    handler = signal.signal(signal.SIGALRM, signal.default_int_handler)
    try:
        with pytest.raises(KeyboardInterrupt):
            getattr(load_spec("!ma_crossover {root: BTC, fast: 3, slow: 9}"), method)(wallet, days(), **options)
    finally:
        signal.signal(signal.SIGALRM, handler)
    # A part of a run can be asked for again. An evaluation may have traded.
    assert method == "evaluate" or wallet.snapshot_state() == before


def test_a_signal_that_comes_late_leaves_the_wallet_as_it_was():
    """What the call would return is lost then, so nothing may have been traded."""
    rule, days = load_spec("!ma_crossover {root: BTC, fast: 3, slow: 9}"), [{"BTC": candle} for candle in CANDLES] * 100
    start = time.monotonic()
    rule.run_resumable(PaperWallet(1000.0), days)
    whole, lost = time.monotonic() - start, 0
    before = PaperWallet(1000.0).snapshot_state()
    handler = signal.signal(signal.SIGALRM, signal.default_int_handler)
    try:
        for part in range(40):
            wallet, answer = PaperWallet(1000.0), None
            with contextlib.suppress(KeyboardInterrupt):
                signal.setitimer(signal.ITIMER_REAL, whole * (0.5 + part / 80))
                answer = rule.run_resumable(wallet, days)
                signal.setitimer(signal.ITIMER_REAL, 0)
            lost += not answer and wallet.snapshot_state() != before
    finally:
        signal.signal(signal.SIGALRM, handler)
    assert lost <= 1  # Python itself takes a microsecond to pass on what is returned


def test_an_exception_of_the_user_is_the_cause_of_the_stop():
    with pytest.raises(ValueError) as caught:
        long_runs.call_back(lambda: 1 / 0)
    assert str(caught.value) == "factory raised for symbol 'BTC': ZeroDivisionError: division by zero"
    assert isinstance(caught.value.__cause__, ZeroDivisionError)
    with pytest.raises(SystemExit):
        long_runs.call_back(sys.exit)


RULE_AND_DAYS = """
import threading, time, torvex
rule = "!ma_crossover {root: BTC, fast: !param {key: FAST, default: 3}, slow: !param {key: SLOW, default: 50}}"
days = [{"BTC": torvex.Candle(day % 91 + 1, 100, 1, day % 91 + 1, 5)} for day in range(5000)]
def optimize(**grid): return torvex.optimize(rule, days, grid=[grid])
def evaluate(**wanted): return torvex.load_spec(rule).evaluate(torvex.PaperWallet(1000.0), days, **wanted)
"""


def run_script(script, **options):
    environment = {"PYTHONPATH": ":".join(sys.path)}
    return subprocess.run([sys.executable, "-c", script], env=environment, timeout=20, **options)


@pytest.mark.parametrize(
    "work",
    [
        "optimize(FAST='2..40', SLOW='50..1000')",
        "evaluate(montecarlo=torvex.MonteCarloConfig(permutations=1_000_000))",
    ],
)
def test_the_program_can_end_while_a_daemon_thread_works(work):
    service = f"""
threading.Thread(target=lambda: {work}, daemon=True).start()
time.sleep(0.3)
"""
    assert run_script(SLOW_TO_GO + RULE_AND_DAYS + service).returncode == 0


def test_work_goes_on_where_the_system_gives_no_more_threads():
    def give_none():
        """Nowhere is room for a stack of this size."""
        resource.setrlimit(resource.RLIMIT_STACK, (1 << 47, resource.RLIM_INFINITY))

    script = RULE_AND_DAYS + "print(len(optimize(FAST=[2, 3])), len(evaluate(windowed=50)['windowed']))"
    assert run_script(script, preexec_fn=give_none, stdout=subprocess.PIPE).stdout == b"2 100\n"


@pytest.mark.parametrize(
    "work",
    [
        "long_runs.sleep(200)",
        "long_runs.call_back(wait)",
        "torvex.identity().update(Waits())",
        "torvex.MultiAssetStrategy().long_on(Waits())",  # it is dropped at once
        "torvex.MultiAssetStrategy().long_on(wait).run(torvex.PaperWallet(1000.0), days[:1])",
    ],
)
def test_the_program_can_end_before_a_daemon_thread_has_the_lock_again(work):
    script = f"""
import long_runs
def wait(*_, sleep=time.sleep): sleep(0.2)
class Waits: __float__ = __call__ = __del__ = wait
threading.Thread(target=lambda: {work}, daemon=True).start()
time.sleep(0.05)
"""
    assert run_script(SLOW_TO_GO + RULE_AND_DAYS + script).returncode == 0


def test_the_program_can_end_before_a_run_on_a_daemon_thread():
    script = """
import long_runs, threading, time
class SlowToGo:
    def __del__(self, sleep=time.sleep): sleep(0.3)
last = SlowToGo()
threading.Thread(target=long_runs.sleep, args=(150,), daemon=True).start()
"""
    assert run_script(script).returncode == 0


def test_a_process_can_fork_while_another_thread_makes_the_first_request():
    script = """
import os, threading, time, torvex
def ask():
    try: torvex.Binance("http://127.0.0.1:9").tickers()
    except torvex.FetchError: pass
threading.Thread(target=ask).start()
time.sleep(0.002)
if (child := os.fork()) == 0:
    ask()
    os._exit(0)
os.waitpid(child, 0)
"""
    run_script(script, check=True)  # or it waits for ever
