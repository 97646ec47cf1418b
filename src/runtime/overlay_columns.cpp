#include "runtime/overlay_columns.h"

#include "base/text.h"
#include "runtime/component.h"

namespace torvex {
namespace {

std::optional<OverlayType> overlay_type(PayloadType type) {
    switch (type) {
        case PayloadType::Real:
            return OverlayType::Real;
        case PayloadType::Bool:
            return OverlayType::Bool;
        case PayloadType::Str:
            return OverlayType::Str;
        default:
            return std::nullopt;
    }
}

OverlayCell cell_of(const std::optional<PayloadValue>& value) {
    if (!value) return {};
    if (const auto* real = std::get_if<double>(&*value)) return *real;
    if (const auto* boolean = std::get_if<bool>(&*value)) return *boolean;
    return std::get<SharedText>(*value);
}

}  // namespace

Result<OverlayColumns> OverlayColumns::prepare(const Schema& input, std::vector<Column> columns) {
    SchemaBuilder schema;
    for (const Schema::Column& column : input.columns()) schema.add_typed(column.key, column.type);
    for (const auto& [name, indicator] : columns) {
        const auto type = overlay_type(indicator.output_type());
        if (!type) {
            return refuse(fill("overlay column {} produces {}, not a scalar (Real / Bool / Str) column",
                               in_quotes(name), type_name(indicator.output_type())));
        }
        if (input.index_of(name)) {
            return refuse(
                fill("overlay column {} collides with an existing overlay column already on the input series",
                     in_quotes(name)));
        }
        const std::size_t before = schema.size();
        schema.add_typed(name, *type);
        if (schema.size() == before)
            return refuse(fill("overlay column {} is defined more than once", in_quotes(name)));
    }
    OverlayColumns prepared;
    prepared.schema_ = std::move(schema).finish();
    prepared.inputs_ = input.size();
    prepared.columns_ = std::move(columns);
    return prepared;
}

OverlayColumns OverlayColumns::for_one_series(std::vector<Column> columns) const {
    RunCells cells;
    for (Column& column : columns) column.indicator.join_run(cells);
    OverlayColumns overlays;
    overlays.schema_ = schema_;
    overlays.inputs_ = inputs_;
    overlays.columns_ = std::move(columns);
    return overlays;
}

Atom OverlayColumns::extend(const Atom& atom, const Snapshot& snapshot) {
    std::vector<OverlayCell> cells;
    cells.reserve(schema_->size());
    if (atom.overlays) cells = atom.overlays->values();
    cells.resize(inputs_);
    for (Column& column : columns_) {
        const bool reads_snapshots = column.indicator.input_type() == PayloadType::Snapshot;
        cells.push_back(cell_of(column.indicator.update(reads_snapshots ? PayloadValue(snapshot) : atom)));
    }
    return {atom.candle, OverlayInfo(schema_, std::move(cells)), atom.time};
}

}  // namespace torvex
