/*
 * Tells metadata changes from content changes by the names of the differences.
 */
#include "Sources/Backups/CompareEntry.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <string_view>

namespace corvane {

namespace {

bool concernsContents(const std::string& difference)
{
    constexpr std::string_view names[] = {"size", "mtime", "data", "datafork", "data fork"};
    return std::ranges::count(names, platform::lowercased(difference)) > 0;
}

} // namespace

bool CompareEntry::isMetadataOnly() const
{
    // An empty list proves nothing, so it yields false; {"mode", "Size"} does too, because names
    // are compared in lowercase.
    return change == Change::changed && !differences.empty() && std::ranges::none_of(differences, concernsContents);
}

} // namespace corvane
