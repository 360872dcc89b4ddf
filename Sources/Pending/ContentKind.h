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

/// Quick from the second item of an extension on; may be called from any thread.
ContentKind contentKind(std::string_view path, bool isFolder);

} // namespace corvane
