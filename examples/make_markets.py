"""Draws markets.csv: two years of daily closes of eight goods that nobody trades.

All follow one common market and a trend of their own, which changes every few months. Coffee follows tea, and always
comes back to it. Nothing in it is a real price.

    python3 make_markets.py > markets.csv
"""

import datetime
import math
import random

GOODS = ["tea", "coffee", "amber", "cocoa", "salt", "silk", "sugar", "wool"]
DAYS, DAYS_OF_A_TREND = 504, 63

draw = random.Random(5)
day = datetime.date(2023, 1, 2)
prices = {good: draw.uniform(40, 160) for good in GOODS}
drifts = {}
distance = 0.0  # of coffee from tea
print("date", *GOODS, sep=",")
for count in range(DAYS):
    if count % DAYS_OF_A_TREND == 0:
        drifts = {good: draw.gauss(0, 0.002) for good in GOODS}
    market = draw.gauss(0.0002, 0.006)
    for good in GOODS:
        prices[good] *= 1 + market + drifts[good] + draw.gauss(0, 0.01)
    distance = 0.93 * distance + draw.gauss(0, 0.012)
    prices["coffee"] = 1.1 * prices["tea"] * math.exp(distance)
    print(day, *(f"{prices[good]:.2f}" for good in GOODS), sep=",")
    day += datetime.timedelta(days=3 if day.weekday() == 4 else 1)
