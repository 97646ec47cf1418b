"""Binance's contracts, whose columns come from eight feeds, and its archive of dated files."""

import io
import math
import threading
import time
import zipfile
from datetime import datetime, timedelta, timezone

import pytest
from helpers import raises
from local_server import Server
from test_fetch_providers import DAY, HOUR, JANUARY, PRICES, hours, prices, text
from torvex import BinanceFutures, BinanceVision, FetchError

COLUMNS = (
    "quote_volume n_trades taker_buy_base_volume taker_buy_quote_volume funding_rate premium_index open_interest "
    "open_interest_value long_short_ratio top_trader_account_ratio top_trader_position_ratio taker_long_short_ratio"
).split()
STATISTICS = {
    "/futures/data/openInterestHist": "sumOpenInterest",
    "/futures/data/globalLongShortAccountRatio": "longShortRatio",
    "/futures/data/topLongShortAccountRatio": "longShortRatio",
    "/futures/data/topLongShortPositionRatio": "longShortRatio",
    "/futures/data/takerlongshortRatio": "buySellRatio",
}
PERIODS = {"5m": HOUR // 12, "1h": HOUR, "6h": 6 * HOUR, "1d": DAY}


def futures(request):
    """Every feed, each value of which tells the hours from January to the time that it is stamped with."""
    query = request.query
    first, last, limit = (int(query[key]) for key in ("startTime", "endTime", "limit"))
    if request.path == "/fapi/v1/klines":
        return [[time, *text(prices(time)), 0, "7.5", "42", "3", None, 0, 1, 2] for time in hours(first, last)[:limit]]
    if request.path == "/fapi/v1/premiumIndexKlines":
        return [[time, 0, 0, 0, str((time - JANUARY) / HOUR), 0] for time in hours(first, last)[:limit]]
    if request.path == "/fapi/v1/fundingRate":
        return [{"fundingTime": time, "fundingRate": "0.5"} for time in hours(first, last) if time % (8 * HOUR) == 0]
    period = PERIODS[query["period"]]
    times = range(-(-first // period) * period, last + 1, period)[:limit]
    return [{"timestamp": str(time), STATISTICS[request.path]: (time - JANUARY) / HOUR} for time in times]


def fetch(client, answer, interval, since, until=None):
    with Server(answer) as server:
        frame = client(server.url + "/").fetch("BTCUSDT", interval, since=since, until=until, output="dict")
    return frame, {request.path: request.query for request in server.requests}


def live(url):
    return BinanceFutures(base_url=url)


def spot_archive(url):
    return BinanceVision(base_url=url)


def today():
    return int(time.time() * 1000) // DAY * DAY


# --- live ---


def test_feeds_fold_into_bars():
    frame, asked = fetch(live, futures, "8h", since="1d ago", until="today")
    assert list(frame) == ["time", *PRICES, *COLUMNS]
    opened = [(today() - DAY - JANUARY) / HOUR + hour for hour in (0, 8, 16)]
    assert frame["quote_volume"] == [7.5] * 3 and frame["n_trades"] == [42] * 3 and frame["funding_rate"] == [0.5] * 3
    assert frame["premium_index"] == [hour + 7 for hour in opened]
    # Statistics come every six hours, and all but the last are stamped when these are over.
    assert frame["open_interest"] == frame["top_trader_position_ratio"] == [opened[0] + hour for hour in (12, 18, 24)]
    assert frame["taker_long_short_ratio"] == [opened[0] + hour for hour in (6, 12, 18)]
    assert all(map(math.isnan, frame["open_interest_value"]))

    assert {query["endTime"] for path, query in asked.items() if path in list(STATISTICS)[:4]} == {
        f"{today() + 6 * HOUR - 1}"
    }
    assert asked["/futures/data/takerlongshortRatio"] == {
        "symbol": "BTCUSDT",
        "startTime": f"{today() - DAY}",
        "limit": "500",
        "period": "6h",
        "endTime": f"{today() - 1}",
    }


def test_funding_adds_up_and_is_absent_where_nothing_is_settled():
    assert fetch(live, futures, "1d", since="1d ago", until="today")[0]["funding_rate"] == [1.5]
    hourly = fetch(live, futures, "1h", since="1d ago", until="today")[0]["funding_rate"]
    assert [hour for hour, rate in enumerate(hourly) if not math.isnan(rate)] == [0, 8, 16]


def test_statistics_are_asked_for_where_they_are_served():
    def answer(request):
        """As the service does, it refuses what began more than 30 days ago."""
        too_old = int(request.query["startTime"]) < time.time() * 1000 - 30 * DAY
        return (400, {"code": -1130, "msg": "invalid"}) if too_old and request.path in STATISTICS else futures(request)

    frame, _ = fetch(live, answer, "1d", since="40d ago")
    known = [not math.isnan(value) for value in frame["long_short_ratio"]]
    assert len(known) == 41 and known[:10] == [False] * 10 and all(known[11:40])

    frame, asked = fetch(live, answer, "1d", since="60d ago", until="31d ago")
    assert len(frame["time"]) == 29 and all(map(math.isnan, frame["open_interest"]))
    assert asked["/futures/data/openInterestHist"]["startTime"] == f"{today() - 60 * DAY}"


def test_statistics_are_asked_for_in_spans_that_fit_a_page():
    """Of a longer one the service may give the latest rows; and some spans may have none."""
    spans = []

    def answer(request):
        if request.path != "/futures/data/takerlongshortRatio":
            return []
        first = int(request.query["startTime"])
        spans.append((first - today()) // HOUR)
        return futures(request)[-500:] if len(spans) != 2 else []

    fetched, _ = fetch(live, answer, "5m", since="5d ago", until="today")
    assert spans == [-120, -79, -37]
    assert len(fetched["time"]) == 5 * 288 - 500


def test_bars_of_three_days_begin_where_those_of_the_market_do():
    def answer(request):
        if request.path == "/fapi/v1/klines":
            return [[JANUARY + day * DAY, *text(prices(JANUARY))] for day in (0, 3)]
        return [{"fundingTime": JANUARY + 2 * DAY, "fundingRate": 1}] if request.path == "/fapi/v1/fundingRate" else []

    fetched, _ = fetch(live, answer, "3d", since="2024-01-01", until="2024-01-08")
    assert fetched["time"] == ["2024-01-01T00:00:00Z", "2024-01-04T00:00:00Z"]
    assert fetched["funding_rate"][0] == 1


@pytest.mark.parametrize(
    "interval, since, until, opened, settled",
    [
        ("1w", "2024-01-03", "2024-01-17", ["2024-01-08", "2024-01-15"], [7, 7]),
        ("1M", "2023-12-02", "2024-02-02", ["2024-01-01", "2024-02-01"], [31, 29]),
    ],
)
def test_long_bars_are_whole_whatever_days_are_asked_for(interval, since, until, opened, settled):
    def answer(request):
        first, last = int(request.query["startTime"]), int(request.query["endTime"])
        days = range(-(-first // DAY) * DAY, last + 1, DAY)
        if request.path == "/fapi/v1/fundingRate":
            return [{"fundingTime": time, "fundingRate": 1} for time in days]
        begins = [time for time in days if datetime.fromtimestamp(time / 1000, timezone.utc).strftime("%F") in opened]
        return [[time, *text(prices(time))] for time in begins] if request.path == "/fapi/v1/klines" else []

    fetched, _ = fetch(live, answer, interval, since, until)
    assert fetched["time"] == [f"{day}T00:00:00Z" for day in opened]
    assert fetched["funding_rate"] == settled and not any(map(math.isnan, fetched["close"]))


def test_a_week_that_began_before_is_not_asked_for():
    fetched, asked = fetch(live, futures, "1w", "2024-01-02", "2024-01-03")
    assert fetched["time"] == [] and not asked


def test_bars_alone():
    frame, asked = fetch(lambda url: BinanceFutures(bars_only=True, base_url=url), futures, "1h", "1d ago", "today")
    assert list(asked) == ["/fapi/v1/klines"]
    assert len(frame["time"]) == 24 and list(frame) == ["time", *PRICES, *COLUMNS]
    assert all(math.isnan(value) for name in COLUMNS[4:] for value in frame[name])


def test_the_first_failure_ends_all_feeds():
    def answer(request):
        if request.path != "/fapi/v1/fundingRate":
            time.sleep(3)
        return 500, b"no"

    start = time.monotonic()
    with raises(FetchError, "http 500: no"):
        fetch(live, answer, "1h", since="1d ago")
    assert time.monotonic() - start < 2


@pytest.mark.parametrize(
    "path, row, message",
    [
        ("/fapi/v1/klines", [1, 2, 3, 4, 5], "/fapi/v1/klines: kline row has 5 fields, expected at least 6"),
        ("/fapi/v1/klines", ["1", 2, 3, 4, 5, 6], "/fapi/v1/klines: kline openTime is not an integer"),
        ("/fapi/v1/klines", [1, 2, 3, 4, 5, "x"], '`volume` = "x": invalid float literal'),
        ("/fapi/v1/premiumIndexKlines", {}, "/fapi/v1/premiumIndexKlines: kline is not a JSON array"),
        ("/fapi/v1/fundingRate", [], "/fapi/v1/fundingRate: row is not a JSON object"),
        ("/fapi/v1/fundingRate", {"fundingRate": 1}, "/fapi/v1/fundingRate: row has no integer `fundingTime`"),
    ],
)
def test_unreadable_rows(path, row, message):
    with pytest.raises(FetchError) as caught:
        fetch(live, lambda request: [row] if request.path == path else [], "1h", since="1d ago")
    assert str(caught.value) == f"decode: {message}"


def test_contracts():
    contracts = [("B", "PERPETUAL"), ("A", "PERPETUAL"), ("C", "CURRENT_QUARTER"), ("D", "")]
    symbols = [{"symbol": name, "status": "TRADING", "contractType": kind} for name, kind in contracts]
    with Server(lambda request: {"symbols": symbols}) as server:
        assert live(server.url).tickers() == ["A", "B"]
    assert server.targets() == ["/fapi/v1/exchangeInfo"]


# --- the archive ---


def zipped(*texts, method=zipfile.ZIP_DEFLATED):
    with zipfile.ZipFile(body := io.BytesIO(), "w", method) as archive:
        for i, written in enumerate(texts):
            archive.writestr(f"{i}.csv", written)
    return body.getvalue()


HEADER = (
    "open_time,open,high,low,close,volume,close_time,quote_volume,count,taker_buy_volume,taker_buy_quote_volume,"
    "ignore\n"
)


def klines(times, header="", unit=1):
    rows = (f"{time * unit},{','.join(text(prices(time)))},0,7.5,42,3,4.5,0\n" for time in times)
    return header + "".join(rows)


def archive(files):
    """The files of an archive by their paths; all others are missing."""
    return lambda request: files.get(request.path, (404, b"<Error>"))


def test_months_of_bars():
    january, february = hours(JANUARY, JANUARY + 31 * DAY - 1), hours(JANUARY + 31 * DAY, JANUARY + 60 * DAY - 1)
    folder = "/data/spot/monthly/klines/BTCUSDT/1h/BTCUSDT-1h"
    files = {
        f"{folder}-2024-01.zip": zipped(klines(january), "the second file of an archive does not matter"),
        f"{folder}-2024-02.zip": zipped(klines(february, HEADER, unit=1000), method=zipfile.ZIP_STORED),
    }
    frame, asked = fetch(spot_archive, archive(files), "1h", since="2023-12-15", until="2024-02-20")
    assert sorted(asked) == [f"{folder}-2023-12.zip", *files]
    expected = hours(JANUARY, JANUARY + 50 * DAY - 1)
    assert list(frame) == ["time", *PRICES, *COLUMNS[:4]] and frame["time"][0] == "2024-01-01T00:00:00Z"
    assert [list(bar) for bar in zip(*(frame[name] for name in PRICES))] == [prices(time) for time in expected]
    assert frame["taker_buy_quote_volume"] == [4.5] * len(expected)


def test_files_of_contracts():
    begin = JANUARY + 60 * DAY
    metrics = (
        "create_time,symbol,sum_open_interest,count_long_short_ratio,sum_open_interest_value,"
        "count_toptrader_long_short_ratio,sum_toptrader_long_short_ratio,sum_taker_long_short_vol_ratio\r\n"
    )
    root, name = "/data/futures/um", "BTCUSDT"
    files = {
        f"{root}/monthly/klines/{name}/1d/{name}-1d-2024-03.zip": zipped(klines([begin, begin + DAY])),
        f"{root}/monthly/fundingRate/{name}/{name}-fundingRate-2024-03.zip": zipped(
            "".join(f"{time},8,0.25\n" for time in range(begin, begin + 2 * DAY, DAY // 3))
        ),
        f"{root}/monthly/premiumIndexKlines/{name}/1d/{name}-1d-2024-03.zip": zipped(
            " open_time , close \n" + f"{begin},1\n{begin + DAY},2"
        ),
        f"{root}/daily/metrics/{name}/{name}-metrics-2024-03-02.zip": zipped(
            metrics + "2024-03-02 00:05:00,X,1,,3,4,5,6\r\n\r\n" + '"2024-03-02 23:55:00",X,10,"20",,40,50,60\r\n'
        ),
    }
    frame, asked = fetch(
        lambda url: BinanceVision("UM", base_url=url), archive(files), "1d", "2024-03-01", "2024-03-03"
    )
    assert asked.keys() - files.keys() == {f"{root}/daily/metrics/{name}/{name}-metrics-2024-03-01.zip"}
    assert [frame[column] for column in COLUMNS[4:6]] == [[0.75, 0.75], [1, 2]]
    assert all(math.isnan(frame[column][0]) for column in COLUMNS[6:])
    assert [frame[column][1] for column in COLUMNS[6:]] == [10, 3, 20, 40, 50, 60]


def test_names_in_the_archive():
    whatever = zipped(klines([JANUARY]))
    _, asked = fetch(spot_archive, lambda request: whatever, "1M", since="2024-01-31", until="2024-02-01")
    assert list(asked) == ["/data/spot/monthly/klines/BTCUSDT/1mo/BTCUSDT-1mo-2024-01.zip"]
    with Server(lambda request: whatever) as server:
        BinanceVision(base_url=server.url).fetch("../A?b", "1d", "2024-01-01", "2024-02-01", output="dict")
        assert server.targets() == ["/data/spot/monthly/klines/..%2FA%3Fb/1d/..%2FA%3Fb-1d-2024-01.zip"]
        for market, interval, shown in [
            ("spot", "3d", "Day(3)"),
            ("futures", "1m", "Minute(1)"),
            ("um", "w", "Week(1)"),
        ]:
            with raises(FetchError, f"unsupported interval: {shown}"):
                BinanceVision(market, base_url=server.url).fetch("X", interval, output="dict")
        assert len(server.requests) == 1


def test_holes_of_the_archive():
    """Both would look like a market in which nothing was traded."""
    folder = "/data/spot/monthly/klines/BTCUSDT/1d/BTCUSDT-1d"
    files = {f"{folder}-2024-{month}.zip": zipped(klines([JANUARY])) for month in ("01", "04")}
    with raises(FetchError, f"{folder}-2024-02.zip"):
        fetch(spot_archive, archive(files), "1d", since="2023-12-01", until="2024-06-01")
    with raises(FetchError, "unknown symbol: the archive has no bars of BTCUSDT in this time"):
        fetch(spot_archive, archive({}), "1d", since="2024-01-01", until="2024-06-01")


def test_weeks_that_the_archive_does_not_have_yet():
    """Months come out late. Whether there is such a symbol at all is told by a file of a day."""
    day = (datetime.now(timezone.utc) - timedelta(days=3)).date()
    known = {f"/data/spot/daily/klines/BTCUSDT/1d/BTCUSDT-1d-{day}.zip": zipped(klines([JANUARY]))}
    assert fetch(spot_archive, archive(known), "1h", since="1d ago")[0]["time"] == []
    with raises(FetchError, "unknown symbol: the archive has no bars of BTCUSDT in this time"):
        fetch(spot_archive, archive({}), "1h", since="1d ago")


def test_contracts_without_some_of_their_files():
    root, name = "/data/futures/um/monthly", "BTCUSDT"
    months = [JANUARY, JANUARY + 31 * DAY, JANUARY + 60 * DAY]
    prices = {f"{root}/klines/{name}/1d/{name}-1d-2024-0{i + 1}.zip": zipped(klines([time])) for i, time in enumerate(months)}
    funding = {f"{root}/fundingRate/{name}/{name}-fundingRate-2024-0{i + 1}.zip": zipped(f"{months[i]},8,0.25\n") for i in (0, 2)}
    asked = "1d", "2024-01-01", "2024-04-01"
    futures = lambda url: BinanceVision("futures", base_url=url)  # noqa: E731
    with pytest.warns(UserWarning, match="fundingRate-2024-02.zip: `funding_rate` has no values in that month"):
        frame, _ = fetch(futures, archive(prices | funding), *asked)
    assert len(frame["close"]) == 3 and math.isnan(frame["funding_rate"][1])
    with pytest.warns(UserWarning, match="funding_rate"):
        assert fetch(futures, archive(funding), *asked)[0]["funding_rate"] == [0.25, 0.25]


def test_forms_of_zip_archives(monkeypatch):
    body = zipped(klines([JANUARY]))
    with monkeypatch.context() as patched:
        patched.setattr(zipfile, "ZIP64_LIMIT", 0)  # from here on numbers are written as in a large archive
        patched.setattr(zipfile, "ZIP_FILECOUNT_LIMIT", 0)
        large = zipped(klines([JANUARY]))
    assert large.count(b"PK\6\6") == 1
    with zipfile.ZipFile(commented := io.BytesIO(body), "a") as file:
        file.comment = b"PK\5\6 is no end"
    for form in (body, large, commented.getvalue()):
        assert fetch(spot_archive, lambda request: form, "1h", "2024-01-01", "2024-01-02")[0]["close"] == [
            prices(JANUARY)[3]
        ]

    at = body.index(b"PK\1\2") + 24  # where the directory tells the size
    for size, message in [
        (2**30 + 1, "it is longer than 1 GiB"),
        (5, "its data is damaged"),
        (2**30, "its data is damaged"),
    ]:
        changed = body[:at] + size.to_bytes(4, "little") + body[at + 4 :]
        with raises(FetchError, f"decompressing zip entry: {message}"):
            fetch(spot_archive, lambda request: changed, "1h", "2024-01-01", "2024-01-02")


def test_eight_files_at_a_time():
    under_way, most = set(), []
    eight, body = threading.Barrier(8, timeout=10), zipped(klines([JANUARY]))

    def answer(request):
        under_way.add(request.path)
        most.append(len(under_way))
        time.sleep(0.02)  # for a ninth to show
        eight.wait()
        under_way.remove(request.path)
        return body

    _, asked = fetch(spot_archive, answer, "1d", since="2020-01-01", until="2022-01-01")
    assert len(asked) == 24 and max(most) == 8


@pytest.mark.parametrize(
    "answer, message",
    [
        ((403, b"denied"), "http 403: denied"),
        ((200, b"PK", {"Content-Length": "9", "Connection": "close"}), "network error: "),
        (b"<html>", "decode: {}: not a readable zip: "),
        (zipped(), "decode: {}: zip archive is empty"),
        (zipped(klines([JANUARY]), method=zipfile.ZIP_BZIP2), "decode: {}: reading zip entry: "),
        (zipped(b"\xff"), "decode: {}: decompressing zip entry: "),
        (zipped(""), "decode: {}: missing column `open_time`"),
        (zipped(klines([JANUARY], HEADER.replace(",count", ",n"))), "decode: {}: missing column `count`"),
        (zipped("1,2,3,4,5,6\n1,2,3"), "decode: {}: row: "),
        (zipped("1,2,abc,4,5,6"), 'decode: {}: `high` = "abc": invalid float literal'),
        (zipped("1,,3,4,5,6"), 'decode: {}: `open` = "": cannot parse float from empty string'),
        (
            zipped(HEADER + "1.5,2,3,4,5,6,7,8,9,0,1,2"),
            'decode: {}: `open_time` = "1.5": invalid digit found in string',
        ),
    ],
    ids=lambda value: value if isinstance(value, str) else "",
)
def test_unreadable_files(answer, message):
    with Server(lambda request: answer) as server, pytest.raises(FetchError) as caught:
        spot_archive(server.url).fetch("X", "1d", since="2024-01-01", until="2024-01-02", output="dict")
    assert str(caught.value).startswith(message.format(f"{server.url}/data/spot/monthly/klines/X/1d/X-1d-2024-01.zip"))
