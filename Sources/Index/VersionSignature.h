#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"

#include <cstdint>

namespace corvane {

/// What tells two copies of an item apart: equal signatures are the same version.
struct VersionSignature {
    enum class Kind { file, package, directory, symlink, other };
    friend constexpr auto caseNames(Kind)
    {
        return std::to_array<std::string_view>({"file", "package", "directory", "symlink", "other"});
    }

    /// The most items that a package may hold for its versions to be read and compared.
    static constexpr std::int64_t packageItemLimit = 5000;

    Kind kind = Kind::file;
    std::int64_t size = 0;    // in bytes
    std::int64_t mtimeNs = 0; // since 1970

    platform::Time modificationDate() const { return {static_cast<double>(mtimeNs) / 1e9}; }

    friend bool operator==(const VersionSignature&, const VersionSignature&) = default;
};

} // namespace corvane
