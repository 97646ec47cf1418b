// What an account reports: its fills and its refusals, oldest first. Both lists are bounded by one retention,
// so that a long run's memory stays bounded.
#pragma once

#include "wallet/order.h"
#include "wallet/trim.h"

namespace torvex {

class OrderLog {
public:
    void add(Fill order) {
        orders_.push_back(std::move(order));
        trim();
    }
    void add(Rejection rejection) {
        rejections_.push_back(std::move(rejection));
        trim();
    }

    const std::vector<Fill>& orders() const { return orders_; }

    // The refusals since the last call, except those that were trimmed away in the meantime.
    std::vector<Rejection> take_rejections() {
        if (taken_ == rejections_.size()) return {};
        const auto first = rejections_.begin() + static_cast<std::ptrdiff_t>(taken_);
        taken_ = rejections_.size();
        return {first, rejections_.end()};
    }

    std::optional<std::size_t> retention() const { return retention_; }
    void set_retention(std::optional<std::size_t> entries) {
        retention_ = entries;
        trim();
    }

    void clear() {
        orders_.clear();
        rejections_.clear();
        taken_ = 0;
    }

private:
    void trim() {
        trim_front(orders_, retention_);
        taken_ -= std::min(taken_, trim_front(rejections_, retention_));
    }

    std::vector<Fill> orders_;
    std::vector<Rejection> rejections_;
    std::size_t taken_ = 0;
    std::optional<std::size_t> retention_ = 10'000;  // absent: everything is kept
};

}  // namespace torvex
