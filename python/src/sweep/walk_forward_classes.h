// The Python classes of walk-forwards, over a single stream and over a panel.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sweep/walk_forward.h"

namespace torvex::python {

// One fold, in a result that lives as long as any of them. Each kind of result has a class for its folds.
struct WalkForwardFold {
    std::shared_ptr<const WalkForward> walk;
    std::size_t fold;

    const FoldResult* operator->() const { return &walk->folds[fold]; }
};
struct PanelFold : WalkForwardFold {};

struct MemberComposite {
    std::shared_ptr<const WalkForward> walk;
    std::size_t member;

    const RunReport* operator->() const { return &walk->composites[member]; }
};

struct WalkForwardResult {
    WalkForwardResult(WalkForward result, std::vector<Metric> columns);

    std::shared_ptr<const WalkForward> walk;
    std::vector<Metric> columns;
    std::vector<Ref> folds;
};
struct PanelWalkForwardResult {
    PanelWalkForwardResult(WalkForward result, std::vector<Metric> columns);

    std::shared_ptr<const WalkForward> walk;
    std::vector<Metric> columns;
    std::vector<Ref> folds, composites;
};

template <>
const ClassRow& class_row<WalkForwardFold>();
template <>
const ClassRow& class_row<PanelFold>();
template <>
const ClassRow& class_row<MemberComposite>();
template <>
const ClassRow& class_row<WalkForwardResult>();
template <>
const ClassRow& class_row<PanelWalkForwardResult>();

}  // namespace torvex::python
