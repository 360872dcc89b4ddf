/*
 * Turns a section's documents into a ranked list of entries, cut at a limit. Documents are first
 * gathered into entries that hold only pointers and views, then the entries are ranked, and just
 * the listed ones are copied into items. The source documents must therefore stay in place until
 * the section is returned, but not after that.
 */
#include "Sources/Browse/Glance/GlanceSections.h"

#include "Platform/Language/NameOrder.h"

#include <algorithm>
#include <unordered_map>

namespace corvane {
namespace {

/// A document, or a folder with its documents.
struct Entry {
    std::string_view folder;
    std::vector<const GlanceDocument*> documents; // the one that comes first is at the front

    // Reads the front document, so the entry must not be empty, and its front must be settled
    // before entries are compared.
    std::string_view path() const { return folder.empty() ? documents.front()->change->path : folder; }
};

class EntryOrder {
public:
    bool operator()(const GlanceDocument* a, const GlanceDocument* b) const
    {
        return isBefore(a->backup->date, a->change->path, b->backup->date, b->change->path);
    }
    bool operator()(const Entry& a, const Entry& b) const
    {
        return isBefore(a.documents.front()->backup->date, a.path(), b.documents.front()->backup->date, b.path());
    }

private:
    bool isBefore(platform::Time dateA, std::string_view pathA, platform::Time dateB, std::string_view pathB) const
    {
        return dateA != dateB ? dateA > dateB : names_(pathA, pathB);
    }

    platform::NameOrder names_;
};

std::vector<Entry> entries(
    const std::vector<GlanceDocument>& documents, const GlanceGrouping& grouping, GlanceFolders& folders)
{
    std::vector<std::string_view> paths;
    for (const GlanceDocument& document : documents)
        paths.push_back(document.change->path);
    const std::vector<std::string_view> around = folders.group(paths, grouping.minimum);

    std::vector<Entry> entries;
    std::unordered_map<std::string_view, std::size_t> places;
    for (std::size_t index = 0; index < documents.size(); ++index) {
        // The current size stands for "a new entry". A folder seen before yields its earlier place
        // instead, while an ungrouped document always gets an entry of its own: folders A, none, A
        // give the places 0, 1, 0.
        std::size_t place = entries.size();
        if (!around[index].empty())
            place = places.try_emplace(around[index], place).first->second;
        if (place == entries.size())
            entries.push_back({around[index], {}});
        entries[place].documents.push_back(&documents[index]);
    }
    return entries;
}

GlanceItem item(const GlanceDocument& document, const std::string& prefix)
{
    GlanceItem item;
    item.id = prefix + document.change->path;
    item.change = *document.change;
    item.backup = *document.backup;
    item.backupCount = document.backupCount;
    item.changeCount = document.changeCount;
    item.existsOnMac = document.existsOnMac;
    item.movedTo = document.movedTo;
    return item;
}

GlanceItem item(const Entry& entry, const std::string& prefix)
{
    GlanceItem first = item(*entry.documents.front(), prefix);
    if (entry.folder.empty())
        return first;
    GlanceItem group;
    group.folder = std::string(entry.folder);
    group.id = prefix + "folder:" + *group.folder;
    group.change = first.change;
    group.backup = first.backup;
    group.existsOnMac = first.existsOnMac;
    for (const GlanceDocument* document : entry.documents) {
        // The largest count, not the sum, since one backup may hold several members and would be
        // counted repeatedly. Members with 1, 4 and 2 backups give 4, whereas their change counts
        // do add up.
        group.backupCount = std::max(group.backupCount, document->backupCount);
        group.changeCount += document->changeCount;
        // Tests whether the answer is present, not whether it is true: one member with an unknown
        // state makes the whole folder's state unknown.
        if (!document->existsOnMac)
            group.existsOnMac.reset();
        group.members.push_back(item(*document, prefix));
    }
    return group;
}

} // namespace

GlanceSection glanceSection(const std::vector<GlanceDocument>& documents, const GlanceGrouping& grouping,
    std::int64_t limit, GlanceFolders& folders)
{
    const EntryOrder order;
    std::vector<Entry> all = entries(documents, grouping, folders);
    // Ranking needs only the first document of each entry, so it is swapped to the front here.
    // Sorting all members is put off until the cut has been made, which spares the entries that
    // are not listed.
    for (Entry& entry : all) {
        std::vector<const GlanceDocument*>& members = entry.documents;
        std::iter_swap(members.begin(), std::min_element(members.begin(), members.end(), order));
    }
    // A negative limit lists nothing. With 40 entries and a limit of 15, 15 are listed and the
    // total stays 40.
    const auto listed = std::min(all.size(), static_cast<std::size_t>(std::max<std::int64_t>(limit, 0)));
    const auto end = all.begin() + static_cast<std::ptrdiff_t>(listed);
    std::partial_sort(all.begin(), end, all.end(), order);

    GlanceSection section;
    section.total = static_cast<std::int64_t>(all.size());
    for (auto entry = all.begin(); entry != end; ++entry) {
        std::sort(entry->documents.begin(), entry->documents.end(), order);
        section.items.push_back(item(*entry, grouping.prefix));
    }
    return section;
}

} // namespace corvane
