#include "wallet/paper/working_orders.h"

namespace torvex {
namespace {

constexpr std::string_view kPending[] = {"Target", "Sized"};

template <class Order>
Json save_values(const Order& order) {
    Json::List values;
    each_saved(order, [&](const char*, Json saved) { values.push_back(std::move(saved)); });
    return values;
}

template <class Order>
Status load_values(const Variant& variant, Pending& pending) {
    if (!variant.content) return refuse_bare_name("tuple variant");
    const Json::List* values = variant.content->list();
    if (!values) return refuse(invalid_type(*variant.content, "tuple variant"));
    if (values->empty()) return refuse(invalid_type(Json(), Order::name));
    Order order{};
    Status status = load_list(*values, order);
    if (status) pending = order;
    return status;
}

Reached sets_off_stop(bool is_long) { return is_long ? Reached::falling : Reached::rising; }
Reached sets_off_take_profit(bool is_long) { return sets_off_stop(!is_long); }

}  // namespace

Json Pending::save() const {
    return Json::Object{{std::string(kPending[index()]),
                         std::visit([](const auto& order) { return save_values(order); }, *this)}};
}

Status Pending::load(const Json& saved) {
    const Result<Variant> variant = load_variant(saved, kPending);
    if (!variant) return std::unexpected(variant.error());
    return variant->index == 0 ? load_values<TargetOrder>(*variant, *this)
                               : load_values<SizedOrder>(*variant, *this);
}

std::optional<double> price_at_level(double level, Reached reached, const Candle& bar) {
    if (reached == Reached::falling) {
        if (!(bar.low <= level + touch(level))) return std::nullopt;
        return std::fmin(level, bar.open);
    }
    if (!(bar.high >= level - touch(level))) return std::nullopt;
    return std::fmax(level, bar.open);
}

std::optional<Protective::Fired> Protective::fired(const Candle& bar, const Guarded& guarded) const {
    const auto fire = [&](const std::optional<ProtectiveOrder>& leg, OrderKind kind, double position,
                          auto sets_off) {
        if (!leg || is_flat(position)) return std::optional<Fired>();
        const auto price = price_at_level(leg->trigger, sets_off(position > 0.0), bar);
        return price ? std::optional(Fired{*leg, kind, *price, position}) : std::nullopt;
    };
    const auto first = fire(stop, OrderKind::stop, guarded.by_stop, sets_off_stop);
    if (first) return first;
    return fire(take_profit, OrderKind::take_profit, guarded.by_take_profit, sets_off_take_profit);
}

std::optional<Protective::Fired> fired(const GuardedPart& part, const Candle& bar) {
    const auto leg = [](double level) { return ProtectiveOrder{level, Size::position_fraction(1.0), {}, {}}; };
    return Protective{part.stop.transform(leg), part.take_profit.transform(leg)}.fired(
        bar, {part.units, part.units});
}

void Protective::keep_after(OrderId order, const Guarded& before, const Guarded& after, double close_before) {
    const Candle last{close_before, close_before, close_before, close_before, 0.0};
    const auto is_over = [&](const ProtectiveOrder& leg, double was, double is, auto sets_off) {
        if (is_flat(was)) return false;
        if (is_flat(is)) return true;
        const bool has_turned = was * is < 0.0;
        return has_turned && (leg.id < order || price_at_level(leg.trigger, sets_off(is > 0.0), last));
    };
    if (stop && is_over(*stop, before.by_stop, after.by_stop, sets_off_stop)) stop.reset();
    if (take_profit &&
        is_over(*take_profit, before.by_take_profit, after.by_take_profit, sets_off_take_profit)) {
        take_profit.reset();
    }
}

}  // namespace torvex
