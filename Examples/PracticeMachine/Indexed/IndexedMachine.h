#pragma once

#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Journal/Recording/JournalRecorder.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A practice machine whose changes are recorded in the journal, and whose backups the engine indexes.
///
///     IndexedMachine machine;
///     machine.addDisk("Backups");
///     const PracticeBackup first = machine.backUp();
///     machine.write("Documents/a.txt", "two");
///     const PracticeBackup second = machine.backUp();
///     machine.index();
///     machine.changes(second); // "Documents/a.txt" is new
class IndexedMachine : public PracticeMachine {
public:
    IndexedMachine() : IndexedMachine(Options()) {}
    /// Events are recorded whatever the options say.
    explicit IndexedMachine(const Options& options);
    ~IndexedMachine();

    /// As when the application is quit and opened again.
    void stopRecorder();
    void startRecorder();
    /// As the recorder does every few minutes: what it recorded, and what is missing, is known from then on.
    void checkpoint() { recorder_->rollOver(); }

    /// One indexing run over all that was backed up; answers the sets that it built or marked.
    std::vector<corvane::ChangeSetRecord> index(const corvane::ChangeIndexer::UpdateOptions& options = {});

    /// What the index says that the backup holds and the one before it did not.
    std::optional<corvane::ChangeSetRecord> changeSet(const PracticeBackup& backup) const;
    std::vector<corvane::ChangeEntry> changes(const PracticeBackup& backup) const;

    /// Whether indexing runs can look into backups. They can't where the disk was unplugged and no snapshot is left.
    bool canReadBackups = true;

    corvane::ChangeIndexStore& store() const { return *index_; }
    corvane::JournalStore& journal() const { return *journal_; }

private:
    corvane::ChangeIndexer indexer() const;

    const std::string storePath_;
    const std::shared_ptr<corvane::JournalStore> journal_;
    const std::shared_ptr<corvane::ChangeIndexStore> index_;
    const std::shared_ptr<corvane::BackupContents> contents_;
    platform::SerialQueue control_;
    platform::SerialQueue filler_;
    std::shared_ptr<corvane::JournalRecorder> recorder_;
};
