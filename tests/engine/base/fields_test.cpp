#include "base/fields.h"

#include <gtest/gtest.h>

namespace torvex {
namespace {

struct Leg {
    double trigger;
    std::optional<double> size;
    std::optional<double> note;

    static constexpr const char* name = "struct Leg";
    static constexpr auto fields() {
        return std::tuple{state("trigger", &Leg::trigger), state("size", &Leg::size),
                          defaulted("note", &Leg::note)};
    }
};

TEST(Record, ReadsAnObjectOrAListAndNamesTheFirstFault) {
    const struct {
        const char* saved;
        const char* outcome;
    } rows[] = {
        {R"({"trigger": 1, "size": 2, "other": []})", "1 2"},
        {R"({"trigger": 1.5})", "1.5 none"},
        {"[1, 2, 3]", "1 2"},
        {"[1, 2]", "1 2"},
        {"[1]", "invalid length 1, expected struct Leg with 3 elements"},
        {"[1, 2, 3, 4]", "invalid length 4, expected fewer elements in array"},
        {"[null, 2, 3, 4]", "invalid type: null, expected f64"},
        {R"({"size": 2})", "missing field `trigger`"},
        {R"({"size": true})", "invalid type: boolean `true`, expected f64"},
        {R"({"size": true, "trigger": "x"})", "invalid type: boolean `true`, expected f64"},
        {"3.0", "invalid type: floating point `3.0`, expected struct Leg"},
    };
    for (const auto& row : rows) {
        Leg leg{7, 7, 7};
        const Status status = load(*parse_json(row.saved), leg);
        const std::string read = fill("{} {}", leg.trigger, leg.size ? plain(*leg.size) : "none");
        EXPECT_EQ(status ? read : status.error().text(), row.outcome) << row.saved;
        EXPECT_TRUE(status || read == "7 7") << "a refused record changed " << row.saved;
    }
}

}  // namespace
}  // namespace torvex
