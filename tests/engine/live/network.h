// The world of a live account in the tests: a clock that only moves when somebody waits, and a network that loses,
// delays and breaks what it carries.
#pragma once

#include <ctime>

#include "exchange.h"
#include "live/outside.h"

namespace torvex {

// Thrown out of the account's code where its process is killed.
struct Killed {};

class Network {
public:
    using Server = std::function<http::Response(Exchange&, const http::Request&)>;

    Network(Exchange& exchange, Server server) : exchange_(exchange), server_(std::move(server)) {}

    Outside outside() {
        return {.send =
                    [this](http::Request request, const auto& is_given_up) {
                        return is_given_up() ? http::network_error("stopped") : send(std::move(request));
                    },
                .wait =
                    [this](std::chrono::milliseconds pause, const auto& is_given_up) {
                        for (std::int64_t left = pause.count(); left > 0 && !is_given_up(); left -= 250)
                            pass(std::min<std::int64_t>(left, 250));
                    },
                .now = [this] { return exchange_.now + clock_error; },
                .random = [this] { return exchange_.random(); },
                .is_interrupted = [this] { return is_interrupted; }};
    }

    void pass(std::int64_t milliseconds) {
        const std::int64_t until = exchange_.now + milliseconds;
        while (exchange_.now < until) {
            const bool is_idle = delayed_.empty() && faults == 0;
            exchange_.now = is_idle ? until : std::min(until, exchange_.now + 250);
            deliver();
            if (faults > 0 && exchange_.chance(0.2)) exchange_.happen();
        }
    }

    double faults = 0;                                        // how often something goes wrong
    double kills = 0;                                         // and how often the process ends instead
    std::function<bool(const http::Request&)> is_unanswered;  // though it arrives
    bool is_interrupted = false;                              // whether the program is to end
    std::size_t requests = 0;
    std::int64_t longest_delay = 20'000;
    std::int64_t blind_until = 0;  // when the venue knows again what is held
    std::int64_t slowness = 0;     // how long the venue takes for an answer
    std::int64_t clock_error = 0;  // how far the account's clock is ahead
    bool hides_money = false;      // whether balances lack it

    // Each venue has a path of its own for the same.
    static bool asks_for(std::initializer_list<const char*> paths, const http::Request& request) {
        return std::ranges::any_of(paths, [&](const char* path) { return request.address.contains(path); });
    }

private:
    struct Delayed {
        std::int64_t due;
        http::Request request;
    };

    Result<http::Response> send(http::Request request) {
        ++requests;
        const auto may_die = [&] {
            if (exchange_.chance(kills)) throw Killed();
        };
        may_die();
        pass(5);
        if (is_unanswered && is_unanswered(request)) {
            answer(request);
            pass(10'000);
            return http::network_error("timed out");
        }
        if (exchange_.chance(faults)) {
            switch (exchange_.below(faults < 1 ? 8 : 7)) {  // the last lets some of the truth through
                case 0:
                    return http::network_error("the request was lost");
                case 1:
                    delayed_.push_back(
                        {exchange_.now + static_cast<std::int64_t>(exchange_.below(longest_delay)),
                         std::move(request)});
                    if (kills > 0 && exchange_.chance(0.5)) throw Killed();
                    pass(10'000);
                    return http::network_error("timed out");
                case 2:
                    answer(request);
                    return http::network_error("the answer was lost");
                case 3:
                    return http::Response{.status = 502, .body = "bad gateway"};
                case 4:
                    answer(request);
                    return http::Response{.status = 500, .body = "{\"oops\": 1}"};
                case 5:
                    return http::Response{.status = 429, .body = "too many requests"};
                case 6: {
                    http::Response response = answer(request);
                    response.body.resize(response.body.size() / 2);
                    return response;
                }
                case 7: {
                    http::Response response = answer(request);
                    if (const auto told = parse_json(response.body)) response.body = lacking(*told).write();
                    return response;
                }
            }
        }
        if (faults > 0 && exchange_.chance(0.1)) exchange_.happen();
        const http::Response response = answer(request);
        pass(slowness);
        may_die();
        if (faults > 0 && exchange_.chance(0.1)) exchange_.trade_on();
        return response;
    }

    // The same with a null where something stood. But an order without its client id would be one of the user's.
    Json lacking(const Json& told) {
        if (told.text() && told.text()->starts_with("torvex")) return told;
        if (told.object() && !told.object()->empty()) {
            Json::Object members = *told.object();
            const auto member =
                std::next(members.begin(), static_cast<std::ptrdiff_t>(exchange_.below(members.size())));
            member->second = lacking(member->second);
            return members;
        }
        if (told.list() && !told.list()->empty()) {
            Json::List items = *told.list();
            Json& item = items[exchange_.below(items.size())];
            item = lacking(item);
            return items;
        }
        return Json();
    }

    http::Response answer(const http::Request& request) {
        const bool is_wrong = exchange_.now < blind_until &&
                              asks_for({"account/positions", "BalanceEx", "brokerage/accounts"}, request);
        auto held = is_wrong ? std::exchange(exchange_.positions, {}) : std::map<Symbol, double>();
        http::Response response = server_(exchange_, request);
        if (is_wrong) exchange_.positions = std::move(held);
        if (hides_money && asks_for({"account/balance", "BalanceEx", "brokerage/accounts"}, request)) {
            for (std::size_t at; (at = response.body.find("USD")) != std::string::npos;)
                response.body.replace(at, 3, "CHF");
        }
        // What everybody may read comes out of a cache.
        const std::time_t age = request.headers.empty() ? 300 : 0, seconds = exchange_.now / 1000 - age;
        if (age > 0) response.headers.push_back({"age", std::to_string(age)});
        char date[40];
        std::strftime(date, sizeof date, "%a, %d %b %Y %T GMT", std::gmtime(&seconds));
        response.headers.push_back({"date", date});
        return response;
    }

    void deliver() {
        for (std::size_t i = 0; i < delayed_.size(); ++i) {
            if (delayed_[i].due > exchange_.now) continue;
            const http::Request request = std::move(delayed_[i].request);
            delayed_.erase(delayed_.begin() + static_cast<std::ptrdiff_t>(i--));
            answer(request);
        }
    }

    Exchange& exchange_;
    Server server_;
    std::vector<Delayed> delayed_;
};

}  // namespace torvex
