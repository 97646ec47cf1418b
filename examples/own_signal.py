"""A signal that was computed elsewhere, here by pandas alone, and is traded by a strategy.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t

bars = pandas.read_csv(pathlib.Path(__file__).with_name("bars.csv"), index_col="date")

# 1 where gold is to be held, as is known at the end of the day, and else 0. It may as well come from a model or a file.
bars["hold"] = (bars["close"] > bars["close"].rolling(40).mean()).astype(int)

# The column rides on the bars, where the strategy reads it.
columns = t.SchemaBuilder()
columns.add_real("hold")
schema = columns.finish()
rows = bars[["open", "high", "low", "close", "volume", "hold"]].to_numpy().tolist()
days = [{"GOLD": t.Atom(t.Candle(*prices), t.OverlayInfo(schema, [hold]))} for *prices, hold in rows]
rule = t.load_spec(
    """
    root: GOLD
    long:
      enter: !eq {lhs: !get {key: hold}, rhs: 1}
      exit: !eq {lhs: !get {key: hold}, rhs: 0}
    """
)
report = rule.run(t.PaperWallet(10_000.0), days)

# The same by hand. What is known when a day ends is traded at the next open, not at the price that it was found by.
held = bars["hold"].shift(fill_value=0)
by_day = (bars["close"] / bars["open"]) ** held
by_night = (bars["open"] / bars["close"].shift()) ** held.shift(fill_value=0)
curve = 10_000 * (by_day * by_night).cumprod()
print(f"10,000 became {report.equity_curve[-1]:,.0f}, and pandas comes to {curve.iloc[-1]:,.0f} as well.")

wallet = t.PaperWallet(10_000.0)
wallet.set_costs_for("GOLD", {"commission": {"percentage": {"rate": 0.001}}})
found = rule.evaluate(wallet, days)
print(f"Where each order costs 0.1 %, they became {wallet.equity:,.0f}: {found['trades']['total']} trades,", end=" ")
print(f"a Sharpe ratio of {found['risk_adjusted']['sharpe']:.2f}, and a fall of {found['drawdown']['max_pct']:.1f} %.")
