// What all providers of market data offer. Each is a value: where it is asked, and what a user may change of
// how.
#pragma once

#include "http/transfers.h"
#include "sources/series.h"
#include "sources/wanted.h"

namespace torvex {

struct Provider {
    explicit Provider(std::string base_url, const http::Settings& settings = {})
        : base_url(std::move(base_url)), client(settings) {}

    // The bars in the order of time, or why there are none: nothing is asked twice, and no part of a series is
    // given.
    virtual Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const = 0;

    // The symbols that can be asked for now, sorted.
    virtual Result<std::vector<std::string>> tickers(http::Transfers& transfers) const = 0;

    // The address of one of its services. Slashes at the end of the base do not matter.
    std::string address(std::string_view path) const {
        return base_url.substr(0, base_url.find_last_not_of('/') + 1).append(path);
    }

    std::string base_url;
    http::Client client;
};

}  // namespace torvex
