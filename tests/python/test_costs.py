"""Trading costs as Python callers write them, and what fills then cost."""

import math

import pytest
from helpers import raises
from torvex import Frequency, PaperWallet, SpecError, TradingCostsConfig

TEN_BPS = {"percentage": {"rate": 0.001}}


def fixed(amount):
    return {"fixed": {"amount": amount}}


def commissions(wallet, *symbols):
    """What a new fill of one unit costs, for each symbol."""
    wallet.advance({symbol: 100.0 for symbol in symbols})
    for symbol in symbols:
        wallet.set_position(symbol, wallet.position(symbol) + 1)
    costs = {order.symbol: order.commission for order in wallet.advance({symbol: 100.0 for symbol in symbols})}
    return [costs[symbol] for symbol in symbols]


@pytest.mark.parametrize(
    "mapping, text",
    [
        (None, "TradingCostsConfig(<zero-cost>)"),
        ({}, "TradingCostsConfig(<zero-cost>)"),
        ({"commission": TEN_BPS}, "TradingCostsConfig(scoped=0, defaults=true)"),
        (
            {
                "commission": {"by_symbol": {"BTC": fixed(1), "ETH": fixed(2)}},
                "spread": {"scoped": [{"symbol": "BTC", "freq": "1h", "model": {"bps": {"bps": 1}}}]},
            },
            "TradingCostsConfig(scoped=3, defaults=false)",
        ),
    ],
)
def test_repr(mapping, text):
    assert repr(TradingCostsConfig(mapping)) == text


def test_costs_of_a_symbol_are_replaced_whole():
    wallet = PaperWallet(10_000)
    wallet.set_costs_for("BTC", {"commission": TEN_BPS})
    assert commissions(wallet, "BTC", "ETH") == [0.1, 0]
    wallet.set_costs_for("BTC", None)
    assert commissions(wallet, "BTC") == [0]


def test_each_symbol_and_interval_gets_its_own_costs():
    config = TradingCostsConfig(
        {
            "commission": {
                "default": fixed(1),
                "by_symbol": {"BTC": fixed(2)},
                "by_interval": {"4h": fixed(3)},
                "scoped": [{"symbol": "BTC", "freq": "4h", "model": fixed(4)}],
            }
        }
    )
    wallet = PaperWallet(10_000)
    for freq, expected in ((None, [2, 1]), (Frequency("4h"), [4, 3]), ("4H", [2, 1])):
        wallet.set_costs_for_all(["BTC", "ETH"], config, freq)
        assert commissions(wallet, "BTC", "ETH") == expected


def test_costs_for_several_symbols_are_set_all_or_not_at_all():
    wallet = PaperWallet(10_000)
    with raises(ValueError, 'set_costs_for_all: symbol "BTC" appears more than once'):
        wallet.set_costs_for_all(["ETH", "BTC", "BTC"], {"commission": fixed(1)})
    with raises(TypeError, "expected a str stream id"):
        wallet.set_costs_for_all(["ETH", "BTC"], {"commission": fixed(1)}, freq=4)
    with raises(TypeError, "'int' object is not an instance of 'str'", note="symbols"):
        wallet.set_costs_for_all(["ETH", 5], {"commission": fixed(1)})
    with raises(TypeError, "Can't extract `str` to `Vec`", note="symbols"):
        wallet.set_costs_for_all("ETH", {"commission": fixed(1)})
    wallet.set_costs_for_all([], "no costs at all")
    assert commissions(wallet, "ETH", "BTC") == [0, 0]


def endless():
    """A dictionary that contains itself."""
    mapping = {}
    mapping["commission"] = {"composite": {"parts": [mapping]}}
    return mapping


def deep(levels):
    model = "none"
    for _ in range(levels):
        model = {"max": {"lhs": model, "rhs": "none"}}
    return {"commission": model}


class Endless:
    """Each iteration gives another one."""

    def __iter__(self):
        return iter([Endless()])


@pytest.mark.parametrize(
    "mapping, error, text",
    [
        ([TEN_BPS], ValueError, "TradingCostsConfig expects a dict mapping (e.g. "),
        ({"meta": 1, "zeta": 1}, ValueError, "TradingCostsConfig: unknown leg `meta` (expected "),
        ({"spread": [{1: 2}]}, TypeError, "dict keys must be strings when converting to JSON"),
        ({"spread": object()}, TypeError, "cannot convert Python value to JSON: object"),
        ({"spread": 10**400}, TypeError, "cannot convert Python value to JSON: int"),
        ({"commission": "none"}, SpecError, "invalid {}: "),
        ({"commission": fixed(True)}, SpecError, "invalid {}: invalid type: boolean `true`"),
        ({"carry": {"annual": {"rate": math.nan}}}, SpecError, 'invalid {}: invalid type: string "NaN"'),
        ({"commission": {"bps": {"bps": 1}}}, SpecError, "invalid {}: unknown variant `bps`"),
        ({"commission": {"default": "none", "fixed": {}}}, SpecError, "invalid {}: unknown field `fixed`"),
        (endless(), ValueError, "nested too deeply or contains itself"),
        ({"commission": Endless()}, ValueError, "nested too deeply or contains itself"),
        (deep(100), SpecError, "invalid {}: commission models are nested too deeply"),
        (deep(100_000), ValueError, "nested too deeply or contains itself"),
    ],
)
def test_refused_costs(mapping, error, text):
    with raises(error, text.format("TradingCostsConfig")):
        TradingCostsConfig(mapping)
    with raises(error, text.format("`costs=` dict")):
        PaperWallet(1).set_costs_for("BTC", mapping)


def test_any_series_serves_as_a_list():
    wallet = PaperWallet(10_000)
    for parts in ((fixed(1), fixed(2.0)), (fixed(amount) for amount in (1, 2))):
        wallet.set_costs_for("BTC", {"commission": {"composite": {"parts": parts}}})
        assert commissions(wallet, "BTC") == [3]
