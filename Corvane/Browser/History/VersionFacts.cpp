#include "Corvane/Browser/History/VersionFacts.h"

#include "Corvane/Browser/Changes/ChangeRow.h"
#include "Corvane/Browser/History/HistoryLookups.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/FileHistory.h"

#include <algorithm>

namespace corvane {
using platform::concat;
using platform::counted;

namespace {

std::string thinnedSuffix(const BrowseBackup& backup)
{
    // tr: After a backup's date and “ · ”: Time Machine has removed that backup.
    return backup.isThinned ? " · " + UILanguage::localized("since thinned") : "";
}

std::optional<std::string> thinnedHelp(const BrowseBackup& backup)
{
    if (!backup.isThinned)
        return std::nullopt;
    // tr: Help of “since thinned”.
    return UILanguage::localized(
        "Time Machine has removed this backup since Quillmere indexed it. Another backup may still hold a copy.");
}

const char* doubtMark(BrowseChange::Certainty certainty)
{
    return certainty == BrowseChange::Certainty::certain ? "" : HistoryTexts::approximateMark;
}

/// Those that are there, one after the other.
std::optional<std::string> bothHelps(const std::optional<std::string>& first, const std::optional<std::string>& second)
{
    return first && second ? concat(*first, " ", *second) : first ? first : second;
}

std::string afterItLabel()
{
    // tr: File history: label of the fact that says what followed the version.
    return UILanguage::localized("After it");
}

/// Each `add…` appends the facts of one topic, where there are any.
struct VersionFactList {
    const FileHistory& history;
    const FileVersion& version;
    const BrowserText& text;
    bool attention;
    std::vector<Fact> facts = {};

    bool isOldest() const { return version.id() == history.versions.front().id(); }
    bool isNewest() const { return version.id() == history.versions.back().id(); }
    std::string inSentence(const BrowseBackup& backup) const { return text.dateInSentence(backup.date); }

    void addBeginning();
    void addEnd();
    void addThisMac();
    void addDeletion(const FileVersion::Deleted& deletion, BrowseChange::Certainty certainty);
    void addUnknownEnd(const BrowseBackup& from);
    void addOnlyInCloud(const BrowseBackup& since);
    void addCopies(std::optional<platform::Time> lastCopy);
    void addReads();
    void addDoubts();

    Fact firstFact() const;
    Fact pendingDeletionFact(std::optional<platform::Time> at) const;
};

Fact VersionFactList::firstFact() const
{
    const std::string date = text.dateAndTime(version.firstBackup.date, BrowserText::DateForm::standalone);
    // tr: File history: label of the fact that names the oldest backup known to hold the version.
    const std::string since = UILanguage::localized("In backups since");
    if (version.origin == FileVersion::Origin::existedBefore) {
        if (isOldest() && history.existedBeforeOldestBackup())
            // tr: File history, In backups since. %@: the backup's date, “Thu 1 Oct, 17:10”.
            return {since, UILanguage::localized({"%@, the oldest backup", date}), false,
                // tr: File history: help of In backups since.
                UILanguage::localized("Time Machine has no older backup. This version was already there in its oldest "
                                      "backup, so when it first appeared isn’t known.")};
        // tr: File history: help of In backups since.
        const std::string help = UILanguage::localized("This is the oldest backup Quillmere knows to hold this "
                                                       "version. When it was first backed up isn’t known.");
        // tr: File history, In backups since. %@: the backup's date, “Thu 1 Oct, 17:10”.
        return {since, UILanguage::localized({"%@ or earlier", date}), false,
            bothHelps(help, thinnedHelp(version.firstBackup))};
    }
    const bool wasAdded = version.origin == FileVersion::Origin::added;
    if (wasAdded && isOldest() && history.notIndexedBefore)
        // tr: File history, In backups since. %@: the date of the backup in which the item was added.
        return {since, UILanguage::localized({"%@ · Added", date}), false,
            // tr: File history: help of In backups since.
            UILanguage::localized(
                "Added in this backup. The history before it isn’t indexed, so it may have existed earlier too.")};
    // tr: File history: how a version first appeared (after its backup's date and “ · ”).
    const std::string origin = wasAdded ? UILanguage::localized("Added") : UILanguage::localized("Changed");
    // tr: File history: label of the fact that names the backup in which the version appeared.
    return {
        UILanguage::localized("First in backup"), concat(date, " · ", origin), false, thinnedHelp(version.firstBackup)};
}

void VersionFactList::addBeginning()
{
    facts.push_back(firstFact());
    facts.back().value += thinnedSuffix(version.firstBackup);
    if (version.movedFrom)
        // tr: Label of the fact that names where the item was before it moved.
        facts.push_back({UILanguage::localized("Moved from"), text.pathDisplay(*version.movedFrom)});
}

void VersionFactList::addEnd()
{
    if (!version.end)
        return addThisMac();
    if (version.lastBackup.id != version.firstBackup.id)
        // tr: File history: label of the fact that names the newest backup that holds the version.
        facts.push_back({UILanguage::localized("Last in backup"),
            text.dateAndTime(version.lastBackup.date, BrowserText::DateForm::standalone) +
                thinnedSuffix(version.lastBackup)});

    if (const auto* const replaced = version.ended<FileVersion::Replaced>())
        // tr: File history: label of the fact that names the backup that holds the next version.
        facts.push_back(
            {UILanguage::localized("Replaced in"), text.backupName(replaced->in.date) + doubtMark(version.endCertainty),
                false, BrowserText::certaintyHelp(version.endCertainty)});
    else if (const auto* const deletion = version.ended<FileVersion::Deleted>())
        addDeletion(*deletion, version.endCertainty);
    else if (const auto* const unknown = version.ended<FileVersion::Unknown>())
        addUnknownEnd(unknown->from);
    else
        addOnlyInCloud(version.ended<FileVersion::OnlyInCloud>()->since);
}

void VersionFactList::addThisMac()
{
    const std::optional<FileStat>& stat = history.onThisMac.stat();
    if (stat && stat->isDataless)
        facts.push_back({HistoryTexts::thisMac(), BrowserText::onThisMacCloud(history.path), false,
            HistoryTexts::placeholderHelp()});
    else if (stat && history.changedSinceLastBackup == true)
        // tr: File history, This Mac: the file changed after the last backup.
        facts.push_back({HistoryTexts::thisMac(), UILanguage::localized("Changed since, not backed up"), attention});
    else if (stat && history.changedSinceLastBackup == false)
        // tr: File history, This Mac: the file is this version.
        facts.push_back({HistoryTexts::thisMac(), UILanguage::localized("Same version")});
}

Fact VersionFactList::pendingDeletionFact(std::optional<platform::Time> at) const
{
    const bool isApproximate = history.pendingDeletionIsApproximate;
    Fact fact{HistoryTexts::deleted(), {}, attention};
    if (at)
        // tr: File history, Deleted: the deletion came after the last backup. %@: when, “Today, 14:10”.
        fact.value = UILanguage::localized({platform::inContext("a deletion", "%@, not backed up yet"),
            text.dateAndTime(*at, BrowserText::DateForm::standalone) +
                (isApproximate ? HistoryTexts::approximateMark : "")});
    else
        // tr: File history, Deleted: the deletion came after the last backup, at a time that isn't known.
        fact.value = UILanguage::localized("After the last backup, not backed up yet");
    if (isApproximate)
        fact.help = approximateTimeHelp();
    return fact;
}

void VersionFactList::addDeletion(const FileVersion::Deleted& deletion, BrowseChange::Certainty certainty)
{
    Fact fact{HistoryTexts::deleted(), {}};
    if (!deletion.in)
        fact = pendingDeletionFact(deletion.at);
    else if (deletion.at)
        // tr: File history, Deleted. First %@: when, “Today, 13:42”; second: the backup's date in-sentence form
        // (“today, 14:10”).
        fact.value = UILanguage::localized({"%@, gone from the backup from %@",
            text.dateAndTime(*deletion.at, BrowserText::DateForm::standalone), inSentence(*deletion.in)});
    else
        // tr: File history, Deleted. %@: the backup's date in-sentence form (“today, 14:10”).
        fact.value = UILanguage::localized({"Gone from the backup from %@", inSentence(*deletion.in)});
    fact.value += doubtMark(certainty);
    fact.help = bothHelps(fact.help, BrowserText::certaintyHelp(certainty));
    facts.push_back(std::move(fact));
}

void VersionFactList::addUnknownEnd(const BrowseBackup& from)
{
    const auto next = std::ranges::upper_bound(history.versions, version.lastBackup.id, {}, &FileVersion::id);
    std::string value;
    if (next == history.versions.end())
        // tr: File history, After it. %@: the backup's date in-sentence form (“today, 14:10”).
        value = UILanguage::localized({"Not known from the backup from %@ on", inSentence(from)});
    else if (const auto between = unknownBackupsBetween(history, version.lastBackup.id, next->id()); between.size() > 1)
        // tr: File history, After it. Both %@: the backup's date in-sentence form (“today, 14:10”).
        value = UILanguage::localized(
            {"Not known in the backups from %@ to %@", inSentence(between.front()), inSentence(between.back())});
    else
        // tr: File history, After it. %@: the backup's date in-sentence form (“today, 14:10”).
        value = UILanguage::localized({"Not known in the backup from %@", inSentence(from)});
    facts.push_back({afterItLabel(), value, false,
        // tr: File history: help of After it.
        UILanguage::localized("Quillmere doesn’t know this item’s state there: this version may have been replaced or "
                              "deleted, or lived on.")});
}

void VersionFactList::addOnlyInCloud(const BrowseBackup& since)
{
    const std::string date = text.dateInSentence(since.date);
    const std::string value =
        wording::isInCloudStorage(history.path)
            // tr: File history, After it, for a cloud provider other than iCloud. %@: the backup's date in-sentence
            // form (“today, 14:10”).
            ? UILanguage::localized({"Only in the cloud · not in backups since %@", date})
            // tr: File history, After it. %@: the backup's date in-sentence form (“today, 14:10”).
            : UILanguage::localized({"Only in iCloud · not in backups since %@", date});
    const bool isMissing = isMissingAfterOnlyInCloud(history, version);
    facts.push_back({afterItLabel(), value + doubtMark(version.endCertainty), false,
        BrowserText::cloudOnlyHelp(version.endCertainty, !isMissing && !version.deletedAfterOnlyInCloud)});
    if (isMissing)
        facts.push_back({HistoryTexts::thisMac(), HistoryTexts::notOnThisMac()});
    if (version.deletedAfterOnlyInCloud)
        addDeletion({version.deletedAfterOnlyInCloud, std::nullopt}, version.deletedAfterOnlyInCloudCertainty);
}

void VersionFactList::addCopies(std::optional<platform::Time> lastCopy)
{
    if (lastCopy)
        // tr: Label of the fact that says when Time Machine removes the last backup holding the version.
        facts.push_back({UILanguage::localized("Last copy"), text.lastCopyGoes(*lastCopy), false,
            // tr: File history: help of Last copy.
            UILanguage::localized("Time Machine keeps hourly backups for a day, daily ones for a month, then one a "
                                  "week. By those rules "
                                  "none of the backups holding this version stays. Which daily backup it keeps as "
                                  "the weekly one isn’t "
                                  "documented: Quillmere only says so when none of the likely ones holds it.")});

    // tr: File history: label of the fact that says whether backups still hold the version.
    const std::string label = UILanguage::localized("Backups");
    if (version.isHeld == false) {
        // tr: File history, Backups.
        facts.push_back({label, UILanguage::localized("No backup holds it any more"), true,
            // tr: File history: help of No backup holds it any more.
            UILanguage::localized("Every backup that held this version has been removed by Time Machine since "
                                  "Quillmere indexed it.")});
    } else if (isNewest() && version.ended<FileVersion::OnlyInCloud>()) {
        const std::optional<FileStat>& stat = history.onThisMac.stat();
        const std::string help =
            stat && stat->isDataless && !version.deletedAfterOnlyInCloud
                // tr: File history: help of Newest copy in a backup, while the file is in the cloud.
                ? UILanguage::localized(
                      "Time Machine has no later copy of this file. Restoring this version gets it back without "
                      "downloading it; once Time Machine removes the backups holding it, only the cloud keeps the "
                      "file.")
                // tr: File history: help of Newest copy in a backup.
                : UILanguage::localized(
                      "Time Machine has no later copy of this file. Restoring this version gets it back.");
        // tr: File history, Backups.
        facts.push_back({label, UILanguage::localized("Newest copy in a backup"), false, help});
    }
}

void VersionFactList::addReads()
{
    // tr: File history: label of the fact that says where Quillmere knows the version from.
    const std::string from = UILanguage::localized("Facts from");
    if (version.provenance == FileVersion::Provenance::backupRead)
        // tr: File history, Facts from.
        facts.push_back({from, UILanguage::localized("Reading the backups"), false,
            // tr: File history: help of Facts from.
            UILanguage::localized("Quillmere read this item from the backups one by one. What a backup holds is exact; "
                                  "backups between two that hold the same version are taken to hold it too.")});
    if (version.provenance == FileVersion::Provenance::both)
        // tr: File history, Facts from.
        facts.push_back({from, UILanguage::localized("The index, checked in the backups")});
    if (version.signature)
        // tr: File history: label of the fact with the version's size and modification date.
        facts.push_back({UILanguage::localized("In the backup"),
            // tr: File history, In the backup. First %@: a size, “1.2 MB”; second: a date, “today, 14:10”.
            UILanguage::localized({"%@, modified %@", ByteSize::string(version.signature->size, text.locale),
                text.dateInSentence(version.signature->modificationDate())})});
    if (version.assumedBackups > 0)
        // tr: File history: label of the fact that counts the backups taken to hold the version without being read.
        facts.push_back({UILanguage::localized("Not read"),
            UILanguage::localized(
                // tr: File history, Not read. %lld: how many backups.
                {counted("%lld backup, same before and after", "%lld backups, same before and after"),
                    version.assumedBackups}),
            false,
            // tr: File history: help of Not read.
            UILanguage::localized("The backups before and after these hold the same size and modification date, so "
                                  "Quillmere didn’t read them.")});
    if (version.readUnder)
        // tr: File history: label of the fact with the older path under which the version was read.
        facts.push_back({UILanguage::localized("Read under"), text.pathDisplay(*version.readUnder)});
}

void VersionFactList::addDoubts()
{
    if (version.disagreesWithIndex)
        // tr: File history: label of the fact that says that the backups contradict Quillmere's index.
        facts.push_back({UILanguage::localized("Index"),
            // tr: File history, Index.
            UILanguage::localized("The backups say otherwise; they are shown"), true,
            // tr: File history: help of Index.
            UILanguage::localized("What a backup holds disagrees with Quillmere’s index here. The history shows "
                                  "what the backups hold.")});
    if (const std::optional<std::string> help = BrowserText::certaintyHelp(version.certainty)) {
        const std::string value = version.certainty == BrowseChange::Certainty::nearBoundary
                                      // tr: Value of the fact Certainty.
                                      ? UILanguage::localized("Near the backup time")
                                      // tr: Value of the fact Certainty.
                                      : UILanguage::localized("Inferred");
        // tr: Label of the fact that says how sure Quillmere is.
        facts.push_back({UILanguage::localized("Certainty"), value, false, help});
    }
}

} // namespace

std::vector<Fact> versionFacts(const FileHistory& history, const FileVersion& version, const BrowserText& text,
    std::optional<platform::Time> lastCopy, bool attention)
{
    VersionFactList list{history, version, text, attention};
    list.addBeginning();
    list.addEnd();
    list.addCopies(lastCopy);
    list.addReads();
    list.addDoubts();
    return std::move(list.facts);
}

} // namespace corvane
