// What a caller may not have meant by how series lie beside each other: a row of bars is one moment for whoever trades, and
// what is put into it at another time is known too early, or counts too often.
#pragma once

#include "evaluation/bar_doubts.h"

namespace torvex {

// Tells the first of each fault, after one look at all bars.
Doubts doubts_about_rows(std::span<const Snapshot> bars);

}  // namespace torvex
