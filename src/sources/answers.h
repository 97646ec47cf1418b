// How answers of providers are read: their documents, the numbers and times in them, and what a refusal means.
// Refusals carry the whole text that a user sees.
#pragma once

#include <algorithm>
#include <span>

#include "base/records.h"
#include "http/message.h"
#include "market/candle.h"
#include "market/frequency.h"

namespace torvex {

// --- refusals ---------------------------------------------------------------------------------------------

std::unexpected<Refusal> refuse_decoding(std::string_view reason);
std::unexpected<Refusal> refuse_interval(Frequency interval);
std::unexpected<Refusal> refuse_symbol(std::string_view reason);
std::unexpected<Refusal> refuse_rate(std::uint64_t milliseconds_to_wait = 0);
std::unexpected<Refusal> refuse_status(int status, std::string_view body);

// What a response means whose status is no success. Some providers say more in theirs: they have a function of
// their own, and leave the rest to this one.
std::unexpected<Refusal> refuse_response(const http::Response& response);
std::unexpected<Refusal> refuse_rate_of(const http::Response& response);
using RefuseResponse = std::unexpected<Refusal> (*)(const http::Response&);

// --- documents --------------------------------------------------------------------------------------------

// What the body holds, if it is JSON of that form.
template <class T>
std::optional<T> read_body(const http::Response& response) {
    T value{};
    const Result<Json> json = parse_json(response.body);
    return json && load(*json, value) ? std::optional(std::move(value)) : std::nullopt;
}

// Whether a document has come. `name` names it in refusals.
Status check_answer(const Result<http::Response>& answer, std::string_view name, RefuseResponse refuse);
// Whether a provider tells an error in place of its document, as some do in a success.
bool tells_error(const Json& document);
std::unexpected<Refusal> refuse_document(std::string_view name, const http::Response& response);

template <class T>
Result<T> read_document(const Result<http::Response>& answer, std::string_view name,
                        RefuseResponse refuse = refuse_response) {
    if (const Status came = check_answer(answer, name, refuse); !came) return std::unexpected(came.error());
    const Result<Json> json = parse_json(answer->body);
    if (json && tells_error(*json)) return refuse(*answer);
    T document{};
    if (!json || !load(*json, document)) return refuse_document(name, *answer);
    return document;
}

// The symbols of a listing, sorted: each of its entries tells its own, or null if that is not traded.
template <class Entry>
std::vector<std::string> traded_symbols(const std::vector<Entry>& entries) {
    std::vector<std::string> symbols;
    for (const Entry& entry : entries) {
        if (const std::string* symbol = entry.traded_symbol()) symbols.push_back(*symbol);
    }
    std::ranges::sort(symbols);
    return symbols;
}

// --- rows -------------------------------------------------------------------------------------------------

// The elements of a row that has at least so many. `what` names the row in a refusal.
Result<std::span<const Json>> read_row(const Json& row, std::string_view what, std::size_t least);

// A number, or the text of one. In a refusal the value is called `what` and then its name: "candle `open`".
Result<double> read_real(const Json& value, std::string_view what, std::string_view name);
Result<std::int64_t> read_time(const Json& value, std::string_view what, std::string_view name);

// Several numbers that lie one after another.
template <std::size_t count>
Result<std::array<double, count>> read_reals(std::span<const Json> values, std::string_view what,
                                             const std::string_view (&names)[count]) {
    std::array<double, count> reals;
    for (std::size_t i = 0; i < count; ++i) {
        const Result<double> real = read_real(values[i], what, names[i]);
        if (!real) return std::unexpected(real.error());
        reals[i] = *real;
    }
    return reals;
}

// The prices and the volume of a bar, in the order of Candle.
Result<Candle> read_candle(std::span<const Json> values, std::string_view what);

// For values that a row can do without.
double real_or_missing(std::span<const Json> row, std::size_t position);

// --- cadences ---------------------------------------------------------------------------------------------

// A cadence that a provider serves, and its own word for it.
struct Cadence {
    std::string_view interval, word;
};
Result<std::string> find_word(std::span<const Cadence> served, Frequency interval);

}  // namespace torvex
