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

ColumnReader column(const Schema::Column& column) {
    switch (column.type) {
        case OverlayType::Real:
            return make_operator(GetReal{column.key});
        case OverlayType::Bool:
            return make_operator(GetBool{column.key});
        default:
            return make_operator(GetStr{column.key});
    }
}

}  // namespace torvex::make
