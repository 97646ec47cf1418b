#include "market/atom.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "failure.h"
#include "schema_of.h"

namespace torvex {
namespace {

std::string shown(Timestamp time) {
    const auto instant = time.to_datetime();
    if (!instant) return "none";
    return fill("{}-{}-{} {}:{}:{}.{}", static_cast<int>(instant->date.year()),
                static_cast<unsigned>(instant->date.month()), static_cast<unsigned>(instant->date.day()),
                instant->hour, instant->minute, instant->second, instant->millisecond);
}

TEST(Timestamp, IsADateWithinTheYearsOfFourDigits) {
    const struct {
        std::int64_t milliseconds;
        const char* date;
    } rows[] = {
        {0, "1970-1-1 0:0:0.0"},
        {-1, "1969-12-31 23:59:59.999"},
        {951782400'000, "2000-2-29 0:0:0.0"},
        {253402300799'999, "9999-12-31 23:59:59.999"},
        {253402300800'000, "none"},
        {-377705116800'000, "-9999-1-1 0:0:0.0"},
        {-377705116800'001, "none"},
        {std::numeric_limits<std::int64_t>::min(), "none"},
    };
    for (const auto& row : rows) EXPECT_EQ(shown(Timestamp{row.milliseconds}), row.date);
}

TEST(Candle, DerivesItsPricesInOneOrder) {
    const Candle bar{0.0, 0.1, 0.2, 0.3, 0.0};
    EXPECT_EQ(bar.typical(), 0.20000000000000004);
    EXPECT_EQ(bar.median(), 0.15000000000000002);
}

SchemaPtr schema() {
    return schema_of(
        {{"funding", OverlayType::Real}, {"listed", OverlayType::Bool}, {"venue", OverlayType::Str}});
}

TEST(SchemaBuilder, KeepsThePlaceAndTypeOfAColumn) {
    SchemaBuilder builder;
    EXPECT_EQ(builder.add_typed("a", OverlayType::Real), 0u);
    EXPECT_EQ(builder.add_typed("b", OverlayType::Str), 1u);
    EXPECT_EQ(builder.add_typed("a", OverlayType::Real), 0u);
    EXPECT_EQ(failure_of([&] { builder.add_typed("a", OverlayType::Bool); }),
              "assertion `left == right` failed: column \"a\" was already registered as Real; cannot "
              "re-register as Bool\n  left: Real\n right: Bool");
    EXPECT_EQ(builder.add_typed("c", OverlayType::Bool), 2u);

    const SchemaPtr finished = std::move(builder).finish();
    EXPECT_EQ(finished->index_of("c"), 2u);
    EXPECT_EQ(finished->type_of_key("b"), OverlayType::Str);
    EXPECT_FALSE(finished->index_of("d"));
    EXPECT_FALSE(finished->type_of(3));
}

TEST(Schema, IsOneForEachListOfColumns) {
    EXPECT_EQ(schema(), schema());
    EXPECT_NE(schema(), schema_of({{"listed", OverlayType::Bool},
                                   {"funding", OverlayType::Real},
                                   {"venue", OverlayType::Str}}));
}

TEST(OverlayInfo, HoldsOneFittingCellForEachColumn) {
    const OverlayInfo overlays(schema(), {0.5, std::nullopt, SharedText("x")});
    EXPECT_EQ(std::get<double>(*overlays.get_by_key("funding")), 0.5);
    EXPECT_FALSE(overlays.get_by_key("listed"));
    EXPECT_FALSE(overlays.get_by_key("basis"));
    EXPECT_FALSE(overlays.get(3));

    EXPECT_EQ(failure_of([] {
                  OverlayInfo(schema(), {0.5, true});
              }),
              "assertion `left == right` failed: overlay values length (2) must match schema length (3)\n"
              "  left: 2\n right: 3");
    EXPECT_EQ(failure_of([] {
                  OverlayInfo(schema(), {std::nullopt, 1.0, 2.0});
              }),
              "assertion `left == right` failed: overlay value at index 1 has type Real, schema declared "
              "Bool\n  left: Bool\n right: Real");
}

}  // namespace
}  // namespace torvex
