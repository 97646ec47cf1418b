#include "runtime/adapter.h"

#include "base/text.h"

namespace torvex {
namespace {

PayloadValue converted(PayloadValue value, PayloadType wanted) {
    const PayloadType given = type_of(value);
    if (given == wanted) return value;
    if (given == PayloadType::Candle) value = Atom{std::get<Candle>(value), {}, {}};
    if (wanted == PayloadType::Snapshot && type_of(value) == PayloadType::Atom) {
        value = Snapshot::of_atom(std::get<Atom>(std::move(value)));
    }
    if (type_of(value) == wanted) return value;
    throw InvariantFailure(
        fill("PayloadIndicator input type mismatch: expected {}, got {}", type_name(wanted), type_name(given)));
}

template <class T>
std::optional<PayloadValue> payload(const Maybe<T>& value) {
    if (!value) return {};
    return PayloadValue(std::in_place_type<T>, *value);
}

}  // namespace

Adapter::Adapter(AnyChain chain)
    : Adapter(std::move(chain).take([](auto typed) { return Adapter(std::move(typed)); })) {}

PayloadType Adapter::input_type() const {
    return std::visit([]<class In, class Out>(const Chain<In, Out>&) { return payload_type<In>; }, chain_);
}
PayloadType Adapter::output_type() const {
    return std::visit([]<class In, class Out>(const Chain<In, Out>&) { return payload_type<Out>; }, chain_);
}

std::optional<PayloadValue> Adapter::update(PayloadValue input) {
    input_ = converted(std::move(input), input_type());
    return std::visit([&]<class In, class Out>(
                          Chain<In, Out>& chain) { return payload<Out>(chain->update(std::get<In>(input_))); },
                      chain_);
}
std::optional<PayloadValue> Adapter::value() const {
    return std::visit(
        []<class In, class Out>(const Chain<In, Out>& chain) { return payload<Out>(chain->value()); }, chain_);
}

void Adapter::join_run(RunCells& cells) {
    std::visit([&](auto& chain) { chain->join_run(cells); }, chain_);
}
Readiness Adapter::readiness() const {
    return std::visit([](const auto& chain) { return chain->readiness(); }, chain_);
}
void Adapter::reset() {
    std::visit([](auto& chain) { chain->reset(); }, chain_);
}
Json Adapter::save_state() const {
    return std::visit([](const auto& chain) { return chain->save_state(); }, chain_);
}
Status Adapter::load_state(const Json& saved) {
    return std::visit([&](auto& chain) { return chain->load_state(saved); }, chain_);
}

}  // namespace torvex
