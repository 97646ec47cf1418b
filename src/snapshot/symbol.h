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

// An asset's name. There is one text for each name in a process, which stays for good: copying a symbol counts
// nothing that several threads would write to, and equal symbols are known without a look at their texts.
class Symbol {
public:
    explicit Symbol(std::string_view text) : name_(&name_of(text)) {}

    const std::string& str() const { return name_->first; }
    std::uint64_t hash() const { return name_->second; }

    bool operator==(const Symbol&) const = default;
    friend std::strong_ordering operator<=>(const Symbol& left, const Symbol& right) {
        return left == right ? std::strong_ordering::equal : left.str() <=> right.str();
    }

private:
    using Name = std::pair<const std::string, std::uint64_t>;  // with its hash
    static const Name& name_of(std::string_view text);

    const Name* name_;
};

// A hash for the tables of one process: the place of the name, which nobody has to read for it.
struct SymbolPlace {
    std::size_t operator()(const Symbol& symbol) const noexcept {
        return reinterpret_cast<std::size_t>(&symbol.str());
    }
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
