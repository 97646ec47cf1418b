"""Sweeps: what `optimize` finds beside the same runs one by one, and what it refuses."""

import math
import re
import signal
import threading
import time
import warnings

import numpy
import pytest
import torvex as t
from helpers import raises
from samples import CANDLES, OTHER_CANDLES
from torvex import SpecError, evaluate_report, load_spec, optimize

BARS = [{"BTC": candle} for candle in CANDLES]
CROSSING = """
root: !param {key: SYMBOL, default: BTC}
long:
  enter: !gt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
  exit: !lt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}
"""
GRID = [{"FAST": [2, 3, 5], "SLOW": "8..20:4"}]


def document_of(values):
    return evaluate_report(load_spec(CROSSING, params=values).run(t.PaperWallet(1.0), BARS))


def test_every_row_is_what_its_run_alone_would_be():
    sweep = optimize(CROSSING, BARS, grid=GRID, best_by="sharpe")
    assert sweep.columns == ["FAST", "SLOW"]
    assert len(sweep) == 12 and sweep[0] is sweep.best and list(sweep) == sweep.rows
    assert repr(sweep) == "Sweep(rows=12, columns=2)"
    assert repr(sweep[0]) == f"SweepRow(axes=2, metrics={len(sweep.metric_columns)})"
    sharpes = [row.metrics["risk_adjusted.sharpe"] for row in sweep]
    assert sharpes == sorted(sharpes, reverse=True)
    for row in sweep:
        alone = document_of(row.values)
        told = {key: value for key, value in row.metrics.items() if value is not None}
        assert told == {f"{section}.{name}": value for section, part in alone.items() for name, value in part.items()}
        assert not row.ruined and row.metrics_windowed is row.metrics_panel is row.smoothed is None


def test_rows_keep_the_order_of_the_grid_without_a_ranking():
    blocks = [{"FAST": [3, 2], "SLOW": 9, "MODE": "a"}, {"FAST": 5, "SLOW": [10, 20], "MODE": "b"}]
    with pytest.warns(UserWarning, match="reads `MODE`, `NAME`"):
        sweep = optimize(CROSSING, BARS, grid=[*blocks, {"NAME": [1]}], params={"FAST": 4, "SLOW": 30})
    values = [tuple(row.values.values()) for row in sweep]
    assert sweep.columns == ["FAST", "MODE", "NAME", "SLOW"]
    assert values == [(3, "a", None, 9), (2, "a", None, 9), (5, "b", None, 10), (5, "b", None, 20), (4, None, 1, 30)]
    assert sweep.best is sweep.plateau is sweep.shrinkage is None and sweep.departed == []


def test_an_array_of_a_single_value_is_an_axis_too():
    sweep = optimize(CROSSING, BARS, grid=[{"FAST": 2, "SLOW": numpy.arange(9, 10)}])
    assert [row.values for row in sweep] == [{"SLOW": 9}]


def test_who_trades_a_row_trades_what_it_did():
    sized = CROSSING + "sizing: !param {key: SIZE, default: 1.0}"
    blocks = [{"FAST": [2, 3], "SIZE": 0.2}, {"FAST": 5, "SLOW": [10, 20]}]
    sweep = optimize(sized, BARS, grid=blocks, params={"SLOW": 9})
    assert [row.params.get("SIZE") for row in sweep] == [0.2, 0.2, None, None]
    for row in sweep:
        traded = load_spec(sized, params=row.params).run(t.PaperWallet(1.0), BARS)
        assert traded.equity_curve[-1] == row.metrics["run.final_equity"]


def test_a_name_that_nothing_reads_gets_a_warning():
    text = (
        "no placeholder of the document reads `SIZ`, so its values make no difference. "
        "Its placeholders are `FAST`, `SLOW`, `SYMBOL`."
    )
    for call in (
        lambda: load_spec(CROSSING, params={"FAST": 2, "SLOW": 9, "SIZ": 0.1}),
        lambda: optimize(CROSSING, BARS, grid=GRID, params={"SIZ": 0.1}),
        lambda: optimize(CROSSING, BARS, grid=[{**GRID[0], "SIZ": 0.1}]),
        lambda: optimize(CROSSING, BARS, grid=[{**GRID[0], "SIZ": [0.1, 0.2]}]),
        lambda: optimize(CROSSING, panel={"A": BARS}, panel_axis="SIZ", grid=GRID),
    ):
        with pytest.warns(UserWarning) as caught:
            call()
        assert [str(warning.message) for warning in caught] == [text]
    with warnings.catch_warnings(action="error"):  # the same values serve several documents
        load_spec(CROSSING, params={"FAST": 2, "SLOW": 9, "SYMBOL": "A", "DAYS": 5})


@pytest.mark.filterwarnings("ignore:nothing was traded")
def test_a_row_that_is_kept_keeps_no_other():
    def resident():
        with open("/proc/self/status") as status:
            return int(re.search(r"VmRSS:\s+(\d+)", status.read())[1]) / 1024

    def best():
        return optimize(CROSSING, BARS[:5], grid=[{"FAST": "1..100", "SLOW": "101..300"}], best_by="total_pct").best

    kept = [best()]  # the first sweep leaves memory that the others use again
    before = resident()
    kept += [best() for _ in range(8)]
    assert resident() - before < 40  # MB; all rows of one take 12


def test_the_number_of_threads_does_not_show():
    def rows(jobs):
        sweep = optimize(CROSSING, BARS, grid=GRID, best_by="sharpe", smooth="box", jobs=jobs)
        return [(row.values, row.metrics, row.smoothed, row.support) for row in sweep], sweep.plateau

    assert repr(rows(1)) == repr(rows(8)) == repr(rows(None))


def test_windows_are_judged_one_by_one():
    sweep = optimize(CROSSING, BARS, grid=GRID, best_by="sharpe", windowed=60, metric_names=["total_pct"])
    row = sweep.best
    totals = [window["returns"]["total_pct"] for window in row.metrics_windowed]
    assert len(totals) == math.ceil(len(BARS) / 60)
    # Whole documents of many windows would fill the memory.
    assert row.metrics_windowed[0].keys() == {"returns", "risk_adjusted"}
    assert row.metrics == {"returns.total_pct": pytest.approx(sum(totals) / len(totals))}
    assert sweep.metric_columns == [("returns.total_pct", "returns.total_pct")]


def test_windows_without_a_trade_have_the_same_sections():
    quiet = [BARS[0]] * 60 + BARS
    sweep = optimize(CROSSING, quiet, grid=GRID, best_by="sharpe", windowed=60, metric_names=["win_rate_pct"])
    first, *others = sweep.best.metrics_windowed
    assert first == {"risk_adjusted": {}, "trades": {}}
    assert all(window.keys() == first.keys() for window in others)


def test_one_lucky_window_makes_nobody_the_best():
    rule = "{root: BTC, long: {enter: !gt {lhs: close, rhs: !param ABOVE}, exit: !lt {lhs: close, rhs: !param ABOVE}}}"
    settings = dict(snapshots=[{"BTC": candle} for candle in OTHER_CANDLES], best_by="sharpe", windowed=30)
    always, once = optimize(rule, grid=[{"ABOVE": [96, 0]}], **settings)
    assert always.values == {"ABOVE": 0}
    assert always.metrics["risk_adjusted.sharpe"] < once.metrics["risk_adjusted.sharpe"]
    with pytest.warns(UserWarning, match="no point of the grid can be ranked by `risk_adjusted.sharpe`"):
        optimize(rule, grid=[{"ABOVE": [96]}], **settings)


@pytest.mark.filterwarnings("ignore:nothing was traded")  # on the short one
def test_a_panel_is_ranked_together():
    panel = {
        "BTC": BARS,
        "ETH": [{"ETH": candle} for candle in OTHER_CANDLES],
        "SOL": [{"SOL": candle} for candle in CANDLES[:40]],
    }
    sweep = optimize(CROSSING, panel=panel, panel_axis="SYMBOL", grid=GRID, best_by="sharpe", windowed=50, shrink=True)
    row = sweep.best
    assert list(row.metrics_panel) == ["BTC", "ETH", "SOL"]
    assert row.metrics_support["returns.total"] == (3, 3)
    assert len(row.metrics_panel_windowed["SOL"]) == 1 and row.metrics_windowed is None
    assert sweep.shrunk and sweep.independent_searches >= 1
    assert set(sweep.member_winners) == {"BTC", "ETH"}  # the third is too short to know what it wants
    assert {name: set(params) for name, params in sweep.member_params.items()} == dict.fromkeys(panel, {"FAST", "SLOW", "SYMBOL"})
    for name, params in sweep.member_params.items():
        assert params == {"SYMBOL": name} | sweep.member_winners.get(name, row.params)
    assert set(sweep.departed) == {name for name, own in sweep.member_winners.items() if own != row.values}
    mean, std, defined, members = row.demeaned
    assert (defined, members) == (2, 3)


def test_a_document_without_a_root_takes_its_symbol_from_the_values():
    rootless = "long: {enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}}"
    with_root = optimize("root: BTC\n" + rootless, BARS, grid=[{"DAYS": [5, 9]}])
    expected = [row.metrics for row in with_root]
    for settings in (
        dict(snapshots=BARS, params={"SYMBOL": "BTC"}, grid=[{"DAYS": [5, 9]}]),
        dict(snapshots=BARS, grid=[{"DAYS": [5, 9], "SYMBOL": "BTC"}]),
        dict(panel={"BTC": BARS}, panel_axis="SYMBOL", grid=[{"DAYS": [5, 9]}]),
    ):
        assert [row.metrics for row in optimize(rootless, kind="single", **settings)] == expected


def test_costs_are_told_beside_a_run_without_them():
    costs = {"commission": {"percentage": {"rate": 0.001}}, "spread": {"bps": {"bps": 20}}}
    free = {tuple(row.values.items()): row for row in optimize(CROSSING, BARS, grid=GRID)}
    names = ["costs.total_commission", "total_slippage_cost", "cost_drag_pct", "total_pct"]
    sweep = optimize(CROSSING, BARS, grid=GRID, costs=costs, best_by="cost_drag_pct", metric_names=names)
    for row in sweep:
        commission, slippage, drag, total = row.metrics.values()
        assert slippage == pytest.approx(commission, rel=0.01)  # half a spread of 20 is as much as a rate of 0.1%
        assert drag == pytest.approx(free[tuple(row.values.items())].metrics["returns.total_pct"] - total)
    drags = [row.metrics["costs.cost_drag_pct"] for row in sweep]
    assert drags == sorted(drags) and drags[0] > 0
    assert sweep[0].metrics["costs.total_commission"] > 0
    # The windows of a run share out what the whole run paid.
    for row in optimize(CROSSING, BARS, grid=GRID, costs=costs, windowed=70, best_by="total_slippage_cost"):
        whole = next(other for other in sweep if other.values == row.values)
        slippage = sum(window["costs"]["total_slippage_cost"] for window in row.metrics_windowed)
        assert slippage == pytest.approx(whole.metrics["costs.total_slippage_cost"])
    # Nobody asked for them here, and each would take a second run.
    assert optimize(CROSSING, BARS, grid=GRID, costs=costs)[0].metrics["costs.cost_drag_pct"] is None


# --- refusals ---


@pytest.mark.parametrize(
    "changes, error, text",
    [
        (dict(walkforward=(40,)), ValueError, "`walkforward` expects 2 or 3 ints (got 1)"),
        (dict(walkforward=(40.0, 20)), ValueError, "`walkforward` must be a 2- or 3-tuple of positive ints"),
        (dict(walkforward=100), ValueError, "`walkforward` must be a 2- or 3-tuple of positive ints"),
        (dict(walkforward=(40, 20), windowed=9), ValueError, "`walkforward=` and `windowed=` are mutually exclusive"),
        (dict(windowed=0), ValueError, "`windowed` must be positive"),
        (dict(shrink=True), ValueError, "`shrink=True` needs `panel=`"),
        (dict(panel_axis="A"), ValueError, "`panel_axis=` needs `panel=`"),
        (dict(panel=[BARS]), ValueError, "pass either `snapshots` or `panel=`, not both"),
        (dict(snapshots=None), ValueError, "pass either `snapshots` (one stream) or `panel=`"),
        (dict(snapshots=None, panel={}), ValueError, "`panel=` is empty"),
        (dict(snapshots=None, panel={1: BARS, "1": BARS}), ValueError, "`panel=` has two members named `1`"),
        (dict(snapshots=None, panel={math.nan: BARS}), TypeError, "`panel=` mapping keys must be str, int, float"),
        (dict(snapshots=None, panel=5), TypeError, "`panel=` expected a mapping of name -> snapshots"),
        (dict(smooth_scale="log"), ValueError, "`smooth_scale=` needs `smooth=`"),
        (dict(smooth="cubic"), ValueError, "`smooth`: unknown smoothing kernel `cubic`"),
        (dict(smooth="box", smooth_min_support=7), ValueError, "`smooth_min_support`: --smooth-min-support must be in"),
        (dict(params={"A": "1..3"}), ValueError, "`params`: --params only accepts scalar values"),
        (dict(text="a: ["), SpecError, "parsing strategy YAML: (inline):"),
        (dict(text="!import x.yml"), SpecError, "resolving imports: !import x.yml"),
        (dict(grid=None), ValueError, "`grid` is required"),
        (dict(grid=GRID[0]), TypeError, "`grid` must be a list of dicts"),
        (dict(grid=[]), ValueError, "`grid` must contain at least one subgrid"),
        (dict(grid=[{}, 5]), TypeError, "`grid[1]` must be a dict"),
        (dict(grid=[{1: 5}]), TypeError, "`grid[0]` keys must be strings"),
        (dict(grid=[{}, {"A": "0..1000000"}]), ValueError, "--grid #2: --grid axis `A`: `0..1000000` expands to"),
        (dict(grid=[{name: "1..100000" for name in "ABCD"}]), SpecError, "optimize: the grid has over"),
        (dict(kind="Auto"), SpecError, "optimize: unknown strategy kind `Auto`"),
        (dict(best_by="total"), SpecError, "optimize: metric `total` is ambiguous"),
        (dict(smooth="box"), SpecError, "optimize: --smooth needs --best-by"),
        (dict(leverage=0.0), SpecError, "optimize: leverage must be finite and > 0, got 0"),
        (dict(snapshots=[], windowed=5), SpecError, "optimize: first grid point produced no metrics document"),
    ],
)
@pytest.mark.filterwarnings("ignore:no placeholder")
def test_refusals(changes, error, text):
    with raises(error, text):
        optimize(**dict(text=CROSSING, snapshots=BARS, grid=GRID) | changes)


@pytest.mark.parametrize("slow, written", [(0, "0"), (math.nan, "NaN")])
def test_a_point_that_cannot_run_is_named(slow, written):
    with pytest.raises(SpecError) as caught:
        optimize(CROSSING, BARS, grid=[{"FAST": [2, 3], "SLOW": [9, slow]}])
    assert str(caught.value).startswith("optimize: ")
    assert caught.value.__notes__ == [
        "at long.enter.gt.rhs.sma.period, line 4",
        f"while processing 'FAST=2, SLOW={written}'",
    ]
    with pytest.raises(SpecError, match="the document trades symbol `btc`, which is not in the input at all"):
        optimize(CROSSING, BARS, grid=GRID, params={"SYMBOL": "btc"})


@pytest.mark.parametrize("text", ["5-10", "10..5", "0..1:0.25"])
def test_a_text_that_is_no_range_gets_advice(text):
    with pytest.raises(SpecError) as caught:
        optimize(CROSSING, BARS, grid=[{"FAST": 2, "SLOW": text}])
    assert caught.value.__notes__[-1].startswith(f"`{text}` is no range: write `5..10`")


LATE_FAULTS = {
    "a grid that has no room": dict(grid=[{"FAST": "1..100000", "SLOW": "1..100000"}]),
    "a value that no average takes": dict(grid=[{"FAST": [*range(1, 200), 0], "SLOW": 9}]),
    "a symbol that the bars lack": dict(grid=[{"FAST": 2, "SLOW": "9..200", "SYMBOL": ["BTC", "btc"]}]),
    "a zero among logarithms": dict(
        text=CROSSING + "sizing: !param SIZE",
        grid=[{"FAST": "1..200", "SLOW": 9, "SIZE": [0.0, 0.5, 1.0]}],
        best_by="sharpe",
        smooth="box",
        smooth_scale="SIZE:log",
    ),
    "costs that no fold knows": dict(grid=[{"FAST": "1..200", "SLOW": 9}], walkforward=(40, 20), best_by="cost_drag_pct"),
}


@pytest.mark.parametrize("changes", LATE_FAULTS.values(), ids=LATE_FAULTS)
def test_what_is_known_beforehand_is_refused_before_any_run(changes):
    def seconds(**arguments):
        started = time.monotonic()
        optimize(**dict(text=CROSSING, snapshots=bars, jobs=1) | arguments)
        return time.monotonic() - started

    bars = [t.Snapshot({"BTC": CANDLES[0]})] * 200_000
    one_run = seconds(grid=[{"FAST": 2, "SLOW": 9}])
    started = time.monotonic()
    with pytest.raises(SpecError):
        seconds(**changes)
    assert time.monotonic() - started < 5 * one_run


def test_a_text_that_is_no_yaml_gets_advice():
    with pytest.raises(SpecError, match="parsing strategy YAML") as caught:
        optimize(CROSSING.replace("!gt", "gt"), BARS, grid=GRID)
    assert caught.value.__notes__ == ["a tag begins with `!`: `!gt {…}`"]


# --- long sweeps ---


SLOW = "{root: BTC, long: {enter: !gt {lhs: close, rhs: !variance_ratio {period: !param DAYS}}}}"
LONG = {
    "in the middle of a run": (CROSSING, 10_000_000, [{"FAST": 2, "SLOW": 9}]),
    "in a large grid": (CROSSING, 500, [{"FAST": "1..1000", "SLOW": "1..1000"}]),
    "in an expression that takes seconds": (SLOW, 50_000, [{"DAYS": "25000..25020"}]),
}


@pytest.mark.parametrize("text, bars, grid", LONG.values(), ids=LONG)
def test_a_signal_ends_a_sweep_within_a_second(text, bars, grid):
    bars = [t.Snapshot({"BTC": CANDLES[0]})] * bars
    raised = []

    def handler(*_):
        raised.append(time.monotonic())
        raise KeyboardInterrupt

    before = signal.signal(signal.SIGALRM, handler)
    try:
        signal.setitimer(signal.ITIMER_REAL, 1.0)
        with pytest.raises(KeyboardInterrupt):
            optimize(text, bars, grid=grid)
        assert time.monotonic() - raised[0] < 1.0
    finally:
        signal.setitimer(signal.ITIMER_REAL, 0)
        signal.signal(signal.SIGALRM, before)


def test_other_threads_run_during_a_sweep():
    ticks, done = [], threading.Event()

    def tick():
        while not done.is_set():
            ticks.append(time.monotonic())
            time.sleep(0.001)

    thread = threading.Thread(target=tick)
    thread.start()
    try:
        started = time.monotonic()
        optimize(CROSSING, BARS * 20, grid=[{"FAST": "2..20", "SLOW": "21..40"}])
        ended = time.monotonic()
    finally:
        done.set()
        thread.join()
    assert sum(started < tick < ended for tick in ticks) > 2
