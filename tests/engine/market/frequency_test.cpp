#include "market/frequency.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

namespace torvex {
namespace {

TEST(Frequency, ReadsTokens) {
    const struct {
        const char *text, *token_or_refusal;
    } rows[] = {
        {" 4h\u00A0", "4h"},
        {"+4h", "4h"},
        {"004h", "4h"},
        {"4294967295M", "4294967295M"},
        {"", "``: expected `N<unit>` (unit m/h/d/w/M)"},
        {" 15 ", "`15`: expected `N<unit>` (unit m/h/d/w/M)"},
        {"h", "`h`: `` is not a positive integer multiplier"},
        {"-1h", "`-1h`: `-1` is not a positive integer multiplier"},
        {"1.5h", "`1.5h`: `1.5` is not a positive integer multiplier"},
        {"1 h", "`1 h`: `1 ` is not a positive integer multiplier"},
        {"++1h", "`++1h`: `++1` is not a positive integer multiplier"},
        {"4294967296m", "`4294967296m`: `4294967296` is not a positive integer multiplier"},
        {"0x", "`0x`: multiplier must be > 0"},
        {"1H", "`1H`: unknown unit `H`, expected one of m/h/d/w/M"},
        {"1mo", "`1mo`: unknown unit `mo`, expected one of m/h/d/w/M"},
        {"1é", "`1é`: unknown unit `é`, expected one of m/h/d/w/M"},
    };
    for (const auto& row : rows) {
        const auto frequency = Frequency::from_str(row.text);
        EXPECT_EQ(frequency ? frequency->as_token() : frequency.error().text(), row.token_or_refusal);
    }
}

TEST(Frequency, IsOrderedByDurationAndThenByUnit) {
    std::vector<Frequency> frequencies;
    for (const char* token : {"1h", "1d", "60m", "1w", "1M", "30d", "120m"}) {
        frequencies.push_back(*Frequency::from_str(token));
    }
    std::ranges::sort(frequencies);
    std::string tokens;
    for (const Frequency& frequency : frequencies) tokens += frequency.as_token() + " ";
    EXPECT_EQ(tokens, "60m 1h 120m 1d 1w 30d 1M ");
    EXPECT_NE(*Frequency::from_str("60m"), *Frequency::from_str("1h"));
}

}  // namespace
}  // namespace torvex
