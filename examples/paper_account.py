"""A paper account that trades by a plain rule: hold the asset while its close stands above its average."""

import random

from torvex import Candle, Fill, PaperWallet, RunReport, Size, close, evaluate_report, sma

DAYS = 250


def bars(seed=7):
    """A price that wanders, with a drift that changes every 50 days."""
    chance = random.Random(seed)
    price, drift = 100.0, 0.0
    for day in range(DAYS):
        if day % 50 == 0:
            drift = chance.uniform(-0.004, 0.006)
        start, price = price, price * (1 + chance.gauss(drift, 0.015))
        yield Candle(start, max(start, price) * 1.005, min(start, price) * 0.995, price, volume=1000)


wallet = PaperWallet(10_000.0, quote_ccy="USD", bar_freq="1d")
wallet.set_costs_for("GOLD", {"commission": {"percentage": {"rate": 0.001}}, "spread": {"bps": {"bps": 2}}})
average = sma(close(), 20)

blotter, equity = [], []
for day, bar in enumerate(bars()):
    # Yesterday's order fills at today's open.
    blotter += [(day, order, wallet.equity) for order in wallet.update("GOLD", bar)]
    equity.append(wallet.equity)
    mean = average.update(bar)
    if mean is None:
        continue
    is_held = wallet.position("GOLD") > 0
    if bar.close > mean * 1.01 and not is_held:
        wallet.set("GOLD", "buy", Size.value_frac(0.95))
        wallet.set_stop("GOLD", bar.close * 0.97)
    elif bar.close < mean and is_held:
        wallet.close("GOLD")

print(" day  order        units    price  commission     equity")
for day, order, worth in blotter:
    name = order.side if order.kind == "market" else order.kind
    print(f"{day:4}  {name:8} {order.units:9.2f} {order.price:8.2f} {order.commission:11.2f} {worth:10,.2f}")

print("\nEquity, every 20 days")
low, high = min(equity), max(equity)
for day in range(0, DAYS, 20):
    bar = "█" * (1 + round(39 * (equity[day] - low) / (high - low)))
    print(f"{day:4}  {equity[day]:10,.2f}  {bar}")

fills = [Fill(day, order) for day, order, _ in blotter]
run = evaluate_report(RunReport(equity, 10_000.0, fills=fills), bars_per_year=365)
paid = sum(order.commission for _, order, _ in blotter)
print(f"\n{len(fills)} fills in {DAYS} days, for {paid:,.2f} {wallet.quote_ccy} of commission.")
print(f"Return {run['returns']['total_pct']:+.1f} %, deepest fall {run['drawdown']['max_pct']:.1f} %, ", end="")
print(f"{run['trades']['wins']} of {run['trades']['total']} trades won, Sharpe {run['risk_adjusted']['sharpe']:.2f}.")
