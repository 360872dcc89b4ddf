/*
 * Holds the outcome of a lookup as a kind with an optional `FileStat`. The constructor is private
 * and the three factories pass matching arguments to it, so data is there just when the kind is
 * `found`. `exists` turns the kind into yes, no or nothing.
 */
#pragma once

#include "Sources/Backups/FileStat.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <utility>

namespace corvane {

/// The result of looking up a live path. `unknown` means that the item can't be read.
class FileLookup {
public:
    enum class Kind { found, missing, unknown };

    static FileLookup found(FileStat stat) { return FileLookup(Kind::found, std::move(stat)); }
    static FileLookup missing() { return FileLookup(Kind::missing, std::nullopt); }
    static FileLookup unknown() { return FileLookup(Kind::unknown, std::nullopt); }

    Kind kind() const { return kind_; }
    /// Set only for `found`.
    const std::optional<FileStat>& stat() const { return stat_; }
    // Holds false for `missing` and is empty for `unknown`, so test `has_value` before reading the
    // answer.
    std::optional<bool> exists() const
    {
        return kind_ == Kind::unknown ? std::nullopt : std::optional<bool>(kind_ == Kind::found);
    }

    friend bool operator==(const FileLookup&, const FileLookup&) = default;

private:
    FileLookup(Kind kind, std::optional<FileStat> stat) : kind_(kind), stat_(std::move(stat)) {}

    Kind kind_;
    std::optional<FileStat> stat_;
};

} // namespace corvane

template <>
struct std::hash<corvane::FileLookup> {
    std::size_t operator()(const corvane::FileLookup& lookup) const noexcept;
};
