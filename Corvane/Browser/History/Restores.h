#pragma once

#include "CorvaneAppModel/RestoreState.h"
#include "CorvaneAppModel/VersionKey.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Threads/OwnedActions.h"
#include "Platform/Threads/Task.h"
#include "Sources/Base/CancelFlag.h"
#include "Sources/Versions/RestorePlanning.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace corvane {

struct BrowserText;
class VersionProviding;

inline VersionKey versionKey(const RestoreChoice& choice) { return {choice.path, choice.backup, choice.isFolder}; }

/// The restores of one browser window: where each offered version would be read from, the question where to put it,
/// and the copy itself. One restore runs at a time. Main thread only.
class Restores {
public:
    /// What it needs of its owner. Called on the main thread, and only while this object lives.
    struct Context {
        std::function<std::shared_ptr<VersionProviding>()> versions; // null for sample data
        std::function<BrowserText()> text;
        std::function<bool()> isActive;               // whether a window is open
        std::function<std::shared_ptr<void>()> owner; // held while a restore runs, so that its result is not lost
        std::function<void()> restored = [] {};       // after each restore that succeeded
    };

    explicit Restores(Context context) : context_(std::move(context)) {}

    /// Looks up where each choice would be read from.
    void loadRestoreSources(const std::vector<RestoreChoice>& choices);
    /// Whether the choice's backup is known to be gone, with no local snapshot left. Observed.
    bool isThinned(const RestoreChoice& choice) const;
    /// Observed.
    bool readsBackupDisk(const VersionKey& key) const;

    /// Shows the save dialog on the key window and restores to the place chosen there.
    void askWhereToRestore(const RestoreChoice& choice);
    void startRestore(const RestoreChoice& choice, const std::string& folder, const std::string& name);
    /// The restore's state is removed once the copy has stopped.
    void cancelRestore(const VersionKey& key);

    /// Observed.
    bool isRestoring() const;
    /// Observed.
    const RestoreStates& restoreStates() const { return states_; }

    /// The restores that ended while no window was open. The next window shows their results.
    const std::unordered_set<VersionKey>& unseenRestores() const { return unseen_; }
    void restoreKept(RestoreStates results) { states_ = std::move(results); }

private:
    struct Job {
        std::shared_ptr<VersionProviding> versions;
        RestoreChoice choice;
        std::string folder;
        std::string name;
        CancelFlag flag = {};
    };

    platform::Task<> loadSource(std::shared_ptr<VersionProviding> versions, VersionKey key);
    platform::Task<> showSaveDialog(RestoreChoice choice);
    platform::Task<> run(Job job);
    std::function<void(const Restorer::Stage&)> stageReporter(const VersionKey& key);
    void finishRestore(const VersionKey& key, std::optional<RestoreState> result);
    void setState(const VersionKey& key, std::optional<RestoreState> state);

    const Context context_;
    platform::Observed<RestoreStates> states_;
    std::unordered_map<VersionKey, CancelFlag> flags_;
    std::unordered_set<VersionKey> unseen_;
    platform::Observed<std::unordered_map<VersionKey, VersionSource>> sources_;
    std::unordered_set<VersionKey> sourcesPending_;
    platform::TaskHandle question_; // prepares the save dialog
    platform::OwnedActions reports_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
