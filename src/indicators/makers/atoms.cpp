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
    return std::visit([](auto reader) -> ColumnReader { return make_operator(std::move(reader)); },
                      reader_of(column));
}

}  // namespace torvex::make
