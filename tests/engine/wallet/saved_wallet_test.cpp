#include "paper.h"

namespace torvex {
namespace {

// A wallet with something in every part of its state.
PaperWallet busy_wallet() {
    PaperWallet wallet(1000);
    hold(wallet, btc, 2, 100);
    hold(wallet, eth, -1, 50);
    wallet.observe(btc, {{}, {}, Timestamp{86'400'000}});
    wallet.update(btc, bar(100, nan, 95, 101.5));
    wallet.set_position({btc, 1.5});
    wallet.set(eth, Side::sell, Size::value_fraction(0.5));
    wallet.set_stop(btc, 90, Size::position_fraction(1));
    wallet.set_limit(sol, Side::buy, Size::units(3), 19.5);
    return wallet;
}

TEST(SavedWallet, IsOneJsonObject) {
    EXPECT_EQ(
        busy_wallet().snapshot_state().write(),
        R"({"bars":{"BTC":{"close":101.5,"high":"NaN","low":95.0,"open":100.0,"volume":100.0},)"
        R"("ETH":{"close":50.0,"high":50.0,"low":50.0,"open":50.0,"volume":100.0}},)"
        R"("funds":850.0,"initial_funds":1000.0,"last_bar_time":86400000,)"
        R"("limits":{"SOL":{"id":5,"limit":19.5,"side":"Buy","size":{"Units":3.0}}},"next_id":6,)"
        R"("pending":{"BTC":{"Target":[1.5,2]},"ETH":{"Sized":["Sell",{"ValueFraction":0.5},3]}},)"
        R"("positions":{"BTC":2.0,"ETH":-1.0},)"
        R"("protective":{"BTC":{"stop":{"id":4,"size":{"PositionFraction":1.0},"trigger":90.0},"take_profit":null}}})");
}

TEST(SavedWallet, ReplacesTheAccountItIsLoadedInto) {
    const PaperWallet busy = busy_wallet(), fresh(500);
    PaperWallet wallet(7);
    ASSERT_TRUE(wallet.restore_state(busy.snapshot_state()));
    EXPECT_EQ(wallet.snapshot_state(), busy.snapshot_state());
    ASSERT_TRUE(wallet.restore_state(fresh.snapshot_state()));
    EXPECT_EQ(wallet.snapshot_state(), fresh.snapshot_state());
}

// A refusal names what is wrong, and leaves the account as it was.
TEST(SavedWallet, IsRefusedWhole) {
    const struct {
        const char* member;
        const char* value;
        const char* refusal;
    } rows[] = {
        {"funds", "null", "invalid type: null, expected f64"},
        {"funds", "100", nullptr},
        {"funds", R"("NaN")", R"(invalid type: string "NaN", expected f64)"},
        {"positions", R"({"BTC": "inf"})", R"(invalid type: string "inf", expected f64)"},
        {"unknown", "[]", nullptr},
        {"next_id", "3.0", "invalid type: floating point `3.0`, expected u64"},
        {"next_id", "-1", "invalid value: integer `-1`, expected u64"},
        {"last_bar_time", "9223372036854775808", "invalid value: integer `9223372036854775808`, expected i64"},
        {"positions", "[]", "invalid type: sequence, expected a map"},
        {"bars", R"({"": [1, 2, 3, 4]})", "invalid length 4, expected struct Candle with 5 elements"},
        {"pending", R"({"": {"Target": [1.5, 4]}})", nullptr},
        {"pending", R"({"": "Target"})", "invalid type: unit variant, expected tuple variant"},
        {"pending", R"({"": {"Target": {}}})", "invalid type: map, expected tuple variant"},
        {"pending", R"({"": {"Target": []}})", "invalid type: null, expected tuple variant Pending::Target"},
        {"pending", R"({"": {"Target": [1.5]}})",
         "invalid length 1, expected tuple variant Pending::Target with 2 elements"},
        {"pending", R"({"": {"Sized": ["Buy", {"Units": 1}, 4, 0, 0]}})",
         "invalid length 5, expected fewer elements in array"},
        {"pending", R"({"": {"Units": [1]}})", "unknown variant `Units`, expected `Target` or `Sized`"},
        {"protective", R"({"": {}})", nullptr},
        {"protective", R"({"": [null]})", "invalid length 1, expected struct Protective with 2 elements"},
        {"protective", R"({"": {"stop": {"id": 1, "size": {"Units": 1}}}})", "missing field `trigger`"},
    };
    const PaperWallet busy = busy_wallet();
    for (const auto& row : rows) {
        Json::Object state = *busy.snapshot_state().object();
        state[row.member] = *parse_json(row.value);
        PaperWallet wallet(7);
        const Json before = wallet.snapshot_state();
        const Status status = wallet.restore_state(state);
        EXPECT_EQ(status ? "" : status.error().text(), row.refusal ? fill("wallet: {}", row.refusal) : "")
            << row.value;
        EXPECT_EQ(wallet.snapshot_state() == before, row.refusal != nullptr) << row.value;
    }
}

TEST(SavedWallet, MayBeAListOfItsMembers) {
    const std::string members = R"([{}, {}, {}, {}, {}, 5, 6, 7)";
    const struct {
        std::string state, refusal;
    } rows[] = {
        {members + "]", ""},
        {members + ", 8]", ""},
        {members + ", 8, null, null, null, null, 9]",
         "wallet: invalid length 14, expected fewer elements in array"},
        {"[{}]", "wallet: invalid length 1, expected struct WalletSnapshot with 9 elements"},
        {"null", "wallet: invalid type: null, expected struct WalletSnapshot"},
        {"{}", "wallet: missing field `positions`"},
    };
    for (const auto& row : rows) {
        PaperWallet wallet(1);
        const Status status = wallet.restore_state(*parse_json(row.state));
        EXPECT_EQ(status ? "" : status.error().text(), row.refusal) << row.state;
        EXPECT_EQ(wallet.funds(), status ? 5 : 1) << row.state;
    }
}

}  // namespace
}  // namespace torvex
