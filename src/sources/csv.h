// The records of a CSV text: fields between commas, as they stand or between double quotes.
#pragma once

#include <deque>
#include <span>
#include <vector>

#include "base/error.h"

namespace torvex {

class CsvReader {
public:
    explicit CsvReader(std::string_view text) : rest_(text) {}

    // The next record, which lies there until the one after it is read; without fields after the last. All must
    // have as many as the first.
    Result<std::span<const std::string_view>> next();

private:
    std::string_view rest_;
    std::vector<std::string_view> fields_;
    std::deque<std::string> unquoted_;  // fields that are not in the text as they are
    std::size_t records_ = 0, width_ = 0;
};

}  // namespace torvex
