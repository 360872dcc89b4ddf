#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Browse/Risk/CopyRisk.h"

namespace corvane {

using namespace wording;

// A loss has three forms: an estimate (no rule dates it), due (its date has come) and dated.

namespace {

std::string cloudOnlySentence(const std::string& path)
{
    if (isInCloudStorage(path))
        // tr: First sentence of the inspector's note on a document at risk.
        return localized({"On this Mac it is only in the cloud, so newer backups don’t hold it."});
    // tr: First sentence of the inspector's note on a document at risk.
    return localized({"On this Mac it is only in iCloud, so newer backups don’t hold it."});
}

std::string holdersSentence(const BrowserText& text, const CopyRisk& risk)
{
    const platform::Time last = risk.lastCopy.date;
    const platform::Time first = risk.heldBy.empty() ? last : risk.heldBy.front().date;
    const std::string days = text.calendar.isSameDay(first, last)
                                 ? text.dayName(last)
                                 : platform::concat(text.formatted(first, "dMMM"), " – ", text.formatted(last, "dMMM"));
    if (!risk.lossDate())
        // tr: In the inspector's note on a document at risk. %@: “Today”, “Mon 12 Oct”, “3 Sep – 9 Sep”.
        return localized({"Time Machine has been deleting its oldest backups lately, and its last copy is only in the "
                          "oldest ones (%@).",
            days});
    // tr: In the inspector's note on a document at risk. %@: “Today”, “Mon 12 Oct”, “3 Sep – 9 Sep”.
    return localized({"Its last copy is only in daily backups (%@). Once backups are a month old, Time Machine keeps "
                      "one a week, and by its rules none of these stays.",
        days});
}

} // namespace

std::string BrowserText::riskIntroduction()
{
    // tr: Above the list of Last Copy at Risk.
    return localized({"The last backed-up copy of these documents is only in backups Time Machine will remove. They "
                      "aren’t on this Mac any more, or only in the cloud. Restore what you want to keep."});
}

std::string BrowserText::riskListNote(bool isPartial)
{
    // tr: Under the list of Last Copy at Risk.
    const std::string note = localized(
        {"Quillmere knows the backups it has indexed since it started; documents deleted before then aren’t listed."});
    if (!isPartial)
        return note;
    // tr: Second sentence under the list of Last Copy at Risk.
    return sentences(
        {note, localized({"There may be more: Quillmere looked at only some of the files that are only in iCloud."})});
}

std::string BrowserText::riskWhen(const CopyRisk& risk) const
{
    if (!risk.lossDate())
        // tr: In a row of Last Copy at Risk: when the last copy goes.
        return localized({"in the next few days"});
    if (risk.isLostBy(now))
        // tr: In a row of Last Copy at Risk: when the last copy goes.
        return localized({"at the next backup"});
    // tr: In a row of Last Copy at Risk: when the last copy goes. %@: “12 Oct”.
    return localized({inContext("a day", "around %@"), shortDay(*risk.lossDate())});
}

std::string BrowserText::riskNoteTitle(const CopyRisk& risk) const
{
    if (!risk.lossDate())
        // tr: Title of the inspector's note on a document at risk.
        return localized({"Its last copy probably goes in the next few days"});
    if (risk.isLostBy(now))
        // tr: Title of the inspector's note on a document at risk.
        return localized({"Its last copy goes with the next backup"});
    // tr: Title of the inspector's note on a document at risk. %@: “Today”, “Mon 12 Oct”.
    return localized({"Its last copy goes around %@", dayName(*risk.lossDate())});
}

std::string BrowserText::riskNote(const CopyRisk& risk, const std::string& path) const
{
    return sentences({
        risk.isOnlyInCloud() ? cloudOnlySentence(path) : "",
        holdersSentence(*this, risk),
        // tr: Last sentence of the inspector's note on a document at risk.
        localized({"Restore it to keep it."}),
    });
}

std::string BrowserText::lastCopyUntil(const CopyRisk& risk) const
{
    if (!risk.lossDate())
        // tr: Value of the inspector's “Last copy until”.
        return localized({"probably a few more days"});
    if (risk.isLostBy(now))
        // tr: Value of the inspector's “Last copy until”.
        return localized({"the next backup"});
    // tr: Value of the inspector's “Last copy until”. %@: “Today”, “Mon 12 Oct”.
    return localized({inContext("a day", "about %@"), dayName(*risk.lossDate())});
}

std::string BrowserText::lastCopyGoes(platform::Time date) const
{
    if (date <= now)
        // tr: In a file's history: when the last copy of a version goes.
        return localized({"Goes with the next backup"});
    // tr: In a file's history: when the last copy of a version goes. %@: “Today”, “Mon 12 Oct”.
    return localized({"Goes around %@", dayName(date)});
}

} // namespace corvane
