#pragma once

#include "Sources/Backups/Ports/BackupContents.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

/// Looks into backups by way of the local snapshots that they were made from. `prefetch` fills a cache, which the other
/// calls consult. Nothing is known of a backup that has no snapshot and isn't mounted.
class LocalSnapshotContents final : public BackupContents {
public:
    /// Nothing where the backup can't be read. Called without a lock held, from any thread.
    using Lookup =
        std::function<std::optional<Stats>(const BackupPoint& backup, const std::vector<std::string>& paths)>;
    using Read =
        std::function<std::optional<Stats>(const std::vector<std::string>& paths, const std::string& snapshot)>;

    /// The size of the cache, in backups; the least recently used one is evicted.
    static constexpr std::size_t rememberedBackups = 8;

    explicit LocalSnapshotContents(Lookup lookup) : lookup_(std::move(lookup)) {}
    /// Finds the snapshot of each backup by its date and reads it with `read`. Without one, as on a home disk that has
    /// no room for snapshots, the backup itself is read if it is mounted.
    static std::unique_ptr<LocalSnapshotContents> make(std::shared_ptr<LocalSnapshotSource> snapshots, Read read);

    std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) override;
    void prefetch(const std::vector<std::string>& paths, const BackupPoint& backup) override;
    bool isPlaceholder(const std::string& path, const BackupPoint& backup) override;

private:
    struct Answer {
        ItemState state;
        bool isPlaceholder;
    };
    struct Backup {
        std::string name;
        std::unordered_map<std::string, Answer> answers;
    };

    static std::optional<Answer> answerOf(const std::optional<FileStat>& stat);
    const Answer* find(const std::string& path, const std::string& backup) const; // with the lock held
    Backup& use(const std::string& backup);                                       // with the lock held

    const Lookup lookup_;
    std::mutex lock_;
    std::vector<Backup> backups_; // most recently used last
};

} // namespace corvane
