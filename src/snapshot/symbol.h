// The two keys of a snapshot's entries: which asset, and which of its series.
#pragma once

#include <functional>
#include <string_view>

#include "market/frequency.h"
#include "market/shared_text.h"

namespace torvex {

// A hash that is the same in every process and quick on short texts. One step mixes a word into the state.
constexpr std::uint64_t fx_step(std::uint64_t state, std::uint64_t word) {
    return ((state << 5 | state >> 59) ^ word) * 0x517cc1b727220a95;
}
std::uint64_t fx_hash(std::string_view bytes);

// An asset's name. Its hash is computed once, so that different symbols differ without a look at the text.
class Symbol {
public:
    explicit Symbol(std::string_view text) : text_(std::string(text)), hash_(fx_hash(text)) {}

    const std::string& str() const { return text_.str(); }
    std::uint64_t hash() const { return hash_; }
    bool is_same_object(const Symbol& other) const { return text_.is_same_object(other.text_); }

    friend bool operator==(const Symbol& left, const Symbol& right) {
        return left.hash_ == right.hash_ && left.text_ == right.text_;
    }
    friend std::strong_ordering operator<=>(const Symbol& left, const Symbol& right) {
        return left.str() <=> right.str();
    }

private:
    SharedText text_;
    std::uint64_t hash_;
};

// The series an entry came from: the token of a frequency ("1h") or the name of a bar builder ("dollar-1e6").
class StreamId {
public:
    explicit StreamId(std::string text) : text_(std::move(text)) {}
    explicit StreamId(Frequency frequency) : StreamId(frequency.as_token()) {}

    const std::string& str() const { return text_.str(); }
    bool operator==(const StreamId&) const = default;

private:
    SharedText text_;
};

}  // namespace torvex

template <>
struct std::hash<torvex::Symbol> {
    std::size_t operator()(const torvex::Symbol& symbol) const noexcept {
        return torvex::fx_step(symbol.hash(), 0xff);
    }
};
