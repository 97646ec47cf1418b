// The files of Binance's archive: what kinds there are, and how their texts become bars.
#pragma once

#include <functional>

#include "sources/binance_family.h"
#include "sources/fold.h"

namespace torvex {

struct ArchiveKind {
    std::string_view folder;
    std::string_view time;                     // the name of a row's time
    ColumnSources columns;                     // and of its further values
    std::span<const std::string_view> layout;  // the names of the columns, where the text has no line with them
    bool has_interval = false;                 // there are files for each cadence
    bool has_prices = false;
    bool is_daily = false;  // one file a day, not a month
};

// The market for coins has the first.
std::span<const ArchiveKind> archive_kinds();

struct ArchiveFile {
    const ArchiveKind* kind;
    std::string address;                   // for refusals
    std::optional<std::string> text = {};  // nothing where the archive has no such file
};

// Adds what the files hold to the bars, unless it is asked to stop meanwhile.
Status fold_files(std::span<const ArchiveFile> files, BarFold& fold, const std::function<bool()>& should_stop);

}  // namespace torvex
