"""The paper account from Python: its orders, refusals, settings and saved state."""

import abc
import json
import math
import pickle

import pytest
import torvex
from helpers import raises
from torvex import Atom, Candle, Frequency, Order, PaperWallet, SchemaBuilder, Size, WalletError


def fed(funds=10_000.0, price=100.0, **settings):
    wallet = PaperWallet(funds, **settings)
    wallet.update("BTC", price)
    return wallet


# --- orders and sizes ---


def test_an_order_built_by_hand():
    order = Order("BTC", "LONG", 1, 100)
    assert repr(order) == "Order(symbol='BTC', side='buy', units=1, price=100, kind='market', id=0)"
    assert (order.signed_units, order.requested_units, order.fill_ratio) == (1.0, 1.0, 1.0)

    order = Order("BTC", "sell", 0.98, 100.5, kind="Take_Profit", id=7, commission=0.1, requested_units=1)
    assert repr(order) == (
        "Order(symbol='BTC', side='sell', units=0.98, price=100.5, kind='take_profit', id=7, "
        "commission=0.1, requested_units=1)"
    )
    assert order.signed_units == -0.98 and order.is_materially_fitted


@pytest.mark.parametrize(
    "units, requested, stored, is_fitted",
    [
        (1.0, None, 1.0, False),
        (1.0, 0.5, 1.0, False),  # never below the units
        (1.0, math.nan, 1.0, False),
        (0.99, 1.0, 1.0, False),
        (0.0, 0.0, 0.0, False),
    ],
)
def test_requested_units(units, requested, stored, is_fitted):
    order = Order("BTC", "buy", units, 100.0, requested_units=requested)
    assert (order.requested_units, order.is_materially_fitted) == (stored, is_fitted)


def test_refused_orders_and_sizes():
    with raises(ValueError, "side must be 'buy' or 'sell'"):
        Order("BTC", " buy", 1, 1, kind="tp")
    with raises(ValueError, "kind must be 'market', 'stop', 'take_profit', 'limit' or 'liquidation'"):
        Order("BTC", "buy", 1, 1, kind="tp")
    with raises(TypeError, "'float' object cannot be interpreted as an integer", note="id"):
        Order("BTC", "side", 1, 1, id=1.5)
    with raises(TypeError, "Size.units() missing 1 required positional argument: 'units'"):
        Size.units()
    with raises(ValueError, '_rebuild_size: unknown kind "Units"'):
        torvex._rebuild_size("Units", 1)
    with raises(TypeError, "cannot create 'torvex.Size' instances"):
        Size(1)
    with pytest.raises(AttributeError):
        Size.units(1).value = 2


def test_orders_and_sizes_pickle():
    order = Order("BTC", "sell", 0.5, 100.5, kind="stop", id=2**64 - 1, commission=0.1, requested_units=1)
    again = pickle.loads(pickle.dumps(order))
    assert repr(again) == repr(order) and again != order
    for size in (Size.units(3), Size.funds_frac(0.5), Size.value_frac(-2), Size.position_frac(1.5)):
        assert repr(pickle.loads(pickle.dumps(size))) == repr(size)
    assert repr(size) == "Size.position_frac(1.5)"


# --- settings ---


def test_a_new_wallet():
    wallet = PaperWallet(10_000)
    assert (wallet.funds, wallet.equity, wallet.deployment, wallet.leverage("BTC")) == (10_000, 10_000, 1, 1)
    assert (wallet.margin_rate, wallet.maintenance_margin, wallet.bar_year_fraction) == (0, None, None)
    assert (wallet.quote_ccy, wallet.can_short, wallet.data_sources) == (None, True, [])
    assert (wallet.orders(), wallet.positions(), wallet.poll_fills()) == ([], {}, [])
    assert (wallet.price("BTC"), wallet.position("BTC"), wallet.carry_coverage()) == (None, 0.0, (0, 0))
    assert wallet.retention == 10_000

    wallet = PaperWallet(-5, leverage=3, max_gross=2, quote_ccy="USD", bar_freq="4h")
    assert (wallet.funds, wallet.deployment, wallet.leverage("BTC"), wallet.quote_ccy) == (-5, 3, 2, "USD")
    assert wallet.bar_year_fraction == 14400 / 3.15576e7
    assert PaperWallet(0, bar_freq=Frequency("4h")).bar_year_fraction == wallet.bar_year_fraction


@pytest.mark.parametrize(
    "settings, text",
    [
        ({"leverage": 0.0, "bar_freq": "soon"}, "leverage must be finite and > 0, got 0"),
        ({"leverage": math.nan}, "leverage must be finite and > 0, got NaN"),
        ({"max_gross": -1.5}, "max_gross must be finite and > 0, got -1.5"),
        ({"margin_rate": math.inf}, "margin_rate must be finite and >= 0, got inf"),
        ({"maintenance_margin": 1.5}, "maintenance_margin must be finite and in (0, 1], got 1.5"),
    ],
)
def test_refused_settings(settings, text):
    with raises(ValueError, text):
        PaperWallet(100, **settings)


def test_a_cadence_of_another_type():
    with raises(TypeError, 'expected a Frequency or a str token (e.g. "1h", "1d")'):
        PaperWallet(100, bar_freq=4)
    with raises(TypeError, "must be real number, not NoneType", note="leverage"):
        PaperWallet(100, leverage=None)


# --- trading ---


def test_a_market_order_fills_at_the_next_open():
    wallet = fed()
    assert wallet.set("BTC", "buy", 2) is None and wallet.orders() == []
    (order,) = wallet.update("BTC", Candle(101, 103, 99, 102, 5))
    assert repr(order) == "Order(symbol='BTC', side='buy', units=2, price=101, kind='market', id=0)"
    assert (wallet.positions(), wallet.price("BTC")) == ({"BTC": 2.0}, 102.0)
    assert (wallet.funds, wallet.equity) == (10_000 - 202, 10_000 + 2)

    wallet.close("BTC")
    wallet.advance({"BTC": 103, "ETH": 10.5})
    assert (wallet.positions(), wallet.funds, wallet.price("ETH")) == ({}, 10_004, 10.5)
    wallet.reset()
    assert (wallet.funds, wallet.orders(), wallet.price("BTC")) == (10_000, [], None)


def test_resting_orders():
    wallet = fed()
    wallet.set_limit("BTC", "buy", Size.value_frac(0.5), 90)
    wallet.set_stop("BTC", 80)
    wallet.set_take_profit("BTC", 120, Size.position_frac(0.5))
    kinds = [order.kind for price in (89, 121, 79) for order in wallet.update("BTC", price)]
    assert kinds == ["limit", "take_profit", "stop"] and wallet.position("BTC") == 0


def test_cancelled_orders_never_fill():
    wallet = fed()
    wallet.set("BTC", "buy", 1)  # takes the id 0
    wallet.cancel(0)
    wallet.set_limit("BTC", "buy", 1, 90)
    wallet.cancel_limit("BTC")
    assert wallet.update("BTC", 80) == []

    wallet.set_position("BTC", 1)
    wallet.update("BTC", 100)
    wallet.set_stop("BTC", 90)
    wallet.cancel_protective("BTC")
    wallet.cancel(12345)
    assert wallet.update("BTC", 80) == []


def test_refused_operations():
    wallet = PaperWallet(100)
    with raises(WalletError, "no price has been fed for this symbol"):
        wallet.set("BTC", "buy", 1)
    wallet.update("BTC", 100)
    with raises(WalletError, "the requested quantity is not a finite number"):
        wallet.set("BTC", "buy", math.nan)
    with raises(WalletError, "insufficient funds for this buy"):
        wallet.adjust_funds(-101)
    assert (wallet.funds, wallet.positions()) == (100, {})


def test_a_deposit_into_debt_is_accepted():
    wallet = PaperWallet(-100)
    wallet.adjust_funds(40)
    assert wallet.funds == -60


def test_arguments_of_orders():
    wallet = fed()
    with raises(ValueError, "side must be 'buy' or 'sell'"):
        wallet.set("BTC", "bid", "1")
    with raises(TypeError, "size must be a number of units or a Size"):
        wallet.set("BTC", "buy", "1")
    for size in (-1, Size.value_frac(-0.5)):
        with raises(ValueError, "a size is never negative, got -"):
            wallet.set("BTC", "sell", size)
    with raises(ValueError, "a size is never negative"):
        wallet.set_stop("BTC", 90, Size.units(-1))
    with raises(TypeError, "must be real number, not str", note="limit"):
        wallet.set_limit("BTC", "bid", 1, "90")
    with raises(TypeError, "'int' object is not an instance of 'Size'", note="size"):
        wallet.set_stop("BTC", 90, 1)
    with raises(TypeError, "'list' object is not an instance of 'dict'", note="bars"):
        wallet.advance([("BTC", 1)])
    with pytest.raises(OverflowError):
        wallet.cancel(-1)


def test_bars_are_read_before_the_account_moves():
    wallet = fed()
    wallet.set("BTC", "buy", 1)
    with raises(TypeError, "must be real number, not str"):
        wallet.advance({"BTC": 101, "ETH": "10"})
    with raises(TypeError, "'int' object is not an instance of 'str'"):
        wallet.advance({"BTC": 101, 5: 10})
    assert (wallet.price("BTC"), wallet.positions()) == (100, {})


class Intruder:
    """A price that comes back into the wallet while it is being read."""

    def __init__(self, intrude):
        self.intrude = intrude

    def __float__(self):
        self.intrude()
        return 1.0


def test_a_call_within_a_call_is_refused():
    wallet = fed()
    with raises(RuntimeError, "Already mutably borrowed"):
        wallet.update("BTC", Intruder(wallet.orders))
    with raises(RuntimeError, "Already borrowed"):
        wallet.update("BTC", Intruder(wallet.reset))
    bars = {"BTC": Intruder(lambda: bars.clear()), "ETH": 1}
    with raises(RuntimeError, "dictionary changed size during iteration"):
        wallet.advance(bars)
    assert wallet.price("BTC") == 100


def observe_and_update(wallet, symbol, atom):
    wallet.observe(symbol, atom)
    wallet.update(symbol, atom.candle)


@pytest.mark.parametrize(
    "feed", [observe_and_update, PaperWallet.update, lambda wallet, symbol, atom: wallet.advance({symbol: atom})], ids=["observed", "updated", "advanced"]
)
def test_carry_is_read_from_atoms(feed):
    builder = SchemaBuilder()
    builder.add_real("funding_rate")
    schema = builder.finish()
    wallet = fed()
    wallet.set_costs_for("BTC", {"carry": {"funding": {}}})
    wallet.set("BTC", "buy", 10)
    wallet.update("BTC", 100)
    wallet.update("BTC", 100)
    feed(wallet, "BTC", Atom(Candle(100, 100, 100, 100, 0), torvex.OverlayInfo(schema, [0.01])))
    assert (wallet.carry_coverage(), wallet.funds) == ((2, 1), 9_000 - 10)


# --- saved state and logs ---


def test_a_restored_account_continues_alike():
    one = fed()
    one.set("BTC", "buy", Size.value_frac(0.3))
    one.update("BTC", 101)
    one.set_stop("BTC", 95)
    one.set_limit("BTC", "sell", 1, 110)
    text = one.snapshot_state()
    keys = "bars funds initial_funds last_bar_time limits next_id pending positions protective"
    assert " ".join(json.loads(text)) == keys and " " not in text

    other = PaperWallet(5, leverage=2)
    other.restore_state(text)
    assert other.snapshot_state() == text and other.deployment == 2
    filled = repr(one.update("BTC", 90))
    assert "stop" in filled and repr(other.update("BTC", 90)) == filled
    assert other.funds == one.funds


@pytest.mark.parametrize(
    "text, message",
    [
        ("nonsense", "parsing wallet state: parse error at line 1, column 2: "),
        ("null", "restoring wallet state: wallet: "),
        ("{}", "restoring wallet state: wallet: missing field `positions`"),
    ],
)
def test_a_refused_state_changes_nothing(text, message):
    wallet = fed()
    before = wallet.snapshot_state()
    with raises(ValueError, message):
        wallet.restore_state(text)
    assert wallet.snapshot_state() == before


def test_a_wallet_shows_which_symbols_have_costs():
    wallet = fed(1000.0)
    wallet.set_costs_for("Gold", {"commission": {"default": {"fixed": {"amount": 1}}}})
    assert repr(wallet) == 'PaperWallet(funds=1000, positions={}, costs=["Gold"])'


def test_the_blotter_is_bounded():
    wallet = fed()
    wallet.retention = 10
    for target in range(25):
        wallet.set_position("BTC", target % 2 + 1)
        wallet.update("BTC", 100)
    assert 10 <= len(wallet.orders()) < 20 and wallet.orders()[-1].id == 24
    with pytest.raises(OverflowError):
        wallet.retention = -1
    with raises(TypeError, "'str' object cannot be interpreted as an integer", note="entries"):
        wallet.retention = "5"
    assert wallet.retention == 10
    wallet.retention = 0
    assert wallet.orders() == []
    wallet.retention = None
    assert wallet.retention is None


def test_the_abstract_wallet():
    assert isinstance(PaperWallet(1), torvex.Wallet) and not isinstance(Size.units(1), torvex.Wallet)
    assert type(torvex.Wallet) is abc.ABCMeta and torvex.Wallet.__module__ == "torvex"
    names = torvex.__all__
    assert names[names.index("Wallet") + 1] == "__version__"
