"""Indicators as new overlay columns of a series."""

import pickle

import pytest
import torvex
from helpers import raises
from samples import SCHEMA
from torvex import Atom, Candle, OverlayInfo, Snapshot, close, compute_overlays, get, pick, sma

CLOSES = [Atom(Candle(x, x, x, x, 1), time=x) for x in (1, 2, 3, 4)]


def cells(series):
    return [atom.overlays.values for atom in series]


def test_columns_of_every_kind():
    average = sma(close(), 2)
    columns = {
        "mean": average,
        "rising": close() > close().lag(1),
        "label": torvex.value_str("x"),
        "two": torvex.value(2),
        "nobody": close(pick("BTC")),
    }
    schema, series = compute_overlays(CLOSES, columns)
    assert [(key, schema.type_of(i)) for i, key in enumerate(schema)] == [
        ("mean", "real"), ("rising", "bool"), ("label", "str"), ("two", "real"), ("nobody", "real"),
    ]
    # A signal without a value leaves its cell empty.
    assert cells(series)[:2] == [[None, None, "x", 2, None], [1.5, True, "x", 2, None]]
    assert [atom.time for atom in series] == [1, 2, 3, 4] and series[3].candle.close == 4
    assert average.value() is None
    assert [get(schema, "mean").update(atom) for atom in series] == [None, 1.5, 2.5, 3.5]


def test_the_columns_of_the_input_stay():
    bars = [CLOSES[0], Atom(CLOSES[1].candle, OverlayInfo(SCHEMA, [0.5, None, "calm"])), CLOSES[2].candle]
    schema, series = compute_overlays(bars, {"double": close() * 2, "funded": get(SCHEMA, "funding") + 1})
    assert list(schema) == ["funding", "halted", "venue", "double", "funded"]
    assert cells(series) == [[None, None, None, 2, None], [0.5, None, "calm", 4, 1.5], [None, None, None, 6, None]]
    assert get(SCHEMA, "funding").update(series[1]) is None  # rows are bound to the new schema

    same, series = compute_overlays(bars, {})
    assert list(same) == list(SCHEMA) and get(same, "funding").update(series[1]) == 0.5
    assert compute_overlays([], {"x": close()})[1] == []


def test_each_series_of_snapshots_has_its_own_columns():
    """Lines of a shared indicator too, which the columns and the caller's handles would otherwise advance together."""
    band = torvex.donchian(close(), close(), 2).shared()
    upper, lower = band.upper(), band.lower()
    upper.update(CLOSES[3]), lower.update(CLOSES[3])

    bars = [Snapshot({"BTC": atom, "ETH": Candle(9, 9, 9, 9, 9)}) for atom in CLOSES]
    _, series = compute_overlays(iter(bars), {"upper": upper, "lower": lower, "btc": close(pick("BTC"))})
    assert [key.symbol for key in series[0]] == ["BTC", "ETH"]
    assert cells(bar["BTC"] for bar in series) == [[4, 1, 1], [2, 1, 2], [3, 2, 3], [4, 3, 4]]
    assert cells(bar["ETH"] for bar in series) == [[9, 4, None]] + [[9, 9, None]] * 3
    assert (upper.update(CLOSES[0]), lower.update(CLOSES[0])) == (4, 1)


def test_columns_are_read_by_any_schema_that_has_them():
    """Two calls give two equal schemas, and rows that were pickled in between still have their columns."""
    schema, series = compute_overlays(CLOSES, {"double": close() * 2})
    later, _ = compute_overlays(CLOSES, {"double": close() * 3})
    copies = pickle.loads(pickle.dumps(series))
    assert [get(reader, "double").update(copies[0]) for reader in (schema, later)] == [2, 2]
    assert len(compute_overlays([series[0], copies[1]], {})[1]) == 2


def test_columns_know_the_stream_of_their_series():
    bars = [Snapshot({("BTC", "1h"): atom, ("BTC", "4h"): Atom(atom.candle)}) for atom in CLOSES]
    _, series = compute_overlays(bars, {"hourly": close(pick("BTC", "1h"))})
    assert cells(bar["BTC", "1h"] for bar in series) == [[1], [2], [3], [4]]
    assert cells(bar["BTC", "4h"] for bar in series) == [[None]] * 4


@pytest.mark.parametrize(
    "series, overlays, error, text",
    [
        (5, [close()], TypeError, "`overlays` must be a YAML string or a dict of {name: Indicator|Signal|StrSource}"),
        (5, {1: close()}, TypeError, "overlay column names (dict keys) must be strings"),
        (5, {'a"': 1.0}, TypeError, r'overlay column "a\"" must be an Indicator, Signal, or StrSource'),
        (5, {"a": torvex.identity()}, TypeError, 'overlay column "a" reads plain numbers, and there are only bars'),
        (5, {}, TypeError, "`series` must be a sequence of Atom or Snapshot"),
        ([Candle(1, 1, 1, 1, 1)], {}, TypeError, "`series` must be a sequence of Atom or Snapshot"),
        ([CLOSES[0], 5], {}, TypeError, "this indicator consumes candles"),
        (
            [Atom(None, OverlayInfo(SCHEMA, [1, None, None]))],
            {"funding": close()},
            ValueError,
            'overlay column "funding" collides with an existing overlay column already on the input series',
        ),
    ],
)
def test_refused(series, overlays, error, text):
    with raises(error, text):
        compute_overlays(series, overlays)


def test_one_schema_for_the_whole_input():
    builder = torvex.SchemaBuilder()
    builder.add_real("funding")
    other = OverlayInfo(builder.finish(), [1])
    with raises(ValueError, "input atoms carry overlays bound to different schemas; compute_overlays needs one shared"):
        compute_overlays([Atom(None, OverlayInfo(SCHEMA, [1, None, None])), Atom(None, other)], {})
