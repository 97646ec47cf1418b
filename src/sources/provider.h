// What all providers of market data offer. Each is a value: where it is asked, and what a user may change of how.
#pragma once

#include "http/transfers.h"
#include "sources/series.h"
#include "sources/wanted.h"

namespace torvex {

struct Provider {
    explicit Provider(std::string base_url, const http::Settings& settings = {})
        : base_url(std::move(base_url)), client(settings) {}

    // The bars in the order of time, or why there are none: nothing is asked twice, and no part of a series is given.
    virtual Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const = 0;

    // The symbols that can be asked for now, sorted.
    virtual Result<std::vector<std::string>> tickers(http::Transfers& transfers) const = 0;

    // The address of one of its services.
    std::string address(std::string_view path) const { return join_address(base_url, path); }
    static std::string join_address(std::string_view base, std::string_view path) {
        return std::string(base.substr(0, base.find_last_not_of('/') + 1)).append(path);
    }

    std::string base_url;  // slashes at its end do not matter
    http::Client client;
};

}  // namespace torvex
