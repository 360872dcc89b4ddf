/*
 * Names a search hit by the last component of its path.
 */
#include "Sources/Browse/SearchListing.h"

#include "Platform/Foundation/Paths.h"

namespace corvane {

std::string SearchResult::name() const { return platform::paths::lastComponent(path); }

} // namespace corvane
