#include "wallet/saved_amounts.h"

namespace torvex {

Status check_amounts(const Json& saved) {
    double unusual;  // the only reals that are saved as texts
    if (saved.text() && load(saved, unusual)) return refuse(invalid_type(saved, "f64"));
    Status status;
    for (const Json& item : saved.list() ? *saved.list() : Json::List()) {
        if (status) status = check_amounts(item);
    }
    for (const auto& [key, value] : saved.object() ? *saved.object() : Json::Object()) {
        if (status) status = check_amounts(value);
    }
    return status;
}

}  // namespace torvex
