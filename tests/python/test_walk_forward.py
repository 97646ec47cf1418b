"""Walk-forwards: what is chosen on one window of the bars, and traded on the next."""

import pytest
import torvex as t
from helpers import raises
from samples import CANDLES, OTHER_CANDLES
from test_optimize import CROSSING, GRID
from torvex import SpecError, optimize

DAY = 86_400_000
ATOMS = [t.Atom(candle, time=day * DAY) for day, candle in enumerate(CANDLES)]
BARS = [{"BTC": atom} for atom in ATOMS]


def test_a_walk_forward_over_one_stream():
    result = optimize(CROSSING, BARS, grid=GRID, best_by="sharpe", walkforward=(100, 40, 5), smooth="box")
    assert repr(result) == "WalkForwardResult(folds=4, is=100, oos=40, embargo=5)"
    assert (result.prefix_skip, result.cash, result.columns) == (20, 1.0, ["FAST", "SLOW"])
    assert result[0] is result.folds[0] and result[-1] is list(result)[3] and len(result[0:2]) == 2
    fold = result[1]
    assert repr(fold) == "WalkForwardFold(fold=1, is=(60, 160), oos=(165, 200))"
    assert result[-1].oos_range == (245, 300)
    assert fold.is_metrics["run"]["bars"] == 100 and fold.oos_metrics["run"]["bars"] == 35
    assert fold.is_smoothed is not None and 0 < fold.is_support <= 1
    assert len(result.composite_equity) == 3 * 35 + 55
    assert result.composite_metrics["run"]["final_equity"] == result.composite_equity[-1]
    assert all(fill.bar < len(result.composite_equity) for fill in result.composite_fills)
    with pytest.raises(IndexError):
        result[4]


def test_what_folds_chose_is_ready_to_be_traded():
    panel = {"BTC": BARS, "ETH": [{"ETH": atom} for atom in ATOMS]}
    common = dict(grid=[{"FAST": [2, 3]}], params={"SLOW": 9}, walkforward=(100, 40), best_by="sharpe")
    for fold in optimize(CROSSING, BARS, **common):
        assert fold.params == {"SLOW": 9} | fold.values
    for fold in optimize(CROSSING, panel=panel, panel_axis="SYMBOL", **common):
        assert fold.member_params == {name: {"SYMBOL": name} | fold.params for name in panel}


@pytest.mark.filterwarnings("ignore:nothing was chosen")
def test_without_a_ranking_the_first_point_trades():
    result = optimize(CROSSING, BARS, grid=GRID, walkforward=[100, 40])
    assert {tuple(fold.values.values()) for fold in result} == {(2, 8)}
    assert result[0].is_smoothed is result[0].is_support is None
    assert optimize(CROSSING, BARS, grid=GRID, walkforward=(0, 100))[0].is_metrics["run"]["bars"] == 0


@pytest.mark.filterwarnings("ignore:nothing was chosen")
def test_folds_wait_for_the_rules_of_a_symbol_that_comes_late():
    bars = [{"BTC": atom} if day < 3 else {"BTC": atom, "ETH": atom} for day, atom in enumerate(ATOMS)]
    rules = "{universe: !any_of [%s], long: {enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}}}"
    for symbol in ("BTC", "ETH"):
        assert optimize(rules % symbol, bars, grid=[{"DAYS": [5, 20]}], walkforward=(100, 40)).prefix_skip == 20


def test_a_walk_forward_over_a_panel():
    late = [{"ETH": atom} for atom in ATOMS[150:]]
    result = optimize(
        CROSSING,
        panel={"BTC": BARS, "ETH": late},
        panel_axis="SYMBOL",
        grid=GRID,
        best_by="sharpe",
        walkforward=(100, 40),
    )
    assert repr(result) == "PanelWalkForwardResult(folds=4, members=2, is=100, oos=40, embargo=0)"
    assert (result.members, result.axis_len, result.prefix_skip) == (["BTC", "ETH"], 300, 20)
    first, last = result[0], result[-1]
    assert repr(first) == "PanelFold(fold=0, is=(20, 120), oos=(120, 160), members=1/1)"
    assert list(last.metrics_oos) == ["BTC", "ETH"] and last.oos_support_members == 2
    assert first.member_winners == {} and first.departed == [] and first.shrinkage is None
    btc, eth = result.composites
    assert repr(eth) == 'MemberComposite(member="ETH", bars=130)' and len(btc.equity) == 180
    mean, std, defined, members = result.pooled("returns.total")
    assert mean == pytest.approx((btc.metrics["returns"]["total"] + eth.metrics["returns"]["total"]) / 2)
    assert (defined, members) == (2, 2) and result.pooled("ruin_bar") is None
    with raises(ValueError, "pooled(): metric `total` is ambiguous"):
        result.pooled("total")
    assert result.effective_breadth.members == 2 and result.departures == {}


def test_members_may_trade_values_of_their_own():
    panel = {"up": BARS, "down": [{"BTC": t.Atom(candle, time=day * DAY)} for day, candle in enumerate(OTHER_CANDLES)]}
    result = optimize(CROSSING, panel=panel, grid=GRID, best_by="sharpe", walkforward=(120, 40), shrink=True)
    departures = {}
    for fold in result:
        assert fold.shrinkage is not None
        for name in fold.departed:
            assert fold.member_winners[name] != fold.values
            departures[name] = departures.get(name, 0) + 1
    assert result.departures == departures


@pytest.mark.parametrize(
    "changes, text",
    [
        (dict(walkforward=(40, 0)), "walkforward: walkforward: embargo (0 bars) >= OS (0 bars)"),
        (dict(walkforward=(400, 40)), "walkforward: walkforward: one IS+OOS fold (400+40 = 440 bars) doesn't fit"),
        (dict(smooth="box"), "walkforward: --smooth needs --best-by"),
        (dict(best_by="cost_drag_pct"), "walkforward: `best_by` names `costs.cost_drag_pct`, which has no value in any fold"),
        (dict(best_by="nothing"), "walkforward: unknown metric `nothing`"),
        (dict(snapshots=None, panel={"A": BARS[:2] + BARS[1:]}), "pooled walkforward: pooled panel: member `A` is not"),
        (dict(snapshots=None, panel=[[{"BTC": c} for c in CANDLES]]), "pooled walkforward: pooled panel: member `member[0]`"),
        (
            dict(snapshots=None, panel=[BARS], walkforward=(400, 40)),
            "pooled walkforward: pooled walkforward over 1 members on a shared clock of 300 bars (the union of every "
            "member's, of which 20 are the readiness prefix): walkforward: one IS+OOS fold",
        ),
    ],
)
@pytest.mark.filterwarnings("ignore:two bars have the same time")
def test_refusals(changes, text):
    with raises(SpecError, text):
        optimize(**dict(text=CROSSING, snapshots=BARS, grid=GRID, walkforward=(100, 40)) | changes)
