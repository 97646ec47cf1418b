#include "http/libcurl.h"

namespace torvex::http {

const Libcurl* Libcurl::get() {
    static const Libcurl curl;
    static const bool is_ready = curl.multi_poll && curl.global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    return is_ready ? &curl : nullptr;
}

}  // namespace torvex::http
