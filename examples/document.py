"""A strategy written as a document, trend.yml, and run with several values for what it leaves open.

The bars are made up (make_bars.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t

here = pathlib.Path(__file__).parent
bars = pandas.read_csv(here / "bars.csv", index_col="date")
prices = bars[["open", "high", "low", "close", "volume"]]
days = [{"GOLD": t.Candle(*day)} for day in prices.to_numpy().tolist()]

document = (here / "trend.yml").read_text()
print(document)
print("It leaves open:", t.check_spec(document).param_types)

print("\nDAYS   fills  stops  10,000 became")
for average in (10, 20, 40, 80):
    report = t.load_spec(document, params={"DAYS": average}).run(t.PaperWallet(10_000.0), days)
    stops = sum(fill.order.kind == "stop" for fill in report.fills)
    print(f"{average:4} {len(report.fills):7} {stops:6} {report.equity_curve[-1]:14,.0f}")
