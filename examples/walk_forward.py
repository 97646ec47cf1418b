"""What a rule earned on days that its values had never seen, beside what the sweep had promised.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t
from pictures import draw

closes = pandas.read_csv(pathlib.Path(__file__).with_name("markets.csv"), index_col="date", parse_dates=True)["sugar"]
days = [{"sugar": t.Candle(price, price, price, price, 0)} for price in closes]

rule = """
root: sugar
long:
  enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}
  exit: !lt {lhs: close, rhs: !sma {period: !param DAYS}}
"""
settings = dict(grid=[{"DAYS": "5..60:5"}], best_by="sharpe", cash=10_000.0)

promised = t.optimize(rule, days, **settings).best
print(f"Over all days the best is {promised.values}, which made {promised.metrics['run.final_equity']:,.0f} of 10,000.")
print("But who knew that on the first day?\n")

walk = t.optimize(rule, days, walkforward=(120, 40), **settings)
print("chosen on      traded on      DAYS   its Sharpe   earned")
for fold in walk:
    before, after = fold.is_metrics["risk_adjusted"], fold.oos_metrics["returns"]
    spans = "".join(f"{f'{start} to {end}':15}" for start, end in (fold.is_range, fold.oos_range))
    print(f"{spans}{fold.values['DAYS']:4} {before['sharpe']:12.2f} {after['total_pct']:7.1f}%")

# Both begin with 10,000 on the day on which the walk did.
first = walk[0].oos_range[0]
known = t.load_spec(rule, params=promised.params).run(t.PaperWallet(10_000.0), days).equity_array[first - 1 :]
curves = pandas.DataFrame({"chosen anew every 40 days": walk.composite_equity}, closes.index[first:])
curves["the best of all, known before"] = known[1:] / known[0] * 10_000
chosen, best = curves.iloc[-1]
print(f"\nWho had chosen anew every 40 days had {chosen:,.0f} of 10,000 in the end. On the same days the best of all")
print(f"made {best:,.0f}, but only the end could tell which one that is.")

# The last choice is the one to trade from here on.
account = t.PaperWallet(10_000.0)
t.load_spec(rule, params=walk[-1].params).run(account, days)
print(f"The last choice, {walk[-1].params}, holds {account.position('sugar'):.1f} units of sugar today.")


def paint(axes):
    curves.plot(ax=axes, xlabel="", ylabel="equity in dollars")
    for fold in walk:
        start = closes.index[fold.oos_range[0]]
        axes.axvline(start, color="gray", linestyle=":")
        axes.text(start, 0.01, f" {fold.values['DAYS']} days", color="gray", transform=axes.get_xaxis_transform())


draw("walk_forward", "From 10,000: sugar above its average, of as many days as had been the best before", paint)
