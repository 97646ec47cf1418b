"""What a rule earned on days that its values had never seen, beside what the sweep had promised.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t

here = pathlib.Path(__file__).parent
bars = pandas.read_csv(here / "bars.csv", index_col="date")
days = [{"GOLD": t.Candle(*day)} for day in bars.to_numpy().tolist()]

rule = (here / "trend.yml").read_text()
settings = dict(grid=[{"DAYS": "5..60:5"}], best_by="sharpe", cash=10_000.0)

promised = t.optimize(rule, days, **settings).best
print(f"Over all days the best is {promised.values}, which made {promised.metrics['run.final_equity']:,.0f} of 10,000.")
print("But who knew that on the first day?\n")

walk = t.optimize(rule, days, walkforward=(120, 40), **settings)
print("chosen on      traded on      DAYS   promised   earned")
for fold in walk:
    before, after = fold.is_metrics["risk_adjusted"], fold.oos_metrics["returns"]
    spans = "".join(f"{f'{start} to {end}':15}" for start, end in (fold.is_range, fold.oos_range))
    print(f"{spans}{fold.values['DAYS']:4} {before['sharpe']:10.2f} {after['total_pct']:7.1f}%")

earned = walk.composite_metrics
print(f"\nWho had chosen anew every 40 days had {earned['run']['final_equity']:,.0f} of 10,000 in the end.")

# The last choice is the one to trade from here on.
account = t.PaperWallet(10_000.0)
t.load_spec(rule, params=walk[-1].params).run(account, days)
print(f"The last choice, {walk[-1].params}, holds {account.position('GOLD'):.1f} units of gold today.")
