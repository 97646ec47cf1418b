#include "sources/answers.h"

#include <algorithm>
#include <limits>

#include "base/numbers.h"
#include "sources/series.h"

namespace torvex {
namespace {

// A JSON number, or a text that `parse` takes.
template <class T>
Result<T> read_number(const Json& value, std::string_view what, std::string_view name,
                      Result<T> (*parse)(std::string_view)) {
    if (const std::string* text = value.text()) {
        Result<T> number = parse(*text);
        if (number) return number;
        return refuse_decoding(fill("{}`{}` = {}: {}", what, name, in_quotes(*text), number.error().text()));
    }
    T number{};
    if (load(value, number)) return number;
    if (value.real() || value.unsigned_integer())
        return refuse_decoding(fill("{}`{}` is not an integer", what, name));
    return refuse_decoding(fill("{}`{}` has unexpected JSON type: {}", what, name, value.write()));
}

}  // namespace

std::unexpected<Refusal> refuse_decoding(std::string_view reason) {
    return refuse(fill("decode: {}", http::beginning_of(reason)));
}

std::unexpected<Refusal> refuse_interval(Frequency interval) {
    static constexpr std::string_view units[] = {"Minute", "Hour", "Day", "Week", "Month"};
    return refuse(
        fill("unsupported interval: {}({})", units[static_cast<std::size_t>(interval.unit)], interval.count));
}

std::unexpected<Refusal> refuse_symbol(std::string_view reason) {
    return refuse(fill("unknown symbol: {}", http::beginning_of(reason)));
}

std::unexpected<Refusal> refuse_rate(std::uint64_t milliseconds_to_wait) {
    return refuse(fill("rate limited (retry after {}ms)", milliseconds_to_wait));
}

std::unexpected<Refusal> refuse_status(int status, std::string_view body) {
    return refuse(fill("http {}: {}", status, http::beginning_of(body)));
}

std::unexpected<Refusal> refuse_rate_of(const http::Response& response) {
    constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
    const auto seconds = parse_integer<std::uint64_t>(response.header("retry-after").value_or(""));
    if (!seconds) return refuse_rate();  // it can also be a date
    return refuse_rate(*seconds > most / 1000 ? most : *seconds * 1000);
}

std::unexpected<Refusal> refuse_response(const http::Response& response) {
    return response.status == 429 ? refuse_rate_of(response) : refuse_status(response.status, response.body);
}

Status check_answer(const Result<http::Response>& answer, std::string_view name, RefuseResponse refuse) {
    if (!answer) return std::unexpected(answer.error());
    if (!answer->is_success()) return refuse(*answer);
    if (!answer->broken.empty()) return refuse_decoding(fill("{}: {}", name, answer->broken));
    return {};
}

bool tells_error(const Json& document) {
    const Json& error = document["error"];
    return error.text() || error.object() || !document["status"]["error_code"].is_null();
}

std::unexpected<Refusal> refuse_document(std::string_view name, const http::Response& response) {
    return refuse_decoding(fill("{}: error decoding response body for url ({})", name, response.url));
}

Result<std::span<const Json>> read_row(const Json& row, std::string_view what, std::size_t least) {
    const Json::List* elements = row.list();
    if (!elements) return refuse_decoding(fill("{} is not a JSON array", what));
    if (elements->size() >= least) return *elements;
    return refuse_decoding(fill("{} row has {} fields, expected at least {}", what, elements->size(), least));
}

Result<double> read_real(const Json& value, std::string_view what, std::string_view name) {
    return read_number(value, what, name, parse_real);
}
Result<std::int64_t> read_time(const Json& value, std::string_view what, std::string_view name) {
    return read_number(value, what, name, parse_integer<std::int64_t>);
}

Result<Candle> read_candle(std::span<const Json> values, std::string_view what) {
    static constexpr std::string_view names[] = {"open", "high", "low", "close", "volume"};
    const auto reals = read_reals(values, what, names);
    if (!reals) return std::unexpected(reals.error());
    const auto [open, high, low, close, volume] = *reals;
    return Candle{open, high, low, close, volume};
}

double real_or_missing(std::span<const Json> row, std::size_t position) {
    return position < row.size() ? read_real(row[position], "", "").value_or(kMissing) : kMissing;
}

Result<std::string> find_word(std::span<const Cadence> served, Frequency interval) {
    const auto found = std::ranges::find(served, interval.as_token(), &Cadence::interval);
    if (found == served.end()) return refuse_interval(interval);
    return std::string(found->word);
}

}  // namespace torvex
