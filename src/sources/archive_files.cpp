#include "sources/archive_files.h"

#include "base/numbers.h"
#include "sources/csv.h"
#include "sources/times.h"

namespace torvex {
namespace {

constexpr std::string_view kFundingLayout[] = {"calc_time", "funding_interval_hours", "last_funding_rate"};
constexpr std::string_view kMetricsLayout[] = {"create_time",
                                               "symbol",
                                               "sum_open_interest",
                                               "sum_open_interest_value",
                                               "count_toptrader_long_short_ratio",
                                               "sum_toptrader_long_short_ratio",
                                               "count_long_short_ratio",
                                               "sum_taker_long_short_vol_ratio"};

constexpr ArchiveKind kKinds[] = {
    {.folder = "klines",
     .time = "open_time",
     .columns = kKlineColumns,
     .layout = kKlineLayout,
     .has_interval = true,
     .has_prices = true},
    {.folder = "fundingRate",
     .time = "calc_time",
     .columns = {{"last_funding_rate", "funding_rate"}},
     .layout = kFundingLayout},
    {.folder = "premiumIndexKlines",
     .time = "open_time",
     .columns = kPremiumColumns,
     .layout = kKlineLayout,
     .has_interval = true},
    {.folder = "metrics",
     .time = "create_time",
     .columns = {{"sum_open_interest", "open_interest"},
                 {"sum_open_interest_value", "open_interest_value"},
                 {"count_long_short_ratio", "long_short_ratio"},
                 {"count_toptrader_long_short_ratio", "top_trader_account_ratio"},
                 {"sum_toptrader_long_short_ratio", "top_trader_position_ratio"},
                 {"sum_taker_long_short_vol_ratio", "taker_long_short_ratio"}},
     .layout = kMetricsLayout,
     .is_daily = true},
};

using Names = std::vector<std::string_view>;

Names split_line(std::string_view line) {
    Names names;
    for (;;) {
        const std::size_t comma = line.find(',');
        names.push_back(trimmed(line.substr(0, comma)));
        if (comma == std::string_view::npos) return names;
        line.remove_prefix(comma + 1);
    }
}

// Where the wanted columns are in a text, and whether its first line names them: those of data begin with a
// number.
struct Columns {
    std::vector<std::size_t> positions;
    bool has_header;
};
Result<Columns> find_columns(const ArchiveFile& file, const Names& wanted) {
    const Names first_line = split_line(std::string_view(*file.text).substr(0, file.text->find('\n')));
    Columns columns{{}, !parse_integer<std::int64_t>(first_line.front())};
    const std::span names = columns.has_header ? first_line : file.kind->layout;
    for (const std::string_view name : wanted) {
        const auto found = std::ranges::find(names, name);
        if (found == names.end()) return refuse_decoding(fill("{}: missing column `{}`", file.address, name));
        columns.positions.push_back(found - names.begin());
    }
    return columns;
}

// Hands over the wanted fields of each record, without white space around them. One that a short record lacks
// is empty.
template <class Take>
Status each_record(const ArchiveFile& file, const Names& wanted, const std::function<bool()>& should_stop,
                   Take take) {
    const Result<Columns> columns = find_columns(file, wanted);
    if (!columns) return std::unexpected(columns.error());
    CsvReader records(*file.text);
    if (columns->has_header) (void)records.next();
    Names fields(wanted.size());
    for (std::size_t count = 0;; ++count) {
        if (count % 65'536 == 0 && should_stop()) return refuse("stopped");
        const auto record = records.next();
        if (!record) return refuse_decoding(fill("{}: row: {}", file.address, record.error().text()));
        if (record->empty()) return {};
        for (std::size_t i = 0; i < fields.size(); ++i) {
            const std::size_t position = columns->positions[i];
            fields[i] = position < record->size() ? trimmed((*record)[position]) : "";
        }
        if (Status taken = take(fields); !taken) return taken;
    }
}

// Newer files count microseconds, which are told by how many they are.
std::int64_t in_milliseconds(std::int64_t time) {
    constexpr std::int64_t latest = 99'999'999'999'999;
    return time > latest || time < -latest ? time / 1000 : time;
}
Result<std::int64_t> parse_count(std::string_view text) {
    Result<std::int64_t> time = parse_integer<std::int64_t>(text);
    if (time) time = in_milliseconds(*time);
    return time;
}

// A field read by `parse`, whose refusal is told with the field's place.
template <class T>
Result<T> read_field(const ArchiveFile& file, std::string_view name, std::string_view field,
                     Result<T> (*parse)(std::string_view)) {
    Result<T> read = parse(field);
    if (read) return read;
    return refuse_decoding(
        fill("{}: `{}` = {}: {}", file.address, name, in_quotes(field), read.error().text()));
}

Status fold_prices(const ArchiveFile& file, BarFold& fold, const std::function<bool()>& should_stop) {
    const Names names(kKlineLayout.begin(), kKlineLayout.begin() + 6);
    return each_record(file, names, should_stop, [&](const Names& fields) -> Status {
        std::array<double, 6> reals;
        for (std::size_t i = 0; i < reals.size(); ++i) {
            const auto real = read_field(file, names[i], fields[i], parse_real);
            if (!real) return std::unexpected(real.error());
            reals[i] = *real;
        }
        const auto [time, open, high, low, close, volume] = reals;
        fold.add(in_milliseconds(truncated(time)), {open, high, low, close, volume});
        return {};
    });
}

Status fold_values(const ArchiveFile& file, BarFold& fold, const std::function<bool()>& should_stop) {
    const ArchiveKind& kind = *file.kind;
    Names names = {kind.time};
    for (const ColumnSource& source : kind.columns) names.push_back(source.name);
    const auto parse_time = kind.is_daily ? parse_date_time : parse_count;
    return each_record(file, names, should_stop, [&](const Names& fields) -> Status {
        const auto time = read_field(file, names[0], fields[0], parse_time);
        if (!time) return std::unexpected(time.error());
        for (std::size_t i = 1; i < fields.size(); ++i) {
            if (fields[i].empty()) continue;
            const auto real = read_field(file, names[i], fields[i], parse_real);
            if (!real) return std::unexpected(real.error());
            fold.add(*time, kind.columns.begin()[i - 1].column, *real);
        }
        return {};
    });
}

}  // namespace

std::span<const ArchiveKind> archive_kinds() { return kKinds; }

Status fold_files(std::span<const ArchiveFile> files, BarFold& fold, const std::function<bool()>& should_stop) {
    for (const auto fold_file : {fold_prices, fold_values}) {
        for (const ArchiveFile& file : files) {
            if (!file.text || (fold_file == fold_prices && !file.kind->has_prices)) continue;
            if (Status folded = fold_file(file, fold, should_stop); !folded) return folded;
        }
    }
    return {};
}

}  // namespace torvex
