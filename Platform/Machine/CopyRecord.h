#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform::timemachine {

/// Which items a copy of a tree holds, and what they looked like where they came from: so that the next copy finds the
/// ones that did not change, wherever they are by then.
class CopyRecord {
public:
    struct Item {
        std::uint64_t identity = 0; // of the copied item
        std::int64_t size = 0;
        std::int64_t modified = 0; // nanoseconds since 1970
        std::int64_t changed = 0;  // 0: a change might have been missed, so contents have to be compared
    };

    /// `copy` names the copy that is described.
    explicit CopyRecord(std::string copy = "") : copy_(std::move(copy)) {}

    const std::string& copy() const { return copy_; }
    void rename(std::string copy) { copy_ = std::move(copy); }
    std::size_t size() const { return items_.size(); }

    void add(const Item& item, std::string_view path);

    struct Found {
        Item item;
        std::string path; // in the copy, without a leading slash
    };
    std::optional<Found> find(std::uint64_t identity) const;

    /// What cannot be written is no failure: the next copy then compares contents.
    void write(const std::string& file) const;
    /// Empty where there is no such file or where it is damaged.
    static CopyRecord read(const std::string& file);

private:
    struct Stored {
        Item item;
        std::uint64_t pathStart;
        std::uint64_t pathLength;
    };

    std::string copy_;
    std::vector<Stored> items_;
    std::string paths_;
    std::unordered_map<std::uint64_t, std::size_t> byIdentity_;
};

} // namespace platform::timemachine
