// What the families of tags have in common.
#pragma once

#include "spec/language/tag.h"

namespace torvex {

// With `always` the type in the middle is what counts, and the text at the end only describes it:
// `kReal` is described as "scalar".
inline constexpr Yields kReal{Yields::always, PayloadType::Real, "scalar"},
    kBool{Yields::always, PayloadType::Bool, "bool"}, kAtom{Yields::always, PayloadType::Atom, "atom"},
    kCandle{Yields::always, PayloadType::Candle, "candle"}, kTime{Yields::always, PayloadType::Time, "time"};

// What is described less exactly than it is: a latch and a choice give reals, and an expression over built bars
// gives what it gives over any.
inline constexpr Yields kChosen{Yields::always, PayloadType::Real, "any"},
    kBuiltBars{Yields::passed_on, {}, "scalar"}, kPassedOn{Yields::passed_on, {}, "any"},
    kLiteral{Yields::literal, {}, "any"}, kColumn{Yields::when_built, {}, "any"},
    kBook{Yields::when_built, {}, "book"};

// There is no default, so a row with this field can't be written without a period.
inline constexpr WrittenField kPeriod{"period", FieldType::positive_uint, Omitted::required,
                                      "Lookback window, in bars."};
// The default is itself an expression in the document's spelling, and the slot asks for a real,
// which a bare `!pick` of a whole bar is not.
inline constexpr WrittenField kSeries{"source", FieldType::node, "!close",
                                      "Series to read; defaults to the bar's `!close` when omitted.",
                                      Slot::real};
// Left out, this stays absent instead of getting a default expression, so the builder sees a null
// node and chooses the series from its context.
inline constexpr WrittenField kOtherSeries{
    "source", FieldType::node, Omitted::absent,
    "Optional cross-asset source (e.g. `!pick { symbol: … }`); defaults to the strategy's own series.",
    Slot::atom};
inline constexpr WrittenField kBars{"source", FieldType::node, "!current",
                                    "Bar source — the whole candle; defaults to the current bar when omitted.",
                                    Slot::candle};
// Both operands have the same type and slot, so only their order in a row tells them apart: the
// left has to be listed first, or an operator such as a difference would come out reversed.
inline constexpr WrittenField kLeft{"lhs", FieldType::node, Omitted::required, "Left-hand operand.",
                                    Slot::real};
inline constexpr WrittenField kRight{"rhs", FieldType::node, Omitted::required, "Right-hand operand.",
                                     Slot::real};
inline constexpr WrittenField kPeriodOf14{"period", FieldType::positive_uint, 14u,
                                          "Lookback window, in bars; defaults to `14`."};
// This differs from `kPeriodOf14` in its description alone; the default is 14 in both.
inline constexpr WrittenField kWilderPeriod{"period", FieldType::positive_uint, 14u,
                                            "Lookback window, in bars; defaults to Wilder's `14`."};

}  // namespace torvex
