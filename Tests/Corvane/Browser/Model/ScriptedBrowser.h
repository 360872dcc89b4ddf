/*
 * Puts a script between the browser model and the sample data, so that a test decides when and how
 * each request is answered. An override works out its value first and hands it to `answer`, which
 * counts the request, waits for a pending delay and then throws the scripted failure or returns
 * the value. Tests change the script and the change list while requests may run on other threads,
 * so both sit behind `Locked`. `ScriptedFixture` builds the model over such a source and pairs
 * `delayed` with `deliver`, which hold an answer back and then let it through.
 */
#pragma once

#include "Sources/Base/JournalPath.h"
#include "Sources/Base/Locked.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/Samples/FixtureBrowser.h"
#include "Tests/Corvane/Browser/Model/ModelFixture.h"
#include "Tests/CorvaneAppModel/MadeUpChanges.h"

#include <atomic>
#include <exception>
#include <future>

namespace corvane {

/// The sample source, with requests that a test can count, fail and delay, and with a change list of the test's own.
class ScriptedBrowser final : public FixtureBrowser {
public:
    enum class Request { locations, changes, level, search, history, glance, risk, olderChanges };

    /// Keeps one answer back until it is released or goes out of scope.
    class Delay {
    public:
        // Turns true when the delayed request reaches `answer`, by which time its value has been
        // worked out.
        bool hasRequest() const { return *hasRequest_; }
        // May be called once, since a second `set_value` on the same promise throws. If the delay
        // is destroyed unreleased, the promise's destructor ends the wait instead.
        void release() { released_.set_value(); }

    private:
        friend ScriptedBrowser;
        // Shared with the action in the script, which may still set it after this object is gone.
        std::shared_ptr<std::atomic<bool>> hasRequest_ = std::make_shared<std::atomic<bool>>();
        std::promise<void> released_;
    };

    /// The next request of this kind gets the answer of the moment in which it is made, but late.
    [[nodiscard]] Delay delayNext(Request request)
    {
        Delay delay;
        script_.with([&](Script& script) {
            // A shared future can be copied, and so can the lambda that holds it. A second delay
            // for the same kind replaces one that no request has taken yet.
            script.delays[request] = [made = delay.hasRequest_, released = delay.released_.get_future().share()] {
                *made = true;
                // `wait` rather than `get`, which would throw a broken promise error if the delay
                // went out of scope unreleased.
                released.wait();
            };
        });
        return delay;
    }

    // Unlike a delay, a failure applies to every later request of its kind until `recover` or
    // another `fail` for that kind. The lambda keeps its own copy of the error and throws it with
    // the type `Error`, so the model can catch the exact class.
    template <class Error = std::runtime_error>
    void fail(Request request, const Error& error = Error("disk I/O error"))
    {
        script_.with([&](Script& script) { script.failures[request] = [error] { throw error; }; });
    }
    // Ends the failures of all kinds but leaves the counts and the pending delays.
    void recover()
    {
        script_.with([](Script& script) { script.failures.clear(); });
    }

    int count(Request request)
    {
        // A kind that was never requested gets an entry of 0 here.
        return script_.with([&](Script& script) { return script.counts[request]; });
    }

    /// In place of the sample changes: newest backup first, each backup's sorted by path.
    void setChanges(std::vector<BrowseChange> changes)
    {
        // The list is replaced as a whole and never edited, so a request that still reads the old
        // one is not disturbed. An empty vector counts as set too and gives an empty listing, not
        // the sample changes.
        changes_.setValue(std::make_shared<const Changes>(std::move(changes)));
    }

    std::vector<BrowseLocation> locations() override { return answer(Request::locations, FixtureBrowser::locations()); }
    ChangeListing changes(const ChangeQuery& query) override
    {
        return answer(Request::changes, changes_.value() ? ownListing(query) : FixtureBrowser::changes(query));
    }
    ChangeLevel hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
        const std::optional<std::string>& folder, std::int64_t limit) override
    {
        if (!changes_.value())
            return answer(Request::level, FixtureBrowser::hiddenLevel(header, query, folder, limit));
        // A header without a newest backup selects the changes filed under `pending`.
        const madeUp::Backup backup = newestBackup(header) ? newestBackup(header)->id : madeUp::pending;
        ChangeQuery inFolder = query;
        // `ownChanges` filters by the location of the query, so a folder narrows it and no folder
        // leaves it as it was.
        if (folder)
            inFolder.location = folder;
        return answer(Request::level, ChangeArrangement::level(ownChanges(backup, inFolder, true), folder,
                                          homeDirectory(), limit, ChangeArrangement::hiddenPrefix));
    }
    SearchListing search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides,
        std::optional<std::int64_t> hiddenLimit) override
    {
        return answer(Request::search, FixtureBrowser::search(text, limit, overrides, hiddenLimit));
    }
    FileHistory history(const std::string& path, const std::vector<BackupObservation>& reads) override
    {
        FileHistory history = FixtureBrowser::history(path, reads);
        for (const BackupObservation& read : reads) // shows which reads the request had
            history.presence.push_back({.backup = BrowseBackup::forKey(read.backupKey), .observation = read});
        return answer(Request::history, std::move(history));
    }
    Glance glance(const GlanceQuery& query) override { return answer(Request::glance, FixtureBrowser::glance(query)); }
    RiskListing lastCopyAtRisk(const RiskQuery& query) override
    {
        return answer(Request::risk, FixtureBrowser::lastCopyAtRisk(query));
    }
    std::optional<OlderChangesTarget> olderChanges(platform::Time before, const FolderOverrides& overrides) override
    {
        // From another source, so that the listing which it reads is not counted as a request.
        return answer(Request::olderChanges, FixtureBrowser().olderChanges(before, overrides));
    }

private:
    using Changes = std::vector<BrowseChange>;
    struct Script {
        std::map<Request, int> counts;
        std::map<Request, platform::Action> delays;
        std::map<Request, platform::Action> failures;
    };

    // The value is an argument and thus complete before any waiting, which is why a delayed answer
    // shows the state at the time of the request.
    template <class Value>
    Value answer(Request request, Value value)
    {
        // Only reads the script under the lock. Waiting inside it would block `count` and `fail`
        // for as long as the answer is held back. The delay is taken out and serves once, while
        // the failure is copied, so a `recover` during the wait comes too late for this request.
        const auto [delay, failure] = script_.with([&](Script& script) {
            ++script.counts[request];
            return std::pair(std::exchange(script.delays[request], nullptr), script.failures[request]);
        });
        if (delay)
            delay();
        if (failure)
            failure();
        return value;
    }

    // Keeps the order of the list. Needs a list from `setChanges`, as the pointer is followed
    // unchecked.
    Changes ownChanges(madeUp::Backup backup, const ChangeQuery& query, bool isHidden) const
    {
        Changes matching = *changes_.value();
        std::erase_if(matching, [&](const BrowseChange& change) {
            return change.backupID != backup || change.isHidden() != isHidden ||
                   !JournalPath::isDescendant(change.path, query.location.value_or("/"));
        });
        return matching;
    }

    // Starts a group whenever the backup differs from that of the group before, so changes of one
    // backup must be adjacent. Backups 20, 20, 10 give two groups, but 20, 10, 20 would give
    // three, with all of 20's changes in both of its groups. A backup whose changes all fall
    // outside the query still gets a group.
    ChangeListing ownListing(const ChangeQuery& query) const
    {
        ChangeListing listing;
        const auto all = changes_.value();
        for (const BrowseChange& change : *all) {
            const madeUp::Backup backup = change.backupID;
            if (listing.groups.empty() || listing.groups.back().header != madeUp::header(backup))
                listing.groups.push_back(madeUp::group(
                    backup, ownChanges(backup, query, false), std::ssize(ownChanges(backup, query, true))));
        }
        return listing;
    }

    Locked<Script> script_;
    // Null until `setChanges`, which means that the sample changes apply.
    Locked<std::shared_ptr<const Changes>> changes_;
};

/// An inactive model over a `ScriptedBrowser`.
class ScriptedFixture : public ModelFixture {
protected:
    using Request = ScriptedBrowser::Request;

    ScriptedFixture() { makeModel(source, source->now()); }

    /// Runs `action` and waits until the request that it causes has reached the source, which keeps the answer back.
    [[nodiscard]] ScriptedBrowser::Delay delayed(Request request, const std::function<void()>& action)
    {
        // Has to be in place before `action` runs, or the request could pass undelayed.
        ScriptedBrowser::Delay delay = source->delayNext(request);
        action();
        // `ASSERT_TRUE` cannot be used in a function that returns a value.
        EXPECT_TRUE(waitUntil([&] { return delay.hasRequest(); }));
        return delay;
    }

    /// Lets the delayed answer arrive.
    void deliver(ScriptedBrowser::Delay& delay)
    {
        delay.release();
        settle();
    }

    /// How many such requests `action` and its loads cause.
    int requestsDuring(Request request, const std::function<void()>& action)
    {
        const int before = source->count(request);
        action();
        // Loads that `action` starts may reach the source later, so they have to finish before the
        // second count.
        settle();
        return source->count(request) - before;
    }

    // Declared before `home`, which is initialised from it.
    const std::shared_ptr<ScriptedBrowser> source = std::make_shared<ScriptedBrowser>();
    const std::string home = source->homeDirectory();
};

} // namespace corvane
