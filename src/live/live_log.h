// What a live account could not do: the errors of its venue, and the orders that were refused.
#pragma once

#include "live/venue/live_error.h"
#include "wallet/order_log.h"

namespace torvex {

class LiveLog {
public:
    void add(const LiveError& error) {
        errors_.push_back(error.text);
        trim_front(errors_, orders_.retention());
    }
    void add(Rejection rejection) { orders_.add(std::move(rejection)); }

    // The same, with what whoever has submitted the order is answered.
    std::unexpected<WalletError> refuse(OrderId id, const Symbol& symbol, OrderKind kind, WalletError error) {
        add(Rejection{id, symbol, error, kind});
        return std::unexpected(error);
    }
    std::unexpected<WalletError> fail(OrderId id, const Symbol& symbol, OrderKind kind,
                                      const LiveError& error) {
        add(error);
        return refuse(id, symbol, kind, WalletError::venue_failure);
    }

    const std::vector<std::string>& errors() const { return errors_; }
    std::vector<Rejection> take_rejections() { return orders_.take_rejections(); }

private:
    std::vector<std::string> errors_;
    OrderLog orders_;
};

}  // namespace torvex
