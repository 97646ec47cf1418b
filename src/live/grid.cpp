#include "live/grid.h"

#include <cmath>

#include "base/fixed.h"
#include "base/numbers.h"
#include "base/text.h"
#include "wallet/rules.h"

namespace torvex {

double InstrumentGrid::lots(double units) const {
    const double size = units / contract_value;
    if (lot_step <= 0.0) return units;
    const double lots = size / lot_step, nearest = std::round(lots);
    const double whole = std::fabs(lots - nearest) < 1e-6 ? nearest : std::floor(lots);
    return whole * lot_step * contract_value;
}

double InstrumentGrid::on_tick(double price) const {
    return tick > 0.0 ? std::round(price / tick) * tick : price;
}

bool InstrumentGrid::is_too_small(double units, double price) const {
    const double size = units / contract_value;
    return is_flat(size) || size < min_size * (1 - 1e-9) || units * price < min_cost;
}

double InstrumentGrid::least(double price) const {
    const double step = lot_step > 0.0 ? lot_step * contract_value : 1.0;
    const double units =
        std::fmax(std::fmax(min_size, lot_step) * contract_value, price > 0.0 ? min_cost / price : 0.0);
    return std::ceil(units / step - 1e-6) * step;
}

std::string InstrumentGrid::size_text(double units) const {
    return fixed(units / contract_value, lot_decimals);
}
std::string InstrumentGrid::price_text(double price) const { return fixed(price, tick_decimals); }

std::size_t decimals_of(std::string_view text) {
    const Result<double> step = parse_real(text);
    if (!step || !std::isfinite(*step)) return 0;
    const std::string digits = plain(*step);
    const std::size_t point = digits.find('.');
    return point == digits.npos ? 0 : digits.size() - point - 1;
}

std::string text_of(const Json& value) { return value.text() ? *value.text() : std::string(); }

std::optional<double> parse_num(const Json& value) {
    double number = std::nan("");
    if (const std::string* text = value.text()) {
        number = parse_real(*text).value_or(number);
    } else if (const double* real = value.real()) {
        number = *real;
    } else if (const std::uint64_t* whole = value.unsigned_integer()) {
        number = static_cast<double>(*whole);
    } else if (const std::int64_t* negative = value.negative_integer()) {
        number = static_cast<double>(*negative);
    }
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
}

std::optional<double> price_in(const Json& value) {
    const std::optional<double> price = parse_num(value);
    return price && is_price(*price) ? price : std::nullopt;
}
std::optional<double> amount_of(const Json& value) {
    return value.text() && value.text()->empty() ? std::optional(0.0) : parse_num(value);
}

}  // namespace torvex
