"""torvex.montecarlo: the random orders behind a Monte Carlo pass, and its settings."""

import gc
import signal
import sys

import pytest
import torvex
from helpers import raises
from torvex import MonteCarloConfig
from torvex.montecarlo import resample_index_matrix, resample_indices

# From a plain implementation of the generator and the three schemes.
DRAWN = {
    ("stationary", 3.0): [1, 1, 2, 3, 4, 5, 2, 3, 4, 5],
    ("iid", 3.0): [1, 1, 1, 1, 2, 7, 0, 7, 0, 6],
    ("moving-block", 3.9): [1, 2, 3, 1, 2, 3, 1, 2, 3, 1],
}


@pytest.mark.parametrize("scheme, block", DRAWN)
def test_rows_depend_on_the_seed_alone(scheme, block):
    settings = {"scheme": scheme, "block": block, "seed": 7}
    assert resample_indices(10, **settings) == DRAWN[scheme, block]
    rows = resample_index_matrix(10, 3, **settings)
    assert rows[0] == DRAWN[scheme, block] != rows[1]
    assert resample_index_matrix(0, 3, **settings) == [[], [], []]


def test_blocks():
    n = 50
    (row,) = resample_index_matrix(n, 1, scheme="moving_block", block=1e30)
    assert row == [(row[0] + i) % n for i in range(n)]
    assert resample_indices(n, scheme="moving-block", block=float("nan")) == resample_indices(n, scheme="iid")


def test_refused_schemes():
    for scheme in ("IID", "moving block"):
        with raises(ValueError, f"unknown scheme `{scheme}` (expected iid | moving-block | stationary)"):
            resample_indices(5, scheme=scheme)
        with raises(ValueError, f"unknown scheme `{scheme}` (expected iid | moving-block | stationary)"):
            MonteCarloConfig(scheme=scheme, null="soon")
    with raises(ValueError, "unknown null `Rerun` (expected none | rerun)"):
        MonteCarloConfig(null="Rerun")
    with raises(TypeError, "Can't extract `str` to `Vec`", note="metrics"):
        MonteCarloConfig(metrics="sharpe")


def test_absurd_sizes_are_refused_at_once():
    for sizes in ((2**60, 1), (1, 2**60), (2**60, 0), (0, 2**60), (2**32, 2**32), (2**64 - 1, 2**64 - 1)):
        with pytest.raises(MemoryError):
            resample_index_matrix(*sizes)
    with pytest.raises(MemoryError):
        resample_indices(2**60)


@pytest.mark.parametrize("rows_of", [10, 10**8])
def test_a_signal_ends_long_rows_and_many_rows(rows_of):
    class Alarm(Exception):
        pass

    def ring(*_):
        raise Alarm

    gc.collect()  # an alarm that rings while something left over is cleared away would be lost
    before = signal.signal(signal.SIGALRM, ring)
    signal.setitimer(signal.ITIMER_REAL, 0.05)
    try:
        with pytest.raises(Alarm):
            resample_index_matrix(rows_of, 10**8 // rows_of)
    finally:
        signal.signal(signal.SIGALRM, before)


def test_settings():
    assert repr(MonteCarloConfig()) == (
        "MonteCarloConfig(permutations=1000, scheme=stationary(mean_block=10), seed=0, ci_level=0.95)"
    )
    config = MonteCarloConfig(permutations=5, scheme="moving-block", block=3.7, ci_level=1, metrics=["sharpe"])
    assert repr(config) == "MonteCarloConfig(permutations=5, scheme=moving_block(block=3), seed=0, ci_level=1)"


def test_submodules_can_be_imported():
    assert sys.modules["torvex.metrics"] is torvex.metrics and sys.modules["torvex.montecarlo"] is torvex.montecarlo
    assert torvex.__all__[-2:] == ["metrics", "montecarlo"]
