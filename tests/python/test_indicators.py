"""Indicators as Python callers build them: their values, how they combine, and what is refused."""

import inspect
import subprocess
import sys

import numpy
import pandas
import pytest
import torvex
from helpers import raises
from samples import FRAME, SCHEMA
from torvex import Atom, Candle, Frequency, OverlayInfo, Selector, Snapshot
from torvex import close, ema, high, identity, low, pick, sma, value, volume

BAR = Candle(1, 4, 0, 2, 10)
BARE = Atom(None, OverlayInfo(SCHEMA, [0.5, True, "calm"]), 0)  # an atom without a candle


# --- against pandas ---

CLOSE, HIGH, LOW, VOLUME = FRAME["close"], FRAME["high"], FRAME["low"], FRAME["volume"]
MEAN, DEVIATION = CLOSE.rolling(20).mean(), CLOSE.rolling(20).std(ddof=0)
MOVES, BEFORE = CLOSE.diff(), CLOSE.shift()
TRUE_RANGE = pandas.concat([HIGH - LOW, (HIGH - BEFORE).abs(), (LOW - BEFORE).abs()], axis=1).max(axis=1)
TYPICAL = (HIGH + LOW + CLOSE) / 3


def recursive(series, period):
    return series.ewm(span=period, adjust=False).mean()


def wilder(series, period):
    """The mean of the first `period` values, and then each later value with a weight of 1 / period."""
    seeded = series.dropna()[period - 1 :].copy()
    seeded.iloc[0] = series.dropna()[:period].mean()
    return seeded.ewm(alpha=1 / period, adjust=False).mean().reindex(series.index)


MACD = recursive(CLOSE, 12) - recursive(CLOSE, 26)
PANDAS = {
    "sma": (sma(close(), 20), MEAN),
    "ema": (ema(close(), 20), recursive(CLOSE, 20)),
    "rma": (torvex.rma(close(), 9), wilder(CLOSE, 9)),
    "wma": (torvex.wma(close(), 3), (CLOSE * 3 + CLOSE.shift(1) * 2 + CLOSE.shift(2)) / 6),
    "stddev": (torvex.stddev(close(), 20), DEVIATION),
    "zscore": (torvex.zscore(close(), 20), (CLOSE - MEAN) / DEVIATION),
    "percentile": (torvex.percentile(close(), 20, 0.8), CLOSE.rolling(20).quantile(0.8)),
    "correlation": (torvex.correlation(close(), volume(), 20), CLOSE.rolling(20).corr(VOLUME)),
    "rsi": (torvex.rsi(close()), 100 - 100 / (1 + wilder(MOVES.clip(lower=0), 14) / wilder(-MOVES.clip(upper=0), 14))),
    "atr": (torvex.atr(), wilder(TRUE_RANGE, 14)),
    "macd": (torvex.macd(close()).shared().macd(), MACD),
    "signal of macd": (torvex.macd(close()).shared().signal(), recursive(MACD, 9)),
    "bollinger": (torvex.bollinger(close()).shared().upper(), MEAN + 2 * DEVIATION),
    "donchian": (torvex.donchian(high(), low()).shared().lower(), LOW.rolling(20).min()),
    "vwap": (torvex.vwap(9), (VOLUME * TYPICAL).rolling(9).sum() / VOLUME.rolling(9).sum()),
    "obv": (torvex.obv(), (VOLUME * numpy.sign(MOVES).fillna(1)).cumsum()),
    "roc": (close().roc(5), CLOSE.pct_change(5) * 100),
}


@pytest.mark.parametrize("indicator, expected", PANDAS.values(), ids=PANDAS)
def test_against_pandas(indicator, expected):
    pandas.testing.assert_series_equal(indicator.feed(FRAME), expected, check_names=False, rtol=1e-9, atol=1e-9)


# --- operators ---


@pytest.mark.parametrize(
    "build, expected",
    [
        (lambda x: 1 - x, -1),
        (lambda x: 2**x, 4),
        (lambda x: numpy.float64(3) * x, 6),
        (lambda x: x / 0, None),
        (lambda x: abs(x - 5), 3),
        (lambda x: x.clamp(5, 1), 1),
        (lambda x: x.log(2), 1),
        (lambda x: x > 1, True),
        (lambda x: 3 < x, False),
        (lambda x: numpy.float64(3) < x, False),
        (lambda x: x.eq(2 + 1e-12), True),
        (lambda x: x.eq(2 + 1e-12, epsilon=0), False),
        (lambda x: x.ne(3, 1), False),
        (lambda x: x.gt(x.lag(1)), False),  # nothing to compare with yet
        (lambda x: ~x.gt(x.lag(1)), True),
        (lambda x: x.gt(x.lag(1)) | (x > 1), True),
    ],
)
def test_operators(build, expected):
    for source, sample in ((close(), BAR), (identity(), 2.0), (value(2), BAR), (close(pick("BTC")), {"BTC": BAR})):
        assert build(source).update(sample) == expected


def test_handles_are_equal_only_to_themselves():
    one, other = close(), close()
    assert one == one and one != other and one != 1.0 and not one == 1.0
    assert {one, other, one} == {other, one} and len({one, other}) == 2
    assert torvex.value_str("x") != "x"


def test_what_is_built_does_not_move_its_sources():
    source = sma(identity(), 2)
    source.update(1)
    built = source * 10
    assert (source.update(3), built.update(5), source.update(7)) == (2, 30, 5)
    source.reset()
    assert (source.value(), source.is_ready(), built.value()) == (None, False, 30)
    # A bare leaf is started afresh, any other chain goes on where it stands.
    leaf = close()
    leaf.update(BAR)
    assert leaf.unstable().value() is None and sma(leaf, 1).value() is None
    assert built.unstable().value() == 30


def test_readiness():
    average = ema(sma(close(), 5), 9)
    assert (average.warm_up_bars(), average.stable_bars()) == (5, 5 + average.unstable_bars())
    assert average.unstable_bars() > 0 == average.unstable().unstable_bars()
    assert torvex.resample(4, sma(close(), 20)).warm_up_bars() == 23
    assert (average > 1).changed().warm_up_bars() == 6
    assert [value(1).is_ready(), value(1).stable_bars(), torvex.never().warm_up_bars()] == [True, 0, 0]


def test_reprs():
    average = sma(identity(), 1)
    assert repr(average) == "Indicator(value=None)"
    average.update(1e21)
    assert repr(average) == "Indicator(value=1000000000000000000000)"
    assert repr(average > 1) == "Signal(value=false)"
    assert repr(torvex.value_str('a"b')) == r'StrSource(value="a\"b")'
    assert repr(pick("BTC")) == "AtomSource(root=snapshot)"
    assert repr(torvex.dmi()) == 'MultiIndicator(fields=["plus_di", "minus_di"])'
    assert repr(torvex.dmi().shared()) == 'SharedMultiIndicator(fields=["plus_di", "minus_di"])'


def test_documentation():
    assert str(inspect.signature(torvex.macd)) == "(source, fast_period=12, slow_period=26, signal_period=9)"
    assert str(inspect.signature(pick)) == "(symbol=None, freq=None, *, stream=None)"
    assert str(inspect.signature(torvex.Indicator.lag)) == "(self, /, period=1)"


def test_the_first_calls_can_come_from_several_threads_at_once():
    script = """
import sys, threading, torvex
sys.setswitchinterval(1e-6)
start = threading.Barrier(8)
def build():
    start.wait()
    torvex.rsi(torvex.close()), torvex.adx(), torvex.sar(), torvex.PaperWallet(1)
threads = [threading.Thread(target=build) for _ in range(8)]
for thread in threads: thread.start()
for thread in threads: thread.join()
"""
    subprocess.run([sys.executable, "-c", script], env={"PYTHONPATH": ":".join(sys.path)}, timeout=20, check=True)


# --- samples ---


def test_a_bar_without_a_candle_steps_no_chain_over_candles():
    average, rising, range_ = sma(close(), 2), close() > close().lag(1), torvex.dmi(1)
    for sample, expected in ((BAR, (None, False)), (BARE, (None, False)), (Candle(1, 1, 1, 4, 1), (3, True))):
        assert (average.update(sample), rising.update(sample)) == expected
    assert average.update(BARE) is None and average.value() == 3
    assert range_.update(BAR) is range_.update(BARE) is None
    assert range_.update(BAR).keys() == {"plus_di", "minus_di"}
    # One that reads other parts of the atom is stepped, and its candle side has nothing.
    funding = torvex.get(SCHEMA, "funding")
    assert (funding.update(BARE), (funding + close()).update(BARE), funding.update(BAR)) == (0.5, None, None)
    assert (funding + close()).update(Atom(BAR, BARE.overlays)) == 2.5


CANDLES_WANTED = "this indicator consumes candles; pass a Candle. (For a value-series indicator, root it at identity()"


@pytest.mark.parametrize(
    "handle, sample, text",
    [
        (close(), 3.0, CANDLES_WANTED),
        (value(3), 3.0, CANDLES_WANTED),
        (torvex.value_str("x"), 3.0, CANDLES_WANTED),
        (torvex.keltner(close()), None, CANDLES_WANTED),
        (identity(), "1.5", "this indicator consumes a value stream; pass a float"),
        (identity() > 1, BAR, "this indicator consumes a value stream; pass a float"),
        (close(pick()), BAR, "this indicator consumes a Snapshot; pass a Snapshot or a dict[str, Atom|Candle]"),
        (close(pick()), {1: 1.0}, CANDLES_WANTED),
        (pick(), {1: BAR}, "Snapshot keys must be a Selector, a str (symbol), a Frequency, or a (symbol, "),
    ],
)
def test_refused_samples(handle, sample, text):
    with raises(TypeError, text):
        handle.update(sample)


def test_pick():
    six, seven = Candle(6, 6, 6, 6, 6), Candle(7, 7, 7, 7, 7)
    snapshot = Snapshot({("BTC", "1h"): BAR, ("BTC", "60m"): six, ("ETH", " x "): seven})
    for picked, expected in (
        (pick("BTC"), 2),
        (pick("BTC", "60m"), 6),
        (pick("BTC", " 1h "), 2),
        (pick(stream=" x "), 7),
        (pick(freq=Frequency("1h")), 2),
        (pick(Selector("ETH")), 7),
        (pick(("BTC", "60m")), 6),
        (pick(stream="x"), None),
        (pick("SOL"), None),
    ):
        assert close(picked).update(snapshot) == expected
    assert picked.value() is None and repr(pick("ETH").update(snapshot)) == repr(Atom(seven))
    for handle in (close(pick()), torvex.atr_risk(0.01, 2)):
        with raises(ValueError, "this bar carries 3 priceable series"):
            handle.update(snapshot)


# --- signals and lines ---


def test_signals_read_false_without_a_value():
    known = identity() > 0  # always true below
    unknown = identity().gt(identity().lag(3))
    for build, expected in (
        (lambda: unknown | known, [True] * 4),
        (lambda: unknown & known, [False, False, False, True]),
        (lambda: unknown ^ known, [True, True, True, False]),
        (lambda: ~unknown, [True, True, True, False]),
        (lambda: unknown.changed(), [False, False, False, True]),
        (lambda: known.changed(), [False] * 4),
        (lambda: torvex.latch(unknown), [False, False, False, True]),
        (lambda: torvex.if_else(unknown, value(1) * identity(), identity() * 0), [0, 0, 0, 4]),
        (lambda: torvex.bars_since(unknown), [None, None, None, 0]),
    ):
        signal = build()
        assert [signal.update(x) for x in (1, 2, 3, 4)] == expected


def test_lines_share_one_indicator():
    alone = torvex.macd(identity())
    shared = alone.shared()
    line, signal = shared.line(), shared["signal"]
    for x in (1, 5, 2, 8):
        lines = alone.update(x)
        assert (line.update(x), signal.update(x)) == (lines["macd"], lines["signal"])
    assert list(shared) == shared.names() == ["macd", "signal", "histogram"] and len(shared) == 3
    assert "signal" in shared and "upper" not in shared
    signal.reset()
    assert line.update(9) == 0  # every line starts again

    for call in (shared.upper, lambda: shared["upper"], lambda: shared.component("upper")):
        with raises(ValueError, 'component `upper` not found on this multi-output (available: ["macd", "signal", "hi'):
            call()
    for call in (lambda: 1 in shared, lambda: shared[1], lambda: shared.component(1)):
        with raises(TypeError, "'int' object is not an instance of 'str'", note="name"):
            call()


# --- refused arguments ---

NOT_COMBINED = "cannot combine indicators rooted in different domains — both operands must be rooted in the same"
NO_OPERAND = "expected a torvex Indicator or a number"
BARS_NEEDED = "this indicator reads OHLC bars internally, so its source must be candle-rooted (e.g. close())"
BASE = "base must be a finite positive number distinct from 1.0, got"
ZERO = "period must be greater than 0"
UNKNOWN_KEY = 'unknown overlay key "nope". Registered columns: funding, halted, venue'
WRONG_TYPE = 'overlay column "halted" has type Bool, expected Real'


# Arguments are converted in their order, and only then are their values looked at.
@pytest.mark.parametrize(
    "call, error, text, note",
    [
        (lambda: sma(close()), TypeError, "sma() missing 1 required positional argument: 'period'", None),
        (lambda: sma(5, close()), TypeError, "'int' object is not an instance of 'Indicator'", "source"),
        (lambda: sma(None, 0), TypeError, "'None' is not an instance of 'Indicator'", "source"),
        (lambda: sma(pick(), 5), TypeError, "'AtomSource' object is not an instance of 'Indicator'", "source"),
        (lambda: sma(close(), 2.5), TypeError, "'float' object cannot be interpreted as an integer", "period"),
        (lambda: sma(close(), -1), OverflowError, "can't convert negative int to unsigned", "period"),
        (lambda: sma(close(), False), ValueError, ZERO, None),
        (lambda: sma(close(), 2**62), MemoryError, "", None),
        (lambda: torvex.atr("x", close()), TypeError, "'str' object cannot be interpreted as an integer", "period"),
        (lambda: torvex.atr(0, close()), TypeError, "'Indicator' object is not an instance of 'AtomSource'", "source"),
        (lambda: torvex.macd(close(), 12, 26, 0), ValueError, ZERO, None),
        (lambda: torvex.macd(close(), signal_period=None), TypeError, "'NoneType' object cannot be", "signal_period"),
        (lambda: torvex.sar(0, source=close()), TypeError, "'Indicator' object is not an instance of", "source"),
        (lambda: torvex.sar(float("nan")), ValueError, "SAR acceleration step must be positive", None),
        (lambda: torvex.sar(0.3, 0.2), ValueError, "SAR maximum must be at least the step", None),
        (lambda: torvex.percentile(close(), 5, 1.5), ValueError, "percentile pct must lie in [0.0, 1.0], got 1", None),
        (lambda: torvex.variance_ratio(close(), 0, 0), ValueError, "lag must be at least 2", None),
        (lambda: torvex.variance_ratio(close(), 3), ValueError, "period must be at least lag + 2 (need >1 ", None),
        (lambda: torvex.linreg(close(), 1), ValueError, "period must be at least 2 (a single point has", None),
        (lambda: torvex.log(close(), 1), ValueError, f"log {BASE} 1", None),
        (lambda: identity().exp(float("nan")), ValueError, f"exp {BASE} NaN", None),
        (lambda: close().lag(0), ValueError, "lookback period must be greater than zero", None),
        (lambda: close().rolling_max(0), ValueError, ZERO, None),
        (lambda: torvex.covariance(close(), identity(), 0), ValueError, ZERO, None),
        (lambda: torvex.covariance(close(), identity(), 5), TypeError, NOT_COMBINED, None),
        (lambda: torvex.keltner(identity()), TypeError, BARS_NEEDED, None),
        (lambda: torvex.resample(0, 5.0), TypeError, "'float' object is not an instance of 'Indicator'", "inner"),
        (lambda: torvex.resample(0, identity()), ValueError, "resample every must be greater than zero", None),
        (lambda: torvex.dollar_bars(0, close()), ValueError, "dollar_bars threshold must be finite", None),
        (lambda: torvex.if_else(close() > 1, 1.0, 0.0), TypeError, "'float' object is not an instance of", "then"),
        (lambda: torvex.latch("x"), TypeError, "latch() expects a torvex Indicator or Signal", None),
        (lambda: torvex.unstable(3.0), TypeError, "unstable() expects a torvex Indicator or Signal", None),
        (lambda: torvex.atr_risk(0.01, 2, 0, source=5), TypeError, "'int' object is not an instance of", "source"),
        (lambda: torvex.atr_risk(-1, 0, 0), ValueError, "risk_frac must be > 0", None),
        (lambda: torvex.vol_target(0.1, 0, 365), ValueError, ZERO, None),
        (lambda: torvex.get_bool(SCHEMA, "nope"), ValueError, UNKNOWN_KEY, None),
        (lambda: torvex.get_real(SCHEMA, "halted"), ValueError, WRONG_TYPE, None),
        (lambda: pick(5, "1h", stream="1h"), ValueError, "pick() takes `freq` or `stream`, not both; th", None),
        (lambda: pick(Selector("x"), "1h"), TypeError, "when both `symbol` and `freq`/`stream` are ", None),
        (lambda: pick(freq="1x"), ValueError, "unknown unit `x`", None),
        (lambda: close().gt("x", epsilon="y"), TypeError, "must be real number, not str", "epsilon"),
        (lambda: close().gt("x"), TypeError, NO_OPERAND, None),
        (lambda: close() + (close() > 1), TypeError, NO_OPERAND, None),
        (lambda: "x" + close(), TypeError, NO_OPERAND, None),
        (lambda: close() + identity(), TypeError, NOT_COMBINED, None),
        (lambda: (close() > 1) & (identity() > 1), TypeError, NOT_COMBINED, None),
        (lambda: (close() > 1).and_(True), TypeError, "'bool' object is not an instance of 'Signal'", "other"),
        (lambda: (close() > 1) & True, TypeError, "unsupported operand type(s) for &: ", None),
        (lambda: pow(close(), 2, 5), ValueError, "three-argument pow() is not supported", None),
        (lambda: torvex.value_str("x").eq(5), TypeError, "expected a StrSource or a str for string", None),
        (torvex.Indicator, TypeError, "cannot create 'torvex.Indicator' instances", None),
    ],
)
def test_refused_arguments(call, error, text, note):
    with raises(error, text, note):
        call()


def test_an_argument_that_is_missing_before_others():
    with pytest.raises(TypeError) as caught:
        sma(20)
    assert caught.value.__notes__ == ["it takes sma(source, period)"]


def test_a_chain_can_be_too_deep():
    chain = close()
    with raises(ValueError, "an indicator chain can be at most 2000 nodes deep"):
        for _ in range(3000):
            chain = chain + 1
