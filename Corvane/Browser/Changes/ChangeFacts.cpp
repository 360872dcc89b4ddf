#include "Corvane/Browser/Changes/ChangeFacts.h"

#include "Corvane/Browser/Changes/ChangeRow.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/Risk/CopyRisk.h"
#include "Sources/Browse/Visibility/FinderVisibility.h"

#include <algorithm>
#include <iterator>

namespace corvane {
namespace {

using OptionalFact = std::optional<Fact>;

constexpr const char* approximateMark = " ≈";

Fact changeKindFact(const ChangeFacts& of)
{
    const bool isOnlyInCloud = of.risk && of.risk->isOnlyInCloud();
    // tr: A label in the inspector's facts: the kind of change (Added, Changed …).
    return {UILanguage::localized("Change"),
        isOnlyInCloud ? BrowserText::cloudOnlyCaption(of.change.path) : BrowserText::changeKind(of.change)};
}

OptionalFact lastCopyUntilFact(const ChangeFacts& of)
{
    if (!of.risk)
        return std::nullopt;
    // tr: A label in the inspector's facts in Last Copy at Risk: until when a backup holds the item's last copy.
    Fact fact{UILanguage::localized("Last copy until"), of.text.lastCopyUntil(*of.risk), true};
    if (of.risk->lossDate()) {
        // tr: Help on the inspector's “Last copy until” fact.
        fact.help = UILanguage::localized(
            "From Time Machine’s rules for keeping old backups (hourly for a day, daily for a month, then weekly), "
            "applied to its list of backups. Which daily backup it keeps as the weekly one isn’t documented: Quillmere "
            "only lists a copy when none of the likely ones holds it.");
    }
    return fact;
}

OptionalFact lastChangedFact(const ChangeFacts& of)
{
    if (!of.change.changedAt)
        return std::nullopt;
    // tr: A label in the inspector's facts: when the item last changed.
    Fact fact{UILanguage::localized("Last changed"),
        of.text.dateAndTime(*of.change.changedAt, BrowserText::DateForm::standalone)};
    if (of.change.changedAtIsApproximate) {
        fact.value += approximateMark;
        fact.help = approximateTimeHelp();
    }
    return fact;
}

OptionalFact movedFromFact(const ChangeFacts& of)
{
    if (!of.change.movedFrom)
        return std::nullopt;
    // tr: A label in the inspector's facts: the item's earlier location.
    return Fact{UILanguage::localized("Moved from"), of.text.pathDisplay(*of.change.movedFrom)};
}

OptionalFact changeSourceFact(const ChangeFacts& of)
{
    // tr: A label in the inspector's facts: how Quillmere learned of the change.
    Fact fact{UILanguage::localized("Source")};
    if (const SpanningSet* span = of.span()) {
        fact.value = of.text.wholeStretchSource(*span) + approximateMark;
        fact.help = of.text.wholeStretchSourceHelp(*span);
    } else if (of.change.foundByScan) {
        // tr: The inspector's Source value: Quillmere found this change by comparing the backup with the one before it,
        // not from file events it recorded.
        fact.value = UILanguage::localized("Found by comparing the two backups");
        // tr: Help on the inspector's Source value “Found by comparing the two backups”.
        fact.help = UILanguage::localized("Quillmere didn’t see this change being made: it compared this backup with "
                                          "the one before it, so it knows what changed but not when.");
    } else {
        return std::nullopt;
    }
    return fact;
}

OptionalFact backedUpFact(const ChangeFacts& of)
{
    if (!of.header)
        return std::nullopt;
    const BrowseBackup* backup = newestBackup(*of.header);
    Fact fact;
    if (of.change.kind != BrowseChange::Kind::deleted) {
        // tr: A label in the inspector's facts: when the change was backed up.
        fact.label = UILanguage::localized(platform::inContext("the inspector’s label", "Backed up"));
    } else if (backup) {
        // tr: A label in the inspector's facts: the first backup without a deleted item.
        fact.label = UILanguage::localized("Gone from");
    } else {
        // tr: A label in the inspector's facts: when the deletion was backed up.
        fact.label = UILanguage::localized("Deletion backed up");
    }
    if (backup) {
        fact.value = of.text.dateAndTime(backup->date, BrowserText::DateForm::standalone) +
                     (backup->disk ? " · " + *backup->disk : "");
    } else {
        // tr: The inspector's “Backed up” value for a change not backed up yet.
        fact.value = UILanguage::localized("Not yet");
        fact.attention = of.attention;
    }
    return fact;
}

OptionalFact certaintyFact(BrowseChange::Certainty certainty)
{
    // tr: A label in the inspector's facts: how sure Quillmere is of the change.
    Fact fact{UILanguage::localized("Certainty"), "", false, BrowserText::certaintyHelp(certainty)};
    if (!fact.help)
        return std::nullopt;
    if (certainty == BrowseChange::Certainty::nearBoundary) {
        // tr: The inspector's Certainty value.
        fact.value = UILanguage::localized("Near the backup time");
    } else {
        // tr: The inspector's Certainty value: not observed, worked out.
        fact.value = UILanguage::localized("Inferred");
    }
    return fact;
}

OptionalFact visibilityFact(const std::string& path, const Placement& placement)
{
    // tr: A label in the inspector's facts: whether Finder shows the item, and why not.
    Fact fact{UILanguage::localized("Visibility")};
    if (placement.hidden) {
        fact.value = BrowserText::visibility(*placement.hidden);
        fact.help = BrowserText::visibilityHelp(*placement.hidden);
    } else if (placement.shownByChoice) {
        fact.value = BrowserText::shownByChoice(*placement.shownByChoice);
        // tr: Help on the inspector's Visibility value “Shown by your choice for …”.
        fact.help = UILanguage::localized("Finder hides it, but you chose to show it with the visible files. "
                                          "Control-click it in the list to change that.");
    } else if (placement.package && *placement.package != path) {
        fact.value = BrowserText::insidePackage(*placement.package);
        // tr: Help on the inspector's Visibility value “Inside the package …”.
        fact.help = UILanguage::localized(
            "Finder shows a package as one item, so the list shows the changes inside it as one row.");
    } else {
        return std::nullopt;
    }
    return fact;
}

/// Whether a backup still holds the version that this deletion ended; nothing where that is not known.
std::optional<bool> isDeletedVersionHeld(const ChangeFacts& of)
{
    if (!of.history)
        return std::nullopt;
    for (const FileVersion& version : of.history->versions) {
        const auto* end = version.ended<FileVersion::Deleted>();
        if (end && (end->in ? std::optional(end->in->id) : std::nullopt) == of.change.backupID)
            return version.isHeld;
    }
    return std::nullopt;
}

std::string thinnedCopyHelp(std::optional<bool> isHeld)
{
    if (!isHeld) {
        // tr: Help on a backup “since thinned”.
        return UILanguage::localized(
            "Time Machine has removed this backup since Quillmere indexed it. Another backup may still hold a copy.");
    }
    if (*isHeld) {
        // tr: Help on the inspector's “Last copy in” for a thinned backup.
        return UILanguage::localized("Time Machine has removed this backup since; an older backup still holds a copy.");
    }
    // tr: Help on the inspector's “Last copy in” for a thinned backup.
    return UILanguage::localized("Time Machine has removed this backup since, and no backup holds this item any more.");
}

std::vector<Fact> lastCopyFacts(const ChangeFacts& of)
{
    if (of.change.kind != BrowseChange::Kind::deleted)
        return {};
    // tr: A label in the inspector's facts: the newest backup that holds a deleted item.
    const std::string label = UILanguage::localized("Last copy in");
    if (const SpanningSet* span = of.span())
        return {
            {label, of.text.lastCopyMaybeLater(*span) + approximateMark, false, of.text.lastCopyMaybeLaterHelp(*span)}};
    if (!of.change.olderBackup)
        return {};

    const BrowseBackup& older = *of.change.olderBackup;
    const bool isNearBoundary = of.change.certainty == BrowseChange::Certainty::nearBoundary;
    const std::optional<bool> isHeld = isDeletedVersionHeld(of);
    std::vector<std::string> help;
    if (isNearBoundary) {
        // tr: Help on the inspector's “Last copy in” value marked ≈.
        help.push_back(UILanguage::localized(
            "It was deleted close to a backup’s time, so the backup after this one may hold it too."));
    }
    if (older.isThinned)
        help.push_back(thinnedCopyHelp(isHeld));

    std::vector<Fact> facts{{label, of.text.removedSince(older.date, isNearBoundary, older.isThinned),
        older.isThinned && isHeld != true, help.empty() ? std::nullopt : std::optional(platform::join(help, " "))}};
    if (isHeld == false) {
        // tr: A label in the inspector's facts.
        std::string backups = UILanguage::localized("Backups");
        // tr: The inspector's Backups value for a deleted item.
        facts.push_back({std::move(backups), UILanguage::localized("No backup holds it any more"), true});
    }
    return facts;
}

} // namespace

const BrowseBackup* ChangeFacts::groupBackup() const { return std::get_if<BrowseBackup>(header); }

const SpanningSet* ChangeFacts::span() const
{
    const BrowseBackup* backup = groupBackup();
    return backup && backup->span ? &*backup->span : nullptr;
}

std::vector<Fact> ChangeFacts::facts() const
{
    std::vector<Fact> facts{changeKindFact(*this)};
    for (const OptionalFact& fact : {lastCopyUntilFact(*this), lastChangedFact(*this), movedFromFact(*this),
             changeSourceFact(*this), backedUpFact(*this), certaintyFact(change.certainty)}) {
        if (fact)
            facts.push_back(*fact);
    }
    const Placement placement{change.hidden, change.package, change.shownByChoice};
    std::ranges::move(itemFacts(change.path, change.isFolder, placement), std::back_inserter(facts));
    std::ranges::move(lastCopyFacts(*this), std::back_inserter(facts));
    return facts;
}

std::vector<Fact> itemFacts(const std::string& path, bool isFolder, const Placement& placement)
{
    // tr: A label in the inspector's facts: Document, Application, Folder …
    std::vector<Fact> facts{{UILanguage::localized("Kind"), BrowserText::kindName(contentKind(path, isFolder))}};
    if (OptionalFact visibility = visibilityFact(path, placement))
        facts.push_back(std::move(*visibility));
    return facts;
}

} // namespace corvane
