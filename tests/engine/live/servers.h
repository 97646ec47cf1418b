// What the three venues say over the wire, each with its own rules for ids, pages and lists.
#pragma once

#include "exchange.h"
#include "http/message.h"

namespace torvex {

http::Response okx_server(Exchange& exchange, const http::Request& request);
http::Response kraken_server(Exchange& exchange, const http::Request& request);
http::Response coinbase_server(Exchange& exchange, const http::Request& request);

}  // namespace torvex
