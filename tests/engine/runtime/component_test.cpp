#include "runtime/component.h"

#include <thread>

#include "every_indicator.h"

namespace torvex {
namespace {

// Its first line counts the steps and its second sums what it was fed, so a bar that is seen twice or not at
// all shows in both.
struct Tally {
    using Step = Lines(double);
    static constexpr std::array lines{"count", "sum"};
    double count = 0.0, sum = 0.0;

    Maybe<Lines> push(double x) { return Lines(++count, sum += x); }
    static constexpr auto fields() {
        return std::tuple{state("steps", &Tally::count), state("total", &Tally::sum)};
    }
};

struct Join {
    using Step = double(double, double);
    double push(double count, double sum) { return 1000.0 * count + sum; }
};

using Reals = Chain<double, double>;

std::shared_ptr<SharedCell<double>> tally() {
    return std::make_shared<SharedCell<double>>(over(Tally(), Reals(Identity<double>())));
}
Reals line(const std::shared_ptr<SharedCell<double>>& cell, std::size_t line) {
    return SharedComponent<double>(cell, line);
}

std::vector<double> run(const Reals& chain, std::vector<double> inputs) {
    std::vector<double> outputs(inputs.size());
    update_slice_flat(*chain, std::span<const double>(inputs), outputs.data());
    return outputs;
}

TEST(Component, ReadsOneLineOfAMultiOfItsOwn) {
    const Reals sum = over(Component{1}, over(Tally(), Reals(Identity<double>())));
    EXPECT_EQ(run(sum, {1, 2, 3}), (std::vector<double>{1, 3, 6}));
    EXPECT_EQ(sum->save_state().write(),
              R"({"source":{"count":3.0,"source":null,"steps":3.0,"sum":6.0,"total":6.0},"value":6.0})");
}

TEST(SharedLines, StepTheirMultiOnceABar) {
    const auto cell = tally();
    const Reals joined = over(Join(), line(cell, 0), line(cell, 1));
    EXPECT_EQ(run(joined, {1, 2, 3}), (std::vector<double>{1001, 2003, 3006}));
    EXPECT_EQ(*joined->update(4.0), 4010.0);
    EXPECT_EQ(cell->generation, 4u);

    // In a chain above that would otherwise step in slices, too.
    const Reals above = over(Join(), joined, line(cell, 0));
    above->reset();
    EXPECT_EQ(run(above, {1, 2}), (std::vector<double>{1001001, 2003002}));
}

TEST(SharedLines, MeetNoOtherRun) {
    const auto cell = tally();
    const Reals joined = over(Join(), line(cell, 0), line(cell, 1)), extra = line(cell, 0);
    line(cell, 0)->update(10.0);  // one line alone moves the shared multi on

    const auto start = [&] {
        RunCells cells;
        std::pair run(joined, extra);
        run.first->join_run(cells);
        run.second->join_run(cells);
        return run;
    };
    const auto first = start(), second = start();
    for (const auto& run : {first, second}) {
        EXPECT_EQ(*run.first->update(1.0), 2011.0);
        EXPECT_EQ(*run.second->update(1.0), 2.0);
        EXPECT_EQ(*run.first->update(1.0), 3012.0);
    }
    EXPECT_EQ(cell->generation, 1u);
}

TEST(SharedLines, ContinueFromTheirSavedState) {
    const auto build = [] {
        const auto cell = tally();
        return over(Join(), line(cell, 0), line(cell, 1));
    };
    const Reals whole = build(), resumed = build();
    run(whole, {1, 2, 3});
    ASSERT_TRUE(resumed->load_state(*parse_json(whole->save_state().write())));
    EXPECT_EQ(run(resumed, {4, 5}), run(whole, {4, 5}));

    // The lines of older states saved nothing.
    EXPECT_TRUE(build()->load_state(*parse_json(R"({"lhs":null,"rhs":null,"value":null})")));
    EXPECT_EQ(build()->load_state(*parse_json(R"({"lhs":{}})")).error().text(),
              "field `lhs` > field `source` > expected a state object, got null");
}

TEST(SharedLines, StayWholeWhenThreadsDriveThem) {
    const auto cell = tally();
    {
        std::vector<std::jthread> threads;
        for (std::size_t thread = 0; thread < 4; ++thread) {
            threads.emplace_back([own = line(cell, 0)] {
                for (int i = 0; i < 10'000; ++i) own->update(1.0);
            });
        }
    }
    const double count = *line(cell, 0)->update(1.0);
    EXPECT_EQ(count, static_cast<double>(cell->generation));
}

}  // namespace
}  // namespace torvex
