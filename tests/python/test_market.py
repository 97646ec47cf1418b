"""The data classes: what they hold, print, compare and pickle."""

import copy
import pickle
import subprocess
import sys

import numpy
import pytest
import torvex
from helpers import raises
from samples import funding_schema
from torvex import Atom, Candle, Frequency, OverlayInfo, SchemaBuilder, Selector, Snapshot

BAR = Candle(1, 2, 0.5, 1.5, 10)


def test_reprs():
    schema = funding_schema()
    row = OverlayInfo(schema, [1.5, None, 'a"b'])
    bar = "Some(Candle { open: 1.0, high: 2.0, low: 0.5, close: 1.5, volume: 10.0 })"
    cells = r'[Some(Real(1.5)), None, Some(Str("a\"b"))]'
    assert repr(BAR) == "Candle(open=1, high=2, low=0.5, close=1.5, volume=10)"
    assert repr(Atom(BAR)) == f"Atom(candle={bar})"
    assert repr(Atom(None, row, 5)) == f"Atom(candle=None, overlays={cells}, time=5)"
    assert repr(row) == f"OverlayInfo(values={cells})"
    assert repr(schema) == 'Schema(columns=["funding:real", "halted:bool", "venue:str"])'
    assert repr(Frequency(" +04h ")) == 'Frequency("4h")'
    assert repr(Snapshot({"BTC": BAR})) == 'Snapshot(keys=[Selector(symbol="BTC")])'


def test_calls_of_the_wrong_shape():
    with raises(TypeError, "Candle() missing 3 required positional arguments: 'low', 'close', and 'volume'"):
        Candle(1, 2)
    with raises(TypeError, "Candle() takes 5 positional arguments but 6 were given"):
        Candle(1, 2, 3, 4, 5, 6)
    with raises(TypeError, "Candle() got multiple values for argument 'open'"):
        Candle(1, 2, 3, 4, 5, open=1)
    with raises(TypeError, "Candle() got an unexpected keyword argument 'price'"):
        Candle(1, 2, 3, 4, price=1)


def test_refused_values():
    with raises(TypeError, "must be real number, not str", note="open"):
        Candle("1", 2, 3, 4, 5)
    with raises(TypeError, "'int' object is not an instance of 'Candle'", note="candle"):
        Atom(5)
    with raises(TypeError, "'float' object cannot be interpreted as an integer", note="time"):
        Atom(BAR, time=1.5)
    with raises(ValueError, "an Atom needs a candle, overlay values, or both"):
        Atom(time=5)
    with raises(TypeError, "Can't extract `str` to `Vec`", note="values"):
        OverlayInfo(funding_schema(), "abc")
    with raises(ValueError, "`1H`: unknown unit `H`, expected one of m/h/d/w/M"):
        Frequency("1H")


@pytest.mark.parametrize(
    "values, message",
    [
        ([True, None, None], 'overlay value at index 0: schema declared Real, got Python "bool"'),
        ([1, 1, None], 'overlay value at index 1: schema declared Bool, got Python "int"'),
        ([1, None, 3], 'overlay value at index 2: schema declared Str, got Python "int"'),
        ([1], "values length (1) must match schema length (3)"),
    ],
)
def test_overlay_cells_keep_their_types(values, message):
    with raises(ValueError, message):
        OverlayInfo(funding_schema(), values)


def test_overlay_cells_take_numpy_values():
    row = OverlayInfo(funding_schema(), (numpy.float64(2), numpy.bool_(True), None))
    assert row.values == [2.0, True, None]
    assert (row.get(0), row.get_bool(0), row.get(7), row.get_by_key("halted")) == (2.0, None, None, True)


def test_schema_builder():
    builder = SchemaBuilder()
    assert [builder.add("a"), builder.add_bool("b"), builder.add_real("a")] == [0, 1, 0]
    with raises(ValueError, 'column "a" was already registered as Real; cannot re-register as Bool\n  left: Real'):
        builder.add_bool("a")
    schema = builder.finish()
    assert (list(schema), schema.type_of(1), schema.type_of(2), "a" in schema) == (["a", "b"], "bool", None, True)
    for call in (builder.finish, lambda: len(builder), lambda: builder.add("c")):
        with raises(ValueError, "SchemaBuilder has already been finished"):
            call()


def test_atoms_are_ordered_by_time_alone():
    early, late, timeless = Atom(BAR, time=1), Atom(Candle(9, 9, 9, 9, 9), time=2), Atom(BAR)
    assert sorted([late, timeless, early]) == [timeless, early, late]
    assert early == Atom(Candle(5, 5, 5, 5, 5), time=1) and len({early, Atom(BAR, time=1)}) == 1
    assert early != 1 and not early == 1
    with pytest.raises(TypeError):
        early < 1


def test_frequencies_are_ordered_by_duration():
    tokens = ["1h", "1d", "60m", "1w", "1M", "30d"]
    assert [str(f) for f in sorted(map(Frequency, tokens))] == ["60m", "1h", "1d", "1w", "30d", "1M"]
    assert Frequency("1h") != Frequency("60m") and Frequency("1h") != "1h"


def test_selectors_equal_what_reads_as_the_same_key():
    selector = Selector("BTC", Frequency("1h"))
    assert selector == ("BTC", "1h") and Selector("BTC") == "BTC" and selector != ["BTC"]
    assert selector.matches(("BTC", "1h")) and not selector.matches("BTC") and Selector().matches("ETH")
    with raises(TypeError, "Snapshot keys must be a Selector, a str (symbol), a Frequency, or a (symbol, stream) tuple"):
        selector.matches(("BTC", "1h", 3))


def test_snapshot_assignment_replaces_every_partial_match():
    a, b, c = (Atom(BAR, time=t) for t in (1, 2, 3))
    snapshot = Snapshot()
    for key, atom in ((("BTC", "1h"), a), (("BTC", "4h"), b), ("ETH", c)):
        snapshot.push(key, atom)
    before = Snapshot(snapshot)
    snapshot["BTC", "1h"] = c
    assert snapshot.keys() == [("BTC", "4h"), "ETH", ("BTC", "1h")]
    snapshot["BTC"] = a
    assert snapshot.items() == [("ETH", c), ("BTC", a)]
    assert len(before) == 3 and before["BTC"] == a

    with raises(TypeError, "'int' object is not an instance of 'Atom'", note="atom"):
        snapshot[42] = 3
    with raises(KeyError, 'Selector { symbol: Some("X"), stream: None }'):
        snapshot["X"]
    with raises(NotImplementedError, "can't delete item"):
        del snapshot["BTC"]
    with raises(ValueError, "this snapshot carries 2 priceable series"):
        snapshot.sole_atom()


def test_rows_from_a_pickle_share_one_living_schema():
    schema = funding_schema()
    rows = [Atom(BAR, OverlayInfo(schema, [x, None, None]), x) for x in range(3)]
    snapshot = Snapshot()
    for row in rows:
        snapshot.push("BTC", row)
    values = [(row, Frequency("4h"), Selector("BTC"), snapshot) for row in rows]
    loaded = pickle.loads(pickle.dumps(values))
    assert [v[:3] for v in loaded] == [v[:3] for v in values]
    assert [hash(v[1]) for v in loaded] == [hash(v[1]) for v in values]
    assert loaded[0][3].values() == rows
    assert copy.deepcopy(rows[0]).overlays.values == [0.0, None, None]


def test_hashes_and_pickles_hold_in_another_process():
    script = (
        "import pickle, sys, torvex;"
        "value = pickle.loads(bytes.fromhex(sys.argv[1]));"
        "print(hash(value[0]), hash(value[1]), value[2].overlays.values)"
    )
    value = (Selector("BTC", "1h"), Frequency("1d"), Atom(BAR, OverlayInfo(funding_schema(), [1, True, "x"])))
    output = subprocess.run(
        [sys.executable, "-c", script, pickle.dumps(value).hex()],
        capture_output=True, text=True, check=True, env={"PYTHONPATH": ":".join(sys.path)},
    ).stdout
    assert output.strip() == f"{hash(value[0])} {hash(value[1])} [1.0, True, 'x']"


def test_module():
    assert torvex.__version__ == "0.98.0"
    assert torvex.__all__[:8] == [
        "Candle", "Schema", "SchemaBuilder", "OverlayInfo", "Atom", "Frequency", "Selector", "Snapshot",
    ]
    listed = " ".join(torvex.__all__)
    assert " RunReport RunState Rejected " in listed and " spec_tags measure_overlap evaluate_report " in listed
    assert issubclass(torvex.FetchError, torvex.TorvexError) and issubclass(torvex.TorvexError, ValueError)
    assert torvex.SpecError.__module__ == "torvex" and torvex.DEFAULT_TOLERANCE_REL == 1e-9
