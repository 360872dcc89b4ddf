#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform::timemachine {

/// The manifest of a copied tree: each item's path in the copy, and its identity and status at the source. The next
/// copy finds unchanged files by it, also after they have moved.
class CopyRecord {
public:
    struct Item {
        std::uint64_t identity = 0; // `files::identity` at the source; 0 for a folder
        std::int64_t size = 0;
        std::int64_t modified = 0;          // mtime, in nanoseconds since 1970
        std::int64_t changed = 0;           // ctime; 0: not trustworthy, so the contents have to be compared
        std::uint32_t mode = 0;             // with the type's bits
        std::uint32_t hasOtherContents = 0; // 1: differs from the earlier copy's file of the same size, date and mode
    };

    /// `copy` names the copy that is described.
    explicit CopyRecord(std::string copy = "") : copy_(std::move(copy)) {}

    const std::string& copy() const { return copy_; }
    void rename(std::string copy) { copy_ = std::move(copy); }
    std::size_t size() const { return items_.size(); }

    /// Paths are relative to the copy's root, without a leading slash.
    void add(const Item& item, std::string_view path);
    /// For each path, the record's size at the time when that path was copied again.
    using Replacements = std::map<std::string, std::size_t, std::less<>>;
    /// Removes the items at and below each path that were added before its replacement.
    void removeReplaced(const Replacements& replacements);

    struct Found {
        Item item;
        std::string_view path; // valid until the record changes
    };
    /// Finds a file or link in a record that was read from disk.
    std::optional<Found> find(std::uint64_t identity) const;
    Found operator[](std::size_t index) const;

    /// A failure is ignored: without a record the next copy compares contents.
    void write(const std::string& file) const;
    /// Empty if the file is missing or damaged.
    static CopyRecord read(const std::string& file);

private:
    struct Stored {
        Item item;
        std::uint64_t pathStart;
        std::uint64_t pathLength;
    };
    std::string_view pathOf(const Stored& stored) const;

    std::string copy_;
    std::vector<Stored> items_;
    std::string paths_;
    std::unordered_map<std::uint64_t, std::size_t> byIdentity_;
};

/// Whether `test` holds for a path or for one of the folders above it.
template <class Test>
bool anyAtOrAbove(std::string_view path, const Test& test)
{
    while (!test(path)) {
        const std::size_t slash = path.rfind('/');
        if (slash == std::string_view::npos)
            return false;
        path = path.substr(0, slash);
    }
    return true;
}

} // namespace platform::timemachine
