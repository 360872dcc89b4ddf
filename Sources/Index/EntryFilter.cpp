/*
 * Turns the filter into SQL text that is appended to an existing WHERE condition.
 */
#include "Sources/Index/EntryFilter.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

std::string EntryFilter::condition() const
{
    std::string condition;
    if (kinds) {
        std::vector<std::string> names;
        // The set is sorted and has no duplicates, so equal filters give equal text.
        for (const ChangeEntry::Change kind : *kinds)
            names.push_back(platform::concat("'", caseName(kind), "'"));
        condition += platform::concat(" AND e.change IN (", platform::join(names, ","), ")");
    }
    // Evidence is a set of bits, so an entry is left out as soon as this bit is set, whatever
    // others it has.
    if (!includesUnitContents)
        condition += platform::concat(" AND (e.evidence & ", rawValue(ChangeEntry::Evidence::unitContents), ") = 0");
    return condition;
}

} // namespace corvane
