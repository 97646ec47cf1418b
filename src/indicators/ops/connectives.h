// The connectives of boolean chains, and the equality of two chains of texts.
#pragma once

#include "indicators/ops/pointwise.h"
#include "market/shared_text.h"

namespace torvex {

struct AndOp : Pointwise<bool(bool, bool)> {
    bool push(bool left, bool right) const { return left && right; }
};

struct OrOp : Pointwise<bool(bool, bool)> {
    bool push(bool left, bool right) const { return left || right; }
};

struct XorOp : Pointwise<bool(bool, bool)> {
    bool push(bool left, bool right) const { return left != right; }
};

// Unlike the connectives it saves its value, and reports a warm-up of at least one bar.
struct Not {
    using Step = bool(bool);
    static constexpr std::array sources{"inner"};

    bool push(bool signal) const { return !signal; }
};

struct StrEqOp : Pointwise<bool(SharedText, SharedText)> {
    bool push(const SharedText& left, const SharedText& right) const { return left == right; }
};

struct StrNeOp : Pointwise<bool(SharedText, SharedText)> {
    bool push(const SharedText& left, const SharedText& right) const { return !(left == right); }
};

}  // namespace torvex
