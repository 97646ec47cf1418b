import os
import signal

# A shell that starts the tests in the background has them ignore Ctrl-C, and some of them press it.
signal.signal(signal.SIGINT, signal.default_int_handler)

# The examples, which run in processes of their own, have nothing to be warned of.
os.environ["PYTHONWARNINGS"] = "error::UserWarning"


def pytest_configure(config):
    """A test says which warnings it provokes. Times are easier to read in tests where they begin at 0, and rules
    trade more where an entry and an exit hold together."""
    config.addinivalue_line("filterwarnings", "error::UserWarning")
    config.addinivalue_line("filterwarnings", "ignore:the times of the bars are no milliseconds")
    config.addinivalue_line("filterwarnings", "ignore:.* positions in .* were closed while")
