#include "wallet/paper/working_orders.h"

namespace torvex {
namespace {

constexpr std::string_view kPending[] = {"Target", "Sized"};

template <class Order>
Json save_values(const Order& order) {
    Json::List values;
    (void)each_field<Order>([&](const auto& field) -> Status {
        values.push_back(save(order.*field.member));
        return {};
    });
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

std::optional<Protective::Fired> Protective::fired(bool is_long, const Candle& bar) const {
    if (stop) {
        const auto price = price_at_level(stop->trigger, sets_off_stop(is_long), bar);
        if (price) return Fired{*stop, OrderKind::stop, *price};
    }
    if (take_profit) {
        const auto price = price_at_level(take_profit->trigger, sets_off_take_profit(is_long), bar);
        if (price) return Fired{*take_profit, OrderKind::take_profit, *price};
    }
    return std::nullopt;
}

void Protective::cancel(OrderId id) {
    if (stop && stop->id == id) stop.reset();
    if (take_profit && take_profit->id == id) take_profit.reset();
}

void Protective::keep_for_new_side(bool is_long, OrderId order, double close_before) {
    const Candle before{close_before, close_before, close_before, close_before, 0.0};
    const auto is_old = [&](const Leg& leg, Reached reached) {
        return leg.id < order || price_at_level(leg.trigger, reached, before);
    };
    if (stop && is_old(*stop, sets_off_stop(is_long))) stop.reset();
    if (take_profit && is_old(*take_profit, sets_off_take_profit(is_long))) take_profit.reset();
}

}  // namespace torvex
