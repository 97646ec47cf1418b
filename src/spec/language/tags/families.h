// The table of tags, by family.
#pragma once

#include "spec/language/tag.h"

namespace torvex {

std::span<const Tag> source_tags();
std::span<const Tag> statistic_tags();
std::span<const Tag> line_tags();
std::span<const Tag> bar_tags();
std::span<const Tag> sizing_tags();
std::span<const Tag> operator_tags();
std::span<const Tag> timeframe_tags();
std::span<const Tag> calendar_tags();
std::span<const Tag> condition_tags();
std::span<const Tag> event_tags();

// What authors write beside expressions, and the words for schedules.
std::span<const Tag> vocabulary_tags();

}  // namespace torvex
