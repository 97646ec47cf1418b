"""A portfolio: three strategies share one account, and every quarter its capital is split evenly again.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import numpy
import pandas
from pictures import draw
from torvex import Candle, MultiAssetStrategy, PairsStrategy, PaperWallet, Portfolio, Strategy
from torvex import close, ema, every, pick, value, zscore

closes = pandas.read_csv(pathlib.Path(__file__).with_name("markets.csv"), index_col="date")
days = [{good: Candle(price, price, price, price, 0) for good, price in row.items()} for row in closes.to_dict("records")]


def rises(good):
    return ema(close(pick(good)), 10) > ema(close(pick(good)), 40)


trends = MultiAssetStrategy().long_on(rises, lambda good: ~rises(good)).position_sizing(lambda good: value(0.2))
distance = zscore(close(pick("coffee")) - close(pick("tea")), 30)
portfolio = (
    Portfolio()
    .add("tea", Strategy("tea").long_on(rises("tea"), ~rises("tea")))
    .add("spread", PairsStrategy("coffee", "tea").on(distance < -1.5, distance > 0))
    .add("trends", trends)
    .rebalance_on(every(63))
)
report = portfolio.run(PaperWallet(9_000.0), days)

# A child's equity is what it has to trade with. What the quarters have given it is neither profit nor loss.
children = report.attribution
worth = numpy.subtract(children.equity, children.moved)
earned = pandas.DataFrame(worth - worth[0], pandas.to_datetime(closes.index), children.names)
print("strategy  orders   earned    has now")
for index, name in enumerate(children.names):
    orders = sum(fill.child == index for fill in children.fills)
    print(f"{name:8} {orders:7} {earned[name].iloc[-1]:+8,.0f} {children.equity[-1][index]:10,.0f}")
waited = rises("tea").stable_bars()
print(f"\n9,000 became {report.equity_curve[-1]:,.0f} in {len(days)} days.")
print(f"On the first {waited} days nothing was traded: the slowest average still depended on the day it began with.")
print(f"The {len(children.fills)} orders of the strategies took {len(report.fills)} on the account.")


def paint(axes):
    earned.plot(ax=axes, xlabel="", ylabel="profit in dollars")
    earned.sum(axis=1).plot(ax=axes, xlabel="", color="black", linewidth=2.5, label="all together")
    axes.axvspan(earned.index[0], earned.index[waited], color="gray", alpha=0.15, label="they only watch")
    axes.legend()


draw("portfolio", "What three strategies have earned, from 3,000 each", paint)
