/*
 * Checks how FindInBackupsModel looks for a folder's entries in backups, newest first unless told
 * otherwise, and how it filters, opens and reports them. The fixture feeds it a fake lister and a
 * list of backup dates, and collects in `opened` what the model asks to show. A lookup runs in the
 * background, so expectations on its result go through `shown()`, `problem()` or `settle()`, which
 * wait for it to end.
 */
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Tests/Corvane/Browser/History/Fakes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using fakes::backup;
using fakes::waitUntil;
using testing::ElementsAre;
using Primary = FindInBackupsModel::Primary;

namespace {

class Finding : public testing::Test {
protected:
    Finding()
    {
        lister->folders[folder.path()] = {{.name = "plan 10.txt", .signature = VersionSignature()},
            {.name = "Old", .kind = BackupFolderEntry::Kind::folder}, {.name = ".plan"}, {.name = "Plan 2.txt"},
            {.name = "cloud", .isOnlyInCloud = true}};
        lister->folders[folder / "Old"] = {{.name = "inner"}};
        // The only entry that also exists on disk, so the model can tell it from the ones that are
        // just in the backup.
        platform::files::writeQuickly(folder / "Plan 2.txt", "");
        model.setFolder(folder.path());
    }

    void settle()
    {
        EXPECT_TRUE(waitUntil([&] { return !model.isLooking(); }));
    }
    std::vector<std::string> shown()
    {
        settle();
        std::vector<std::string> names;
        for (const BackupFolderEntry* entry : model.shownEntries()->all)
            names.push_back(entry->name);
        return names;
    }
    FindProblem::Kind problem()
    {
        settle();
        // std::get throws if the lookup ended in a listing, so a missing problem fails the test.
        return std::get<FindProblem>(model.state()).kind;
    }

    TestFolder folder;
    std::shared_ptr<fakes::Lister> lister = std::make_shared<fakes::Lister>();
    // Oldest first. The model reads this through a callback on `this`, so a test that changes it
    // affects the next lookup.
    std::vector<platform::Time> listed{backup(400).date, backup(48).date, backup(0).date};
    std::vector<std::pair<std::string, std::optional<BackupObservation>>> opened;
    // Declared last, as its callbacks use the members above: it is built after them and destroyed
    // before them.
    FindInBackupsModel model{{lister, [this] { return listed; }, [] { return false; }, [] { return fakes::now; },
        [this](const std::string& path, const auto& read) { opened.emplace_back(path, read); }}};
};

TEST_F(Finding, TheNameFiltersTheListingAndASingleMatchIsOneKeyFromItsHistory)
{
    // The stray blank and line break must be dropped: "n 10" is part of "plan 10.txt", but "n
    // 10\n" is not.
    model.name = " n 10\n";
    model.lastHadIt = FindInBackupsModel::LastHadIt::lastWeek;
    model.performPrimary();
    EXPECT_THAT(shown(), ElementsAre("plan 10.txt"));
    EXPECT_TRUE(model.listing()->notOnThisMac.contains("plan 10.txt"));
    EXPECT_FALSE(model.listing()->notOnThisMac.contains("Plan 2.txt"));
    // `lastWeek` led to backup(400), the first of `listed`, so nothing older is left to offer.
    EXPECT_EQ(model.olderBackup(), std::nullopt);
    model.performPrimary();
    ASSERT_EQ(opened.size(), 1u);
    EXPECT_EQ(opened[0].first, folder / "plan 10.txt");
    EXPECT_EQ(opened[0].second.value().backupKey, backup(400).id);

    model.name = ".p";
    EXPECT_THAT(shown(), ElementsAre(".plan"));
    EXPECT_EQ(model.primary(), Primary::find) << "the selected entry is filtered out";
    model.showAll = true;
    // Hidden names stay out even with `showAll`. The order ignores case and compares digits as
    // numbers, so 2 comes before 10.
    EXPECT_THAT(shown(), ElementsAre("cloud", "Old", "Plan 2.txt", "plan 10.txt"));
    EXPECT_EQ(model.shownEntries(), model.shownEntries());
    model.selection = "cloud";
    // An entry that is only in the cloud can be selected but gives no history to open.
    EXPECT_EQ(model.primary(), Primary::find);
}

TEST_F(Finding, SubfoldersOpenInPlaceAndStayOpenInOlderBackups)
{
    model.find();
    settle();
    model.selection = "Old";
    model.performPrimary();
    model.name = "x";
    // The entry is expected although "inner" contains no x.
    EXPECT_THAT(shown(), ElementsAre("inner"));
    model.listOlderBackup();
    EXPECT_THAT(shown(), ElementsAre("inner"));
    EXPECT_EQ(model.listing()->backup.id, backup(48).id);
    model.name = "";
    model.up();
    settle();
    // Going up selects the folder just left.
    EXPECT_EQ(*model.selection, "Old");
}

TEST_F(Finding, EveryFailureBecomesAProblemToGoOnFrom)
{
    using Kind = FindProblem::Kind;
    const auto fail = [&](std::map<std::int64_t, ReadError> failures) {
        lister->failures.setValue(std::move(failures));
    };
    const ReadError removed = ReadError::Kind::backupNotOnDestination;
    // A backup that is gone is passed over for the next older one, while another error stops the
    // lookup there. Trying again therefore lists backup(48), not backup(0).
    fail({{backup(0).id, removed}, {backup(48).id, ReadError::failed("disk error")}});
    model.find();
    EXPECT_EQ(problem(), Kind::failed);
    fail({});
    model.tryAgain();
    settle();
    EXPECT_EQ(model.listing()->backup.id, backup(48).id);

    fail({{backup(400).id, removed}});
    model.listOlderBackup();
    EXPECT_EQ(problem(), Kind::noBackupLeft);
    model.setFolder(folder / "never");
    model.find();
    EXPECT_EQ(problem(), Kind::folderNotThere);
    listed.clear();
    model.find();
    EXPECT_EQ(problem(), Kind::noBackups);
    // `listed` is still empty, so this answer shows that the disk is checked before the dates.
    model.setFolder("/Volumes/Stick");
    model.find();
    EXPECT_EQ(problem(), Kind::notOnStartupDisk);
}

TEST_F(Finding, TheAnswerOfAReplacedLookupIsDropped)
{
    lister->gate.isClosed = true;
    model.find();
    const FindLooking reading{BrowseBackup::forKey(backup(0).id), BackupObservation::Source::backupDisk};
    ASSERT_TRUE(waitUntil([&] { return model.state() == FindInBackupsState(reading); }));
    EXPECT_FALSE(model.canFind());
    model.setFolder(folder / "Old");
    EXPECT_EQ(model.state(), FindInBackupsState(FindForm()));
    lister->gate.isClosed = false;
    // The fixture and the model hold one reference each; a third lasts as long as the lookup does.
    ASSERT_TRUE(waitUntil([&] { return lister.use_count() == 2; })) << "the lookup has ended";
    EXPECT_EQ(model.state(), FindInBackupsState(FindForm()));
    model.find();
    EXPECT_THAT(shown(), ElementsAre("inner"));
}

} // namespace
