/*
 * Describes a document as a blueprint, whose build function refers to the document and must not
 * outlive it.
 */
#include "evaluation/blueprint.h"

namespace torvex {

Blueprint blueprint_of(const StrategyDocument& document) {
    return {.word = "document",
            .kind = document.kind(),
            .trades = document.trades(),
            .build = [&](const ColumnsPtr& columns, double equity) { return document.build(columns, equity); }};
}

}  // namespace torvex
