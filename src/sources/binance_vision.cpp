#include "market/time.h"
#include "sources/archive_files.h"
#include "sources/providers.h"
#include "sources/times.h"
#include "sources/zip.h"

namespace torvex {
namespace {

using Unit = Frequency::Unit;

constexpr std::size_t kFilesAtOnce = 8;
constexpr http::Pause kPause{20};

// The archive's names for the cadences, which are nearly those of the markets.
Result<std::string> find_archive_word(BinanceVision::Market market, Frequency interval) {
    const bool is_served = market == BinanceVision::Market::spot
                               ? interval != Frequency{Unit::day, 3}
                               : interval.unit == Unit::hour || interval == Frequency{Unit::day, 1};
    const Result<std::string> word = find_kline_word(interval);
    if (!is_served || !word) return refuse_interval(interval);
    return *word == "1M" ? "1mo" : *word;
}

// The months or days that a span of time touches, as files are named after them.
std::vector<std::string> find_periods(const ArchiveKind& kind, std::int64_t since, std::int64_t until) {
    const Frequency period{kind.is_daily ? Unit::day : Unit::month, 1};
    std::vector<std::string> periods;
    for (std::int64_t start = kline_start(since, period); since < until && start < until;) {
        periods.push_back(Timestamp{start}.as_text().substr(0, kind.is_daily ? 10 : 7));
        start = first_kline_start(start + 1, period);
    }
    return periods;
}

// What a file holds; nothing where there is none, as for months before a symbol was listed or that are not
// over.
Result<std::optional<std::string>> open_file(const Result<http::Response>& answer, std::string_view address,
                                             const std::function<bool()>& should_stop) {
    if (!answer) return std::unexpected(answer.error());
    if (answer->status == 404) return std::nullopt;
    if (!answer->is_success()) return refuse_binance_response(*answer);
    if (!answer->broken.empty()) return http::network_error(answer->broken);
    Result<std::string> text = unzip_text(answer->body, should_stop);
    if (!text) return refuse_decoding(fill("{}: {}", address, text.error().text()));
    return std::move(*text);
}

constexpr std::int64_t kDay = 86'400'000;

// Reads the text of each file.
Status read_files(std::span<ArchiveFile> files, http::Transfers& transfers) {
    std::size_t next = 0;
    const auto ask = [&](http::Pause pause) {
        if (next < files.size()) transfers.start(next, {files[next].address}, pause), ++next;
    };
    for (std::size_t i = 0; i < kFilesAtOnce; ++i) ask(http::Pause());
    while (const auto ended = transfers.next()) {
        ArchiveFile& file = files[ended->id];
        auto text = open_file(ended->answer, file.address, [&] { return transfers.should_stop(); });
        if (!text) return std::unexpected(text.error());
        file.text = std::move(*text);
        ask(kPause);
    }
    return {};
}

// Files are missing from before a symbol was listed, and for months that are not published yet. Between two others one is
// a hole. A day can have no metrics.
std::vector<const ArchiveFile*> find_holes(std::span<const ArchiveFile> files) {
    std::vector<const ArchiveFile*> holes, missing;
    const ArchiveKind* kind = nullptr;  // of the last file that was there
    for (const ArchiveFile& file : files) {
        if (file.kind->is_daily) continue;
        if (file.kind != kind) missing.clear();
        if (!file.text) {
            if (file.kind == kind) missing.push_back(&file);
            continue;
        }
        std::ranges::move(missing, std::back_inserter(holes));
        missing.clear();
        kind = file.kind;
    }
    return holes;
}

// Without prices a month would look like a market that stood still. What else is missing is told.
Result<std::vector<std::string>> tell_holes(std::span<const ArchiveFile> files) {
    std::vector<std::string> told;
    for (const ArchiveFile* hole : find_holes(files)) {
        if (hole->kind->has_prices) return refuse_status(404, fill("the archive lacks {}", hole->address));
        std::vector<std::string_view> columns;
        for (const ColumnSource& source : hole->kind->columns)
            columns.push_back(kBinanceColumns[source.column]);
        told.push_back(fill("the archive lacks {}: `{}` has no values in that month", hole->address,
                            joined(columns, "`, `")));
    }
    return told;
}

// Whether the month in which the bars begin must have a file by now, if there is such a symbol.
bool is_published(std::int64_t since) {
    return first_kline_start(since + 1, {Unit::month, 1}) + 14 * kDay < now_in_milliseconds();
}

// The address of a day that every symbol has which is traded now.
std::string recent_day(std::string_view root, std::string_view symbol) {
    const std::string day = Timestamp{now_in_milliseconds() - 3 * kDay}.as_text().substr(0, 10);
    return fill("{}daily/klines/{}/1d/{}-1d-{}.zip", root, symbol, symbol, day);
}

}  // namespace

Result<Series> BinanceVision::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto interval = find_archive_word(market, wanted.interval);
    if (!interval) return std::unexpected(interval.error());
    const std::int64_t until = wanted.until.value_or(now_in_milliseconds());
    const bool is_spot = market == Market::spot;

    const std::string root = address(is_spot ? "/data/spot/" : "/data/futures/um/"),
                      symbol = http::path_segment(wanted.symbol);
    std::vector<ArchiveFile> files;
    for (const ArchiveKind& kind : archive_kinds().first(is_spot ? 1 : 4)) {
        const std::string folder = fill("{}{}/{}/{}/{}", root, kind.is_daily ? "daily" : "monthly", kind.folder,
                                        symbol, kind.has_interval ? *interval + "/" : "");
        for (const std::string& period : find_periods(kind, wanted.since, until)) {
            files.push_back({&kind, fill("{}{}-{}-{}.zip", folder, symbol,
                                         kind.has_interval ? *interval : kind.folder, period)});
        }
    }

    if (Status read = read_files(files, transfers); !read) return std::unexpected(read.error());
    auto holes = tell_holes(files);
    if (!holes) return std::unexpected(holes.error());
    const auto is_there = [](const ArchiveFile& file) { return file.text.has_value(); };
    if (!files.empty() && std::ranges::none_of(files, is_there)) {
        // Months come out late, and days soon.
        ArchiveFile newest{&archive_kinds().front(), recent_day(root, symbol)};
        if (!is_published(wanted.since)) {
            if (Status read = read_files({&newest, 1}, transfers); !read) return std::unexpected(read.error());
        }
        if (!newest.text)
            return refuse_symbol(fill("the archive has no bars of {} in this time", wanted.symbol));
    }

    const std::size_t columns = is_spot ? kSpotColumns.size() : std::size(kBinanceColumns);
    BarFold fold(wanted.interval, wanted.since, until, std::span(kBinanceColumns).first(columns),
                 kAccruingColumn);
    const Status folded = fold_files(files, fold, [&] { return transfers.should_stop(); });
    if (!folded) return std::unexpected(folded.error());
    Series series = std::move(fold).finish();
    series.doubts = *std::move(holes);
    return series;
}

// The archive has no listing of its own.
Result<std::vector<std::string>> BinanceVision::tickers(http::Transfers& transfers) const {
    return market == Market::spot ? Binance().tickers(transfers) : BinanceFutures().tickers(transfers);
}

}  // namespace torvex
