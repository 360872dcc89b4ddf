#include "Corvane/Browser/History/RestoreNotes.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "Sources/Base/UILanguage.h"

namespace corvane::RestoreNotes {
namespace {

using Role = RestoreChoice::Role;

/// For a choice that may not be exactly the version asked for. The sentences name a folder's contents themselves.
std::optional<std::string> doubtfulSentence(const RestoreChoice& choice, const std::string& date)
{
    const bool isNearBoundary = choice.nearBoundary && choice.role != Role::version;
    if (choice.laterCopyOf || !(isNearBoundary || choice.inferred))
        return std::nullopt;
    if (isNearBoundary && choice.isFolder)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores the folder as the backup from %@ holds it, with everything in it; the "
                                      "change was close to a backup’s time",
            date});
    if (isNearBoundary)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized(
            {"Restores the file as the backup from %@ holds it; the change was close to a backup’s time", date});
    if (choice.isFolder)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores the folder as the backup from %@ holds it, with everything in it; "
                                      "Quillmere can’t confirm it’s exactly this version",
            date});
    // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
    // 14:10”).
    return UILanguage::localized(
        {"Restores the file as the backup from %@ holds it; Quillmere can’t confirm it’s exactly this version", date});
}

std::string plainSentence(const RestoreChoice& choice, const std::optional<SpanningSet>& span, const BrowserText& text)
{
    const std::string date = text.dateInSentence(choice.backup.date);
    if (choice.laterCopyOf)
        // tr: Note under the Restore button, without its final period. Both %@: a backup's date in-sentence form
        // (“today, 14:10”).
        return UILanguage::localized({"Restores this version from the backup from %@, which holds it unchanged (the "
                                      "backup from %@ has been removed)",
            date, text.dateInSentence(choice.laterCopyOf->date)});
    if (choice.role == Role::lastCopy && span && span->since.id == choice.backup.id)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized(
            {"Restores the copy from the backup from %@; a backup in between may hold a newer one", date});
    if (choice.role == Role::lastCopy)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores the last backed-up copy, from the backup from %@", date});
    if (choice.role == Role::before)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores the version before this change, from the backup from %@", date});
    if (choice.role == Role::after)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores this change’s version, from the backup from %@", date});
    if (choice.isFolder)
        // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Restores this folder as backed up, from the backup from %@", date});
    // tr: Note under the Restore button, without its final period. %@: the backup's date in-sentence form (“today,
    // 14:10”).
    return UILanguage::localized({"Restores this version, from the backup from %@", date});
}

} // namespace

std::string helpText(const RestoreChoice& choice)
{
    if (choice.role == Role::lastCopy)
        // tr: Help of the Restore button.
        return UILanguage::localized("Copies the last backed-up copy to a folder you choose. Nothing is replaced.");
    if (choice.role == Role::before)
        // tr: Help of the Restore button.
        return UILanguage::localized(
            "Copies the version before this change to a folder you choose. Nothing is replaced.");
    if (choice.role == Role::after)
        // tr: Help of the Restore button.
        return UILanguage::localized("Copies this change’s version to a folder you choose. Nothing is replaced.");
    if (choice.isFolder)
        // tr: Help of the Restore button.
        return UILanguage::localized("Copies this folder as backed up to a folder you choose. Nothing is replaced.");
    // tr: Help of the Restore button.
    return UILanguage::localized("Copies this version to a folder you choose. Nothing is replaced.");
}

std::string menuTitle(const RestoreChoice& choice, const BrowserText& text)
{
    const platform::Time date = choice.backup.date;
    switch (text.dayOffset(date)) {
    case BrowserText::DayOffset::today:
        // tr: Item of the menu beside the Restore button. %@: the backup's time of day.
        return UILanguage::localized({"Restore Version from Today, %@", text.timeOfDay(date)});
    case BrowserText::DayOffset::yesterday:
        // tr: Item of the menu beside the Restore button. %@: the backup's time of day.
        return UILanguage::localized({"Restore Version from Yesterday, %@", text.timeOfDay(date)});
    case BrowserText::DayOffset::other: break;
    }
    // tr: Item of the menu beside the Restore button. %@: the backup's date, “Thu 1 Oct, 17:10”.
    return UILanguage::localized(
        {"Restore Version from %@", text.dateAndTime(date, BrowserText::DateForm::standalone)});
}

std::string noteText(
    const RestoreChoice& choice, const std::optional<SpanningSet>& span, bool readsBackupDisk, const BrowserText& text)
{
    std::optional<std::string> sentence = doubtfulSentence(choice, text.dateInSentence(choice.backup.date));
    if (!sentence) {
        sentence = plainSentence(choice, span, text);
        if (choice.isFolder)
            // tr: Note under the Restore button, for a folder. %@: the sentence “Restores …” without its period.
            sentence = UILanguage::localized({"%@, with everything in it", *sentence});
    }
    if (readsBackupDisk)
        // tr: Note under the Restore button. %@: the sentence “Restores …” without its period.
        return UILanguage::localized({"%@. It reads the backup disk, which must be connected.", *sentence});
    return *sentence + ".";
}

std::string unavailableText(const RestoreOffer& offer, const BrowserText& text)
{
    if (offer.primary)
        // tr: Note under the disabled Restore button. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized(
            {"Can’t be restored: Time Machine has removed the backup from %@, and no local snapshot of it is left.",
                text.dateInSentence(offer.primary->backup.date)});
    if (offer.reason == RestoreUnavailable::notBackedUpYet)
        // tr: Note under the disabled Restore button.
        return UILanguage::localized("Nothing to restore: this change isn’t backed up yet.");
    if (offer.reason == RestoreUnavailable::thinned)
        // tr: Note under the disabled Restore button.
        return UILanguage::localized(
            "Can’t be restored: Time Machine has removed that backup, and no local snapshot of it is left.");
    // tr: Note under the disabled Restore button.
    return UILanguage::localized("No backed-up copy to restore.");
}

} // namespace corvane::RestoreNotes
