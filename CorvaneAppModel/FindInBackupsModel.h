#pragma once

#include "CorvaneAppModel/FindInBackupsState.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Threads/OwnedActions.h"
#include "Platform/Threads/Task.h"
#include "Sources/Versions/FolderLookup.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The model of the sheet Find in Backups. The user names a folder, perhaps part of a file's name, and when the file
/// was last there; the model lists that folder straight from the backup that the moment points to, steps to older
/// backups and into subfolders, and hands a chosen file to the history page.
///
/// Main thread only. All that it tells is observed. A new lookup replaces the running one, whose answer is dropped.
class FindInBackupsModel {
public:
    struct Services {
        std::shared_ptr<BackupFolderListing> lister;         // without it nothing can be found
        std::function<std::vector<platform::Time>()> listed; // Time Machine's backups; called off the main thread
        std::function<bool()> isBackupRunning;
        platform::Clock now;
        std::function<void(const std::string& path, const std::optional<BackupObservation>& read)> showHistory;
    };
    using LastHadIt = FolderLookup::Start::Kind;
    /// The sheet's default action.
    enum class Primary { find, showHistory, openFolder };
    /// Some entries of a listing, in its order. They keep the listing alive.
    struct Entries {
        std::shared_ptr<const FindListing> listing;
        std::string filter;
        std::vector<const BackupFolderEntry*> all;

        /// Null where none has that name.
        const BackupFolderEntry* named(const std::string& name) const;
    };

    explicit FindInBackupsModel(Services services);

    // The form

    platform::Observed<std::string> name;
    platform::Observed<LastHadIt> lastHadIt{LastHadIt::recently};
    platform::Observed<platform::Time> onDate;
    platform::Observed<bool> showAll{false};                  // not only the name's matches
    platform::Observed<std::optional<std::string>> selection; // an entry's name

    const std::optional<std::string>& folder() const { return folder_; }
    /// Another folder stops the lookup and returns to the form.
    void setFolder(std::optional<std::string> folder);
    platform::Time now() const { return services_.now(); }

    // The lookup

    const FindInBackupsState& state() const { return state_; }
    /// Null unless a folder is listed.
    std::shared_ptr<const FindListing> listing() const;
    bool isLooking() const { return std::holds_alternative<FindLooking>(state()); }
    /// Whether Time Machine was backing up when the latest listing started.
    bool backupRunning() const { return backupRunning_; }
    /// Those opened in place, outermost first.
    const std::vector<std::string>& subfolders() const { return subfolders_; }
    /// `folder` with the opened subfolders.
    std::optional<std::string> listedFolder() const;
    /// The next backup before the one that was looked into.
    std::optional<BrowseBackup> olderBackup() const;

    std::string trimmedName() const;
    bool isFiltering() const;
    /// Worked out once for each listing and filter. Never null.
    std::shared_ptr<const Entries> shownEntries() const;
    /// Null without a selection among the shown entries.
    const BackupFolderEntry* selectedEntry() const;

    // Actions. Each does nothing where it doesn't apply.

    bool canFind() const { return services_.lister && folder() && !isLooking(); }
    void find();
    void listOlderBackup();
    void tryAgain();
    /// Lists a folder entry in the same backup.
    void open(const BackupFolderEntry& entry);
    /// Closes the innermost subfolder and selects it in its parent's listing.
    void up();
    void openHistory(const BackupFolderEntry& entry);
    /// Stops a running lookup and returns to the form. A listing or a problem stays.
    void cancel();

    Primary primary() const;
    void performPrimary();

private:
    void stopLookup();
    void list(const BrowseBackup& backup, const std::optional<std::string>& nameToSelect = std::nullopt);
    platform::Task<> chooseBackup(FolderLookup::Start start);
    platform::Task<> listFolder(std::string path, BrowseBackup backup, std::optional<std::string> nameToSelect);
    FolderLookup::Progress progressReporter();
    void selectAfterListing(const std::optional<std::string>& nameToSelect);

    const Services services_;
    platform::Observed<std::optional<std::string>> folder_;
    platform::Observed<std::vector<std::string>> subfolders_;
    platform::Observed<FindInBackupsState> state_;
    platform::Observed<std::optional<BrowseBackup>> current_; // the backup listed, or being listed
    platform::Observed<bool> backupRunning_{false};
    FolderLookup::Backups backups_; // as of the latest find
    mutable std::shared_ptr<const Entries> shown_;
    platform::TaskHandle lookup_;
    std::uint64_t lookupsStopped_ = 0; // tells a stale progress report
    platform::OwnedActions reports_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
