#pragma once

#include "Sources/Base/CaseNames.h"

#include <map>
#include <optional>
#include <string>
#include <utility>

namespace corvane {

enum class ChangeVisibility { shown, hidden };

/// The names are stored.
constexpr auto caseNames(ChangeVisibility) { return std::to_array<std::string_view>({"mine", "background"}); }

/// What the user chose to show or to hide, against the file manager's rules.
struct FolderOverrides {
    std::map<std::string, ChangeVisibility> folders; // each with everything below it
    std::map<std::string, ChangeVisibility> files;   // exactly that path

    friend bool operator==(const FolderOverrides&, const FolderOverrides&) = default;
};

} // namespace corvane
