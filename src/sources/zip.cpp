/*
 * Reads the first file of a ZIP archive that lies in memory and returns it as checked text.
 * find_directory searches for the directory from the end, read_entry takes the sizes, method and
 * checksum from its first entry, and unzip_text follows that entry to the packed bytes. These are
 * copied or go through zlib, and then length, checksum and UTF-8 are checked in this order.
 * Offsets in the archive may be wrong, so reads go through Archive, which keeps them within the
 * bytes.
 */
#include "sources/zip.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <zlib.h>

#include "base/text.h"
#include "base/unicode.h"

namespace torvex {
namespace {

// Held against the size that the directory states, before any room is made for the text.
constexpr std::uint64_t kLongest = std::uint64_t{1} << 30;

// The archive's own records are numbers at fixed places, the lowest byte first. Beyond the end everything is 0,
// which is no record's signature.
class Archive {
public:
    explicit Archive(std::string_view bytes) : bytes_(bytes) {}

    std::uint64_t number(std::uint64_t at, int size) const {
        std::uint64_t number = 0;
        // Goes from the highest byte down: the bytes 50 4B 03 04 give 0x04034b50.
        for (int i = size; i-- > 0;) number = number << 8 | byte(at + i);
        return number;
    }
    bool has(std::uint64_t signature, std::uint64_t at) const { return number(at, 4) == signature; }
    std::size_t size() const { return bytes_.size(); }
    std::string_view part(std::uint64_t at, std::uint64_t size) const {
        // The start is checked first, so that the subtraction cannot wrap round; a sum of both
        // could. What does not fit entirely comes back empty, not shortened.
        return at <= bytes_.size() && size <= bytes_.size() - at ? bytes_.substr(at, size) : std::string_view();
    }

private:
    std::uint64_t byte(std::uint64_t at) const {
        // char may be signed, and a byte from 0x80 on would then spread ones over the higher
        // bytes.
        return at < bytes_.size() ? static_cast<unsigned char>(bytes_[at]) : 0;
    }
    std::string_view bytes_;
};

struct Directory {
    std::uint64_t at, entries;
};

// The directory is found from the end, before which a comment may stand. Large archives have a second record
// for it.
std::optional<Directory> find_directory(const Archive& archive) {
    constexpr std::uint64_t record = 22, longest_comment = 0xFFFF;
    for (std::uint64_t comment = 0; comment <= longest_comment && record + comment <= archive.size();
         ++comment) {
        // Without a comment, an archive of 1000 bytes has its last record at 978. The loop's
        // condition keeps this from going below 0.
        const std::uint64_t end = archive.size() - record - comment;
        // The record must also state just the comment length being tried, so that a signature
        // inside a comment is seldom taken for it.
        if (!archive.has(0x06054b50, end) || archive.number(end + 20, 2) != comment) continue;
        // With less than 20 bytes before the record this wraps round; the next condition tests for
        // that before the numbers are used.
        const std::uint64_t locator = end - 20, large = archive.number(locator + 8, 8);
        if (end >= 20 && archive.has(0x07064b50, locator) && archive.has(0x06064b50, large)) {
            return Directory{archive.number(large + 48, 8), archive.number(large + 32, 8)};
        }
        return Directory{archive.number(end + 16, 4), archive.number(end + 10, 2)};
    }
    return std::nullopt;
}

struct Entry {
    std::uint64_t flags, method, checksum, packed_size, size, at;
};

// An entry of the directory. Numbers that do not fit into it stand in a field of their own, in this order.
Entry read_entry(const Archive& archive, std::uint64_t at) {
    Entry entry{archive.number(at + 8, 2),  archive.number(at + 10, 2), archive.number(at + 16, 4),
                archive.number(at + 20, 4), archive.number(at + 24, 4), archive.number(at + 42, 4)};
    // The extra fields follow the 46 fixed bytes and the name. Each has a number and a length of 2
    // bytes each, so the search moves on by at least 4 and ends.
    std::uint64_t field = at + 46 + archive.number(at + 28, 2);
    const std::uint64_t end = field + archive.number(at + 30, 2);
    while (field < end && archive.number(field, 2) != 1) field += 4 + archive.number(field + 2, 2);
    if (field >= end) return entry;
    field += 4;
    for (std::uint64_t* number : {&entry.size, &entry.packed_size, &entry.at}) {
        // Only numbers that are all ones in the entry take up room in the field. If `at` alone is,
        // its 8 bytes come first, not third.
        if (*number != 0xFFFFFFFF) continue;
        *number = archive.number(field, 8);
        field += 8;
    }
    return entry;
}

// Exactly `size` bytes, or nothing.
std::string inflated(std::string_view packed, std::size_t size, const std::function<bool()>& should_stop) {
    constexpr std::size_t at_once = 1 << 25;
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    stream.avail_in = static_cast<uInt>(packed.size());
    std::string text;
    text.resize_and_overwrite(size, [&](char* room, std::size_t) {
        stream.next_out = reinterpret_cast<Bytef*>(room);
        // Negative window bits tell zlib to expect bare deflate data, as ZIP holds it, without a
        // header.
        int state = inflateInit2(&stream, -MAX_WBITS);
        while (state == Z_OK && !should_stop()) {
            // At most 32 MiB a round, so that should_stop is asked in between. Room never exceeds
            // what is left of `size`, so a longer stream runs out of room instead of writing past
            // the end.
            stream.avail_out = static_cast<uInt>(std::min(at_once, size - stream.total_out));
            state = inflate(&stream, Z_NO_FLUSH);
        }
        inflateEnd(&stream);
        // Damage, a stop and a wrong length all leave the text empty, which the caller sees by its
        // length.
        return state == Z_STREAM_END && stream.total_out == size ? size : 0;
    });
    return text;
}

std::unexpected<Refusal> refuse_entry(std::string_view reason) {
    return refuse(fill("reading zip entry: {}", reason));
}
std::unexpected<Refusal> refuse_text(std::string_view reason) {
    return refuse(fill("decompressing zip entry: {}", reason));
}

}  // namespace

Result<std::string> unzip_text(std::string_view bytes, const std::function<bool()>& should_stop) {
    const Archive archive(bytes);
    const auto directory = find_directory(archive);
    if (!directory) return refuse("not a readable zip: it has no directory");
    if (directory->entries == 0) return refuse("zip archive is empty");
    if (!archive.has(0x02014b50, directory->at)) return refuse("not a readable zip: its directory is damaged");

    const Entry entry = read_entry(archive, directory->at);
    constexpr std::uint64_t encrypted = 1, stored = 0, deflated = 8;
    if (entry.flags & encrypted) return refuse_entry("it is encrypted");
    if (entry.method != stored && entry.method != deflated) {
        return refuse_entry(fill("compression method {} is not supported", entry.method));
    }
    if (!archive.has(0x04034b50, entry.at)) return refuse_entry("its header is damaged");
    // The file's own header is 30 bytes with a name and extra fields behind it. Their lengths are
    // read here anew, as they may differ from those in the directory.
    const std::uint64_t begin =
        entry.at + 30 + archive.number(entry.at + 26, 2) + archive.number(entry.at + 28, 2);
    const std::string_view packed = archive.part(begin, entry.packed_size);
    // part gives nothing for a range beyond the end, so a difference means that bytes are lacking.
    if (packed.size() != entry.packed_size) return refuse_entry("it is cut off");

    if (entry.size > kLongest) return refuse_text("it is longer than 1 GiB");
    std::string text = entry.method == stored ? std::string(packed) : inflated(packed, entry.size, should_stop);
    if (text.size() != entry.size) return refuse_text("its data is damaged");
    if (crc32_z(0, reinterpret_cast<const Bytef*>(text.data()), text.size()) != entry.checksum) {
        return refuse_text("its checksum does not match");
    }
    if (!is_utf8(text)) return refuse_text("it is no UTF-8");
    return text;
}

}  // namespace torvex
