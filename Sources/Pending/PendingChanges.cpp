/*
 * Splits changes into listed and hidden ones, spending the caller's budget on distinct items in
 * the order given; what is left in `remaining` can serve a further group.
 */
#include "Sources/Pending/PendingChanges.h"

#include <string_view>
#include <unordered_set>
#include <utility>

namespace corvane::PendingChanges {

std::optional<ChangeGroup> group(
    ChangeGroup::Header header, BackupTrust trust, const std::vector<BrowseChange>& changes, std::int64_t& remaining)
{
    std::vector<BrowseChange> listed;
    std::unordered_set<std::string_view> items; // packages and single changes
    ChangeCounts hidden;
    bool isCut = false;
    for (const BrowseChange& change : changes) {
        if (change.isHidden()) {
            hidden.count(change);
            continue;
        }
        const std::string_view item = change.package ? *change.package : change.path;
        // A package is paid for with its first change. With 1 remaining, two changes of one
        // package are both listed, and a shown change elsewhere then sets `isCut`.
        if (!items.contains(item)) {
            if (remaining <= 0) {
                isCut = true;
                continue;
            }
            items.insert(item);
            --remaining;
        }
        listed.push_back(change);
    }
    // A group without content is still returned if items were cut or the backup's trust is not
    // reliable.
    if (listed.empty() && hidden.total() == 0 && !isCut && isReliable(trust))
        return std::nullopt;
    return ChangeGroup(std::move(header), trust, std::move(listed), {}, HiddenSection(hidden), isCut);
}

} // namespace corvane::PendingChanges
