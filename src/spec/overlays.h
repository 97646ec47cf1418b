// New overlay columns written in a document: {fast: !ema {period: 10}, dear: !above {source: close, level: 9}}.
#pragma once

#include "runtime/overlay_columns.h"
#include "spec/language/node.h"

namespace torvex {

class OverlayDocument {
public:
    // `origin` names the document in messages.
    static Result<OverlayDocument> read(const Json& document, std::string_view origin);

    // The columns in the order of their names, built for data with these columns. `root` is the series that
    // they belong to, or null where it is the only one.
    Result<std::vector<OverlayColumns::Column>> build(const SchemaPtr& schema, const Json& root) const;

private:
    std::string origin_;
    std::vector<std::pair<std::string, NodePtr>> columns_;
};

}  // namespace torvex
