/*
 * Wires a `BrowserModel` to fakes that a test can script through the shared pointers kept here.
 * `history` is a ready answer: a test may change it and then call `showHistory`, which sets it on
 * the model directly.
 */
#pragma once

#include "Corvane/Browser/Model/BrowserModel.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Tests/Corvane/Browser/History/Fakes.h"

namespace corvane::fakes {

/// A browser model over fakes, and a real file with three versions in the backups: 20, 5 and 1 hours old.
struct Browser {
    explicit Browser(const std::string& name = "Plan.txt") : path(folder / name)
    {
        // The same text as the newest version below, in keeping with `changedSinceLastBackup`
        // being false.
        platform::files::writeQuickly(path, "one\ntwo\nthree\nfour\n");
        versions->set(backup(20), {VersionSource::backup("old"), "one\n"});
        versions->set(backup(5), {.contents = "one\n2\nthree\n"});
        versions->set(backup(1), {.contents = "one\ntwo\nthree\nfour\n"});
        history.path = path;
        history.onThisMac = FileLookup::found({});
        history.changedSinceLastBackup = false;
        // Each pair is the first and last backup with that version: the oldest was there from 20
        // to 6 hours back, and the backup 5 hours back replaced it. The newest has no end.
        history.versions = {{backup(20), backup(6)}, {backup(5), backup(2)}, {backup(1), backup(0)}};
        history.versions[0].end = FileVersion::Replaced{backup(5)};
        history.versions[1].end = FileVersion::Replaced{backup(1)};
        history.versions[1].origin = history.versions[2].origin = FileVersion::Origin::modified;

        model->now = [] { return now; };
        model->versions = versions;
        model->backupStats = stats;
        model->folderLister = lister;
        // Of the backups that bound the versions, only those 20 and 0 hours back are readable.
        model->readableBackupDates = [] { return std::vector{backup(50).date, backup(20).date, backup(0).date}; };
        model->isActive = true;
        model->intervals.searchDelay = 0;
    }

    /// Puts `history` on the history page without a load.
    void showHistory(BrowserMode::Origin origin = BrowserMode::Origin::list)
    {
        model->mode = BrowserMode::file(history.path, origin);
        model->fileHistory = history;
    }

    // The order matters: `path` is built from `folder`, and `model` from `source`.
    TestFolder folder;
    const std::string path;
    FileHistory history;
    const std::shared_ptr<Source> source = std::make_shared<Source>();
    const std::shared_ptr<Versions> versions = std::make_shared<Versions>();
    const std::shared_ptr<Stats> stats = std::make_shared<Stats>();
    const std::shared_ptr<Lister> lister = std::make_shared<Lister>();
    const std::shared_ptr<BrowserModel> model = std::make_shared<BrowserModel>(source);
};

} // namespace corvane::fakes
