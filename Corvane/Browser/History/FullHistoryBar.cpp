#include "Corvane/Browser/History/FullHistoryBar.h"

#include "Corvane/Browser/Compare/VersionReadErrorText.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;
using platform::counted;

namespace {

Element warningLine(std::string text) { return Text(std::move(text)) | foreground(CorvaneAttention) | idealHeight(); }

Element twoLines(std::string first, std::string second)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 2},
        {Text(std::move(first)) | idealHeight(), footnote(std::move(second))});
}

std::string tooManyItemsText()
{
    // tr: Full history bar.
    return UILanguage::localized("This package holds too many items to compare its versions across backups.");
}

// MARK: The summary

std::string heldSpanText(const FileHistory::HeldSpan& span, const BrowserText& text)
{
    if (span.backups == 1)
        // tr: Full history bar, after Find in Backups: the one backup that holds the item. %@: the backup's date
        // in-sentence form (“today, 14:10”).
        return UILanguage::localized({"In the backup from %@", text.dateInSentence(span.first.date)});
    const std::string first = text.dateInSentence(span.first.date);
    const std::string last = text.dateInSentence(span.last.date);
    if (span.firstIsOldest)
        // tr: Full history bar, after Find in Backups. %lld: how many backups hold the item (2 or more); the dates of
        // the first, which is Time Machine's oldest, and of the last.
        return UILanguage::localized({"In %lld backups, from %@ (the oldest) to %@", span.backups, first, last});
    // tr: Full history bar, after Find in Backups. %lld: how many backups hold the item (2 or more); the dates of the
    // first and of the last.
    return UILanguage::localized({"In %lld backups, from %@ to %@", span.backups, first, last});
}

Element heldSpanSummary(const FileHistory::HeldSpan& span, const BrowserText& text)
{
    std::string held = heldSpanText(span, text);
    if (span.goneSince)
        // tr: Full history bar, after the backups that hold the item and “ · ”. %@: the first backup without it.
        held += " · " + UILanguage::localized({"gone since %@", text.dateInSentence(span.goneSince->date)});
    // tr: Full history bar, after Find in Backups. %lld: how many versions were found.
    std::string versions = UILanguage::localized({counted("%lld version.", "%lld versions."), span.versions});
    if (span.assumed > 0)
        // tr: Full history bar, after the number of versions.
        versions +=
            " " + UILanguage::localized("Backups between two reads with the same version weren’t read one by one.");
    return twoLines(held, versions);
}

Element historySummary(const FullHistoryBar& bar, const BrowserText& text)
{
    const FileHistory& history = *bar.history;
    if (bar.isFromFindInBackups && history.unreadBackups().empty()) {
        if (const std::optional<FileHistory::HeldSpan> span = history.heldSpan())
            return heldSpanSummary(*span, text);
    }
    if (!history.existedBeforeOldestBackup() || !history.oldestBackup)
        return {};
    std::string line =
        // tr: Full history bar: the item is older than every backup. %@: the oldest backup's day, “3 Sep”.
        UILanguage::localized({"Already there in the oldest backup (%@)", text.shortDay(history.oldestBackup->date)});
    if (const std::optional<VersionSignature>& signature = history.versions.front().signature)
        // tr: Full history bar, after Already there in the oldest backup and “ · ”. %@: a day, “3 Sep”.
        line += " · " + UILanguage::localized({"last modified %@", text.shortDay(signature->modificationDate())});
    return footnote(line);
}

// MARK: The row

Element readButton(const FullHistoryBar& bar, std::string title)
{
    return Button(std::move(title), [&bar] { bar.model->fullHistory.readFullHistory(FullHistoryReader::Mode::full); }) |
           idealSize();
}

Element stopButton(const FullHistoryBar& bar, std::string title)
{
    return Button(std::move(title), [&bar] { bar.model->fullHistory.cancelFullHistory(); }) | idealSize();
}

Element loadButton(const FullHistoryBar& bar)
{
    // tr: Full history bar: button that reads the item from every backup.
    return readButton(bar, UILanguage::localized("Load Full History")) | disabled(!bar.model->backupStats) |
           // tr: Help of the button Load Full History.
           tooltip(UILanguage::localized(
               "Reads this item from the backups the index doesn’t know, one by one. Backups on the backup disk are "
               "mounted read-only for a moment each; the backup disk must be connected."));
}

Elements restingRow(const FullHistoryBar& bar, const BrowserText& text)
{
    const FileHistory& history = *bar.history;
    if (history.hasUncomparableRead())
        return {footnote(tooManyItemsText())};
    if (history.notIndexedBefore)
        // tr: Full history bar. %@: the backup's date in-sentence form (“today, 14:10”).
        return {footnote(UILanguage::localized(
                    {"History before %@ isn’t indexed.", text.dateInSentence(history.notIndexedBefore->date)})),
            loadButton(bar)};
    if (canLoadFullHistory(history))
        // tr: Full history bar; “it” is the item.
        return {footnote(UILanguage::localized("Some backups’ state of it isn’t known.")), loadButton(bar)};
    if (history.readBeforeIndexStart())
        // tr: Full history bar: the item may have had another name in the backups before the index.
        return {footnote(UILanguage::localized("Older backups were looked up under the current name."))};
    return {};
}

Element barSpinner() { return Spinner() | baselineAt(0.75) | unspoken(); }

Elements lookingRow(const FullHistoryBar& bar, const FullHistoryState& state)
{
    return {
        barSpinner(),
        // tr: Full history bar, after Find in Backups. First %lld: the backups done; second: all that are to be read.
        twoLines(UILanguage::localized({"Looking in backups… %lld of about %lld", state.settled, state.total}),
            // tr: Full history bar, under Looking in backups….
            UILanguage::localized("Versions appear as they’re found.")) |
            equalDigits(),
        // tr: Full history bar: button that ends the reading and keeps what was found.
        stopButton(bar, UILanguage::localized("Stop")),
    };
}

Elements readingRow(const FullHistoryBar& bar, const FullHistoryState& state, const BrowserText& text)
{
    const std::string line = state.backup
                                 // tr: Full history bar. First %lld: the backups done; second: all that are to be read.
                                 // %@: the backup's date in-sentence form (“today, 14:10”).
                                 ? UILanguage::localized({"Reading backups… %lld of %lld (the backup from %@)",
                                       state.settled, state.total, text.dateInSentence(state.backup->date)})
                                 // tr: Full history bar. First %lld: the backups done; second: all that are to be read.
                                 : UILanguage::localized({"Reading backups… %lld of %lld", state.settled, state.total});
    const double done =
        static_cast<double>(state.settled) / static_cast<double>(std::max<std::int64_t>(state.total, 1));
    return {ProgressBar(done) | frame({.width = 120}) | baselineAt(1.1), footnote(line) | equalDigits(),
        stopButton(bar, HistoryTexts::cancel())};
}

std::string otherDiskNotReadText(const FullHistoryState& state)
{
    if (state.isNetwork)
        // tr: Full history bar. %@: the name of a network backup disk.
        return UILanguage::localized({"Backups on %@ weren’t read: its backup isn’t open right now. Open Time Machine "
                                      "(or wait for its next backup), then try again.",
            state.text});
    // tr: Full history bar. %@: the name of a backup disk.
    return UILanguage::localized(
        {"Backups on %@ weren’t read: it isn’t connected. Connect it, then try again.", state.text});
}

Elements stateRow(const FullHistoryBar& bar, const FullHistoryState& state, const BrowserText& text)
{
    using Kind = FullHistoryState::Kind;
    const Element tryAgain = readButton(bar, HistoryTexts::tryAgain());
    switch (state.kind) {
    case Kind::reading: return bar.isFromFindInBackups ? lookingRow(bar, state) : readingRow(bar, state, text);
    case Kind::waitingForBackup:
        // tr: Full history bar: the backups aren't read while Time Machine backs up.
        return {barSpinner(), footnote(UILanguage::localized("Waiting for the backup to finish…")),
            stopButton(bar, HistoryTexts::cancel())};
    case Kind::paused:
        // tr: Full history bar: the reading reached its time limit.
        return {footnote(UILanguage::localized("Stopped after 2 minutes; the rest isn’t read yet.")),
            // tr: Full history bar: button that reads on. %lld: the backups still to read.
            readButton(
                bar, UILanguage::localized({counted("Continue (%lld left)", "Continue (%lld left)"), state.count}))};
    case Kind::unreadable:
        return {footnote(UILanguage::localized(
                    // tr: Full history bar. %lld: how many backups.
                    {counted("%lld backup couldn’t be read (removed meanwhile, or no longer readable).",
                         "%lld backups couldn’t be read (removed meanwhile, or no longer readable)."),
                        state.count})),
            tryAgain};
    case Kind::failed:
        // tr: Full history bar. %@: the reason, or the system's error text.
        return {warningLine(UILanguage::localized({"Reading the backups failed: %@", state.text})), tryAgain};
    case Kind::otherDiskNotConnected: return {warningLine(otherDiskNotReadText(state)), tryAgain};
    case Kind::diskNotConnected: return {warningLine(diskNotConnectedText()), tryAgain};
    case Kind::noFullDiskAccess:
        // tr: Full history bar.
        return {warningLine(UILanguage::localized("Quillmere needs Full Disk Access to read the backups."))};
    case Kind::notComparable: break;
    }
    return {warningLine(tooManyItemsText())};
}

} // namespace

Element FullHistoryBar::body() const
{
    const BrowserText text = model->text();
    const std::optional<FullHistoryState> read = model->fullHistory.fullHistoryState();
    const Element summary = read ? Element() : historySummary(*this, text);
    const Elements row = read ? stateRow(*this, *read, text) : restingRow(*this, text);
    if (!summary && row.empty())
        return {};
    return VStack({.alignment = Horizontal::leading, .spacing = 4},
               {
                   summary,
                   when(!row.empty(),
                       [&] { return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 10}, row); }),
               }) |
           font(11) | controlSize(ControlSize::small) | fillWidth(Horizontal::leading) |
           padding({.horizontal = 20, .bottom = 10});
}

} // namespace corvane
