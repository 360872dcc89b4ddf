/*
 * Keeps the items of a copy in one array and their paths in one long string, and stores both as a
 * single block of bytes. During a copy `add` appends, and `removeReplaced` drops what was copied
 * again later. `write` saves the result, and `read` checks the file's head and checksum before it
 * uses the contents. The index by identity is filled by `read` alone, so `find` finds nothing in a
 * record that was built with `add`.
 */
#include "Platform/Machine/CopyRecord.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cstring>

namespace platform::timemachine {
namespace {

/// A file of this machine's own: the name of the copy, the items and all paths follow, in the machine's byte order.
struct Head {
    char mark[8];
    std::uint64_t checksum; // of all that follows the head
    std::uint64_t nameLength;
    std::uint64_t itemCount;
    std::uint64_t pathBytes;
};
constexpr char mark[8] = {'c', 'o', 'p', 'i', 'e', 'd', ' ', '2'};
constexpr std::uint64_t sizeLimit = 1ull << 34;

/// Quick over hundreds of megabytes: a word at a time.
std::uint64_t checksum(std::string_view bytes)
{
    // Starts from the length, since the last word is filled up with zeros: "ab" and "ab" with a
    // zero byte after it would otherwise give the same sum.
    std::uint64_t sum = bytes.size();
    while (!bytes.empty()) {
        std::uint64_t word = 0;
        const std::size_t length = std::min(bytes.size(), sizeof word);
        std::memcpy(&word, bytes.data(), length);
        // Multiplying by an odd number loses nothing modulo 2^64, so a change in a single word
        // always changes the sum.
        sum = (sum ^ word) * 0x9E3779B97F4A7C15ull;
        // A product carries only upwards; this brings the high bits back down.
        sum ^= sum >> 32;
        bytes.remove_prefix(length);
    }
    return sum;
}

} // namespace

void CopyRecord::add(const Item& item, std::string_view path)
{
    // The path's start is the length of `paths_` before the path is appended, so this line has to
    // come first.
    items_.push_back({item, paths_.size(), path.size()});
    paths_ += path;
}

void CopyRecord::removeReplaced(const Replacements& replacements)
{
    // Moves the kept items forward in place and in order. `index` still counts the old positions,
    // which are what the replacements refer to: with "a/b" at 5, items 0 to 4 at or below "a/b"
    // go, and item 5 stays. Afterwards the positions have shifted, so the same replacements must
    // not be applied twice. The paths of removed items stay in `paths_`, unused.
    std::size_t kept = 0;
    for (std::size_t index = 0; index < items_.size(); ++index) {
        const auto isReplaced = [&](std::string_view path) {
            const auto replacement = replacements.find(path);
            return replacement != replacements.end() && index < replacement->second;
        };
        if (replacements.empty() || !anyAtOrAbove(pathOf(items_[index]), isReplaced))
            items_[kept++] = items_[index];
    }
    items_.resize(kept);
}

std::optional<CopyRecord::Found> CopyRecord::find(std::uint64_t identity) const
{
    const auto found = byIdentity_.find(identity);
    return found == byIdentity_.end() ? std::nullopt : std::optional((*this)[found->second]);
}

CopyRecord::Found CopyRecord::operator[](std::size_t index) const
{
    return {items_[index].item, pathOf(items_[index])};
}

std::string_view CopyRecord::pathOf(const Stored& stored) const
{
    return std::string_view(paths_).substr(stored.pathStart, stored.pathLength);
}

void CopyRecord::write(const std::string& file) const
{
    // Leaves room for the head, which can be filled in only when the checksum of the rest is
    // known.
    std::string bytes(sizeof(Head), '\0');
    bytes.reserve(sizeof(Head) + copy_.size() + items_.size() * sizeof(Stored) + paths_.size());
    bytes += copy_;
    // The items go out as they lie in memory, 56 bytes each without padding. If their fields
    // change, `mark` has to change too, or an old file could be read with the wrong meaning.
    if (!items_.empty())
        bytes.append(reinterpret_cast<const char*>(items_.data()), items_.size() * sizeof(Stored));
    bytes += paths_;

    Head head{{}, checksum(std::string_view(bytes).substr(sizeof(Head))), copy_.size(), items_.size(), paths_.size()};
    std::memcpy(head.mark, mark, sizeof mark);
    std::memcpy(bytes.data(), &head, sizeof head);
    try {
        files::writeQuickly(file, bytes, 0600);
    } catch (const SystemError&) {
        // The old record names another copy and is not used for this one.
    }
}

CopyRecord CopyRecord::read(const std::string& file)
{
    std::string bytes;
    try {
        bytes = files::read(file, sizeLimit);
    } catch (const SystemError&) {
        return CopyRecord();
    }
    Head head;
    if (bytes.size() < sizeof head)
        return CopyRecord();
    std::memcpy(&head, bytes.data(), sizeof head);
    const std::string_view body = std::string_view(bytes).substr(sizeof head);
    // Each length is compared with the body's size first, so that the sum of the three can't wrap
    // around. The checksum comes last, as it has to go through the whole body.
    const bool isWhole = std::memcmp(head.mark, mark, sizeof mark) == 0 && head.nameLength <= body.size() &&
                         head.itemCount <= body.size() / sizeof(Stored) && head.pathBytes <= body.size() &&
                         head.nameLength + head.itemCount * sizeof(Stored) + head.pathBytes == body.size() &&
                         head.checksum == checksum(body);
    if (!isWhole)
        return CopyRecord();

    CopyRecord record{std::string(body.substr(0, head.nameLength))};
    record.items_.resize(head.itemCount);
    if (head.itemCount > 0)
        std::memcpy(record.items_.data(), body.data() + head.nameLength, head.itemCount * sizeof(Stored));
    record.paths_ = body.substr(body.size() - head.pathBytes);
    record.byIdentity_.reserve(head.itemCount);
    for (std::size_t index = 0; index < record.items_.size(); ++index) {
        const Stored& stored = record.items_[index];
        // Written as a subtraction because start plus length could wrap: 10 and 2^64 - 5 add up to
        // 5, which would look valid.
        if (stored.pathStart > head.pathBytes || stored.pathLength > head.pathBytes - stored.pathStart)
            return CopyRecord();
        // `emplace` keeps the first item of an identity. Folders all share 0, and further names of
        // a hard-linked file are not indexed.
        record.byIdentity_.emplace(stored.item.identity, index);
    }
    return record;
}

} // namespace platform::timemachine
