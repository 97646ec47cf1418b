"""What a metric of a long series costs from Python, beside numpy."""

import sys

import numpy
import ratio
from torvex import metrics

returns = numpy.random.default_rng(1).normal(0.0005, 0.01, 1_000_000)

print("how many times as long a metric takes as numpy's mean and std")
ratio.compare(
    "sharpe", 4, len(returns), lambda: metrics.sharpe(returns, 0.02, 252), lambda: (returns.mean(), returns.std())
)
sys.exit(ratio.over_the_limit > 0)
