"""Bars that the tests feed: a random walk with gaps of every kind, the same in every run."""

import numpy
import pandas
from torvex import Atom, Candle, OverlayInfo, SchemaBuilder, Snapshot

ROWS = 300  # three slices of at most 128 rows

_random = numpy.random.default_rng(7)
_close = 100 + _random.normal(0, 1, ROWS).cumsum().round(1)  # rounded, so that some neighbours are equal
_open = numpy.concatenate([[100.0], _close[:-1]])
_room = _random.uniform(0, 1, (2, ROWS))

FRAME = pandas.DataFrame(
    {
        "open": _open,
        "high": numpy.maximum(_open, _close) + _room[0],
        "low": numpy.minimum(_open, _close) - _room[1],
        "close": _close,
        "volume": _random.integers(0, 50, ROWS).astype(float),
    },
    index=pandas.date_range("2023-12-05 07:00", periods=ROWS, freq="7h"),
)
CANDLES = [Candle(*row) for row in FRAME.to_numpy().tolist()]

# A second market: the walk the other way, where bars open at the last close as well.
OTHER_FRAME = FRAME[["close", "high", "low", "open", "volume"]][::-1].set_axis(FRAME.columns, axis=1).set_index(FRAME.index)
OTHER_CANDLES = [Candle(*row) for row in OTHER_FRAME.to_numpy().tolist()]


def funding_schema():
    builder = SchemaBuilder()
    builder.add_real("funding")
    builder.add_bool("halted")
    builder.add_str("venue")
    return builder.finish()


SCHEMA = funding_schema()


def _btc(row):
    """An atom that now and then lacks its candle, its overlays or its time."""
    overlays = OverlayInfo(SCHEMA, [row / 7, row % 3 == 0, "ab"[row % 2]]) if row % 5 else None
    candle = None if overlays and row % 11 == 0 else CANDLES[row]
    time = None if row % 10 == 5 else FRAME.index[row].value // 1_000_000
    return Atom(candle, overlays, time)


SNAPSHOTS = []
for _row in range(ROWS):
    _snapshot = Snapshot({"ETH": OTHER_CANDLES[_row]})
    if _row % 19:
        _snapshot.push("BTC", _btc(_row))
    SNAPSHOTS.append(_snapshot)
