"""Whole series through handles: what goes in, what comes out, and that it is what updates give row by row."""

import decimal
import sys
import types

import numpy
import pandas
import pytest
import torvex
from helpers import raises
from samples import CANDLES, FRAME, SCHEMA, SNAPSHOTS
from torvex import MultiIndicator, Signal, close, high, identity, low, pick, sma, volume

# Each function that builds a handle, over the bars that are fed (source=None) or over one series of snapshots.
OF_BARS = "open high low close volume typical median obv ad true_range sar"
OF_TIMES = (
    "year month day hour minute second day_of_week day_of_year week_of_year quarter unix_seconds unix_millis "
    "is_weekday is_weekend hourly daily weekly monthly quarterly annually"
)
OF_BARS_AND_PERIOD = "atr parkinson garman_klass rogers_satchell mfi williams_r vwap adx dmi aroon"
OF_SERIES_AND_PERIOD = (
    "sma ema rma wma hma rsi stddev skewness kurtosis zscore percentile percentile_rank variance_ratio stochastic cci "
    "bars_since_high bars_since_low bollinger linreg"
)
OF_TWO_SERIES = "covariance correlation beta donchian"


def each(names, build):
    """The same call for several functions."""
    return {name: lambda source, function=getattr(torvex, name): build(function, source) for name in names.split()}


CONSTRUCTORS = {
    **each(f"{OF_BARS} {OF_TIMES}", lambda function, source: function(source=source)),
    **each(OF_BARS_AND_PERIOD, lambda function, source: function(9, source=source)),
    **each(OF_SERIES_AND_PERIOD, lambda function, source: function(close(source), 9)),
    **each(OF_TWO_SERIES, lambda function, source: function(close(source), low(source), 9)),
    "macd": lambda source: torvex.macd(close(source)),
    "stoch_rsi": lambda source: torvex.stoch_rsi(close(source), 5, 7),
    "log": lambda source: torvex.log(close(source), 10),
    "exp": lambda source: torvex.exp(close(source).diff()),
    "get": lambda source: torvex.get(SCHEMA, "funding", source),
    "get_real": lambda source: torvex.get_real(SCHEMA, "funding", source),
    "get_bool": lambda source: torvex.get_bool(SCHEMA, "halted", source),
    "get_str": lambda source: torvex.get_str(SCHEMA, "venue", source).ne("a"),
    "value_str": lambda source: torvex.value_str("b").eq(torvex.get_str(SCHEMA, "venue", source)),
    "latch": lambda source: torvex.latch(close(source).sqrt()),
    "unstable": lambda source: torvex.unstable(torvex.ema(close(source), 9)),
    "bars_since": lambda source: torvex.bars_since(rises(source)),
    "if_else": lambda source: torvex.if_else(rises(source), high(source), sma(low(source), 9)),
    "value": lambda source: close(source) * torvex.value(2),
    "operators": lambda source: ((close(source) - 100) ** 2 / volume(source)).clamp(1, close(source)).lag(3).cum_max(),
    "signals": lambda source: ~(rises(source) & close(source).changed()) | (volume(source) < 5),
    "shared lines": lambda source: band_width(torvex.bollinger(close(source), 9).shared()),
}
# Those that read the fed bars alone.
CONSTRUCTORS_OF_FED_BARS = {
    "keltner": lambda: torvex.keltner(close(), 9, 5),
    "resample": lambda: torvex.resample(4, sma(close(), 5)),
    "volume_bars": lambda: torvex.volume_bars(100, torvex.true_range()),
    "dollar_bars": lambda: torvex.dollar_bars(9000, high()),
    "every": lambda: torvex.every(5),
    "never": torvex.never,
}
CONSTRUCTORS_OF_SNAPSHOTS = {
    "pick": lambda: close(pick("BTC")) - close(pick("ETH")),
    "vol_target": lambda: torvex.vol_target(0.2, 9, 365, source=pick("BTC")),
    "atr_risk": lambda: torvex.atr_risk(0.01, 2, 9, source=pick("ETH")),
    "sharpe_of": lambda: torvex.sharpe_of(TREND, 9, 365),
    "sortino_of": lambda: torvex.sortino_of(TREND, 9, 365),
    "volatility_of": lambda: torvex.volatility_of(TREND, 9, 365),
    "max_drawdown_of": lambda: torvex.max_drawdown_of(TREND, 9),
    "calmar_of": lambda: torvex.calmar_of(TREND, 9, 365),
}
TREND = torvex.ma_crossover("ETH", 3, 9)


# And those over plain numbers.
CONSTRUCTORS_OF_NUMBERS = {
    "identity": identity,
    "average of numbers": lambda: sma(identity(), 9) / identity(),
    "lines of numbers": lambda: band_width(torvex.bollinger(identity(), 9).shared()),
    "multi of numbers": lambda: torvex.macd(identity()),
    "signal of numbers": lambda: identity().crosses_below(sma(identity(), 9)),
}


def rises(source):
    return close(source) > sma(close(source), 9)


def band_width(band):
    return (band.upper() - band.lower()) / band.middle()


def frame_of(rows):
    return {name: FRAME[name].to_numpy()[rows] for name in FRAME}


NUMBERS = FRAME["close"].to_list()
CASES = [
    *[(f"{name} of bars", lambda build=build: build(None), frame_of, CANDLES) for name, build in CONSTRUCTORS.items()],
    *[(name, build, frame_of, CANDLES) for name, build in CONSTRUCTORS_OF_FED_BARS.items()],
    *[
        (f"{name} of snapshots", lambda build=build: build(pick("BTC")), SNAPSHOTS.__getitem__, SNAPSHOTS)
        for name, build in CONSTRUCTORS.items()
    ],
    *[(name, build, SNAPSHOTS.__getitem__, SNAPSHOTS) for name, build in CONSTRUCTORS_OF_SNAPSHOTS.items()],
    *[(name, build, NUMBERS.__getitem__, NUMBERS) for name, build in CONSTRUCTORS_OF_NUMBERS.items()],
]


def floats(values):
    return numpy.array([numpy.nan if value is None else value for value in values], dtype=float)


def row_by_row(handle, samples):
    """The outputs of update(), laid out as feed() does."""
    rows = [handle.update(sample) for sample in samples]
    if isinstance(handle, Signal):
        return numpy.array(rows)
    if isinstance(handle, MultiIndicator):
        return {name: floats(row and row[name] for row in rows) for name in handle.shared()}
    return floats(rows)


def current(handle):
    return handle.is_true() if isinstance(handle, Signal) else handle.value()


@pytest.mark.filterwarnings("ignore:this indicator reads")
@pytest.mark.parametrize("build, series, samples", [case[1:] for case in CASES], ids=[case[0] for case in CASES])
def test_feeding_equals_updating(build, series, samples):
    stepped, whole, halved = build(), build(), build()
    expected = row_by_row(stepped, samples)
    numpy.testing.assert_equal(whole.feed(series(slice(None))), expected)
    # A second feed goes on where the first ended.
    first, second = halved.feed(series(slice(77))), halved.feed(series(slice(77, None)))
    if isinstance(expected, dict):
        joined = {name: numpy.concatenate([first[name], second[name]]) for name in first}
    else:
        joined = numpy.concatenate([first, second])
    numpy.testing.assert_equal(joined, expected)
    assert str(current(whole)) == str(current(halved)) == str(current(stepped))


OVER_ROWS = [case for case in CASES if case[2] is frame_of and case[0] != "every"]  # which counts the rows


@pytest.mark.filterwarnings("ignore:this indicator reads")
@pytest.mark.parametrize("build", [case[1] for case in OVER_ROWS], ids=[case[0] for case in OVER_ROWS])
def test_rows_without_prices_are_no_bars(build):
    """A frame that was joined to another has them."""
    rows = numpy.arange(2 * len(FRAME)) % 5 < 3
    rows &= rows.cumsum() <= len(FRAME)
    columns = {name: numpy.full(len(rows), numpy.nan) for name in FRAME}
    for name, column in columns.items():
        column[rows] = FRAME[name]
    expected, fed = build().feed(frame_of(slice(None))), build().feed(columns)
    at_rows = {name: line[rows] for name, line in fed.items()} if isinstance(fed, dict) else fed[rows]
    numpy.testing.assert_equal(at_rows, expected)
    stepped = row_by_row(build(), [torvex.Candle(*row) for row in zip(*columns.values())])
    numpy.testing.assert_equal(stepped, fed)


# The functions that build something else than a handle.
OTHERS = (
    "compute_overlays evaluate_report fetch tickers everything top_bottom threshold quantile "
    "buy_and_hold ma_crossover rsi_reversal donchian_breakout keltner_breakout "
    "load_spec optimize check_spec measure_overlap "
    "slot_demand slot_demands spec_document_json_schema spec_grammar spec_json_schema spec_tags"
)


def test_every_constructor_is_fed():
    functions = {name for name in torvex.__all__ if isinstance(getattr(torvex, name), types.BuiltinFunctionType)}
    fed = {**CONSTRUCTORS, **CONSTRUCTORS_OF_FED_BARS, **CONSTRUCTORS_OF_SNAPSHOTS, **CONSTRUCTORS_OF_NUMBERS}
    assert {name for name in functions - fed.keys() if not name.startswith("_")} == {*OTHERS.split()}


# --- the library of the output ---


class StandInSeries:
    """As much of a polars series as a feed asks for."""

    def __init__(self, values):
        self.values = numpy.asarray(values)

    def to_numpy(self):
        return self.values

    def __iter__(self):
        return iter(self.values.tolist())


class StandInFrame:
    def __init__(self, columns):
        self.columns = list(columns)
        self.series = {name: StandInSeries(values) for name, values in columns.items()}

    def __contains__(self, name):
        return name in self.series

    def __getitem__(self, name):
        return self.series[name]


@pytest.fixture
def polars(monkeypatch):
    """The real library where it is installed, else what stands in for it."""
    try:
        import polars
    except ImportError:
        polars = types.ModuleType("polars")
        polars.Series, polars.DataFrame = StandInSeries, StandInFrame
        for stand_in in (StandInSeries, StandInFrame):
            monkeypatch.setattr(stand_in, "__module__", "polars.stand_in")
        monkeypatch.setitem(sys.modules, "polars", polars)
    return polars


def test_pandas_gets_pandas_back():
    average = sma(close(), 3).feed(FRAME)
    pandas.testing.assert_series_equal(average, FRAME["close"].rolling(3).mean(), check_names=False)
    pandas.testing.assert_series_equal(sma(identity(), 3).feed(FRAME["close"]), average, check_names=False)

    above = (close() > sma(close(), 3)).feed(FRAME)
    assert above.dtype == bool and above.index.equals(FRAME.index)

    bands = torvex.bollinger(close(), 3).feed(FRAME)
    assert list(bands) == ["upper", "middle", "lower"] and bands.index.equals(FRAME.index)
    pandas.testing.assert_series_equal(bands["middle"], average, check_names=False)


def test_polars_gets_polars_back(polars):
    frame = polars.DataFrame({name: FRAME[name].to_numpy() for name in FRAME})
    expected = sma(close(), 3).feed(FRAME).to_numpy()
    for average in (sma(close(), 3).feed(frame), sma(identity(), 3).feed(frame["close"])):
        assert isinstance(average, polars.Series)
        numpy.testing.assert_equal(average.to_numpy(), expected)
    above = (close() > 100).feed(frame)
    assert isinstance(above, polars.Series) and above.to_numpy().dtype == bool
    bands = torvex.bollinger(close(), 3).feed(frame)
    assert isinstance(bands, polars.DataFrame) and list(bands.columns) == ["upper", "middle", "lower"]
    numpy.testing.assert_equal(bands["middle"].to_numpy(), expected)


def test_everything_else_gets_numpy():
    assert type(identity().feed([1, 2])) is type(close().feed({"close": [1, 2]})) is numpy.ndarray
    assert (identity() > 1).feed([1, 2]).dtype == bool
    lines = torvex.macd(close()).feed({"close": [1, 2]})
    assert all(line.base is lines["macd"].base and line.base.shape == (3, 2) for line in lines.values())


def test_what_is_missing_is_the_nan_of_numpy():
    """The engine marks it by NaNs of its own, which another feed would take for bars that lack a series."""
    columns = frame_of(slice(None))
    for outputs in (sma(close(), 200).feed(columns), *torvex.bollinger(close(), 200).feed(columns).values()):
        missing = outputs[numpy.isnan(outputs)]
        assert len(missing) == 199
        assert missing.tobytes() == numpy.full(199, numpy.nan).tobytes()


def test_without_numpy(monkeypatch, polars):
    series = polars.Series([1.0, 2.0, 3.0])
    monkeypatch.setitem(sys.modules, "numpy", None)
    assert sma(identity(), 2).feed([1, 2, 3]) == [None, 1.5, 2.5]
    assert (identity() > 1).feed([1, 2]) == [False, True]
    assert torvex.linreg(identity(), 2).feed([1, 3])["slope"][1] == 2
    assert (identity() > 1).feed(series) == [False, True, True]
    with pytest.raises(ImportError):
        identity().feed(series)


def test_what_else_pandas_calls_a_series():
    for numbers in (FRAME["close"].array, pandas.Index(FRAME["close"])):
        assert list(identity().feed(numbers)) == FRAME["close"].to_list()


def test_tables_of_other_libraries():
    """All that they have in common is that a column is got by its name."""

    class Table:
        columns = [[1.0, 2.0]]

        def __getitem__(self, name):
            return {"close": self.columns[0]}[name]

    class MadeWhenWanted(dict):
        def __missing__(self, name):
            return Table()[name]

    assert list(close().feed(Table())) == list(close().feed(MadeWhenWanted())) == [1, 2]


def test_no_rows():
    for frame in (FRAME[:0], {"close": []}):
        assert len(sma(close(), 3).feed(frame)) == len((close() > 1).feed(frame)) == 0
        assert [len(line) for _, line in torvex.adx().feed(frame).items()] == [0, 0, 0]


# --- the input ---


@pytest.mark.parametrize(
    "values",
    [
        [1, -1.0, 2.5],
        (value for value in (1, -1.0, 2.5)),
        numpy.array([1, -1.0, 2.5], dtype="float32"),
        numpy.array([1, -1.0, 2.5], dtype=">f8"),
        numpy.array([1, 9, -1.0, 9, 2.5, 9])[::2],
        pandas.Series([1, -1.0, 2.5], index=[7, 8, 9]),
        pandas.Series([1, -1.0, 2.5], dtype="Float64"),
        pandas.Series([1, -1.0, 2.5], dtype=object),
    ],
    ids=["list", "generator", "float32", "big-endian", "strided", "series", "nullable", "objects"],
)
def test_numbers_in_every_form(values):
    assert list(identity().feed(values)) == [1, -1, 2.5]


def test_missing_numbers():
    """They are NaN, also in the types of pandas that know them."""
    for dtype in "float64", "Float64", "Int64":
        fed = identity().feed(pandas.Series([1, None, 3], dtype=dtype))
        assert fed.isna().tolist() == [False, True, False] and fed[2] == 3
    masked = numpy.ma.array([1, 2, 3], mask=[False, True, False])
    numpy.testing.assert_equal(identity().feed(masked), [1, numpy.nan, 3])


def test_columns_of_polars():
    """Decimals are read as quickly as reals, and a null among them is missing like any other."""
    polars = pytest.importorskip("polars")
    for values in [1, None, 3], [1.0, None, 3.0], [decimal.Decimal(1), None, decimal.Decimal(3)]:
        numpy.testing.assert_equal(identity().feed(polars.Series(values)).to_numpy(), [1, numpy.nan, 3])
    shuffled = polars.DataFrame({"date": [10**9, 3 * 10**9, 2 * 10**9, 4 * 10**9], "close": [1.0, 2.0, 3.0, 4.0]})
    with pytest.warns(UserWarning, match="the dates of the rows go back in time"):
        close().feed(shuffled)
    with raises(ValueError, "must have a 'close' column"):
        close().feed(shuffled.lazy())


TWICE = FRAME.index.union(FRAME.index + pandas.Timedelta("1h"))
ROLLED = FRAME.assign(symbol=["ESH4"] * 150 + ["ESM4"] * 150)
SESSIONS = pandas.MultiIndex.from_product([FRAME.index[::2], ["day", "night"]], names=["date", "session"])


@pytest.mark.parametrize(
    "frame",
    [
        FRAME.assign(symbol="GOLD").reindex(TWICE),
        FRAME.assign(symbol="GOLD").reset_index(drop=True).reindex(range(400)),
        ROLLED,
        ROLLED.rename_axis("date").reset_index(),
        FRAME.set_axis(SESSIONS),
        ROLLED.set_axis(SESSIONS),
    ],
    ids=["nameless rows", "nameless rows without dates", "contracts", "contracts by a column", "sessions", "contracts in sessions"],
)
def test_one_series_under_several_names(frame):
    assert close().feed(frame).equals(frame["close"].rename(None))


LONG = pandas.concat([FRAME.assign(symbol="GOLD"), FRAME.assign(symbol="TIN")])


@pytest.mark.parametrize(
    "frame",
    [
        LONG,
        LONG.sort_index(kind="stable"),
        LONG.rename_axis("date").reset_index(),
        LONG.reset_index(drop=True),
        LONG.assign(symbol=LONG.symbol.where(numpy.arange(600) > 0)),
        LONG.assign(symbol=LONG.symbol.where(LONG.symbol == "GOLD")),  # as "NA" is read from a file
        LONG.assign(symbol=LONG.symbol.astype("category")),
    ],
    ids=["stacked", "by date", "by a column", "without dates", "the first nameless", "one nameless", "categories"],
)
def test_several_symbols_are_no_series(frame):
    with pytest.raises(ValueError, match="the rows are of several symbols") as caught:
        close().feed(frame)
    assert '`frame[frame["symbol"] == "GOLD"]`' in caught.value.__notes__[0]
    assert '`frame.drop(columns="symbol")` takes all as one series' in caught.value.__notes__[0]


@pytest.mark.filterwarnings("ignore:the frame has no column")
@pytest.mark.filterwarnings("ignore:the volume is read")
def test_absent_prices():
    """They stay between those that are there, or every later fill would lie outside its bar."""

    def bars_of(frame):
        return [list(leaf().feed(frame)) for leaf in (torvex.open, high, low, close, volume)]

    assert bars_of({"close": [1, 2]}) == [[1, 2]] * 4 + [[0, 0]]
    assert bars_of({"Open": [3, 1], "CLOSE": [1, 2]}) == [[3, 1], [3, 2], [1, 1], [1, 2], [0, 0]]
    assert bars_of({"open": [3], "low": [0], "close": [1], "Close": [9]}) == [[3], [3], [0], [1], [0]]


NOT_NUMBERS = "must be a 1-D sequence of numbers (list, NumPy array, or pandas Series)"
NO_SNAPSHOT = "this indicator consumes a Snapshot; pass a Snapshot or a dict[str, Atom|Candle]"


@pytest.mark.parametrize(
    "build, data, error, text",
    [
        (close, [1, 2], TypeError, "this indicator consumes candles: pass a DataFrame or dict with OHLCV columns. To "),
        (close, {"open": [1]}, ValueError, "a DataFrame/dict passed to feed() must have a 'close' column"),
        (close, {"cLose": [1]}, ValueError, "a DataFrame/dict passed to feed() must have a 'close' column"),
        (close, {"close": [1, None]}, TypeError, f"'close' {NOT_NUMBERS}"),
        (close, {"close": [1], "open": 5, "high": "x"}, TypeError, f"'open' {NOT_NUMBERS}"),
        (close, {"close": [1], "open": [1, 2], "low": []}, ValueError, "'open' has length 2 but 'close' has length 1"),
        (lambda: torvex.value(3), {}, ValueError, "a DataFrame/dict passed to feed() must have a 'close' column"),
        (identity, {"close": [1]}, TypeError, "an identity-rooted indicator consumes a 1-D numeric series (list, "),
        (identity, FRAME, TypeError, "an identity-rooted indicator consumes a 1-D numeric series (list, "),
        (identity, ["1"], TypeError, f"'input' {NOT_NUMBERS}"),
        (identity, numpy.array(["1", "2"]), TypeError, f"'input' {NOT_NUMBERS}"),
        (identity, numpy.ones((2, 2)), TypeError, f"'input' {NOT_NUMBERS}"),
        (lambda: close(pick()), 5, TypeError, "snapshot-rooted feed(): expected an iterable of Snapshot (or dict)"),
        (lambda: close(pick()), [SNAPSHOTS[0], 5], TypeError, NO_SNAPSHOT),
    ],
)
def test_refused_input(build, data, error, text):
    handle = build()
    with raises(error, text):
        handle.feed(data)


def test_a_refused_feed_steps_nothing():
    average = sma(identity(), 2)
    average.update(1)
    with raises(TypeError, NOT_NUMBERS):
        average.feed([5] * 200 + ["six"])
    assert average.update(2) == 1.5


class Column:
    """A column that runs code of its own where a feed looks at it."""

    def __init__(self, action):
        self.action = action

    def to_numpy(self):
        self.action()

    def __iter__(self):
        return iter([1.0])


def test_an_interruption_is_no_answer_to_a_probe():
    def interrupt():
        raise KeyboardInterrupt

    class Rows:
        """Libraries answer in Python whether they have a column or a method."""

        def __getattr__(self, name):
            interrupt()

    for handle in (close(), close() > 1, torvex.aroon()):
        for rows in ({"close": Column(interrupt)}, {"close": Rows()}, Rows()):
            with pytest.raises(KeyboardInterrupt):
                handle.feed(rows)


def test_a_handle_is_taken_by_its_feed():
    errors = []

    def use():
        for call in (lambda: average.update(CANDLES[0]), average.value, lambda: average + 1):
            with pytest.raises(RuntimeError) as caught:
                call()
            errors.append(str(caught.value))

    average = sma(close(), 1)
    assert list(average.feed({"close": Column(use)})) == [1]
    assert errors == ["Already borrowed", "Already mutably borrowed", "Already mutably borrowed"]
