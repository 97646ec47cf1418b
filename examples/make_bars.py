"""Draws bars.csv: two years of daily bars of a market that never was.

The price is a random walk in percent. Its drift and its unrest change every few months, so that there are trends to
find, and volume rises with the size of the moves. Nothing in it is a real price.

    python3 make_bars.py > bars.csv
"""

import datetime
import random

MOODS = [  # days, drift a day, unrest a day
    (90, 0.0005, 0.010),
    (120, 0.0035, 0.012),
    (70, -0.0055, 0.022),
    (120, 0.0000, 0.008),
    (104, 0.0030, 0.013),
]

draw = random.Random(11)
day, close = datetime.date(2023, 1, 2), 100.0
print("date,open,high,low,close,volume")
for days, drift, unrest in MOODS:
    for _ in range(days):
        # The path of one day, of which a bar keeps the first, the highest, the lowest and the last price.
        path = [close * (1 + draw.gauss(0, unrest / 5))]
        for _ in range(24):
            path.append(path[-1] * (1 + draw.gauss(drift / 24, unrest / 24**0.5)))
        move = abs(path[-1] / close - 1)
        close = path[-1]
        volume = 1000 * draw.uniform(0.7, 1.3) * (1 + 40 * move)
        print(f"{day},{path[0]:.2f},{max(path):.2f},{min(path):.2f},{close:.2f},{volume:.0f}")
        day += datetime.timedelta(days=3 if day.weekday() == 4 else 1)
