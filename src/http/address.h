// The parts of an address that matter beside the whole.
#pragma once

#include <optional>
#include <string>

namespace torvex::http {

struct Address {
    std::string server;  // scheme, host and port
    std::string shown;   // the whole, without a user's name and password

    // Nothing for what is no http or https address with a host.
    static std::optional<Address> of(const std::string& url);
};

}  // namespace torvex::http
