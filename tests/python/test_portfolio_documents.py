"""Documents of portfolios: how they share the capital out, and what is refused."""

import random

import pytest
from helpers import raises
from samples import CANDLES
from torvex import Candle, PaperWallet, SpecError, check_spec, load_spec

BARS = [{"A": candle, "B": other} for candle, other in zip(CANDLES, reversed(CANDLES))]


def flat(price):
    return Candle(price, price, price, price, 1.0)


def run(document):
    return load_spec(document).run(PaperWallet(1000.0), BARS)


# --- weights ---

TWO = "children: [{name: max, group: bold, strategy: {buy_and_hold: {root: A}}}, {strategy: {root: B, long: {enter: never}}}]\n"


def equity(weights, gate="!every 1"):
    """What the two children are worth on each bar."""
    return run(f"{TWO}weights: {weights}\nrebalance_on: {gate}").attribution.equity


@pytest.mark.parametrize(
    "weights, share",
    [
        ("!equal_weight", 0.5),
        ("!value 3", 0.5),
        ("[0, 0]", 0.5),
        ("!add {lhs: !value [3, 1], rhs: 0}", 0.75),
        ("!add {lhs: 1, rhs: !slot CHILD_INDEX}", 1 / 3),
        ("!match {on: !slot {key: CHILD_NAME, default: x}, cases: [{when: max, value: 4}], default: 1}", 0.8),
        ("!match {on: !slot {key: CHILD_GROUP, default: shy}, cases: [{when: shy, value: 4}], default: 1}", 0.2),
        ("!match {on: !slot SYM, cases: [{when: B, value: 4}], default: 1}", 0.2),
    ],
)
def test_weights_tell_the_children_apart(weights, share):
    first, second = equity(weights)[1]
    assert first / (first + second) == pytest.approx(share, abs=0.01)


@pytest.mark.parametrize(
    "weights, gate, same_weights, same_gate",
    [
        ("equity", "!every 1", "!equal_weight", "never"),  # each keeps what it has
        ("!equity {source: portfolio_book}", "!every 9", "!equal_weight", "!every 9"),
    ],
)
def test_weights_read_the_books_of_the_child_and_of_the_portfolio(weights, gate, same_weights, same_gate):
    read, same = equity(weights, gate), equity(same_weights, same_gate)
    assert all(row == pytest.approx(other) for row, other in zip(read, same, strict=True))


def test_a_weight_by_returns_goes_by_the_days_of_its_child():
    """A stock beside a child that rests, on a symbol that has weekends or has none."""
    close = "!close {source: !pick {symbol: A}}"
    spec = load_spec(f"""
        children: [{{strategy: {{root: A, long: {{enter: true}}}}}}, {{strategy: {{root: B}}}}]
        weights: !add {{lhs: 0.005, rhs: !stddev {{source: return_per_bar, period: 10}}}}
        rebalance_on: !gt {{lhs: {close}, rhs: !sma {{period: 3, source: {close}}}}}""")

    def capital(days_of_b):
        days = [(bar, day % 7) for day, bar in enumerate(BARS)]
        rows = [{"A": bar["A"], "B": bar["B"]} if day < 5 else {"B": bar["B"]} for bar, day in days if day < days_of_b]
        children = spec.run(PaperWallet(1000.0), rows).attribution
        assert children.moved[-1][0]
        return [equity for row, equity in zip(rows, children.equity) if "A" in row]

    assert capital(7) == capital(5)


# --- one account ---


def test_a_pair_has_its_own_room_whatever_a_sibling_has_lost():
    spec = load_spec("""
        children:
          - {strategy: {root: C, short: {enter: true}}}
          - {strategy: {left: A, right: B, enter: !gt {lhs: !close {source: !pick {symbol: C}}, rhs: 110}}}""")
    rows = [{"A": flat(100), "B": flat(10), "C": flat(price)} for price in (100, 100, 120, 120, 120)]
    report = spec.run(PaperWallet(2000.0), rows)
    assert [(fill.bar, fill.order.symbol, pytest.approx(fill.order.signed_units)) for fill in report.fills] == [
        (1, "C", -10),
        (3, "B", -50),
        (3, "A", 5),
    ]


B_IS = "{lhs: !close {source: !pick {symbol: B}}, rhs: 100.5}"
ABOVE_120 = "{lhs: !close {source: !pick {symbol: A}}, rhs: 120}"


@pytest.mark.parametrize(
    "children, money, prices",
    [
        (  # one leaves that held against a sibling, and another makes the room for that
            [f"{{root: {symbol}, long: {{enter: !lt {ABOVE_120}, exit: !gt {ABOVE_120}}}}}" for symbol in "AB"]
            + ["{root: A, short: {enter: true}}"],
            [500, 1000, 1000],
            [(100, 100), (100, 100), (140, 100), (140, 100)],
        ),
        (  # a pair turns round beside what siblings hold of its legs
            [f"{{left: A, right: B, long_spread: {{enter: !gt {B_IS}}}, short_spread: {{enter: !lt {B_IS}}}}}"]
            + [f"{{root: {symbol}, short: {{enter: true}}}}" for symbol in "AB"],
            [1000, 100, 100],
            [(100, 100), (100, 100), (100, 101), (120, 101), (120, 101)],
        ),
    ],
)
def test_what_siblings_hold_stands_in_nobodys_way(children, money, prices):
    bars = [{"A": flat(a), "B": flat(b)} for a, b in prices]
    listed = ", ".join(f"{{strategy: {child}}}" for child in children)
    report = load_spec(f"children: [{listed}]\nweights: !fixed {money}").run(PaperWallet(float(sum(money))), bars)
    assert not report.rejections
    for row, child in enumerate(children):
        alone = load_spec(child).run(PaperWallet(float(money[row])), bars).fills
        assert [
            (fill.bar, fill.order.symbol, pytest.approx(fill.order.signed_units)) for fill in alone
        ] == [
            (fill.bar, fill.order.symbol, fill.order.signed_units) for fill in report.attribution.fills if fill.child == row
        ]


def test_children_that_share_a_symbol_trade_as_they_would_alone():
    """Wherever a bar opens: a share is of what the child owns by then."""
    chance, prices = random.Random(1), [100.0]
    for _ in range(500):
        prices.append(prices[-1] * (1 + chance.gauss(0, 0.01)))
    opens = [price * (1 + chance.gauss(0, 0.01)) for price in prices]
    bars = [{"A": Candle(a, max(a, b) + 0.3, min(a, b) - 0.3, b, 1)} for a, b in zip(opens, prices[1:])]
    side = "{enter: !%s {lhs: close, rhs: !sma {period: 5}}, exit: !%s {lhs: close, rhs: !sma {period: 9}}, %s}"
    up = side % ("gt", "lt", "stop_loss: !mul {lhs: peak, rhs: %s}, take_profit: !mul {lhs: entry, rhs: 1.02}")
    down = side % ("lt", "gt", "stop_loss: !mul {lhs: entry, rhs: %s}")
    children = [f"{{root: A, sizing: 0.3, long: {up % 0.99}}}", f"{{root: A, sizing: 0.2, long: {up % 0.98}}}",
                f"{{root: A, sizing: 0.2, short: {down % 1.01}}}", f"{{root: A, sizing: 0.3, short: {down % 1.02}}}"]

    def told(fills):
        return [(fill.bar, fill.order.kind, fill.order.side, round(fill.order.units, 6), fill.order.price) for fill in fills]

    together = load_spec(f"children: [{', '.join(f'{{strategy: {child}}}' for child in children)}]")
    fills = together.run(PaperWallet(4000.0), bars).attribution.fills
    for row, child in enumerate(children):
        alone = told(load_spec(child).run(PaperWallet(1000.0), bars).fills)
        assert told(fill for fill in fills if fill.child == row) == alone
    assert sum(fill.order.kind == "stop" for fill in fills) > 20


# --- faults ---

BUILD = "PortfolioSpec::build: "


@pytest.mark.parametrize(
    "document, fault",
    [
        ("children: []", BUILD + "`children:` must have at least one entry"),
        ("children:", "invalid type: null, expected a sequence"),
        ("{children: [{name: x}]}", "missing field `strategy`"),
        ("{children: [{name: 5, strategy: !buy_and_hold {root: A}}]}", "invalid type: integer `5`, expected a string"),
        ("{children: [{strategy: {children: []}}]}", "unknown field `children`, expected one of `long`, `short`,"),
        (TWO + "weight: 1", "unknown field `weight`, expected one of `children`, `weights`, `rebalance_on`, "),
        (TWO + "rebalance_policy: Largest", "unknown variant `Largest`, expected `proportional` or `largest_first`"),
        (TWO + "rebalance_policy: !largest_first 3", "invalid type: integer `3`, expected unit"),
        (TWO + "rebalance_on: close", "a Bool"),
        (TWO.replace("max", "child_1"), 'duplicate child name(s) after defaulting: ["child_1"] — every child\'s '),
        (TWO + "weights: !fixed [3, 2, 1]", BUILD + "3 weights for 2 children"),
        (TWO + "weights: [3, -1]", BUILD + "`weights:` must be non-negative"),
        (TWO + "weights: [3, 0]", "initial equity must be strictly positive, but the account reports 0"),
        (TWO + "weights: drawdown", BUILD + "`weights:` is a non-constant expression but `rebalance_on:` is omitted"),
        (TWO + "rebalance_on: never\nweights: !ema {}", "!ema > missing field `period`"),
        (TWO + "rebalance_on: never\nweights: !gt {lhs: 1, rhs: 2}", "expected a Real expression, got Bool\n  at: !gt"),
        (
            TWO + "rebalance_on: never\nweights: !match {on: !slot CHILD_GROUP, cases: [{when: bold, value: 2}], default: 1}",
            "weight_share template failed for child 'child_1' (index 1): slot `CHILD_GROUP` was not supplied",
        ),
    ],
)
def test_a_check_and_a_run_refuse_the_same(document, fault):
    for attempt in (check_spec, run):
        with raises(SpecError, fault):
            attempt(document)


def test_symbols_that_the_bars_never_carry_are_refused():
    strict = "{universe: !all_of [A, C], long: {enter: true}}"
    document = f"children: [{{strategy: !buy_and_hold {{root: a}}}}, {{strategy: {strict}}}, {{strategy: {{long: {{enter: true}}}}}}]"
    with raises(SpecError, "the document trades symbols `C`, `a`, which are not in the input at all"):
        run(document)
    with pytest.warns(UserWarning, match="lists `C`, which the bars never carry"):
        assert run(f"children: [{{strategy: {strict.replace('all', 'any')}}}]").fills


@pytest.mark.parametrize(
    "document, types, is_built",
    [
        (TWO, {}, True),
        (TWO.replace("max", "!param N"), {"N": "string"}, True),
        (TWO + "weights: !fixed [!param W, 1]", {"W": "number"}, True),
        (TWO + "rebalance_policy: !param P", {"P": "string"}, True),
        (TWO + "weights: !sma {period: !param D}\nrebalance_on: never", {"D": "number"}, True),
        (TWO + "weights: !param W", {"W": "expression"}, False),
        (TWO.replace("root: A", "root: !param S"), {"S": "symbol"}, False),
        ("children: !param C\nweights: [1, 2]", {"C": "list"}, False),
        ("children: [!param C]", {"C": "table"}, False),
        ("children: [{strategy: !param S}]", {"S": "table"}, False),
    ],
)
def test_a_check_leaves_open_what_is_not_known_yet(document, types, is_built):
    check = check_spec(document)
    assert (check.kind, check.param_types, check.built) == ("portfolio", types, is_built)


# --- orders ---


def test_a_cheap_coin_is_traded_like_a_dear_one():
    """Its units are billions, and so are what roundings leave of them."""
    chance, prices, rows = random.Random(6), [100.0, 100.0], []
    for _ in range(400):
        opens, prices = prices, [price * (1 + chance.uniform(-0.02, 0.02)) for price in prices]
        rows.append(list(zip("AB", opens, prices)))
    trends = ["root: A, fast: 3, slow: 10", "root: B, fast: 2, slow: 5", "root: A, fast: 2, slow: 7"]
    children = ", ".join(f"{{strategy: !ma_crossover {{{trend}}}}}" for trend in trends)
    spec = load_spec(f"children: [{children}]\nrebalance_on: !every 11")

    def candle(opened, closed):
        return Candle(opened, max(opened, closed), min(opened, closed), closed, 1.0)

    def curve(scale):
        bars = [{name: candle(opened * scale, closed * scale) for name, opened, closed in row} for row in rows]
        return spec.run(PaperWallet(10_000.0), bars).equity_curve

    assert curve(1e-7) == pytest.approx(curve(100.0), rel=1e-12)
