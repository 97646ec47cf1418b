"""Documents of pairs, of baskets, of one rule for many symbols, and of portfolios."""

import random

import pytest
import torvex as t
from helpers import outcome, raises
from samples import CANDLES, FRAME
from torvex import BasketStrategy, Candle, MultiAssetStrategy, PairsStrategy, PaperWallet, Portfolio, SpecError, Strategy
from torvex import check_spec, every, load_spec, pick

NAMES = ["A", "B", "C", "max"]  # one of them is a tag, too


def walks(symbols, rows=200, gaps=0.1):
    """Bars of random prices. A symbol is now and then absent, and the last one comes late."""
    drawn, bars = random.Random(5), []
    prices = dict.fromkeys(symbols, 100.0)
    for row in range(rows):
        bar = {}
        for name in symbols:
            before = prices[name]
            prices[name] = now = round(before * (1 + drawn.gauss(0, 0.02)), 1)
            is_there = drawn.random() >= gaps and (row > 40 or name != symbols[-1])
            if is_there:
                bar[name] = Candle(before, max(before, now) + 0.5, min(before, now) - 0.5, now, drawn.randint(1, 50))
        bars.append(bar)
    return bars


# --- one strategy, two fronts ---


class Expressions:
    """Random expressions, each as a document writes it and as a function of a symbol that builds it in Python."""

    def __init__(self, seed, source):
        self.random, self.source = random.Random(seed), source

    def of(self, *choices):
        return self.random.choice(choices)()

    def leaf(self):
        field, (written, symbol) = self.random.choice(["close", "open", "high", "low"]), self.source(self.random)
        named = lambda own: [pick(symbol or own)] if symbol or own else []
        return f"!{field} {written}", lambda own: getattr(t, field)(*named(own))

    def average(self):
        (written, build), name = self.leaf(), self.random.choice(["sma", "ema", "stddev", "zscore"])
        period = self.random.randint(2, 12)
        return f"!{name} {{period: {period}, source: {written}}}", lambda own: getattr(t, name)(build(own), period)

    def sum(self):
        (left, build_left), (right, build_right) = self.leaf(), self.average()
        sign, combine = self.random.choice([("sub", lambda a, b: a - b), ("div", lambda a, b: a / b)])
        return f"!{sign} {{lhs: {left}, rhs: {right}}}", lambda own: combine(build_left(own), build_right(own))

    def real(self):
        return self.of(self.leaf, self.average, self.sum)

    def compare(self):
        (left, build_left), (right, build_right) = self.leaf(), self.average()
        name, compare = self.random.choice(
            [("gt", lambda a, b: a > b), ("lt", lambda a, b: a < b), ("crosses_above", lambda a, b: a.crosses_above(b))]
        )
        return f"!{name} {{lhs: {left}, rhs: {right}}}", lambda own: compare(build_left(own), build_right(own))

    def both(self):
        (left, build_left), (right, build_right) = self.compare(), self.compare()
        return f"!all [{left}, {right}]", lambda own: build_left(own) & build_right(own)

    def signal(self):
        return self.of(self.compare, self.compare, self.both)

    def side(self):
        (enter, build_enter), (leave, build_leave) = self.signal(), self.signal()
        return f"{{enter: {enter}, exit: {leave}}}", build_enter, build_leave


def own_series(drawn):
    """The symbol that the rules are for, said in two ways, or the same one for all."""
    return drawn.choice([("", None), ("", None), ("{source: !pick {symbol: !slot SYM}}", None),
                         ("{source: !pick {symbol: B}}", "B")])  # fmt: skip


def either_leg(drawn):
    symbol = drawn.choice("AB")
    return f"{{source: !pick {{symbol: {symbol}}}}}", symbol


def single(seed):
    rules = Expressions(seed, lambda drawn: ("", "A"))
    (up, rises, ends), (down, falls, turns) = rules.side(), rules.side()
    built = Strategy("A").long_on(rises(None), ends(None)).short_on(falls(None), turns(None)).rebalance_on(every(7))
    return f"{{root: A, long: {up}, short: {down}, rebalance_on: !every 7}}", built


def pairs(seed):
    rules = Expressions(seed, either_leg)
    (up, rises, ends), (down, falls, turns), (stop, level) = rules.side(), rules.side(), rules.sum()
    built = PairsStrategy("A", "B").on(rises(""), ends("")).short_spread_on(falls(""), turns(""))
    built = built.short_spread_take_profit(level("")).position_sizing(t.value(0.7)).rebalance_on(every(9))
    short = down[:-1] + f", take_profit: {stop}}}"
    return f"{{left: A, right: B, long_spread: {up}, short_spread: {short}, sizing: 0.7, rebalance_on: !every 9}}", built


def multi(seed):
    rules = Expressions(seed, own_series)
    (up, rises, ends), (down, falls, turns) = rules.side(), rules.side()
    built = MultiAssetStrategy().long_on(rises, ends).short_on(falls, turns).position_sizing(lambda _: t.value(0.2))
    document = f"{{long: {up}, short: {down}, sizing: 0.2, universe: !any_of [A, B, max], rebalance_on: !every 11}}"
    return document, built.any_of(["A", "B", "max"]).rebalance_on(every(11))


def basket(seed):
    rules = Expressions(seed, own_series)
    (score, build_score), (size, build_size) = rules.real(), rules.average()
    selections = {
        "!top_bottom {longs: 2, shorts: 1}": t.top_bottom(2, 1),
        "!quantile {long_q: 0.3, short_q: 0.3}": t.quantile(0.3, 0.3),
        "!top_bottom {longs: 1, shorts: 1, of: !threshold {long_min: 0, short_max: 99}}": t.top_bottom(
            1, 1, of=t.threshold(0, 99)
        ),
    }
    selection, rule = rules.random.choice(list(selections.items()))
    size, sized = f"!div {{lhs: 1, rhs: !add {{lhs: 4, rhs: {size}}}}}", lambda own: 1 / (4 + build_size(own))
    document = f"{{selection: {selection}, score: {score}, sizing: {size}, balance_sides: false, rebalance_on: !every 3}}"
    built = BasketStrategy().scored_by(build_score).sized_by(sized).selection(rule)
    return document, built.balance_sides(False).rebalance_on(every(3))


def crossover(seed):
    return f"!ma_crossover {{root: B, fast: 2, slow: {3 + seed}}}", t.ma_crossover("B", 2, 3 + seed)


def portfolio(seed):
    drawn = random.Random(seed)
    children = [drawn.choice([single, crossover, pairs, multi, basket])(seed + row) for row in range(drawn.randint(1, 4))]
    listed = [f"{{name: {name}, strategy: {document}}}" for name, (document, _) in zip(NAMES, children)]
    document, built = f"children: [{', '.join(listed)}]", Portfolio()
    for name, (_, strategy) in zip(NAMES, children):
        built = built.add(name, strategy)
    if drawn.random() < 0.7:
        weights = [drawn.choice([1, 3, 0.7]) for _ in children]
        document += f"\nweights: {drawn.choice(['!fixed ', '!value ', ''])}{weights}"
        built = built.weights(weights)
    if drawn.random() < 0.7:
        bars, policy = drawn.randint(1, 40), drawn.choice(["proportional", "largest_first"])
        document += f"\nrebalance_on: !every {bars}\nrebalance_policy: {drawn.choice(['', '!'])}{policy}"
        built = built.rebalance_on(every(bars)).rebalance_policy(policy)
    return document, built


@pytest.mark.filterwarnings("ignore:nothing was traded")
@pytest.mark.parametrize("kind", [single, pairs, multi, basket, portfolio], ids=lambda kind: kind.__name__)
def test_random_documents_trade_as_the_same_strategies_in_python(kind):
    bars = [{"A": candle} for candle in CANDLES] if kind is single else walks(NAMES)
    count = 0
    for seed in range(25):
        document, strategy = kind(seed)
        written = load_spec(document).run(PaperWallet(1000.0), bars)
        assert outcome(written) == outcome(strategy.run(PaperWallet(1000.0), FRAME if kind is single else bars)), document
        count += len(written.fills)
    assert count > 500


def test_for_each_symbol_a_document_of_many_is_one_of_a_single_symbol():
    """Its stops read what is held of the symbol, and so do its signals."""
    rules = """long: {enter: !gt {lhs: close, rhs: !sma {period: 5}}, exit: !gt {lhs: close, rhs: !mul {lhs: entry, rhs: 1.03}},
               stop_loss: !mul {lhs: peak, rhs: 0.97}}, sizing: 0.4"""
    bars = [{"max": candle} for candle in CANDLES]
    alone = load_spec(f"{{root: max, {rules}}}").run(PaperWallet(1000.0), bars)
    among = load_spec(f"{{{rules}}}").run(PaperWallet(1000.0), bars)
    assert outcome(among) == outcome(alone)
    assert {"market", "stop"} == {fill.order.kind for fill in alone.fills}


def test_trailing_metrics_follow_strategies_of_every_kind():
    """All of these buy A for half their account, and so all are down by as much."""
    followed_ones = [
        "{root: A, sizing: 0.5, long: {enter: true}}",
        "{universe: !any_of [A], sizing: 0.5, long: {enter: true}}",
        "{universe: !any_of [A], sizing: 0.5, score: 1, selection: everything}",
        "{left: A, right: FLAT, enter: true}",  # the price of the other leg never moves
    ]
    flat = Candle(100, 100, 100, 100, 1)
    bars = [{"A": candle, "FLAT": flat} for candle in CANDLES]
    curves = []
    for strategy in followed_ones:
        followed = f"!gt {{lhs: !max_drawdown {{strategy: {strategy}, period: 20}}, rhs: 0.03}}"
        report = load_spec(f"{{root: A, long: {{enter: {followed}, exit: {{not: {followed}}}}}}}").run(PaperWallet(1000.0), bars)
        assert len(report.fills) > 3, strategy
        curves.append(report.equity_curve)
    assert curves == [curves[0]] * len(curves)


def test_a_basket_places_its_stops_on_every_bar():
    """Bought at 100 on the second bar, and chosen anew on every tenth: the stop at 95 sells on the way down to 60."""
    prices = [100, 100, 100, 97, 90, 80, 60]
    bars = [{"A": Candle(before, before, now, now, 1)} for before, now in zip([100, *prices], prices)]
    basket = "{selection: everything, score: 1, sizing: 0.5, rebalance_on: !eq {lhs: close, rhs: 100}, %s}"
    stop = basket % "long: {stop_loss: !mul {lhs: entry, rhs: 0.95}}"
    fills = load_spec(stop.replace("lhs: close", "lhs: !close {source: !pick {symbol: A}}")).run(PaperWallet(1000.0), bars).fills
    assert [(fill.bar, fill.order.kind, fill.order.price) for fill in fills] == [(1, "market", 100), (4, "stop", 95)]


def test_a_pair_reads_its_legs_at_their_own_cadence():
    """The hourly bars of the left leg come first in each snapshot, but it is its days that the document trades."""
    bars = []
    for day, hour in [(100, 90), (100, 90), (104, 90), (104, 90)]:
        bar = t.Snapshot()
        for symbol, stream, price in [("A", "1h", hour), ("A", "1d", day), ("B", "1d", 100)]:
            bar.push((symbol, t.Frequency(stream)), t.Atom(Candle(price, price, price, price, 1)))
        bars.append(bar)
    legs = "left: !pick {symbol: A, freq: 1d}, right: !pick {symbol: B, freq: 1d}"
    report = load_spec(f"{{{legs}, enter: true, take_profit: 3}}").run(PaperWallet(1000.0), bars)
    assert [fill.bar for fill in report.fills] == [1, 1, 3, 3]


# --- documents as lists ---

PAIR = "left: A, right: B"
BARS = walks(["A", "B"], 60, 0)
ABOVE, BELOW = (f"!{sign} {{lhs: !close {{source: !pick {{symbol: A}}}}, rhs: 100}}" for sign in ("gt", "lt"))


@pytest.mark.parametrize(
    "kind, listed, written",
    [
        ("pairs", f"[A, B, {ABOVE}, {BELOW}, ~, ~, ~, ~, 0.5]", f"{{{PAIR}, enter: {ABOVE}, exit: {BELOW}, sizing: 0.5}}"),
        ("pairs", f"[A, B, ~, ~, ~, ~, [{ABOVE}, {BELOW}]]", f"{{{PAIR}, long_spread: {{enter: {ABOVE}, exit: {BELOW}}}}}"),
        ("multi", f"[~, [{ABOVE}, {BELOW}], 0.3]", f"{{short: {{enter: {ABOVE}, exit: {BELOW}}}, sizing: 0.3}}"),
        (
            "basket",
            "[!top_bottom {longs: 1, shorts: 1}, close, 0.3, ~, !every 9, false, [!mul {lhs: entry, rhs: 0.99}]]",
            """{selection: !top_bottom {longs: 1, shorts: 1}, score: close, sizing: 0.3, rebalance_on: !every 9,
                balance_sides: false, long: {stop_loss: !mul {lhs: entry, rhs: 0.99}}}""",
        ),
        (
            "portfolio",
            "[[[a, ~, !ma_crossover {root: A, fast: 2, slow: 5}], [b, ~, !buy_and_hold {root: B}]], !fixed [1, 2]]",
            """{children: [{name: a, strategy: !ma_crossover {root: A, fast: 2, slow: 5}},
                           {name: b, strategy: !buy_and_hold {root: B}}], weights: !fixed [1, 2]}""",
        ),
    ],
)
def test_documents_as_lists_of_their_fields(kind, listed, written):
    report = load_spec(listed, kind=kind).run(PaperWallet(1000.0), BARS)
    assert outcome(report) == outcome(load_spec(written).run(PaperWallet(1000.0), BARS)) and report.fills
    assert check_spec(listed, kind=kind).built


@pytest.mark.parametrize(
    "kind, listed, written",
    [
        ("pairs", "[A, !param B, ~, ~, ~, ~, [!param E]]", "{left: A, right: !param B, long_spread: {enter: !param E}}"),
        ("multi", "[!param LONG, ~, !add {lhs: !param X, rhs: 2}]", "{long: !param LONG, sizing: !add {lhs: !param X, rhs: 2}}"),
        ("portfolio", "[[[!param N, ~, {root: !param S}]]]", "{children: [{name: !param N, strategy: {root: !param S}}]}"),
    ],
)
def test_what_is_open_in_lists(kind, listed, written):
    of_list, of_fields = ([(hole.name, hole.used) for hole in check_spec(text, kind=kind).holes] for text in (listed, written))
    assert of_list == of_fields != []


@pytest.mark.parametrize(
    "kind, document, fault",
    [
        ("pairs", "[A, B]", "a pairs document wires neither direction"),
        ("pairs", f"[A, B, {', '.join('~' * 10)}]", "invalid length 12, expected fewer elements in array"),
        ("pairs", "[A, B, ~, ~, ~, ~, []]", "invalid length 0, expected struct SideSpec with 4 elements"),
        ("basket", "[everything]", "invalid length 1, expected struct BasketStrategySpec with 9 elements"),
        ("portfolio", "[[[name]]]", "invalid length 2, expected struct PortfolioChildSpec with 4 elements"),
        ("single", "[A]", "invalid type: sequence, expected struct SingleStrategySpec"),
        ("single", "{root: A, long: [true]}", "invalid type: sequence, expected struct SideSpec"),
    ],
)
def test_lists_that_are_no_documents(kind, document, fault):
    for read in (load_spec, check_spec):
        with raises(SpecError, fault):
            read(document, kind=kind)


# --- refusals ---

UNGUARDED = "`{}:` belongs to the long spread, which has no `enter:`"


@pytest.mark.parametrize(
    "document, fault",
    [
        (f"{{{PAIR}}}", "parsing pairs strategy: a pairs document wires neither direction"),
        (f"{{{PAIR}, exit: true, long_spread: {{enter: true}}}}", "a pairs document sets both the flat `enter`/`exit`"),
        *((f"{{{PAIR}, {key}: true, short_spread: {{enter: true}}}}", UNGUARDED.format(key)) for key in ("exit",)),
        *(
            (f"{{{PAIR}, {key}: 1, short_spread: {{enter: true}}}}", UNGUARDED.format(key))
            for key in ("stop_loss", "take_profit")
        ),
        ("{left: A, right: A, enter: true}", "`left` and `right` are both `A`"),
        (f"{{{PAIR}, enter: true, stop_loss: !mul {{lhs: entry, rhs: 0.95}}}}", "a level of a pair is a value of its spread"),
        (f"{{{PAIR}, enter: !gt {{lhs: close, rhs: 1}}}}", "a pairs document holds more than one asset"),
        ("{long: {exit: true}}", "parsing multi strategy: missing field `enter`"),
        ("{long: {enter: !ema {}}}", "!ema > missing field `period`"),
        ("{long: {enter: close}}", "expected a Bool expression, got Real"),
        ("{long: {enter: true}, sizing: !slot SIZE}", 'template build failed for symbol "__torvex_probe__": slot `SIZE` was'),
        ("{long: {enter: true}, rebalance_on: !slot SYM}", "unknown variant `slot`"),
        ("{long: {enter: !gt {lhs: {close: !slot SYM}, rhs: 1}}}", '!close > invalid type: string "__torvex_probe__"'),
        ("{universe: !all_of }", "invalid type: null, expected a sequence"),
        ("{universe: [A]}", "invalid type: sequence, expected string or map"),
        ("{universe: !some_of [A]}", "unknown variant `some_of`, expected `all_of` or `any_of`"),
        ("{universe: !all_of [A, btc]}", "the document trades symbol `btc`, which is not in the input at all"),
        ("{selection: everything}", "parsing basket strategy: missing field `score`"),
        ("{selection: !everything {x: 1}, score: 1, sizing: 1}", "invalid type: map, expected unit"),
        ("{selection: !top_bottom {longs: 2.5, shorts: 1}, score: 1, sizing: 1}", "invalid type: floating point `2.5`"),
        ("{selection: !top_bottom {shorts: 1}, score: 1, sizing: 1}", "missing field `longs`"),
        ("{selection: !top_bottom {longs: 1, shorts: 1, of: null}, score: 1, sizing: 1}", "expected string or map"),
        ("{selection: everything, score: 1, sizing: 1, balance_sides: null}", "expected a boolean"),
        ("{selection: everything, score: !gt {lhs: close, rhs: 1}, sizing: 1}", "expected a Real expression, got Bool"),
    ],
)
def test_what_is_wrong_is_told_before_the_run(document, fault):
    with raises(SpecError, fault):
        load_spec(document).run(PaperWallet(1000.0), BARS)


def test_a_word_that_names_no_tag():
    with pytest.raises(SpecError, match="expected a Bool expression, got Str") as caught:
        check_spec("{long: {enter: clsoe}}")
    assert "the nearest names: `close`" in caught.value.__notes__


@pytest.mark.parametrize("kind", ["multi", "basket"])
def test_rules_that_fail_for_one_symbol_name_it_and_leave_the_wallet(kind):
    """Nobody can pick a symbol without a name."""
    picked = "!close {source: !pick {symbol: !slot SYM}}"
    document = {
        "multi": f"{{long: {{enter: !gt {{lhs: {picked}, rhs: 1}}}}}}",
        "basket": f"{{selection: everything, score: {picked}, sizing: 1}}",
    }
    wallet = PaperWallet(1000.0)
    with raises(ValueError, 'the rules of symbol "": !'):
        load_spec(document[kind]).run(wallet, [{}, {"": CANDLES[0]}])
    assert wallet.equity == 1000 and load_spec("{root: A, long: {enter: true}, sizing: 0.5}").run(wallet, BARS).fills


# --- checking ---


@pytest.mark.parametrize(
    "document, kind, types, is_built",
    [
        (multi(1)[0], "multi", {}, True),
        (basket(1)[0], "basket", {}, True),
        (pairs(1)[0], "pairs", {}, True),
        ("{long: {enter: !gt {lhs: close, rhs: !sma {period: !param N}}}}", "multi", {"N": "number"}, True),
        ("{long: !param SIDE, universe: !any_of [!param A]}", "multi", {"SIDE": "table", "A": "symbol"}, False),
        ("{selection: !param RULE, score: 1, sizing: 1, universe: !param U}", "basket", {"RULE": "table", "U": "table"}, False),
        (
            "{selection: !top_bottom {longs: !param L, shorts: 0, of: !param RULE}, score: 1, sizing: 1, balance_sides: !param B}",
            "basket",
            {"L": "number", "RULE": "table", "B": "bool"},
            False,
        ),
        ("{left: A, right: B, long_spread: !param SIDE}", "pairs", {"SIDE": "table"}, False),
    ],
)
def test_a_check_looks_into_templates(document, kind, types, is_built):
    check = check_spec(document)
    assert (check.kind, check.param_types, check.built) == (kind, types, is_built)
