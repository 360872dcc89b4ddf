#include "Corvane/Browser/Find/FindInBackupsResult.h"

#include "Corvane/Browser/Find/FindInBackupsTable.h"
#include "Corvane/Browser/Find/FindInBackupsTexts.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Corvane/Shell/AttentionColors.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <iterator>

namespace corvane {

using namespace platform::ui;
using platform::counted;

namespace {

Element backToParentButton(const FindInBackupsResult& view)
{
    const std::string parent =
        FindInBackupsTexts::folderName(platform::paths::parent(view.sheet->listedFolder().value_or("")), view.text);
    // tr: Find in Backups: link that leaves an opened subfolder. %@: the name of the folder above it.
    return Button(Label(UILanguage::localized({"Back to “%@”", parent}), "chevron.backward"),
               [sheet = view.sheet] { sheet->up(); }) |
           linkButtons() | font(12);
}

Element olderBackupButton(const FindInBackupsResult& view)
{
    const std::optional<BrowseBackup> older = view.sheet->olderBackup();
    const std::string help =
        // tr: Help of the button Older Backup. %@: the backup's date in-sentence form (“today, 14:10”).
        older
            ? UILanguage::localized({"Lists this folder in the backup from %@.", view.text.dateInSentence(older->date)})
            // tr: Help of the disabled button Older Backup.
            : UILanguage::localized("Time Machine has no older backup.");
    // tr: Find in Backups: button that lists the same folder in the next older backup.
    return Button(UILanguage::localized("Older Backup"), [sheet = view.sheet] { sheet->listOlderBackup(); }) |
           disabled(!older) | tooltip(help) | idealSize();
}

Element resultTitle(std::string title) { return Text(std::move(title)) | weight(Weight::semibold) | idealHeight(); }

/// A view of its own, so that moving the selection builds no rows anew.
struct NotOnThisMacLine {
    std::shared_ptr<FindInBackupsModel> sheet;

    Element body() const
    {
        const BackupFolderEntry* const entry = sheet->selectedEntry();
        if (!entry || entry->kind == BackupFolderEntry::Kind::folder ||
            !sheet->listing()->notOnThisMac.contains(entry->name))
            return footnote(" ") | hidden(); // the sheet keeps its height between the clicks of a double click
        // tr: Find in Backups, under the listing. %@: the selected item's name.
        return footnote(UILanguage::localized({"Not on this Mac: %@", entry->name}));
    }
};

Element countLine(const FindInBackupsResult& view, const FindListing& listing, std::int64_t shown)
{
    const std::string count =
        // tr: Find in Backups, above the listing after “ · ”: how many names match.
        view.sheet->isFiltering() ? UILanguage::localized({counted("%lld match", "%lld matches"), shown})
                                  : BrowserText::itemCount(shown);
    return HStack({
        Text(FindInBackupsTexts::header(listing, view.text) + " · " + count) | font(12) | foreground(Color::secondary) |
            lineLimit(2) | idealHeight(),
        Spacer(8),
        olderBackupButton(view) | controlSize(ControlSize::small),
    });
}

Elements noMatchParts(const FindInBackupsResult& view, const FindListing& listing, std::int64_t visible)
{
    // tr: Find in Backups: button that lists the folder without the name. %lld: how many items it held.
    const Button showAll(UILanguage::localized({counted("Show %lld Item", "Show All %lld Items"), visible}),
        [sheet = view.sheet] { sheet->showAll = true; });
    return {
        resultTitle(FindInBackupsTexts::noMatch(view.sheet->trimmedName(), listing, view.text)),
        // tr: Find in Backups, under No match for…. %@: a count, “12 items”.
        Text(
            UILanguage::localized({"The folder held %@ in that backup. Try an older backup, or see everything it held.",
                BrowserText::itemCount(visible)})) |
            foreground(Color::secondary) | idealHeight(),
        HStack({olderBackupButton(view), showAll}),
    };
}

Elements entryParts(const FindInBackupsResult& view, const FindListing& listing)
{
    if (const std::int64_t shown = std::ssize(view.sheet->shownEntries()->all); shown > 0)
        return {
            countLine(view, listing, shown), FindInBackupsTable{view.sheet, view.text}, NotOnThisMacLine{view.sheet}};

    const std::int64_t visible = std::ssize(listing.contents.visibleEntries(view.sheet->trimmedName()));
    if (visible > 0)
        return noMatchParts(view, listing, visible);
    // tr: Find in Backups. First %@: the folder's name; second: the backup's date in-sentence form (“today, 14:10”).
    return {
        resultTitle(UILanguage::localized({"“%@” was empty in the backup from %@.",
            FindInBackupsTexts::folderName(listing.folder, view.text), view.text.dateInSentence(listing.backup.date)})),
        olderBackupButton(view)};
}

Element stateBody(const FindInBackupsResult& view, const std::shared_ptr<const FindListing>& listing)
{
    const auto skippedNote = [&] {
        // tr: Find in Backups, above the listing. %@: the backup's date in-sentence form (“today, 14:10”).
        return footnote(UILanguage::localized({"The backup from %@ was removed meanwhile; this is the next older one.",
            view.text.dateInSentence(listing->skipped.front().date)}));
    };
    return group({when(!listing->skipped.empty(), skippedNote), group(entryParts(view, *listing))});
}

Element stateBody(const FindInBackupsResult& view, const FindLooking& looking)
{
    const VStack lines({.alignment = Horizontal::leading, .spacing = 2},
        {
            Text(FindInBackupsTexts::status(looking, view.text)) | idealHeight(),
            when(looking.source == BackupObservation::Source::backupDisk,
                // tr: Find in Backups: under the progress.
                [] {
                    return footnote(UILanguage::localized("Reading from the backup disk. This can take a minute."));
                }),
            when(view.sheet->backupRunning(),
                // tr: Find in Backups: under the progress.
                [] {
                    return footnote(UILanguage::localized("Time Machine is backing up now, so this may take longer."));
                }),
        });
    return HStack(
        {.alignment = Vertical::top, .spacing = 10}, {Spinner() | controlSize(ControlSize::small) | unspoken(), lines});
}

Element stateBody(const FindInBackupsResult& view, const FindProblem& problem)
{
    using Kind = FindProblem::Kind;
    const bool canRetry = problem.kind == Kind::diskNotConnected || problem.kind == Kind::failed;
    const bool canGoOlder =
        problem.kind == Kind::folderNotThere || problem.kind == Kind::onlyInCloud || problem.kind == Kind::notReadable;
    const bool needsAttention = canRetry || problem.kind == Kind::notReadable;
    return group({
        Text(FindInBackupsTexts::problem(problem, view.text)) |
            foreground(needsAttention ? CorvaneAttention : Color::primary) | idealHeight(),
        when(canRetry, [&] { return Button(HistoryTexts::tryAgain(), [sheet = view.sheet] { sheet->tryAgain(); }); }),
        when(canGoOlder, [&] { return olderBackupButton(view); }),
    });
}

Element stateBody(const FindInBackupsResult&, const FindForm&) { return {}; }

} // namespace

Element FindInBackupsResult::body() const
{
    return VStack({.alignment = Horizontal::leading},
        {
            Divider(),
            when(!sheet->subfolders().empty(), [this] { return backToParentButton(*this); }),
            std::visit([this](const auto& shown) { return stateBody(*this, shown); }, sheet->state()),
        });
}

} // namespace corvane
