"""A basket: every month buy the two goods that have risen most in a quarter, and sell the two that have fallen most.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import itertools
import pathlib

import pandas
from torvex import Atom, BasketStrategy, Candle, PaperWallet, close, load_spec, monthly, pick, value

here = pathlib.Path(__file__).parent
closes = pandas.read_csv(here / "markets.csv", index_col="date", parse_dates=True)
# With its time, a bar can tell that a month has begun.
days = [
    {good: Atom(Candle(price, price, price, price, 0), time=int(day.timestamp() * 1000)) for good, price in row.items()}
    for day, row in closes.iterrows()
]

momentum = (
    BasketStrategy()
    .scored_by(lambda good: close(pick(good)).roc(63))
    .sized_by(lambda good: value(0.15))
    .top_bottom(2, 2)
    .rebalance_on(monthly())
)
report = momentum.run(PaperWallet(10_000.0), days)

equity = report.equity_curve
held = dict.fromkeys(closes, 0.0)
print("date        long            short            equity")
for bar, fills in itertools.groupby(report.fills, key=lambda fill: fill.bar):
    for fill in fills:
        held[fill.order.symbol] += fill.order.signed_units
    long, short = (" ".join(good for good in closes if side * held[good] > 0.001) for side in (1, -1))
    print(f"{closes.index[bar]:%Y-%m-%d}  {long:15} {short:13} {equity[bar]:9,.0f}")
print(f"\n10,000 became {equity[-1]:,.0f} in {len(days)} days.")

document = (here / "basket.yml").read_text()
print("\nThe same basket as a document:\n\n" + document)
assert load_spec(document).run(PaperWallet(10_000.0), days).equity_curve == equity
