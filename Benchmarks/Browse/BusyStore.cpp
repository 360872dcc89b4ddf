/*
 * Writes a made-up but consistent history: an index of change sets, a journal of events, a
 * preferences file with the backup dates, and the documents that should still exist. All of it is
 * computed from a backup's number and an index within it, without random draws, so any function
 * can name a path again that another one made. write goes from the oldest backup to the newest,
 * turning entriesOf into a change set and, for recent backups, into journal events too. Event IDs
 * tie the parts together: each backup owns a range of 10,000.
 */
#include "Benchmarks/Browse/BusyStore.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <array>
#include <ctime>
#include <vector>

namespace measure {
namespace {

using namespace corvane;
using platform::concat;
using platform::Time;
using Change = ChangeEntry::Change;

constexpr const char* eventStore = "BENCH";
// Must be at least the number of entries in a backup, 5,000 at most, or the events given out by
// record would run past the backup's last ID.
constexpr std::uint64_t eventsInBackup = 10'000;
/// Of each backup's new documents, so many are deleted before the next one.
constexpr int shortLived = 5;

/// Backup 0 is the one before the first change set.
Time dateOf(const BusyStore& store, int backup)
{
    const int age = BusyStore::backupCount - backup;
    const double hours = age < BusyStore::hourlyBackups ? age + 0.5 : (age - BusyStore::hourlyBackups + 1) * 24.0 + 0.5;
    // Whole seconds, because the preferences file has no fractions and its dates should equal
    // those in the index.
    return {std::floor(store.now.seconds - hours * platform::durations::hour)};
}

BackupPoint backupPoint(const BusyStore& store, int backup)
{
    BackupPoint point;
    point.name = concat("backup ", backup);
    point.date = dateOf(store, backup);
    point.lastEventID = static_cast<std::uint64_t>(backup + 1) * eventsInBackup;
    point.fsEventStoreUUID = eventStore;
    return point;
}

// The number keeps names apart as long as the index stays below 500. Folders come round again
// after 10,000 numbers, or 20 backups. Backup 20 with index 7 gives number 10,007, so "Topic
// 0/Folder 0/quetzal 10007.jpg".
std::string documentPath(const BusyStore& store, int backup, int index)
{
    static constexpr std::array words = {"Letter", "Notes", "Budget", "Drawing", "Minutes", "Photo", "Plan"};
    static constexpr std::array extensions = {".txt", ".pdf", ".jpg"};
    const int number = backup * BusyStore::shownInBackup + index;
    const bool isRare = backup % 20 == 0 && index == 7;
    const char* word = isRare            ? BusyStore::rareWord
                       : index % 50 == 9 ? BusyStore::commonWord
                                         : words[number % words.size()];
    const int folder = number / 10 % 1'000;
    return concat(store.home, "/Documents/Topic ", folder / 25, "/Folder ", folder, "/", word, " ", number,
        extensions[number % extensions.size()]);
}

// Twenty numbers share a folder, and odd and even folders go to different trees. Backup 1 with
// index 9 gives number 4,509 and folder 225, which is odd: "/.cache/program15/0/225/report-", then
// the hash and ".json".
std::string hiddenPath(const BusyStore& store, int backup, int index)
{
    const int number = backup * BusyStore::hiddenInBackup + index;
    const int folder = number / 20;
    const std::string top =
        folder % 2 ? concat("/.cache/program", folder % 30) : concat("/Code/Tool ", folder % 30, "/.build");
    return concat(store.home, top, "/", folder / 500, "/", folder, "/",
        index % 50 == 9 ? BusyStore::commonWord : "object", "-", platform::fnv1a32(concat(number)),
        index % 3 ? ".o" : ".json");
}

// An added file is absent before and a removed one absent after; all other states are a file. The
// values are matched to the fields by position, so their order matters.
ChangeEntry entryOf(std::string path, Change change)
{
    return {std::move(path), change, false, false, change == Change::added ? ItemState::absent : ItemState::file,
        change == Change::removed ? ItemState::absent : ItemState::file, StateBasis::backup, StateBasis::backup, true,
        ChangeEntry::Evidence::journal};
}

std::vector<ChangeEntry> entriesOf(const BusyStore& store, int backup)
{
    const int share = BusyStore::backupCount - backup < BusyStore::hourlyBackups ? 1 : store.thinnedOutBy;
    std::vector<ChangeEntry> entries = {entryOf(store.diary(), Change::modified)};
    // The first five documents of a backup are always added ones, so from backup 2 on these
    // removals end what the set before began.
    for (int index = 0; index < shortLived; ++index)
        entries.push_back(entryOf(documentPath(store, backup - 1, index), Change::removed));
    // The diary and the five removals count towards the size, so a full backup gets 494 documents,
    // with indexes 0 to 493. Of each ten, six are added, three modified and one removed.
    for (int index = 0; std::ssize(entries) < BusyStore::shownInBackup / share; ++index) {
        const Change change = index % 10 < 6 ? Change::added : index % 10 == 8 ? Change::removed : Change::modified;
        entries.push_back(entryOf(documentPath(store, backup, index), change));
        // The disk shows the state after the newest backup. Short-lived documents are left out, as
        // the next backup deletes them; only the newest has no next one.
        if (change != Change::removed && (index >= shortLived || backup == BusyStore::backupCount)) {
            platform::files::createFolders(platform::paths::parent(entries.back().path));
            // The second store uses the same home, so many of its documents are there already.
            if (!platform::files::exists(entries.back().path))
                platform::files::writeQuickly(entries.back().path, "");
        }
    }
    static constexpr std::array changes = {Change::added, Change::modified, Change::removed};
    // The kind changes every 20 entries. As 4,500 is a multiple of 20, this matches the folders,
    // and all changes in one hidden folder are of one kind.
    for (int index = 0; index < BusyStore::hiddenInBackup / share; ++index)
        entries.push_back(entryOf(hiddenPath(store, backup, index), changes[index / 20 % changes.size()]));
    return entries;
}

// The first event gets the ID after lastID, and the others follow without gaps in the order of the
// entries.
void record(JournalStore& journal, const std::vector<ChangeEntry>& entries, std::uint64_t lastID, Time at)
{
    std::vector<ChangeEvent> events;
    for (const ChangeEntry& entry : entries) {
        ChangeEvent& event = events.emplace_back();
        event.eventID = ++lastID;
        event.path = entry.path;
        event.kind = entry.change == Change::added     ? ChangeEvent::Kind::created
                     : entry.change == Change::removed ? ChangeEvent::Kind::removed
                                                       : ChangeEvent::Kind::modified;
        event.observedAt = at;
        event.fileID = lastID;
    }
    journal.append(events);
}

void writePreferences(const BusyStore& store)
{
    std::string dates;
    for (int backup = 0; backup <= BusyStore::backupCount; ++backup) {
        const std::time_t seconds = dateOf(store, backup).floorSeconds();
        char text[32];
        std::strftime(text, sizeof text, "%FT%TZ", std::gmtime(&seconds));
        dates += concat("<date>", text, "</date>");
    }
    platform::files::writeQuickly(store.preferencesFile(),
        concat("<?xml version=\"1.0\"?><plist version=\"1.0\"><dict><key>Destinations</key><array><dict>"
               "<key>DestinationID</key><string>A</string><key>SnapshotDates</key><array>",
            dates, "</array></dict></array></dict></plist>"));
}

} // namespace

void BusyStore::write() const
{
    const auto journal = JournalStore::open(file, {});
    journal->switchStore(eventStore, 1);
    ChangeIndexStore index(file);
    index.collectsPathsAfterWrites = false;
    index.saveBackup(backupPoint(*this, 0));
    for (int backup = 1; backup <= backupCount; ++backup) {
        const BackupPoint older = backupPoint(*this, backup - 1);
        const BackupPoint newer = backupPoint(*this, backup);
        ChangeSetRecord set = ChangeSetRecord::between(home, older, newer);
        set.lowerID = older.lastEventID;
        set.upperID = newer.lastEventID;
        set.boundary = ChangeSetRecord::Boundary::exact;
        set.method = ChangeSetRecord::Method::journal;
        set.rescan = ChangeSetRecord::Rescan::current;
        set.status = ChangeSetRecord::Status::complete;
        set.builtAt = *newer.date;
        const std::vector<ChangeEntry> entries = entriesOf(*this, backup);
        index.saveBackup(newer);
        index.replaceSet(set, entries);
        // Three days reach back over the 24 hourly backups and two daily ones, at 24.5 and 48.5
        // hours. The events are dated ten minutes before their backup, so they fall after the
        // previous one.
        if (now - *newer.date < 3 * platform::durations::day)
            record(*journal, entries, *older.lastEventID, *newer.date - 600);
    }

    std::vector<ChangeEntry> pending;
    // The visible documents have indexes 10 to 400 in steps of ten, which are added files still on
    // disk: count 410 means backup 198, index 20. Hidden paths use number 201, which no backup
    // has, so they are new.
    for (int count = 0; count < pendingEvents; ++count) {
        pending.push_back(count % 10 ? entryOf(hiddenPath(*this, backupCount + 1, count), Change::removed)
                                     : entryOf(documentPath(*this, backupCount - 1 - count / 400, 10 + count % 400),
                                           Change::modified));
    }
    // This is 201 * 10,000 = 2,010,000. The pending events follow up to 2,012,000, where the
    // coverage and the open segment must end as well.
    const std::uint64_t boundary = *backupPoint(*this, backupCount).lastEventID;
    record(*journal, pending, boundary, now - 60);
    journal->extendCoverage({"/", 1, boundary + pendingEvents, eventStore});
    journal->setMetaValue(JournalMeta::openSegmentKey, concat(eventStore, "|", boundary + pendingEvents));
    index.truncateWAL();
    writePreferences(*this);
}

} // namespace measure
