#pragma once

#include "Sources/Backups/ReadError.h"
#include "Sources/Base/CaseNames.h"

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

namespace corvane {

/// Why an item was not restored. `what` is in English; the text that `failed` carries is localised.
class RestoreError : public std::runtime_error {
public:
    enum class Kind {
        read, // the backup could not be read
        notEnoughSpace,
        failed,
        destinationMissing,
        destinationNotWritable,
        destinationInsideSnapshot,
        thinned, // the backup is gone, and no snapshot of it is left
        cancelled,
    };
    friend constexpr auto caseNames(Kind)
    {
        return std::to_array<std::string_view>({"read", "notEnoughSpace", "failed", "destinationMissing",
            "destinationNotWritable", "destinationInsideSnapshot", "thinned", "cancelled"});
    }

    /// For the kinds without further data.
    RestoreError(Kind kind);
    /// A read that was cancelled is `cancelled`.
    RestoreError(const ReadError& cause);
    /// `available`: the bytes that are free, if that is known.
    static RestoreError notEnoughSpace(std::int64_t needed, std::optional<std::int64_t> available);
    static RestoreError failed(const std::string& text);

    Kind kind() const { return kind_; }
    /// Set only for `read`.
    const std::optional<ReadError>& cause() const { return cause_; }
    std::int64_t neededBytes() const { return needed_; }
    std::optional<std::int64_t> freeBytes() const { return available_; }

    friend bool operator==(const RestoreError& a, const RestoreError& b)
    {
        return a.kind_ == b.kind_ && a.cause_ == b.cause_ && a.needed_ == b.needed_ && a.available_ == b.available_ &&
               std::string_view(a.what()) == b.what();
    }

private:
    RestoreError(Kind kind, const std::string& text) : std::runtime_error(text), kind_(kind) {}

    Kind kind_;
    std::optional<ReadError> cause_;
    std::int64_t needed_ = 0;
    std::optional<std::int64_t> available_;
};

} // namespace corvane
