"""Extra columns on the bars: a rule that reads funding rates, on an account that pays them.

The bars are made up (make_bars.py draws them), and so are the rates: the figures tell nothing of any market.
"""

import pathlib

import pandas
from torvex import Atom, Candle, OverlayInfo, PaperWallet, Portfolio, SchemaBuilder, Strategy, close, get, sma

bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date", parse_dates=True)
# Whoever is long pays the rate each day, and it rises with the crowd that follows the price.
bars["funding_rate"] = (0.0003 + 0.02 * bars["close"].pct_change(5)).fillna(0).round(5)

columns = SchemaBuilder()
columns.add_real("funding_rate")
schema = columns.finish()
rows = bars[["open", "high", "low", "close", "volume", "funding_rate"]].to_numpy().tolist()
days = [
    {"GOLD": Atom(Candle(*prices), OverlayInfo(schema, [rate]), time=int(day.timestamp() * 1000))}
    for day, (*prices, rate) in zip(bars.index, rows)
]

average = sma(close(), 20)
crowded = sma(get(schema, "funding_rate"), 5) > 0.001
rules = {
    "always": Strategy("GOLD").long_on(close() > average, close() < average),
    "unless crowded": Strategy("GOLD").long_on((close() > average) & ~crowded, (close() < average) | crowded),
}
print("follow the trend   fills  10,000 became  without funding")
for name, rule in rules.items():
    paying = PaperWallet(10_000.0)
    paying.set_costs_for("GOLD", {"carry": {"funding": {"column": "funding_rate"}}})
    # A portfolio of one strategy takes such bars, where the strategy's own run() takes frames.
    paid, free = (Portfolio().add(name, rule).run(wallet, days) for wallet in (paying, PaperWallet(10_000.0)))
    print(f"{name:16} {len(paid.fills):7} {paid.equity_curve[-1]:14,.0f} {free.equity_curve[-1]:16,.0f}")
