"""Each provider against a server that answers as the provider documents: what is asked for, in which pages, and what
becomes of the rows."""

import math
from datetime import date, datetime, timedelta, timezone

import pytest
from helpers import raises
from local_server import Server
from torvex import Binance, BinanceFutures, Coinbase, CoinGecko, FetchError, Kraken, Okx, Yahoo

HOUR = 3_600_000
DAY = 24 * HOUR
JANUARY = 1_704_067_200_000  # 2024-01-01
CLIENTS = [Binance, Okx, Kraken, Coinbase, CoinGecko, Yahoo]
PRICES = ["open", "high", "low", "close", "volume"]


def prices(time):
    """The bar of the hour that begins at a time."""
    close = time // HOUR % 89 + 0.5
    return [close - 0.25, close + 1, close - 1, close, float(time // HOUR % 7)]


def hours(first, last):
    """The hours that begin from one time to another, both included."""
    return range(-(-first // HOUR) * HOUR, last + 1, HOUR)


def frame(times, **further):
    texts = [datetime.fromtimestamp(time / 1000, timezone.utc).strftime("%Y-%m-%dT%H:%M:%SZ") for time in times]
    columns = zip(*map(prices, times))
    return {"time": texts, **dict(zip(PRICES, map(list, columns))), **{k: [v] * len(times) for k, v in further.items()}}


# --- what the providers answer ---


def text(numbers):
    return [str(number) for number in numbers]


def binance(request):
    first, last, limit = (int(request.query[key]) for key in ("startTime", "endTime", "limit"))
    times = hours(first, last)[:limit]
    return [[time, *text(prices(time)), time + HOUR - 1, "7.5", 42, "3", "4.5", "0"] for time in times]


def okx(request):
    before = int(request.query["after"])
    times = reversed(hours(before - 100 * HOUR, before - 1))
    return {"code": "0", "msg": "", "data": [[str(time), *text(prices(time)), "7.5", "42", "1"] for time in times]}


def kraken(request):
    def row(time):
        open, high, low, close, volume = text(prices(time))
        return [time // 1000, open, high, low, close, "7.5", volume, 42]

    since, ended = int(request.query["since"]) * 1000, JANUARY + 30 * HOUR
    rows = [row(time) for time in hours(since + 1, ended + HOUR)]  # the last is still forming
    return {"error": [], "result": {"XXBTZUSD": rows, "last": ended // 1000}}


def coinbase(request):
    """The latest bars of a span, to which those belong that begin at either end."""
    first, last, limit = (int(request.query[key]) for key in ("start", "end", "limit"))
    times = hours(first * 1000, last * 1000)
    rows = [{"start": str(time // 1000), **dict(zip(PRICES, text(prices(time))))} for time in times]
    return {"candles": rows[::-1][:limit]}


def yahoo(request):
    first, last = int(request.query["period1"]) * 1000, int(request.query["period2"]) * 1000
    times = hours(first, last)
    quote = dict(zip(PRICES, zip(*map(prices, times))))
    chart = {"timestamp": [time // 1000 for time in times], "indicators": {"quote": [quote]}}
    return {"chart": {"result": [chart], "error": None}}


FEBRUARY_20, FEBRUARY_20_S = JANUARY + 50 * DAY, (JANUARY + 50 * DAY) // 1000
CASES = {
    "binance": (
        Binance,
        binance,
        "2024-02-20",
        hours(JANUARY, FEBRUARY_20 - 1),
        {"quote_volume": 7.5, "n_trades": 42, "taker_buy_base_volume": 3, "taker_buy_quote_volume": 4.5},
        [
            f"/api/v3/klines?symbol=A%2FB&interval=1h&startTime={start}&limit=1000&endTime={FEBRUARY_20 - 1}"
            for start in (JANUARY, JANUARY + 999 * HOUR + 1)
        ],
    ),
    "okx": (
        Okx,
        okx,
        "2024-01-11",
        hours(JANUARY, JANUARY + 10 * DAY - 1),
        {"vol_ccy": 7.5, "quote_volume": 42},
        [
            f"/api/v5/market/history-candles?instId=A%2FB&bar=1H&limit=100&after={JANUARY + 240 * HOUR - page * 100 * HOUR}"
            for page in range(3)
        ],
    ),
    "kraken": (
        Kraken,
        kraken,
        "2024-01-03",
        hours(JANUARY, JANUARY + 30 * HOUR),
        {"vwap": 7.5, "n_trades": 42},
        [f"/0/public/OHLC?pair=A%2FB&interval=60&since={JANUARY // 1000 - 1}"],
    ),
    "coinbase": (
        Coinbase,
        coinbase,
        "2024-01-15",
        hours(JANUARY, JANUARY + 14 * DAY - 1),
        {},
        [
            f"/api/v3/brokerage/market/products/A%2FB/candles?start={start}&end={end}&granularity=ONE_HOUR&limit=300"
            for start, end in [
                (JANUARY // 1000, JANUARY // 1000 + 1_079_999),
                (JANUARY // 1000 + 1_080_000, JANUARY // 1000 + 1_209_599),
            ]
        ],
    ),
    "yahoo": (
        lambda url: Yahoo(base_url=url, adjusted=False),
        yahoo,
        "2024-01-15",
        hours(JANUARY, JANUARY + 14 * DAY - 1),
        {"adj_close": math.nan},
        [
            f"/v8/finance/chart/A%2FB?interval=1h&period1={JANUARY // 1000}&period2={JANUARY // 1000 + 1_209_599}"
            "&includePrePost=false&events=div%2Csplit"
        ],
    ),
}


@pytest.mark.parametrize("client, provider, until, times, further, targets", CASES.values(), ids=CASES)
def test_a_window_of_hours(client, provider, until, times, further, targets):
    with Server(provider) as server:
        fetched = client(server.url + "//").fetch("A/B", "1h", since="2024-01-01", until=until, output="dict")
    assert server.targets() == targets
    assert repr(fetched) == repr(frame(times, **{name: float(value) for name, value in further.items()}))
    assert len({request.connection for request in server.requests}) == 1


@pytest.mark.parametrize("client, requests", [(Coinbase, 1), (BinanceFutures, 8)])
def test_what_is_still_ahead_is_not_asked_for(client, requests):
    until = date.today() + timedelta(days=40)
    with Server(lambda request: {} if client is Coinbase else []) as server:
        client(base_url=server.url).fetch("X", "1h", since="1d ago", until=str(until), output="dict")
    assert len(server.requests) == requests


# --- cadences ---


@pytest.mark.parametrize(
    "client, empty, served, refused",
    [
        (
            Binance,
            [],
            {"12h": "interval=12h", "M": "interval=1M"},
            {"2m": "Minute(2)", "3h": "Hour(3)", "2w": "Week(2)"},
        ),
        (
            Okx,
            {"code": "0"},
            {"4h": "bar=4H", "6h": "bar=6Hutc", "1d": "bar=1Dutc", "3M": "bar=3Mutc"},
            {"8h": "Hour(8)", "2M": "Month(2)"},
        ),
        (
            Kraken,
            {"result": {"X": []}},
            {"15d": "interval=21600", "w": "interval=10080"},
            {"2h": "Hour(2)", "1M": "Month(1)"},
        ),
        (Coinbase, {}, {"2h": "granularity=TWO_HOUR", "1d": "granularity=ONE_DAY"}, {"4h": "Hour(4)", "1w": "Week(1)"}),
        (
            lambda url: Yahoo(base_url=url),
            {"chart": {"result": [{"indicators": {"quote": [{}]}}]}},
            {"60m": "interval=60m", "1h": "interval=1h", "1w": "interval=1wk", "3M": "interval=3mo"},
            {"4h": "Hour(4)", "2d": "Day(2)"},
        ),
        (
            lambda url: CoinGecko(base_url=url),
            {},
            {"7h": "vs_currency=usd", "1w": "vs_currency=usd"},
            {"5m": "Minute(5)", "2d": "Day(2)", "3M": "Month(3)"},
        ),
    ],
    ids=["binance", "okx", "kraken", "coinbase", "yahoo", "coingecko"],
)
def test_cadences(client, empty, served, refused):
    with Server(lambda request: empty) as server:
        provider = client(server.url)
        for interval, word in served.items():
            provider.fetch("X", interval, since="2024-01-01", until="2024-01-02", output="dict")
            assert word in server.requests[-1].target.partition("?")[2].split("&")
        sent = len(server.requests)
        for interval, shown in refused.items():
            with raises(FetchError, f"unsupported interval: {shown}"):
                provider.fetch("X", interval, output="dict")
        assert len(server.requests) == sent == len(served)


# --- rows ---


def fetch(client, answer, since="2024-01-01", until="2024-01-03", interval="1h", **settings):
    with Server(lambda request: answer) as server:
        return client(base_url=server.url, **settings).fetch("X", interval, since=since, until=until, output="dict")


def okx_rows(*rows):
    return {"code": "0", "data": rows}


def coinbase_row(**changed):
    return {"candles": [{**dict.fromkeys(PRICES, "1"), "start": JANUARY // 1000, **changed}]}


BAR = ["1", "2", "0.5", "1.5", "10"]


@pytest.mark.parametrize(
    "client, answer, column, values",
    [
        # Further values may be missing or unreadable; texts of counts are none to Binance.
        (Binance, [[JANUARY, *BAR]], "quote_volume", [math.nan]),
        (Binance, [[JANUARY, *BAR, 0, "x", "42", 3]], "n_trades", [math.nan]),
        (Binance, [[JANUARY, *BAR, 0, "x", "42", 3]], "taker_buy_base_volume", [3.0]),
        (Binance, [[JANUARY, "NaN", "inf", "1e400", "+5", "1e-400"]], "high", [math.inf]),
        (Okx, okx_rows([JANUARY, *BAR], [str(JANUARY + HOUR), *BAR, "", "7"]), "vol_ccy", [math.nan, math.nan]),
        (Okx, okx_rows([str(JANUARY + HOUR), *BAR, "", "7"], [JANUARY, *BAR]), "quote_volume", [math.nan, 7.0]),
        (Kraken, {"result": {"X": [[JANUARY // 1000, *BAR, "3"]], "last": "1"}}, "n_trades", [math.nan]),
        (Kraken, {"result": {"Y": 1, "X": [[JANUARY // 1000, *BAR, "3"]]}}, "volume", [3.0]),
        (Coinbase, coinbase_row(open=7), "open", [7.0]),
        (Coinbase, {"candles": [[JANUARY // 1000, "1", "2", "3", "4", "5"]]}, "high", [2.0]),
    ],
)
def test_values_in_rows(client, answer, column, values):
    assert repr(fetch(client, answer)[column]) == repr(values)


def yahoo_chart(*rows):
    times, *prices = zip(*rows)
    return {"chart": {"result": [{"timestamp": times, "indicators": {"quote": [dict(zip(PRICES, prices))]}}]}}


@pytest.mark.parametrize(
    "client, unit, answer",
    [
        (Binance, 1, lambda *rows: [list(row) for row in rows]),
        (Okx, 1, okx_rows),
        (Kraken, 1000, lambda *rows: {"result": {"X": [[*row[:5], 0, row[5]] for row in rows]}}),
        (Coinbase, 1000, lambda *rows: {"candles": [dict(zip(["start", *PRICES], row)) for row in rows]}),
        (Yahoo, 1000, yahoo_chart),
    ],
)
def test_rows_come_in_any_order_and_count_once(client, unit, answer):
    sent = [(2, 1), (0, 2), (1, 3), (-1, 4), (0, 5), (48, 6), (1, 7)]  # an hour and a price
    rows = [((JANUARY + hour * HOUR) // unit, *[price] * 5) for hour, price in sent]
    assert fetch(client, answer(*rows))["close"] == [5, 7, 1]


NOT_A_FLOAT = '"abc": invalid float literal'


@pytest.mark.parametrize(
    "client, answer, message",
    [
        (Binance, {"a": 1}, "kline JSON: error decoding response body for url (http://127.0.0.1:"),
        (Binance, [5], "kline is not a JSON array"),
        (Binance, [[1, 2]], "kline row has 2 fields, expected at least 6"),
        (Binance, [[1.5, *BAR]], "kline openTime is not an integer"),
        (Binance, [[str(JANUARY), *BAR]], "kline openTime is not an integer"),
        (Binance, [[1, "1", "abc", *BAR]], f"kline `high` = {NOT_A_FLOAT}"),
        (Binance, [[1, "1", "", *BAR]], 'kline `high` = "": cannot parse float from empty string'),
        (Binance, [[1, "1", {"a": [None]}, *BAR]], 'kline `high` has unexpected JSON type: {"a":[null]}'),
        (Okx, [1], "candle JSON: error decoding"),
        (Okx, okx_rows({}), "candle is not a JSON array"),
        (Okx, okx_rows([1, 2, 3, 4, 5]), "candle row has 5 fields, expected at least 6"),
        (Okx, okx_rows([1.5, *BAR]), "candle `ts` is not an integer"),
        (Okx, okx_rows(["1.5", *BAR]), 'candle `ts` = "1.5": invalid digit found in string'),
        (Okx, okx_rows([None, *BAR]), "candle `ts` has unexpected JSON type: null"),
        (Okx, okx_rows([1, "1", "1", "1", "abc", "1"]), f"candle `close` = {NOT_A_FLOAT}"),
        (Kraken, {"result": None}, "OHLC `result` is not an object"),
        (Kraken, {"result": {"last": 1}}, "OHLC `result` carries no candle series"),
        (Kraken, {"result": {"X": {}}}, "OHLC candle series is not an array"),
        (Kraken, {"result": {"X": [[1, *BAR]]}}, "candle row has 6 fields, expected at least 7"),
        (Kraken, {"result": {"X": [[1, 1, 1, 1, 1, "abc", 1]]}}, f"candle `vwap` = {NOT_A_FLOAT}"),
        (Coinbase, coinbase_row(start=1.5), "candle `start` is not an integer"),
        (Coinbase, coinbase_row(volume=None), "candle `volume` has unexpected JSON type: null"),
        (Coinbase, {"candles": [{"start": 1}]}, "candle JSON: error decoding"),
        (Yahoo, {"chart": {"result": []}}, "chart.result missing"),
        (Yahoo, {"chart": {"result": [{"indicators": {"quote": []}}]}}, "indicators.quote empty"),
        (
            Yahoo,
            {"chart": {"result": [{"timestamp": [1.5], "indicators": {"quote": [{}]}}]}},
            "chart JSON: error decoding",
        ),
        (
            Yahoo,
            {"chart": {"result": [{"timestamp": [1], "indicators": {"quote": [{"open": [1, 2]}]}}]}},
            "quote array length mismatch: times=1, open=2, high=0, low=0, close=0, volume=0",
        ),
        (CoinGecko, {"prices": [[1, None]]}, "market_chart JSON: error decoding"),
    ],
)
def test_unreadable_answers(client, answer, message):
    with raises(FetchError, f"decode: {message}"):
        fetch(client, answer)


# --- refusals ---


NO_COIN = "CoinGecko has no such coin id (ids look like `bitcoin`, not `BTC` — see `torvex list tickers cg`): "


def yahoo_error(code):
    return {"chart": {"result": None, "error": {"code": code, "description": "no data"}}}


@pytest.mark.parametrize(
    "client, answer, message",
    [
        *[(client, (429, b"", {"retry-after": " 7 "}), "rate limited (retry after 7000ms)") for client in CLIENTS],
        *[
            (client, (429, b"", {"Retry-After": "Wed, 21 Oct 2026 07:28:00 GMT"}), "rate limited (retry after 0ms)")
            for client in CLIENTS
        ],
        *[(client, (503, b"<html>"), "http 503: <html>") for client in CLIENTS],
        (Binance, (418, b"", {"Retry-After": "+3"}), "rate limited (retry after 3000ms)"),
        (Okx, (418, b"tea"), "http 418: tea"),
        (Binance, (400, {"code": -1121, "msg": "no such pair"}), "unknown symbol: no such pair"),
        (Binance, (400, [-1121, "no such pair"]), "unknown symbol: no such pair"),
        (Binance, (400, b'{"code":-1100,"msg":"x"}'), 'http 400: {"code":-1100,"msg":"x"}'),
        (Okx, {"code": "51001", "msg": "no instrument"}, "unknown symbol: no instrument"),
        (Okx, {"code": "50011"}, "rate limited (retry after 0ms)"),
        (Okx, {"code": "51000", "msg": "m"}, "http 200: OKX code 51000: m"),
        (Kraken, {"error": ["a", "EQuery:Unknown asset pair X"]}, "unknown symbol: EQuery:Unknown asset pair X"),
        (Kraken, {"error": ["EService:Throttled: 5"]}, "rate limited (retry after 0ms)"),
        (Kraken, {"error": ["a", "b"]}, "http 200: Kraken error a, b"),
        (Coinbase, (400, {"error": "INVALID_ARGUMENT", "message": "a sentence"}), "unknown symbol: a sentence"),
        (Coinbase, (400, {"error": "NOT_FOUND"}), "unknown symbol: NOT_FOUND"),
        (Coinbase, (404, b""), "unknown symbol: "),
        (Coinbase, (400, b'{"error":"OTHER"}'), 'http 400: {"error":"OTHER"}'),
        (Coinbase, {"error": "NOT_FOUND", "message": "a sentence"}, "unknown symbol: a sentence"),
        (Coinbase, {"error": "internal"}, 'http 200: {"error": "internal"}'),
        (CoinGecko, {"error": "paused"}, 'http 200: {"error": "paused"}'),
        (CoinGecko, {"status": {"error_code": 10002}}, 'http 200: {"status": {"error_code": 10002}}'),
        (CoinGecko, (404, b"{}"), f"unknown symbol: {NO_COIN}{{}}"),
        (Yahoo, yahoo_error("Not Found"), "unknown symbol: no data"),
        (Yahoo, (404, yahoo_error("Not Found")), "unknown symbol: no data"),
        (Yahoo, (422, yahoo_error("Bad Request")), "decode: yahoo error Bad Request: no data"),
    ],
)
def test_refusals(client, answer, message):
    with pytest.raises(FetchError) as caught:
        fetch(client, answer)
    assert str(caught.value) == message


# --- symbols ---


@pytest.mark.parametrize(
    "client, path, answer, names",
    [
        (
            Binance,
            "/api/v3/exchangeInfo",
            {
                "timezone": None,
                "symbols": [
                    {"symbol": "ETH", "status": "TRADING", "contractType": 5},
                    {"symbol": "1000CAT", "status": "TRADING"},
                    {"symbol": "ETH", "status": "TRADING"},
                    {"symbol": "A", "status": "trading"},
                    {"symbol": "B"},
                ],
            },
            ["1000CAT", "ETH", "ETH"],
        ),
        (Binance, "/api/v3/exchangeInfo", [[["A", "TRADING"]]], ["A"]),
        (Binance, "/api/v3/exchangeInfo", {}, []),
        (
            Okx,
            "/api/v5/public/instruments?instType=SPOT",
            {
                "code": "0",
                "data": [{"instId": "B", "state": "live"}, {"instId": "A", "state": "live"}, {"instId": "C"}],
            },
            ["A", "B"],
        ),
        (
            Kraken,
            "/0/public/AssetPairs",
            {
                "result": {
                    "1": {"altname": "B", "status": "online"},
                    "2": {"altname": "A"},
                    "3": {"altname": "C", "status": "cancel_only"},
                    "4": {"status": "online"},
                }
            },
            ["A", "B"],
        ),
        (
            Coinbase,
            "/api/v3/brokerage/market/products",
            {
                "products": [
                    {"product_id": "A", "status": "online", "product_type": None},
                    {"product_id": "B", "status": "online", "product_type": "FUTURE"},
                    {"product_id": "C", "status": "offline"},
                    {"product_id": "D", "status": "online", "trading_disabled": True},
                ]
            },
            ["A"],
        ),
        (CoinGecko, "/api/v3/coins/list", [{"id": "b", "symbol": "x"}, {"id": "a"}], ["a", "b"]),
    ],
)
def test_tickers(client, path, answer, names):
    with Server(lambda request: answer) as server:
        assert client(base_url=server.url + "/").tickers() == names
    assert server.targets() == [path]


def test_a_list_is_whole_or_none():
    for answer in (
        {"symbols": [{"status": "TRADING"}]},
        {"symbols": [{"symbol": "A", "status": None}]},
        b'{"symbols":[],"symbols":[]}',
    ):
        with Server(lambda request: answer) as server, raises(FetchError, "decode: exchangeInfo JSON: error decoding"):
            Binance(server.url).tickers()


# --- what is peculiar to one ---


def test_a_provider_that_repeats_itself_ends_the_pages():
    page = [[JANUARY + i, *BAR] for i in range(1000)]
    assert len(fetch(Binance, page)["time"]) == 1000
    assert len(fetch(Okx, okx_rows(*[[JANUARY + 2 * DAY - 1 - i, *BAR] for i in range(100)]))["time"]) == 100


NEW_YORK = -5 * 3600
TOKYO = 9 * 3600


@pytest.mark.parametrize(
    "interval, ahead, begun, last, is_one",
    [
        ("1w", NEW_YORK, "2024-01-08T05:00", "2024-01-12T21:00", True),
        ("1w", NEW_YORK, "2024-01-08T05:00", "2024-01-15T14:31", False),
        ("1w", TOKYO, "2024-01-07T15:00", "2024-01-10T05:59", True),
        ("1M", TOKYO, "2024-01-31T15:00", "2024-02-29T05:59", True),
        ("1M", NEW_YORK, "2024-11-01T04:00", "2024-11-29T18:00", True),  # summer time has ended on the third
        ("1M", NEW_YORK, "2024-10-01T04:00", "2024-11-01T04:00", False),
        ("3M", NEW_YORK, "2024-01-01T05:00", "2024-03-28T20:00", True),
        ("1d", NEW_YORK, "2024-01-08T14:30", "2024-01-08T21:00", True),
        ("1d", NEW_YORK, "2024-01-08T14:30", "2024-01-09T14:31", False),
        ("1h", NEW_YORK, "2024-01-08T14:30", "2024-01-08T15:12", True),
        ("1h", NEW_YORK, "2024-01-08T14:30", "2024-01-08T15:30", False),
    ],
)
def test_a_running_bar_of_yahoo_is_one(interval, ahead, begun, last, is_one):
    def fetched(open, low, volume):
        quote = {"open": [80, open], "high": [90, 95], "low": [70, low], "close": [85, 88], "volume": [10, volume]}
        times = [int(datetime.fromisoformat(f"{time}+00:00").timestamp()) for time in (begun, last)]
        chart = {"meta": {"gmtoffset": ahead}, "timestamp": times, "indicators": {"quote": [quote]}}
        answer = {"chart": {"result": [chart]}}
        return list(fetch(Yahoo, answer, until="2025-01-01", interval=interval).values())

    times, *bars = fetched(open=80, low=75, volume=4)
    assert times == ([f"{begun}:00Z"] if is_one else [f"{begun}:00Z", f"{last}:00Z"])
    if is_one:
        assert bars == [[80], [95], [70], [88], [14], [88]]
        assert fetched(open=80, low=70, volume=12)[5] == [12]  # the last row tells of the whole bar


def test_adjusted_prices():
    def chart(adjusted, close=100):
        quote = {"open": [80, 1], "high": [120, 1], "low": [60, 1], "close": [close, 1], "volume": [10, None]}
        indicators = {"quote": [quote], "adjclose": [{"adjclose": adjusted}]}
        return {"chart": {"result": [{"indicators": {"quote": []}}, {"timestamp": [JANUARY // 1000] * 2, "indicators": indicators}]}}

    def row(answer, **settings):
        return [values[0] for values in list(fetch(Yahoo, answer, **settings).values())[1:]]

    assert row(chart([50])) == [40, 60, 30, 50, 20, 100]
    assert row(chart([0])) == [0, 0, 0, 0, 10, 100]
    assert row(chart([None])) == row(chart([])) == [80, 120, 60, 100, 10, 100]
    assert row(chart([50], close=0)) == [80, 120, 60, 0, 10, 0]
    assert row(chart([50]), adjusted=False) == [80, 120, 60, 100, 10, 50]


def test_coins_keep_the_first_sample_of_each_bar():
    def samples(*values):
        return [[JANUARY + 12 * HOUR + i * DAY // 2 + 0.5, value] for i, value in enumerate(values)]

    chart = {"prices": samples(1, 2, 3, 0), "market_caps": samples(10, 20, 30, 40), "total_volumes": []}
    fetched = fetch(CoinGecko, chart, interval="1d", until="2024-01-04", vs_currency="eur")
    nan = math.nan
    assert repr(fetched) == repr(
        {
            "time": ["2024-01-01T00:00:00Z", "2024-01-02T00:00:00Z", "2024-01-03T00:00:00Z"],
            "price": [1.0, 2.0, 0.0],
            "market_cap": [10.0, 20.0, 40.0],
            "total_volume": [nan, nan, nan],
            "circulating_supply": [10.0, 10.0, nan],
        }
    )


def test_spans_of_coins():
    with Server(lambda request: {}) as server:
        client = CoinGecko(base_url=server.url, api_key=" key ")
        client.fetch("a/../b", "1d", since="2023-01-01", until="2024-01-01", output="dict")
        client.fetch("bitcoin", "2h", since="2024-01-01", until="2024-04-01", output="dict")
    january = JANUARY // 1000
    assert server.targets() == [
        f"/api/v3/coins/a%2F..%2Fb/market_chart/range?vs_currency=usd&from={january - 365 * 86400}&to={january + 1}",
        f"/api/v3/coins/bitcoin/market_chart/range?vs_currency=usd&from={january}&to={january + 80 * 86400 + 1}",
        f"/api/v3/coins/bitcoin/market_chart/range?vs_currency=usd&from={january + 80 * 86400}&to={january + 91 * 86400 + 1}",
    ]
    assert server.requests[2].time - server.requests[1].time >= 1.5
