/*
 * Builds the pane for one selected change: it collects what the model knows about the change,
 * derives facts, a preview and a restore offer from that, and stacks them in a column above a
 * footer. The body looks up the history and the group header first, because the note, the facts
 * and the offer all depend on them. They meet in a ChangeFacts, which holds references and
 * pointers to the body's locals and so must not outlive them. The history lookup at the end also
 * serves the inspector of a single file.
 */
#include "Corvane/Browser/Changes/ChangeInspector.h"

#include "Corvane/Browser/Changes/ChangeFacts.h"
#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Changes/ShowChanges.h"
#include "Corvane/Browser/Changes/VersionHistoryButton.h"
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/History/RestoreFooter.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"

#include <algorithm>
#include <iterator>

using namespace platform::ui;

namespace corvane {
namespace {

std::optional<VersionPreview::Subject> previewSubject(
    const BrowseChange& change, const std::optional<BrowseBackup>& groupBackup)
{
    // Without an older backup there is no earlier content to show, and folders have none of their
    // own. Kinds other than deleted and modified also end without a subject.
    if (change.isFolder || !change.olderBackup)
        return std::nullopt;
    if (change.kind == BrowseChange::Kind::deleted)
        return VersionPreview::Subject::lastCopy(*change.olderBackup);
    if (change.kind == BrowseChange::Kind::modified)
        return VersionPreview::Subject::change(*change.olderBackup, groupBackup);
    return std::nullopt;
}

/// The newest listed backup before the one from which the change is counted.
std::optional<BrowseBackup> previousListedBackup(const BrowserModel& model, const BrowseChange& change)
{
    if (!change.olderBackup || !*model.listing)
        return std::nullopt;
    // The first match wins, so this relies on the groups running from newest to oldest and on ids
    // growing with time. With an older backup 7 and groups at 9, 7 and 5, the result is 5. Groups
    // without a newest backup are passed over.
    for (const ChangeGroup& group : (*model.listing)->groups) {
        const BrowseBackup* backup = newestBackup(group.header);
        if (backup && backup->id < change.olderBackup->id)
            return *backup;
    }
    return std::nullopt;
}

std::optional<NoteBox> changeNote(const ChangeFacts& about)
{
    // A copy risk takes precedence, and the note drawn from the history appears only without one.
    if (about.risk)
        return NoteBox{
            about.text.riskNoteTitle(*about.risk), about.text.riskNote(*about.risk, about.change.path), true};
    return noCopyNote(about.history);
}

} // namespace

Element ChangeInspector::body() const
{
    const BrowserText text = model->text();
    const std::optional<FileHistory> history = inspectedHistory(*model, change.path);
    const std::optional<ChangeGroup::Header> header = model->inspectedHeader(change);
    const RiskItem* riskItem = model->selectedRiskItem();
    // The selected risk counts only if it belongs to this very change; otherwise the warning of
    // another item would appear here.
    const ChangeFacts about{change, text, header ? &*header : nullptr,
        riskItem && riskItem->change == change ? &riskItem->risk : nullptr, history ? &*history : nullptr, attention};
    const auto groupBackup = about.groupBackup() ? std::optional(*about.groupBackup()) : std::nullopt;
    const bool isPending = header && std::holds_alternative<NotBackedUpYet>(*header);
    const bool hasVersions = history && !history->versions.empty();
    const RestoreOffer offer = RestorePlanning::offer(
        change, groupBackup, history, isPending ? previousListedBackup(*model, change) : std::nullopt);

    std::vector<Fact> facts = about.facts();
    std::ranges::move(historyFacts(about.history, model->selectionHistoryError, text), std::back_inserter(facts));
    return VStack({.spacing = 0},
        {
            inspectorColumn({
                InspectorTitle{change.path, change.isFolder, text},
                when(changeNote(about), std::identity()),
                VersionPreview{model, previewSubject(change, groupBackup), change.path, change.isFolder, history},
                FactGrid{std::move(facts)},
                when(hasVersions, [&] { return VersionHistoryButton(model, *history, text); }),
                when(change.isFolder,
                    [&] {
                        return ShowChangesButton{model, change.path, change.package.has_value()};
                    }),
            }),
            when(hasVersions || (isPending && offer.primary),
                [&] {
                    // A change that is not backed up yet can have a footer without any versions,
                    // provided there is a primary offer. For every other change the footer depends
                    // on the versions alone.
                    return group(
                        {Divider(), RestoreFooter{model, offer, groupBackup ? groupBackup->span : std::nullopt}});
                }),
        });
}

std::optional<FileHistory> inspectedHistory(const BrowserModel& model, const std::string& path)
{
    const auto& history = *model.selectionHistory;
    // A history loaded for another path counts as none, so one item's versions never appear under
    // another. The caller gets a copy, which stays valid if the model replaces its own.
    return history && history->path == path ? std::optional(*history) : std::nullopt;
}

} // namespace corvane
