"""A portfolio written as a document, portfolio.yml, whose weights follow how its strategies do.

The prices are made up (make_markets.py draws them), so the figures tell nothing of any market.
"""

import pathlib

import pandas
import torvex as t

here = pathlib.Path(__file__).parent
closes = pandas.read_csv(here / "markets.csv", index_col="date")
days = [{good: t.Candle(price, price, price, price, 0) for good, price in row.items()} for row in closes.to_dict("records")]

document = (here / "portfolio.yml").read_text()
print(document)
print("CARE  9,000 became")
for care in (0, 1, 5):
    report = t.load_spec(document, params={"CARE": care}).run(t.PaperWallet(9_000.0), days)
    children = report.attribution
    worth = ", ".join(f"{name} {value:,.0f}" for name, value in zip(children.names, children.equity[-1]))
    print(f"{care:4} {report.equity_curve[-1]:13,.0f}: {worth}")
