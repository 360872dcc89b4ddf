#include "Corvane/Browser/Glance/GlanceHeadline.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Wording.h"
#include "Sources/Browse/Glance/Glance.h"

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

/// What has changed since the newest backup.
struct PendingWork {
    std::optional<std::string> count; // "3 documents and 1 project"
    bool isSingle = false;
    bool isNone = false; // for certain

    explicit PendingWork(const std::optional<GlancePending>& pending)
    {
        if (!pending)
            return;
        count = BrowserText::pendingCount(pending->documents, pending->projects, pending->mayBeIncomplete);
        isSingle = pending->documents + pending->projects == 1;
        isNone = !count && !pending->mayBeIncomplete;
    }
};

/// The time alone for today.
std::string momentInSentence(platform::Time date, const BrowserText& text)
{
    return text.dayOffset(date) == BrowserText::DayOffset::today ? text.time(date) : text.dateInSentence(date);
}

std::string nothingChangedSince()
{
    // tr: Under At a Glance's headline. “then”: the newest backup.
    return localized({"No documents changed since then"});
}

std::string onlyOnThisMac(const PendingWork& work)
{
    if (work.isNone)
        return nothingChangedSince();
    if (!work.count)
        // tr: Under At a Glance's headline “Nothing backed up since …”.
        return localized({"Changes since then are only on this Mac"});
    if (work.isSingle)
        // tr: Under At a Glance's headline “Nothing backed up since …”. %@: “1 document”, “at least 1 project”.
        return localized({"%@ is only on this Mac", *work.count});
    // tr: Under At a Glance's headline “Nothing backed up since …”. %@: “3 documents and 1 project”.
    return localized({"%@ are only on this Mac", *work.count});
}

std::string includedInRunningBackup(const PendingWork& work, const std::string& since)
{
    if (work.count)
        // tr: Under “Backing up now…”. %1$@: “1 document”, “3 documents and 1 project”; %2$@: “14:10”, “yesterday,
        // 14:10”, with its article.
        return localized({"Includes %@ changed since %@", *work.count, since});
    // tr: Under “Backing up now…”. %@: “14:10”, “yesterday, 14:10”, with its article.
    return localized({"Includes the changes since %@", since});
}

std::string changedSinceBackup(const PendingWork& work)
{
    if (work.isNone)
        return nothingChangedSince();
    if (!work.count)
        // tr: Under At a Glance's headline “Everything up to … is backed up”.
        return localized({"Changes since then aren’t backed up yet"});
    // tr: Under At a Glance's headline “Everything up to … is backed up”. %@: “1 document”, “3 documents and 1
    // project”.
    return localized({"%@ changed since then", *work.count});
}

std::string nextBackupPart(const std::optional<WatchdogStatus::NextBackup>& next, const BrowserText& text)
{
    if (!next || (next->around && *next->around <= text.now))
        return {};
    if (!next->around)
        // tr: Under At a Glance's headline, after “ · ”: the Mac is on battery.
        return localized({"next backup when on power"});
    // tr: Under At a Glance's headline, after “ · ”. %@: “14:10”, “Thu 1 Oct, 00:10”, with its article.
    return localized({"next backup around %@", momentInSentence(*next->around, text)});
}

Element toneSymbol(GlanceTone tone)
{
    switch (tone) {
    case GlanceTone::attention: return Symbol("exclamationmark.triangle.fill") | foreground(CorvaneAttention);
    case GlanceTone::running: return Symbol("arrow.triangle.2.circlepath") | foreground(Color::accent);
    case GlanceTone::normal: break;
    }
    return Symbol("checkmark.circle.fill") | foreground(Color::green);
}

} // namespace

std::optional<GlanceHeadline> GlanceHeadline::make(
    const Glance& glance, const GlanceStatus& status, const BrowserText& text)
{
    if (!glance.newestBackup)
        return std::nullopt;
    const platform::Time newest = glance.newestBackup->date;
    const PendingWork work(glance.pending);

    GlanceHeadline headline;
    headline.tone = glanceTone(status.attention, status.backingUp);
    switch (headline.tone) {
    case GlanceTone::attention:
        // tr: At a Glance's headline while backups fail. %@: “today, 14:10”, “Thu 1 Oct, 14:10”, with its article.
        headline.title = localized({"Nothing backed up since %@", text.dateInSentence(newest)});
        // tr: After “ · ” while a backup runs.
        headline.detail = parts({onlyOnThisMac(work), status.backingUp ? localized({"backing up now"}) : ""});
        break;
    case GlanceTone::running:
        // tr: At a Glance's headline while a backup runs.
        headline.title = localized({"Backing up now…"});
        headline.detail = includedInRunningBackup(work, momentInSentence(newest, text));
        break;
    case GlanceTone::normal:
        // tr: At a Glance's headline. %@: “14:10”, “yesterday, 14:10”, “Thu 1 Oct, 14:10”, with its article.
        headline.title = localized({"Everything up to %@ is backed up", momentInSentence(newest, text)});
        headline.detail = parts({changedSinceBackup(work), nextBackupPart(status.nextBackup, text)});
        break;
    }
    headline.detail = platform::capitalized(headline.detail, text.locale);
    if (glance.pending && !status.backingUp)
        // tr: Tooltip of At a Glance's headline.
        headline.help =
            localized({"Counted from what Quillmere recorded since the last backup: documents Finder shows that were "
                       "added, changed, moved or deleted, a project folder (one with .git, Package.swift and the like) "
                       "counting once. All Changes lists them under “Not backed up yet”."});
    return headline;
}

Element GlanceHeadline::body() const
{
    const Element lines = VStack({.alignment = Horizontal::leading, .spacing = 4},
        {
            Text(title) | foreground(tone == GlanceTone::attention ? CorvaneAttention : Color::primary),
            Text(detail) | font(13) | foreground(Color::secondary) | lineLimit(4),
        });
    return HStack({.alignment = Vertical::firstTextBaseline}, {toneSymbol(tone) | unspoken(), lines}) |
           font(Font::title2.withWeight(Weight::semibold)) | lineLimit(3) | tooltip(help) |
           speech({.children = Speech::Children::combined, .isHeader = true});
}

} // namespace corvane
