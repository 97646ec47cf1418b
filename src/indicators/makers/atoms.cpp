#include "indicators/change.h"
#include "indicators/makers.h"
#include "runtime/leaves/get.h"
#include "runtime/piped.h"

namespace torvex::make {

OperatorOf<Candle(Atom)> current() { return make_operator(CurrentBar()); }
OperatorOf<double(Atom)> field(BarField field) { return make_operator(Field{field}); }

OperatorOf<Timestamp(Atom)> time() { return make_operator(CurrentTime()); }
OperatorOf<double(Atom)> calendar(CalendarField field) { return make_operator(Calendar{field}); }
OperatorOf<bool(Atom)> rollover(CalendarField field) { return piped(calendar(field), changed()); }
OperatorOf<bool(Atom)> is_weekday() { return make_operator(IsWeekday()); }
OperatorOf<bool(Atom)> is_weekend() { return make_operator(IsWeekend()); }

ColumnReader column(SchemaPtr schema, std::size_t index) {
    switch (schema->columns().at(index).type) {
        case OverlayType::Real:
            return make_operator(GetReal{std::move(schema), index});
        case OverlayType::Bool:
            return make_operator(GetBool{std::move(schema), index});
        default:
            return make_operator(GetStr{std::move(schema), index});
    }
}

}  // namespace torvex::make
