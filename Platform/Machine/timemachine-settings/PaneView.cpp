#include "Platform/Machine/timemachine-settings/PaneView.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Dates.h"
#include "Platform/Machine/timemachine-settings/PaneModel.h"

using namespace platform::ui;

namespace platform::timemachine {
namespace {

using Disk = PaneModel::Disk;
using PaneState = PaneModel::State;

Element note(const std::string& text) { return Text(text) | font(11) | foreground(Color::secondary) | idealHeight(); }

Element warning(const std::string& text)
{
    return HStack({.alignment = Vertical::top, .spacing = 6},
        {Symbol("exclamationmark.triangle.fill") | foreground(Color::orange) | unspoken(),
            Text(text) | selectable() | idealHeight() | fillWidth(Horizontal::leading)});
}

Element lines(Elements lines)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 2}, std::move(lines)) | fillWidth(Horizontal::leading);
}

// MARK: Disks

std::string diskState(const Disk& disk)
{
    if (!disk.isAvailable) // tr: Time Machine settings, under a backup disk’s name.
        return localized("Not connected");
    if (!disk.latestBackup) // tr: Time Machine settings, under a backup disk’s name.
        return localized("No backup yet");
    const std::string date =
        dateText({*disk.latestBackup}, "dMMMyjmm", Calendar::current(), Locale(environment().locale));
    // tr: Time Machine settings, under a backup disk’s name; %@ is a date with its time.
    return localized({"Latest backup: %@", date});
}

void confirmRemoval(PaneModel* model, const Disk& disk)
{
    const Alert alert{
        // tr: Time Machine settings, title of an alert; %@ is a backup disk’s name.
        .title = localized({"Stop backing up to “%@”?", disk.name}),
        // tr: Time Machine settings, text of the alert before a backup disk is removed.
        .text = localized("The backups on it stay there."),
        // tr: Time Machine settings: button that takes a backup disk off the list.
        .buttons = {localized("Remove Disk"), localized("Cancel")},
        .cancelButton = 1,
    };
    if (runAlert(alert, Window::key()) == 0)
        model->removeDisk(disk.id);
}

Element diskRow(PaneModel* model, const Disk& disk)
{
    return HStack({.spacing = 10},
        {Symbol("externaldrive") | font(20) | foreground(Color::secondary) | unspoken(),
            lines({Text(disk.name), when(!disk.place.empty(), [&] { return note(disk.place); }),
                when(disk.isAvailable || !disk.refusal, [&] { return note(diskState(disk)); }),
                when(disk.refusal, warning)}),
            // tr: Time Machine settings: button beside a backup disk; it asks first.
            Button(localized("Remove…"), [model, disk] { confirmRemoval(model, Disk(disk)); }) | idealSize()});
}

void chooseDisk(PaneModel* model)
{
    const FolderDialog dialog{
        // tr: Time Machine settings, in the dialog for a new backup disk.
        .message = localized("Choose a folder on the disk that is to hold the backups."),
        // tr: Time Machine settings: confirming button of the dialog for a new backup disk.
        .prompt = localized("Use for Backups"),
        .folder = files::isFolder("/media") ? "/media" : "/",
        .canCreateFolders = true,
    };
    showFolderDialog(dialog, Window::key(), [model](std::optional<std::string> folder) {
        if (folder)
            model->addDisk(*folder);
    });
}

Element disksSection(PaneModel* model, const PaneState& state)
{
    Elements rows;
    for (const Disk& disk : state.disks)
        rows.push_back(diskRow(model, disk));
    // tr: Time Machine settings, while there is no backup disk.
    const std::string hint = state.disks.empty() ? localized("Nothing is backed up until you choose a disk.") : "";
    // tr: Time Machine settings: button.
    rows.push_back(HStack(
        {lines({note(hint)}), Button(localized("Add Backup Disk…"), [model] { chooseDisk(model); }) | idealSize()}));
    // tr: Time Machine settings: title of the list of disks.
    return FormSection(localized("Backup Disks"), std::move(rows));
}

// MARK: Backups

Element automaticRow(PaneModel* model, const PaneState& state)
{
    // tr: Time Machine settings: switch.
    return Toggle(localized("Back Up Every Hour"),
        Binding<bool>([isOn = state.isAutomatic] { return isOn; }, [model](bool isOn) { model->setAutomatic(isOn); }));
}

Element progressRow(PaneModel* model, const PaneState& state)
{
    if (!state.isRunning) { // tr: Time Machine settings: button.
        return Button(localized("Back Up Now"), [model] { model->backUpNow(); }) | fillWidth(Horizontal::trailing);
    }
    // tr: Time Machine settings, above the progress bar.
    return HStack(
        {.spacing = 10}, {lines({Text(localized("Backing up…")), ProgressBar(state.fraction)}),
                             // tr: Time Machine settings: button while a backup runs.
                             Button(localized("Stop Backup"), [model] { model->stopBackup(); }) | idealSize()});
}

Element listRow(const std::string& title, const std::vector<std::string>& listed)
{
    const Element items = lines({note(join(listed, "\n"))});
    return lines({warning(title),
        listed.size() <= 4 ? items : ScrollView({.takesFocus = true}, items) | frame({.height = 110})});
}

void addIncompleteItems(Elements& rows, const PaneState& state)
{
    if (state.leftOutCount > 0) {
        // tr: Time Machine settings, above a list of files with the reason for each.
        const TextKey title = counted("The last backup left out %lld item:", "The last backup left out %lld items:");
        rows.push_back(listRow(localized({title, state.leftOutCount}), state.leftOut));
    }
    if (!state.linkedFolders.empty()) {
        // tr: Time Machine settings, above a list of symbolic links; only the links themselves are backed up.
        const TextKey title = counted("%lld alias leads to a folder outside your home folder, which is not backed up:",
            "%lld aliases lead to folders outside your home folder, which are not backed up:");
        rows.push_back(listRow(localized({title, std::ssize(state.linkedFolders)}), state.linkedFolders));
    }
    if (state.tornCount > 0) {
        // tr: Time Machine settings, above a list of files that were written to without a pause.
        const TextKey title =
            counted("%lld file kept changing while it was copied and may be damaged in the last backup:",
                "%lld files kept changing while they were copied and may be damaged in the last backup:");
        rows.push_back(listRow(localized({title, state.tornCount}), state.torn));
    }
}

Element backupsSection(PaneModel* model, const PaneState& state)
{
    Elements rows{automaticRow(model, state), progressRow(model, state)};
    if (state.failure) // tr: Time Machine settings; %@ is the reason.
        rows.push_back(warning(localized({"The last backup failed: %@", *state.failure})));
    addIncompleteItems(rows, state);
    return FormSection(std::move(rows)) | disabled(state.disks.empty());
}

} // namespace

Element PaneView::body() const
{
    const PaneState state = model->state->value_or(PaneState());
    std::optional<std::string> problem = state.readError ? state.readError : *model->problem;
    if (problem == state.failure) // told below
        problem.reset();
    return VStack({.spacing = 12}, {disksSection(model, state), when(state.loss, warning), when(problem, warning),
                                       backupsSection(model, state)}) |
           disabled(model->isWorking || !*model->state) | padding(20) | frame({.width = 500});
}

} // namespace platform::timemachine
