// What is asked over HTTP and what comes back.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace torvex::http {

struct Header {
    std::string name, value;
    bool is_secret = false;  // never follows a redirect to another server
};

struct Request {
    // http or https, without the query.
    std::string address;
    // Sent in this order.
    std::vector<std::pair<std::string, std::string>> query = {};
    std::vector<Header> headers = {};
    // Posted where there is one. Such a request goes to the address that it names or nowhere: no redirect sends it
    // again.
    std::string body = {};
    // Whether the server may see it once at most. It then has a connection of its own, for one that stayed open
    // can break as the request goes out, and would have it sent again.
    bool is_sent_once = false;

    std::string url() const;
};

struct Response {
    int status = 0;
    std::vector<Header> headers = {};
    std::string body = {};
    // Why there is no body, where it broke off.
    std::string broken = {};
    // Where it came from after redirects, without a user's name and password.
    std::string url = {};

    bool is_success() const { return status >= 200 && status < 300; }

    // The first header of that name, in whatever case.
    std::optional<std::string_view> header(std::string_view name) const;
};

// What a message quotes of a page, which can be long.
std::string beginning_of(std::string_view page);

// The refusal in place of a response.
std::unexpected<Refusal> network_error(std::string_view reason);

// A text as one segment of an address: it cannot end the segment, whatever it holds.
std::string path_segment(std::string_view text);

}  // namespace torvex::http
