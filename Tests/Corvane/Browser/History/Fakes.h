/*
 * Stands in for the services behind the browser model, with answers that a test scripts and a
 * clock that stands still. The fakes may be called from worker threads, so a `Gate` can hold a
 * call midway: the test closes it, starts the work, waits until `arrived` has grown, then cancels
 * or opens it again. `waitUntil` runs the main loop meanwhile, so that results posted there get
 * through.
 */
#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/Semaphore.h"
#include "Sources/Base/Locked.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Samples/FixtureBrowser.h"
#include "Sources/Versions/BackupFolderListing.h"
#include "Sources/Versions/BackupStatReading.h"
#include "Sources/Versions/VersionProviding.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

/// What the tests of the history page, the version preview and Find in Backups share.
namespace corvane::fakes {

inline const platform::Time now{1'791'030'120}; // 3 October 2026, 14:22 in Berlin

inline BrowserText text()
{
    return {now, platform::Calendar("Europe/Berlin"), platform::Locale("en_GB").withLanguage(UILanguage::current()),
        "/home/ann"};
}

/// The backup so many hours before the one of today, 14:10.
inline BrowseBackup backup(int hoursBack)
{
    // `backup(5)` is 14:22 less 12 minutes and 5 hours, 09:10. The same hours give the same key,
    // so tests can call this again instead of keeping the result.
    return BrowseBackup::forKey(now.floorSeconds() - 12 * 60 - hoursBack * 3600, BackupTrust::exact);
}

/// With ordinary spaces in place of no-break ones.
inline std::string plain(std::string words)
{
    for (const std::string_view space : {"\u00A0", "\u202F"}) {
        // `space.size()` counts bytes, 2 for the first and 3 for the second in UTF-8. The search
        // starts over each time and ends because an ordinary space never matches.
        for (std::size_t at; (at = words.find(space)) != std::string::npos;)
            words.replace(at, space.size(), " ");
    }
    return words;
}

/// Runs the main loop until `isDone`; false after 15 seconds.
[[nodiscard]] inline bool waitUntil(const std::function<bool()>& isDone)
{
    const platform::Deadline deadline = platform::Deadline::after(15);
    // Pending work runs before each test of `isDone`, the first included, and a result that is
    // there counts even if the deadline has just passed.
    for (platform::MainLoop::shared().runPending(); !isDone(); platform::MainLoop::shared().runPending()) {
        if (deadline.hasPassed())
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

/// Holds up the threads that pass it while it is closed.
struct Gate {
    std::atomic<bool> isClosed = false;
    std::atomic<int> arrived = 0;

    void pass()
    {
        // Counted before the wait, so a test that sees the number grow knows that a thread has
        // come this far. It also counts threads that find the gate open.
        ++arrived;
        while (isClosed)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
};

/// Versions that a test makes up, by the IDs of their backups. Set the script before the first call.
struct Versions final : VersionProviding {
    struct Version {
        VersionSource source = VersionSource::localSnapshot("snapshot");
        std::string contents = "text\n";
        std::vector<ReadError> failures = {}; // of the first reads
    };

    VersionSource source(const BrowseBackup& of, bool) override
    {
        // `operator[]` adds a default version for a backup that the test didn't set, so no lookup
        // fails.
        return script.with([&](auto& all) { return all[of.id].source; });
    }
    std::optional<SnapshotDate> snapshotDate(const BrowseBackup&) override { return std::nullopt; }
    std::optional<std::string> cachedCopy(const std::string&, std::int64_t) override { return std::nullopt; }
    void releaseCopies(const std::set<std::string>& stillInUse) override { inUse = stillInUse; }

    std::string read(const VersionReader::Request& request, const VersionReader::CancellationTest& isCancelled,
        const VersionReader::StageCallback& progress) override
    {
        requests.with([&](auto& all) { all.push_back(request); });
        progress(VersionReader::Stage::opening);
        // Cancellation is tested after the gate, so a test can cancel a read while it is held
        // there.
        reads.pass();
        if (isCancelled())
            throw ReadError(ReadError::Kind::cancelled);
        // The copy is taken before the first failure is removed: this read throws that failure and
        // the next one sees the rest. With two failures, reads 1 and 2 throw and read 3 gives the
        // contents.
        const Version version = script.with([&](auto& all) {
            const Version before = all[request.backupKey];
            if (auto& failures = all[request.backupKey].failures; !failures.empty())
                failures.erase(failures.begin());
            return before;
        });
        if (!version.failures.empty())
            throw version.failures.front();
        // A folder for each backup keeps copies of the same file name from overwriting one
        // another.
        const std::string folder = cache / platform::concat(request.backupKey);
        platform::files::createFolders(folder);
        const std::string copy = platform::paths::append(folder, platform::paths::lastComponent(request.path));
        platform::files::writeQuickly(copy, version.contents);
        return copy;
    }

    Restorer::Result restore(const std::string&, const BrowseBackup&, const std::string& folder,
        const std::string& name, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(const Restorer::Stage&)>& progress) override
    {
        // Sends 1001 reports and stops at 1000 of 4000, so a restore held at the gate stands at a
        // quarter.
        for (std::int64_t done = 0; done <= 1000; ++done)
            progress({.kind = Restorer::Stage::Kind::copying, .done = done, .total = 4000});
        restores.pass();
        if (isCancelled())
            throw RestoreError(RestoreError::Kind::cancelled);
        if (restoreFailure)
            throw *restoreFailure;
        return {platform::paths::append(folder, name), false, 4000};
    }

    void set(const BrowseBackup& of, const Version& version)
    {
        // Replaces the whole version, with any failures still to come.
        script.with([&](auto& all) { all[of.id] = version; });
    }

    TestFolder cache;
    Locked<std::map<std::int64_t, Version>> script;
    Locked<std::vector<VersionReader::Request>> requests;
    std::set<std::string> inUse;
    std::optional<RestoreError> restoreFailure;
    Gate reads;
    Gate restores;
};

/// Every backup holds the same file.
struct Stats final : BackupStatReading {
    bool isFreeToRead(const BrowseBackup&) override { return isFree; }
    BackupStat statItem(const std::string&, const BrowseBackup&, bool, const std::function<bool()>&) override
    {
        gate.pass();
        // Stays until the test clears it, so every call fails, unlike the failures in `Versions`,
        // which are used up.
        if (const std::optional<ReadError> error = failure.value())
            throw *error;
        return {BackupObservation::State::present, VersionSignature{.size = 5}, 1};
    }

    std::atomic<bool> isFree = false;
    Locked<std::optional<ReadError>> failure;
    Gate gate;
};

struct Lister final : BackupFolderListing {
    BackupFolder listFolder(const std::string& path, const BrowseBackup& in, const BackupFolderEntry::CountsItems&,
        const std::function<bool()>&, const std::function<void(BackupObservation::Source)>& progress) override
    {
        // Reported before the gate, so a held listing has already named its source. After the gate
        // a failure set for the backup goes before a folder that is missing.
        progress(BackupObservation::Source::backupDisk);
        gate.pass();
        if (const auto failing = failures.value(); failing.contains(in.id))
            throw failing.at(in.id);
        if (!folders.contains(path))
            throw ReadError(ReadError::Kind::fileNotInBackup);
        return {folders.at(path)};
    }

    // Has no lock, so it has to be filled before a listing starts on another thread.
    std::map<std::string, std::vector<BackupFolderEntry>> folders; // the same in every backup
    Locked<std::map<std::int64_t, ReadError>> failures;
    Gate gate;
};

/// The sample source with histories of the test's own.
struct Source final : FixtureBrowser {
    // `now` is qualified because `FixtureBrowser` has a member of that name, which would be found
    // first.
    Source() : FixtureBrowser(Scenario::normal, fakes::now) {}
    FileHistory history(const std::string& path, const std::vector<BackupObservation>& reads) override
    {
        // Without a function from the test, the samples' own history is given.
        return historyOf ? historyOf(path, reads) : FixtureBrowser::history(path, reads);
    }

    std::function<FileHistory(const std::string&, const std::vector<BackupObservation>&)> historyOf;
};

} // namespace corvane::fakes
