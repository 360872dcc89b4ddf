/*
 * Turns the rows of a scan into change entries, from the store or from memory, with entryForRow
 * and markMove shared by both ways. loadEntries reads the rows page by page, has the store pair up
 * moves in a temporary table, and collapses entry by entry with a state that lives across the
 * pages. entries has all rows at hand: it works out missing sides, pairs moves by inode itself,
 * then sorts and collapses at the end. Either backup may be the target there, while loadEntries
 * treats the target as the newer one.
 */
#include "Sources/Scan/ScanSetBuilder.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Indexer/ChangeSetBuilder.h"

#include <algorithm>
#include <functional>
#include <unordered_map>
#include <utility>

namespace corvane::ScanSetBuilder {

using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ScanItem::Kind;

namespace {

// Links and other special items count as files, so a file that became a link keeps its state and
// differs only in kind.
ItemState state(const ScanItem* item)
{
    if (!item)
        return ItemState::absent;
    return item->kind == Kind::directory ? ItemState::directory : ItemState::file;
}

ChangeEntry makeEntry(
    const ScanRow& row, Change change, const ScanItem* older, const ScanItem* newer, Evidence evidence)
{
    ChangeEntry entry(row.path, change, false, false, state(older), state(newer), StateBasis::backup,
        StateBasis::backup, true, Evidence::scan | evidence);
    // A removed item has no newer state, so the older one decides here. For a directory that
    // became a file the newer one does, and the entry is not a directory.
    entry.isDirectory = (change == Change::removed ? entry.olderState : entry.newerState) == ItemState::directory;
    entry.isUnit = containsAny(evidence, Evidence::wholeItem);
    return entry;
}

/// An item that only one of the backups has.
ChangeEntry entryForMissing(const ScanRow& row, bool wasAdded, Evidence evidence)
{
    return wasAdded ? makeEntry(row, Change::added, nullptr, &row.item, evidence)
                    : makeEntry(row, Change::removed, &row.item, nullptr, evidence);
}

std::optional<ChangeEntry> entryForModified(const ScanRow& row, const ScanItem* older, const ScanItem* newer)
{
    // A directory that became something else, or the reverse, changes with all that is inside. A
    // missing reference counts as absent and ends up here too.
    if (state(older) != state(newer))
        return makeEntry(row, Change::modified, older, newer, Evidence::wholeItem);
    // Two directories differ only in their own data; their contents have rows of their own.
    if (!older || older->kind == Kind::directory)
        return std::nullopt;
    // The inode is left out on purpose: a file with equal size, time and kind but another inode
    // becomes metadata, while 10 bytes against 12 become modified.
    const bool isSame = older->size == newer->size && older->mtimeNS == newer->mtimeNS && older->kind == newer->kind;
    return makeEntry(row, isSame ? Change::metadata : Change::modified, older, newer, Evidence::none);
}

} // namespace

std::optional<ChangeEntry> entryForRow(const ScanRow& row, bool targetIsOlder)
{
    const Evidence whole = row.item.kind == Kind::directory ? Evidence::wholeItem : Evidence::none;
    const ScanItem* const reference = row.reference ? &*row.reference : nullptr;
    switch (row.change) {
    case ScanChange::added: return entryForMissing(row, true, whole);
    case ScanChange::removed: return entryForMissing(row, false, whole);
    case ScanChange::modified:
        // The row's item is the target's, so it has to change places with the reference when the
        // target is the older backup. Added and removed need no such swap, as they already run
        // from older to newer.
        return targetIsOlder ? entryForModified(row, &row.item, reference)
                             : entryForModified(row, reference, &row.item);
    case ScanChange::present:
        // An optional without a value is unequal to both, so a present item of unknown side yields
        // nothing.
        if (row.side != ScanChange::added && row.side != ScanChange::removed)
            return std::nullopt;
        return entryForMissing(row, row.side == ScanChange::added, Evidence::unitContents);
    }
    return std::nullopt;
}

// MARK: From the store

namespace {

/// A folder has another inode in each backup, so one that was renamed looks like one that came and one that went. What
/// was in it is left to the folders; only an item that left a folder by itself stays listed.
void markMove(ChangeEntry& entry, const std::string& other, bool isByItself)
{
    // Both ends get this evidence, but only the added one also learns where it came from.
    entry.evidence |= Evidence::rename;
    if (entry.change != Change::added)
        return;
    entry.movedFrom = other;
    if (isByItself)
        entry.evidence &= ~Evidence::unitContents;
}

/// The store's moves, for as long as the set is read.
class Moves {
public:
    Moves(BackupScanStore& store, BackupScanStore::PairKeys keys, const std::string& scope) : store_(store)
    {
        // If this throws, the destructor does not run; a table left behind is dropped by the next
        // build.
        store_.buildMoves(keys, scope);
    }
    // dropMoves is noexcept, so this can also run while an exception of the consumer passes
    // through.
    ~Moves() { store_.dropMoves(); }
    Moves(const Moves&) = delete;
    Moves& operator=(const Moves&) = delete;

private:
    BackupScanStore& store_;
};

} // namespace

void loadEntries(BackupScanStore& store, BackupScanStore::PairKeys keys, const std::string& scope,
    std::int64_t pageSize, const EntryConsumer& consumer)
{
    // Has to live as long as the loop, since each page looks up its moves in the temporary table.
    const Moves built(store, keys, scope);
    ChangeSetBuilder::CollapseState state;
    std::optional<std::string> last;
    for (;;) {
        const std::vector<ScanRow> rows = store.rowsPage(keys, scope, last, pageSize);
        if (rows.empty())
            return;
        // Asks for just the paths of this page. If one page ends at /b and the next at /f, the
        // second call covers what comes after /b up to and including /f.
        const std::unordered_map<std::string, BackupScanStore::Move> moves = store.moves(last, rows.back().path);
        std::vector<ChangeEntry> entries;
        for (const ScanRow& row : rows) {
            std::optional<ChangeEntry> entry = entryForRow(row, false);
            if (!entry)
                continue;
            if (const auto move = moves.find(entry->path); move != moves.end())
                markMove(*entry, move->second.other, move->second.isByItself);
            if ((entry = ChangeSetBuilder::collapseFolderEntry(std::move(*entry), state)))
                entries.push_back(std::move(*entry));
        }
        if (!entries.empty())
            consumer(std::move(entries));
        // A short page is the last one. With 200 rows and pages of 100, a third query is needed to
        // find that nothing is left.
        if (static_cast<std::int64_t>(rows.size()) < pageSize)
            return;
        last = rows.back().path;
    }
}

// MARK: From memory

namespace {

/// An added or removed item; one of each with the same inode may be one item that moved.
struct End {
    // An index, since the vector of entries may move its elements while it grows; the rows that
    // `item` points into stay put.
    std::size_t entry;
    const ScanItem* item;
};

void matchMoves(std::vector<ChangeEntry>& entries, std::vector<End> ends)
{
    const auto inode = [](const End& end) { return end.item->inode; };
    std::ranges::sort(ends, std::less<>(), inode);
    for (auto end = ends.begin(); end != ends.end();) {
        const auto group = std::ranges::equal_range(end, ends.end(), inode(*end), std::less<>(), inode);
        // Moves on before the checks below, so that skipping a group cannot repeat it.
        end = group.end();
        // With three or more items of one inode, as hard links have, the ends cannot be told
        // apart.
        if (group.size() != 2)
            continue;
        const ScanItem& a = *group[0].item;
        const ScanItem& b = *group[1].item;
        // A directory's size and time change with its contents, so they say nothing about whether
        // it is the same one.
        const bool isSame =
            a.kind == b.kind && (a.kind == Kind::directory || (a.size == b.size && a.mtimeNS == b.mtimeNS));
        ChangeEntry& first = entries[group[0].entry];
        ChangeEntry& second = entries[group[1].entry];
        if (!isSame || first.change == second.change)
            continue;
        // An item removed inside of a unit carries unitContents and went along with its folder;
        // one without it left by itself.
        const ChangeEntry& removed = first.change == Change::removed ? first : second;
        const bool isByItself = !containsAny(removed.evidence, Evidence::unitContents);
        markMove(first, second.path, isByItself);
        markMove(second, first.path, isByItself);
    }
}

/// What a scan without sides says of the items inside of a unit.
std::optional<ScanChange> sideOf(const std::string& path, const std::unordered_map<std::string, ScanChange>& units)
{
    for (const std::string& folder : JournalPath::ancestors(path)) {
        if (const auto unit = units.find(folder); unit != units.end())
            return unit->second;
    }
    return std::nullopt;
}

/// Whether the contents of a unit are the newer backup's.
ScanChange sideOfContents(const ScanRow& unit, bool targetIsOlder)
{
    // Whoever has the directory owns the contents. A file that became a directory gives added, a
    // directory that became a file gives removed, whichever of the two is the target.
    const ScanItem* newer = &unit.item;
    if (unit.change == ScanChange::removed)
        newer = nullptr;
    else if (unit.change == ScanChange::modified && targetIsOlder)
        newer = unit.reference ? &*unit.reference : nullptr;
    return newer && newer->kind == Kind::directory ? ScanChange::added : ScanChange::removed;
}

} // namespace

std::vector<ChangeEntry> entries(const std::vector<ScanRow>& rows, bool targetIsOlder, const std::string& root)
{
    // Gathered from all rows before the filter by root, because root may lie inside of a unit
    // whose own row is above it.
    std::unordered_map<std::string, ScanChange> units;
    for (const ScanRow& row : rows) {
        if (row.isUnit && row.change != ScanChange::present)
            units.emplace(row.path, sideOfContents(row, targetIsOlder));
    }
    std::vector<ChangeEntry> entries;
    std::vector<End> ends;
    for (const ScanRow& row : rows) {
        if (!JournalPath::isDescendant(row.path, root))
            continue;
        std::optional<ChangeEntry> entry;
        if (row.change == ScanChange::present && !row.side) {
            ScanRow sided = row;
            // Works on a copy, as the rows belong to the caller. Without a unit above it the side
            // stays open and the row yields no entry.
            sided.side = sideOf(row.path, units);
            entry = entryForRow(sided, targetIsOlder);
        } else {
            entry = entryForRow(row, targetIsOlder);
        }
        if (!entry)
            continue;
        // Taken before the entry is added, so the current size is the index it is going to have.
        if (entry->change == Change::added || entry->change == Change::removed)
            ends.push_back({entries.size(), &row.item});
        entries.push_back(std::move(*entry));
    }
    // The ends hold indexes into the unsorted entries, so moves have to be matched before sorting.
    matchMoves(entries, std::move(ends));
    sortByPath(entries, &ChangeEntry::path);
    return ChangeSetBuilder::collapseFolders(std::move(entries), {});
}

} // namespace corvane::ScanSetBuilder
