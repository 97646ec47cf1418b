// The sizes and prices that a venue takes for a symbol.
#pragma once

#include <limits>
#include <optional>
#include <string>

#include "base/json.h"

namespace torvex {

struct InstrumentGrid {
    double lot_step = 0.0, min_size = 0.0;                      // in the venue's own unit, such as contracts
    double max_size = std::numeric_limits<double>::infinity();  // of an order that trades at the market
    double min_cost = 0.0;                                      // what an order must be worth
    double tick = 0.0;
    double contract_value = 1.0;  // the units of the asset in one of the venue's
    std::size_t lot_decimals = 0, tick_decimals = 0;

    // The whole lots in an amount. One that misses a whole lot by a rounding has it.
    double lots(double units) const;
    double on_tick(double price) const;
    bool is_too_small(double units, double price) const;
    double least(double price) const;                                // the units of the smallest order
    double most() const { return lots(max_size * contract_value); }  // the units of the largest order

    bool operator==(const InstrumentGrid&) const = default;

    // As they are sent.
    std::string size_text(double units) const;
    std::string price_text(double price) const;
};

// The digits after the point that a step needs: 5 for 0.00001, however it is written.
std::size_t decimals_of(std::string_view text);

// A text that a venue has sent; empty for what is none.
std::string text_of(const Json& value);

// A number that a venue has sent, as text or not. Nothing for what is none, or not finite.
std::optional<double> parse_num(const Json& value);
// The same of a price, for which some write 0 where there is none.
std::optional<double> price_in(const Json& value);
// The same where venues write an empty text for none. Anything else that can't be read is not known.
std::optional<double> amount_of(const Json& value);

}  // namespace torvex
