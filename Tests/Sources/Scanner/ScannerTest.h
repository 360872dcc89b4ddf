/*
 * Runs a scanner loop step by step against backups held in memory, while its results go to a real
 * index file that the test reads back. The fixture itself is the scanner's mounter and its source
 * of conditions, and the callbacks it hands over read its fields at the moment of each call. A
 * test therefore steers the scanner by changing a field between steps, or from inside a callback.
 * Backups come first, then work() drives the loop, and changes() tells what ended up in the index.
 */
#pragma once

#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Scanner/Pairs/IndexScanSink.h"
#include "Sources/Scanner/ScannerLoop.h"
#include "Sources/Scanner/StoreIndexSource.h"
#include "Tests/Sources/Scan/MemoryTree.h"
#include "Tests/Support/LogLines.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Everything around the scanner: backups that exist only here, and a real scan store and change index.
class ScannerTest : public testing::Test, public ScanMounting, public ScanConditions {
protected:
    using Phase = BackupScannerStatus::Phase;
    using Status = ChangeSetRecord::Status;
    using Method = ChangeSetRecord::Method;
    static constexpr std::int64_t day = 86'400;
    static constexpr const char* scope = "/home";

    ScannerTest()
    {
        configuration.scopes = {scope};
        configuration.build = "1";
        list.destinationID = "disk";
        list.destinationsWithBackups = 1;
        services.store = BackupScanStore::openInMemory();
        services.index = std::make_shared<StoreIndexSource>(indexFile);
        services.sink = std::make_shared<IndexScanSink>(indexFile);
        // An empty owner makes this a plain pointer to the fixture: dropping the last copy deletes
        // nothing. An owning pointer would destroy a fixture that the test framework deletes
        // itself.
        services.mounter = std::shared_ptr<ScanMounting>(std::shared_ptr<void>(), this);
        services.conditions = std::shared_ptr<ScanConditions>(std::shared_ptr<void>(), this);
        // The list is handed out as it is at each call, so a backup added later shows up at the
        // next read, and a text in listError makes that read fail.
        services.backupList = [this] {
            if (!listError.empty())
                throw std::runtime_error(listError);
            return list;
        };
        services.log = lines.log();
        // This has to give the names under which backUp() files its trees: 864000.5 seconds are
        // floored to 864000, and divided by 86400 they give "b10".
        services.names = [](platform::Time date) { return "b" + std::to_string(date.floorSeconds() / day); };
        services.now = [this] { return platform::Time{now}; };
        services.random = [](std::int64_t) { return 0; };
        services.deviceExists = [this](const std::string& device) { return devices.count(device) > 0; };
    }

    /// A backup of that day, with a folder "home".
    MemoryTree& backUp(std::int64_t onDay)
    {
        // The half second makes sure that keys are taken in whole seconds: day 10 is listed as
        // 864000.5, while changes() asks for 864000.
        list.dates.push_back({static_cast<double>(onDay * day) + 0.5});
        auto tree = std::make_shared<MemoryTree>();
        tree->folder(scope, static_cast<std::uint64_t>(1000 + onDay));
        backups["b" + std::to_string(onDay)] = tree;
        return *tree;
    }
    /// Three of them: a file comes, and then goes.
    void backUpThrice()
    {
        // The pair of days 10 and 11 differs only by the new file, and the pair of days 11 and 12
        // only by the old one, so each set has a single cause.
        backUp(10).file("/home/old", 5, 1);
        backUp(11).file("/home/old", 5, 1).file("/home/new", 6, 2);
        backUp(12).file("/home/new", 6, 2);
    }

    ScannerLoop& loop()
    {
        // Built at first use, so a test or a derived fixture can still alter the configuration and
        // the services before that. After restart() the next call builds a new loop on the same
        // store and index file.
        if (!loop_)
            loop_ = std::make_unique<ScannerLoop>(configuration, services);
        return *loop_;
    }
    /// As after a restart.
    void restart() { loop_.reset(); }
    /// Steps until the scanner wants to wait; for how long.
    double work()
    {
        // A step without seconds is followed by the next one at once. The limit turns a loop that
        // never asks to wait into a failure instead of a test that hangs.
        for (int steps = 0; steps < 50; ++steps) {
            if (const ScannerOutcome outcome = loop().step(); outcome.seconds)
                return *outcome.seconds;
        }
        ADD_FAILURE() << "it never rests";
        return -1;
    }
    BackupScannerStatus status() { return loop().context().state.status(); }

    ChangeIndexStore& index()
    {
        // This is a store of the test's own on the file that the scanner's source and sink use, so
        // it sees what was really written.
        if (!index_)
            index_ = std::make_unique<ChangeIndexStore>(indexFile);
        return *index_;
    }
    /// "added /home/new", of the set that ends with the backup of that day.
    std::vector<std::string> changes(std::int64_t onDay, const std::string& inScope = scope)
    {
        // A missing set gives "no set", which keeps it apart from a set without entries, for which
        // the list is empty.
        const std::optional<ChangeSetRecord> set = index().changeSetByNewerKey(inScope, onDay * day);
        if (!set)
            return {"no set"};
        std::vector<std::string> changes;
        for (const ChangeEntry& entry : index().readEntries(*set->id))
            changes.push_back(platform::concat(caseName(entry.change), " ", entry.path));
        return changes;
    }

    bool hasLogged(const std::string& text) { return countLogged(text) > 0; }
    std::ptrdiff_t countLogged(const std::string& text) { return lines.count(text); }

    // ScanConditions
    bool isOnACPower() override { return isOnMains; }
    std::optional<bool> backupActivity() override { return backsUp; }

    // ScanMounting
    OpenedBackup open(const ScanBackupRef& backup) override
    {
        // Counted before onOpen, which may throw, so attempts that fail count as well.
        ++opened;
        if (onOpen)
            onOpen(backup);
        // A name without a tree makes at() throw. The last callback reads isWanted at each call,
        // so a test can withdraw a backup while it is being read.
        return {.tree = backups.at(backup.name),
            .mountedByScanner = true,
            .release = [this] { ++released; },
            .stillWanted = [this] { return isWanted.load(); }};
    }
    void removeLeftoverMounts() override {}
    bool timeMachineMountsBackups() override { return mountsBackups; }
    bool scannerMounts(const std::string&) override { return false; }
    std::optional<BackupDiskLookup> lastNotAttached() override { return lookup; }

    TestFolder folder;
    // Members are initialised in the order of their declaration, so the folder has to stay above
    // the path made from it.
    const std::string indexFile = folder / "change-index.sqlite";
    BackupScannerConfiguration configuration;
    ScannerServices services;
    ScanBackupList list;
    std::string listError;
    std::map<std::string, std::shared_ptr<MemoryTree>> backups;

    // Atomic, because a test can run the scanner on a thread of its own, which reads the clock
    // while the test goes on. It starts at day 100, long after the backups of days 10 to 12.
    std::atomic<double> now = 100.0 * day;
    std::atomic<bool> isOnMains = true;
    std::optional<bool> backsUp = false;
    std::atomic<bool> mountsBackups = true;
    std::atomic<bool> isWanted = true;
    std::function<void(const ScanBackupRef&)> onOpen; // may throw
    std::optional<BackupDiskLookup> lookup;
    std::set<std::string> devices;
    int opened = 0;
    int released = 0;

    LogLines lines;

private:
    // Declared last and so destroyed first: the loop goes before the fields above that its
    // callbacks refer to, and the index closes before the folder goes.
    std::unique_ptr<ChangeIndexStore> index_;
    std::unique_ptr<ScannerLoop> loop_;
};

} // namespace corvane
