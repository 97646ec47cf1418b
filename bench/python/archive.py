"""What a year of one-minute bars costs, from the archive's files to a dict of lists, beside unpacking the files."""

import contextlib
import pathlib
import re
import subprocess
import sys
import tempfile
import zipfile
import zlib

import numpy
import ratio
import torvex

MINUTE = 60_000
MONTHS = numpy.arange("2023-01", "2024-02", dtype="datetime64[M]").astype("datetime64[ms]").astype(int)


def month_of_bars(first, end):
    """As the archive writes them."""
    times = numpy.arange(first, end, MINUTE)
    random = numpy.random.default_rng(first)
    close = 40_000 + random.normal(0, 10, len(times)).cumsum()
    volume = random.uniform(10, 100, len(times))
    return "".join(
        f"{time},{close - 1:.8f},{close + 5:.8f},{close - 5:.8f},{close:.8f},{volume:.8f},{time + MINUTE - 1},"
        f"{close * volume:.8f},{int(volume * 20)},{volume / 2:.8f},{close * volume / 2:.8f},0\n"
        for time, close, volume in zip(times.tolist(), close.tolist(), volume.tolist())
    )


@contextlib.contextmanager
def served(folder):
    """The address of a process that serves the files of a folder."""
    command = [sys.executable, "-u", "-m", "http.server", "--bind", "127.0.0.1", "--directory", folder, "0"]
    with subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True) as server:
        yield re.search(r"http://[\d.:]+", server.stdout.readline())[0]
        server.terminate()


with tempfile.TemporaryDirectory() as folder:
    months = pathlib.Path(folder, "data/spot/monthly/klines/BTCUSDT/1m")
    months.mkdir(parents=True)
    packed = []
    for first, end in zip(MONTHS, MONTHS[1:]):
        text = month_of_bars(first, end).encode()
        name = f"BTCUSDT-1m-{numpy.datetime64(int(first), 'ms').astype('datetime64[M]')}"
        with zipfile.ZipFile(months / f"{name}.zip", "w", zipfile.ZIP_DEFLATED) as file:
            file.writestr(f"{name}.csv", text)
        compressor = zlib.compressobj(wbits=-zlib.MAX_WBITS)
        packed.append(compressor.compress(text) + compressor.flush())

    with served(folder) as address:
        archive = torvex.BinanceVision(base_url=address)

        def fetch():
            return archive.fetch("BTCUSDT", "1m", since="2023-01-01", until="2024-01-01", output="dict")

        rows = len(fetch()["time"])
        assert rows == 365 * 24 * 60
        print("how many times as long a year of minutes takes as unpacking it")
        ratio.compare("archive", 5, rows, fetch, lambda: [zlib.decompress(month, -zlib.MAX_WBITS) for month in packed])
sys.exit(ratio.over_the_limit > 0)
