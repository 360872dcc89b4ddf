#include "Corvane/Browser/History/VersionCards.h"

#include "Corvane/Browser/History/HistoryLookups.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/History/VersionStrip.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>
#include <limits>
#include <span>

namespace corvane {

using platform::concat;
using platform::counted;

namespace {

constexpr double eventCardOpacity = 0.9;

VersionCard::Mark estimateMark() { return {"≈", BrowserText::groupNoteHelp(BackupTrust::estimated)}; }

std::vector<VersionCard::Mark> marksFor(BrowseChange::Certainty certainty)
{
    if (certainty == BrowseChange::Certainty::certain)
        return {};
    return {estimateMark()};
}

VersionCard versionCard(const VersionStrip& strip, const FileVersion& version)
{
    const platform::Time date = version.firstBackup.date;
    VersionCard card{.id = concat("v", version.id()),
        .title = strip.text.dayName(date),
        .detail = strip.text.timeOfDay(date),
        .version = version.id(),
        .isDimmed = version.isHeld == false};
    if (version.trust == BackupTrust::estimated)
        card.marks.push_back(estimateMark());
    if (version.certainty == BrowseChange::Certainty::inferred)
        card.marks.push_back({"?", BrowserText::certaintyHelp(version.certainty).value_or("")});
    if (version.provenance != FileVersion::Provenance::index)
        // tr: File history: help of the drive symbol on a version's card.
        card.marks.push_back({"externaldrive", UILanguage::localized("Read from the backups"), true});
    if (const auto loss = strip.lastCopy.find(version.id()); loss != strip.lastCopy.end())
        card.marks.push_back({"hourglass", strip.text.lastCopyGoes(loss->second), true});
    return card;
}

VersionCard onlyInCloudCard(const VersionStrip& strip, const FileVersion& version, const BrowseBackup& since)
{
    const bool wasNotDeleted = !version.deletedAfterOnlyInCloud && !isMissingAfterOnlyInCloud(*strip.history, version);
    return {.id = concat("c", version.id()),
        .title = BrowserText::cloudOnlyCaption(strip.history->path),
        // tr: The card Only in iCloud, under those words: not in backups since this backup. %@: the backup's date
        // in-sentence form (“today, 14:10”).
        .detail = UILanguage::localized({"since %@", strip.text.dateInSentence(since.date)}),
        .marks = marksFor(version.endCertainty),
        .help = BrowserText::cloudOnlyHelp(version.endCertainty, wasNotDeleted),
        .opacity = eventCardOpacity};
}

std::string deletedByText(const BrowserText& text, platform::Time date)
{
    switch (text.dayOffset(date)) {
    case BrowserText::DayOffset::today:
        // tr: The card Deleted, under that word: the first backup without the item was made today. %@: its time of day.
        return UILanguage::localized({"by Today, %@", text.timeOfDay(date)});
    case BrowserText::DayOffset::yesterday:
        // tr: The card Deleted, under that word: the first backup without the item was made yesterday. %@: its time of
        // day.
        return UILanguage::localized({"by Yesterday, %@", text.timeOfDay(date)});
    case BrowserText::DayOffset::other: break;
    }
    // tr: The card Deleted, under that word. %@: the date of the first backup without the item, “Thu 1 Oct, 17:10”.
    return UILanguage::localized({"by %@", text.dateAndTime(date, BrowserText::DateForm::standalone)});
}

std::string deletedWhenText(const VersionStrip& strip, const FileVersion::Deleted& deletion)
{
    if (deletion.at) {
        const bool isApproximate = !deletion.in && strip.history->pendingDeletionIsApproximate;
        return strip.text.dateAndTime(*deletion.at, BrowserText::DateForm::standalone) +
               (isApproximate ? HistoryTexts::approximateMark : "");
    }
    // tr: The card Deleted, under that word: the deletion came after the newest backup, no time known.
    return deletion.in ? deletedByText(strip.text, deletion.in->date) : UILanguage::localized("Not backed up yet");
}

VersionCard deletedCard(const VersionStrip& strip, const FileVersion& version, const FileVersion::Deleted& deletion,
    BrowseChange::Certainty certainty)
{
    std::vector<std::string> help;
    if (!deletion.in)
        // tr: Help of the card Deleted.
        help.push_back(UILanguage::localized(
            "Deleted after the last backup: the next backup won’t hold it, the last one still does."));
    if (const std::optional<std::string> doubt = BrowserText::certaintyHelp(certainty))
        help.push_back(*doubt);
    return {.id = concat("d", version.id()),
        .title = HistoryTexts::deleted(),
        .detail = deletedWhenText(strip, deletion),
        .marks = marksFor(certainty),
        .help = platform::join(help, " "),
        .needsAttention = !deletion.in && strip.attention,
        .opacity = eventCardOpacity};
}

std::string notKnownHelp(std::span<const BrowseBackup> backups)
{
    // tr: Help of the card Not known.
    const std::string help = UILanguage::localized("Quillmere doesn’t know this item’s state in these backups.");
    const auto isInStretch = [](const BrowseBackup& backup) { return static_cast<bool>(backup.listedWith); };
    if (std::ranges::all_of(backups, isInStretch))
        // tr: Second sentence of the help of the card Not known; “they” are the backups.
        return concat(help, " ", UILanguage::localized("They are known only together with a later backup."));
    if (std::ranges::any_of(backups, isInStretch))
        // tr: Second sentence of the help of the card Not known; “them” are the backups.
        return concat(help, " ", UILanguage::localized("Some of them are known only together with a later backup."));
    return help;
}

VersionCard unknownCard(const VersionStrip& strip, std::span<const BrowseBackup> backups)
{
    VersionCard card{.id = concat("u", backups.front().id), .title = {}, .detail = {}, .opacity = 0.75};
    card.detail = backups.size() == 1 ? strip.text.dayName(backups.front().date)
                                      // tr: A card of unknown backups: how many backups, the count is 2 or more.
                                      : UILanguage::localized({counted("%lld backup", "%lld backups"), backups.size()});
    const std::optional<BrowseBackup>& indexStart = strip.history->notIndexedBefore;
    if (strip.reading) {
        // tr: Title of a card of backups that are still to be read.
        card.title = UILanguage::localized("Not read yet");
        // tr: Help of the card Not read yet.
        card.help = UILanguage::localized("Quillmere is reading the backups; versions appear as they’re found.");
        card.opacity = 0.6;
    } else if (indexStart && backups.front().id < indexStart->id) {
        // tr: Title of a card of backups that are older than the index.
        card.title = UILanguage::localized("Not indexed");
        // tr: Help of the card Not indexed. Load Full History is a button.
        card.help =
            UILanguage::localized("The index doesn’t reach back to these backups. Load Full History reads them.");
    } else {
        // tr: Title of a card of backups in which the item's state isn't known.
        card.title = UILanguage::localized("Not known");
        card.help = notKnownHelp(backups);
    }
    return card;
}

std::optional<VersionCard> thisMacCard(const VersionStrip& strip)
{
    const FileHistory& history = *strip.history;
    const FileVersion* const newest = history.versions.empty() ? nullptr : &history.versions.back();
    const std::optional<FileStat>& stat = history.onThisMac.stat();
    VersionCard card{.id = "mac", .title = HistoryTexts::thisMac(), .detail = {}, .opacity = eventCardOpacity};
    if (newest && isMissingAfterOnlyInCloud(history, *newest)) {
        card.detail = HistoryTexts::notOnThisMac();
        card.marks = {estimateMark()};
        // tr: Help of the card This Mac.
        card.help = UILanguage::localized(
            "It isn’t on this Mac now. When it was deleted isn’t known: no backup or local snapshot shows it.");
    } else if (stat && stat->isDataless && !(newest && newest->end)) {
        card.detail = BrowserText::cloudOnlyCaption(history.path);
        card.help = HistoryTexts::placeholderHelp();
    } else if (stat && history.changedSinceLastBackup == true) {
        // tr: The card This Mac, under those words: the file changed since the last backup.
        card.detail = UILanguage::localized("Not backed up");
        card.needsAttention = strip.attention;
    } else {
        return std::nullopt;
    }
    return card;
}

} // namespace

std::vector<VersionCard> versionCards(const VersionStrip& strip)
{
    const FileHistory& history = *strip.history;
    const std::vector<FileVersion>& versions = history.versions;
    std::vector<VersionCard> cards;
    const auto addUnknown = [&](std::int64_t after, std::int64_t before) {
        if (const auto backups = unknownBackupsBetween(history, after, before); !backups.empty())
            cards.push_back(unknownCard(strip, backups));
    };
    const auto startOf = [&](std::size_t index) {
        return index < versions.size() ? versions[index].id() : std::numeric_limits<std::int64_t>::max();
    };

    // The unknown backups before the first version are split where the index starts.
    constexpr std::int64_t beginning = std::numeric_limits<std::int64_t>::min();
    const std::int64_t cut = std::min(history.notIndexedBefore ? history.notIndexedBefore->id : startOf(0), startOf(0));
    addUnknown(beginning, cut);
    addUnknown(std::max(cut, beginning + 1) - 1, startOf(0));

    for (std::size_t index = 0; index < versions.size(); ++index) {
        const FileVersion& version = versions[index];
        cards.push_back(versionCard(strip, version));
        if (const auto* const cloud = version.ended<FileVersion::OnlyInCloud>()) {
            cards.push_back(onlyInCloudCard(strip, version, cloud->since));
            if (version.deletedAfterOnlyInCloud)
                cards.push_back(deletedCard(strip, version, {version.deletedAfterOnlyInCloud, std::nullopt},
                    version.deletedAfterOnlyInCloudCertainty));
        } else if (const auto* const deletion = version.ended<FileVersion::Deleted>()) {
            cards.push_back(deletedCard(strip, version, *deletion, version.endCertainty));
        }
        addUnknown(version.lastBackup.id, startOf(index + 1));
    }
    if (std::optional<VersionCard> card = thisMacCard(strip))
        cards.push_back(std::move(*card));
    return cards;
}

} // namespace corvane
