/*
 * Climbs from the standardised path to its nearest existing ancestor, resolves the links in that,
 * and appends the missing rest unchanged.
 */
#include "Sources/Base/ExistingAncestor.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"

namespace corvane {

namespace paths = platform::paths;

std::string resolvingExistingAncestor(const std::string& path)
{
    const std::string given = paths::standardized(path);
    std::string existing = given;
    while (existing != "/" && !existing.empty() && !platform::files::exists(existing))
        existing = paths::parent(existing);
    // For "/a/b/c" where only "/a" exists, this is "/b/c".
    const std::string missing = given.substr(existing.size());
    const std::string resolved = paths::real(existing).value_or(existing);
    return missing.empty() ? resolved : paths::append(resolved, missing);
}

} // namespace corvane
