/*
 * Gathers the tables of the tag families into one list and finds a tag in it by name. Both the
 * list and the index over it are built on first use and kept for the whole run. They hold pointers
 * into the families' tables, so those tables have to outlive them.
 */
#include "spec/language/tag.h"

#include <unordered_map>
#include <vector>

#include "spec/language/tags/families.h"

namespace torvex {

std::string_view kind_name(Kind kind) {
    static constexpr std::string_view names[] = {"source",    "indicator", "function",  "operator", "predicate",
                                                 "selection", "universe",  "weighting", "policy",   "document"};
    // The names are indexed by the enum's value, so both must keep the same order: `operation` is
    // 3 and gives "operator".
    return names[static_cast<std::size_t>(kind)];
}

std::span<const Tag* const> expression_tags() {
    static const std::vector<const Tag*> tags = [] {
        std::vector<const Tag*> tags;
        for (const auto family : {source_tags, statistic_tags, line_tags, bar_tags, sizing_tags, operator_tags,
                                  timeframe_tags, calendar_tags, condition_tags, event_tags}) {
            for (const Tag& tag : family()) tags.push_back(&tag);
        }
        return tags;
    }();
    return tags;
}

const Tag* find_expression_tag(std::string_view name) {
    static const std::unordered_map<std::string_view, const Tag*> by_name = [] {
        std::unordered_map<std::string_view, const Tag*> by_name;
        // `emplace` keeps the first entry, so of two tags with the same name the earlier in the
        // list is found.
        for (const Tag* tag : expression_tags()) by_name.emplace(tag->name, tag);
        return by_name;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

}  // namespace torvex
