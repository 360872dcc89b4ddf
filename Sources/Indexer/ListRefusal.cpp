/*
 * Joins several refusals into one; for an empty list the message is empty and both flags are true,
 * since `all_of` holds there.
 */
#include "Sources/Indexer/ListRefusal.h"

#include <algorithm>

namespace corvane {

ListRefusal ListRefusal::combined(const std::vector<ListRefusal>& refusals)
{
    std::vector<std::string> messages;
    for (const ListRefusal& refusal : refusals)
        messages.push_back(refusal.message);
    return {platform::join(messages, "; "), std::ranges::all_of(refusals, &ListRefusal::listReplaced),
        std::ranges::all_of(refusals, &ListRefusal::endsEarly)};
}

} // namespace corvane
