#include <gtest/gtest.h>

#include "base/records.h"

namespace torvex {
namespace {

struct Counter {
    std::uint64_t period = 14;
    double base = 2.0;
    std::uint64_t seen = 0;
    std::optional<double> previous;
    std::array<double, 2> pair{};
    std::vector<std::uint64_t> steps;

    static constexpr auto fields() {
        return std::tuple{parameter("period", &Counter::period), parameter("base", &Counter::base),
                          state("seen", &Counter::seen),         state("previous", &Counter::previous),
                          gappy_state("pair", &Counter::pair),   state("steps", &Counter::steps)};
    }
};

std::string refusal_of(const Status& status) { return status ? "loaded" : status.error().text(); }

TEST(Fields, SaveLoadAndClear) {
    Counter counter{.seen = 3, .previous = 1.5, .pair = {0.5, std::nan("")}, .steps = {1, 2}};
    const Json saved = save(counter);
    EXPECT_EQ(saved.write(),
              R"({"base":2.0,"pair":[0.5,"NaN"],"period":14,"previous":1.5,"seen":3,"steps":[1,2]})");

    Counter loaded;
    EXPECT_EQ(refusal_of(load_fields(saved, loaded)), "loaded");
    EXPECT_EQ(save(loaded), saved);

    clear_fields(loaded);
    EXPECT_EQ(save(loaded), save(Counter()));
}

TEST(Fields, NameWhatCannotBeLoaded) {
    const std::string changed =
        " — resuming continues the same strategy, so the document must not have changed";
    const struct {
        const char* saved;
        std::string refusal;
    } rows[] = {
        {R"({"seen":1,"pair":[0,0],"steps":[],"unknown":1})", "loaded"},
        {R"({"seen":1,"pair":[null,"-inf"],"steps":[]})", "loaded"},
        {R"({"period":null,"seen":1,"pair":[0,0],"steps":[]})", "loaded"},
        {R"({"period":20})",
         "field `period`: state was saved with 20 but this run is configured with 14" + changed},
        {R"({"period":14.0})",
         "field `period`: state was saved with 14.0 but this run is configured with 14" + changed},
        {R"({"base":2})", "field `base`: state was saved with 2 but this run is configured with 2.0" + changed},
        {R"({"period":14})", "field `seen`: invalid type: null, expected usize"},
        {R"({"seen":"3"})", "field `seen`: invalid type: string \"3\", expected usize"},
        {R"({"seen":3.0})", "field `seen`: invalid type: floating point `3.0`, expected usize"},
        {R"({"seen":1,"previous":true})", "field `previous`: invalid type: boolean `true`, expected f64"},
        {R"({"seen":1,"pair":[1]})", "field `pair`: invalid length 1, expected a tuple of size 2"},
        {R"({"seen":1,"pair":[1,2],"steps":{}})", "field `steps`: invalid type: map, expected a sequence"},
    };
    for (const auto& row : rows) {
        Counter counter;
        EXPECT_EQ(refusal_of(load_fields(*parse_json(row.saved), counter)), row.refusal) << row.saved;
    }
}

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
