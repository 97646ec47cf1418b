#include "registry.h"

#include "classes/market.h"
#include "constructors/constructors.h"
#include "wallet/account_classes.h"

namespace torvex::python {
namespace {

template <class T>
constexpr RegisteredClass row() {
    return {class_row<T>, class_of<T>};
}

constexpr RegisteredClass kClasses[] = {
    row<Candle>(),    row<SchemaPtr>(), row<OpenSchema>(), row<OverlayInfo>(), row<Atom>(),
    row<Frequency>(), row<Selector>(),  row<Snapshot>(),   row<AnySource>(),   row<PaperWallet>(),
    row<Order>(),     row<Size>(),      row<CostConfig>(),
};

}  // namespace

std::span<const RegisteredClass> registered_classes() { return kClasses; }

std::span<PyMethodDef> registered_functions() {
    static PyMethodDef functions[] = {
        function<"close", "", bar_field<BarField::close>>("The close of each bar."),
        function<"identity", "", identity>("The stream of plain numbers itself."),
        function<"value", "constant", value_source>("The same number on every bar."),
        function<"sma", "source, period", sma>("Simple moving average of `source` over `period`."),
        function<"ema", "source, period", ema>("Exponential moving average of `source` over `period`."),
        function<"_rebuild_schema", "keys, types", rebuild_schema>("How pickle rebuilds a `Schema`."),
        function<"_rebuild_snapshot", "items", rebuild_snapshot>("How pickle rebuilds a `Snapshot`."),
        function<"_rebuild_size", "kind, value", rebuild_size>("How pickle rebuilds a `Size`."),
        function<"_rebuild_order", "symbol, side, units, price, kind, id, commission, requested_units",
                 rebuild_order>("How pickle rebuilds an `Order`."),
    };
    return functions;
}

}  // namespace torvex::python
