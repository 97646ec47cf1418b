"""The folder that the examples leave their pictures in, and how these get there."""

import pathlib


def draw(name, title, paint):
    """Saves what `paint` draws on a pair of axes. Without matplotlib it only says what is missing."""
    try:
        from matplotlib.figure import Figure
    except ImportError:
        print("\nWith matplotlib installed, there would be a picture of this.")
        return
    figure = Figure(figsize=(9, 5), layout="constrained")
    axes = figure.subplots()
    axes.set_title(title)
    axes.yaxis.set_major_formatter("{x:,.0f}")
    paint(axes)
    picture = pathlib.Path(__file__).with_name(f"{name}.png")
    figure.savefig(picture, dpi=150)
    print(f"\nThere is a picture of this: {picture}")
