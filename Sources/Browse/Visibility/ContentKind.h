#pragma once

#include "Sources/Base/CaseNames.h"

#include <string_view>

namespace corvane {

/// What an item is to its owner. Its name alone decides.
enum class ContentKind { document, application, library, folder, data };

constexpr auto caseNames(ContentKind)
{
    return std::to_array<std::string_view>({"document", "application", "library", "folder", "data"});
}

/// Quick enough to ask for every change of a list.
ContentKind contentKind(std::string_view path, bool isFolder);

} // namespace corvane
