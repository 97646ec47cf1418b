"""Wherever memory runs out, a call fails like any other, and the process goes on."""

import ctypes
import itertools
import os
import pathlib
import subprocess
import sys

import pytest
import torvex
from samples import FRAME
from torvex import BasketStrategy, MultiAssetStrategy, PairsStrategy, PaperWallet, Strategy, check_spec, close, every, load_spec, pick, sma

RISES = "{enter: !gt {lhs: close, rhs: !sma {period: 3}}, stop_loss: !mul {lhs: entry, rhs: 0.9}}"
BARS = [{"A": torvex.Candle(*row)} for row in FRAME[["open", "high", "low", "close", "volume"]].head(9).to_numpy().tolist()]
CHANCE = torvex.MonteCarloConfig(permutations=2, metrics=["total_pct"])
CALLS = [
    lambda: Strategy("A").long_on(close() > sma(close(), 3)).run(PaperWallet(1000.0), FRAME.head(9)),
    lambda: PairsStrategy("A", "B").on(close(pick("A")) > close(pick("B"))),
    lambda: BasketStrategy().top_bottom(1, 1).rebalance_on(every(5)),
    lambda: MultiAssetStrategy().long_on(lambda symbol: close(pick(symbol)) > 1).run_resumable(PaperWallet(1000.0), BARS),
    lambda: load_spec(f"{{root: A, long: {RISES}}}").run(PaperWallet(1000.0), BARS),
    lambda: check_spec(f"{{children: [{{strategy: {{short: {RISES}}}}}]}}"),
    lambda: load_spec(f"{{root: A, long: {RISES}}}").evaluate(PaperWallet(1000.0), BARS, montecarlo=CHANCE),
]


def fail_everywhere():
    """Makes each call again and again: its first allocation fails, then its second, until none is left to fail."""
    memory = ctypes.CDLL(os.environ["LD_PRELOAD"])
    for call in CALLS:
        memory.fail_at(0)
        whole = call()
        for allocation in itertools.count(1):
            memory.fail_at(allocation)
            try:
                found = call()
            except Exception:
                assert memory.has_failed()
            else:
                assert not isinstance(whole, dict) or found == whole  # nothing is left out without a word
            if not memory.has_failed():
                break
        assert allocation > 10
    memory.fail_at(0)
    print("all calls were made")


def test_memory_may_run_out_anywhere():
    library = pathlib.Path(torvex.__file__).with_name("failing_memory.so")
    if not library.exists():
        pytest.skip("`make test` builds this library")
    # What is freed is overwritten, so that a second use of it shows.
    environment = {"LD_PRELOAD": str(library), "PYTHONPATH": os.pathsep.join(sys.path), "MALLOC_PERTURB_": "165"}
    script = "import test_out_of_memory; test_out_of_memory.fail_everywhere()"
    ended = subprocess.run([sys.executable, "-c", script], env=environment, capture_output=True, text=True, timeout=60)
    assert (ended.returncode, ended.stdout) == (0, "all calls were made\n"), ended.stderr
