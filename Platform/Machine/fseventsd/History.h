#pragma once

#include "Platform/Database/Database.h"
#include "Platform/Machine/fseventsd/Inventory.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace platform::fseventsd {

/// Writes the volume's event history, an SQLite file. Changes are buffered until `commit`, and buffered changes of one
/// item are coalesced. No client gets an ID before it is committed, so that no ID is used twice after a crash.
class History {
public:
    /// Opens or creates the history in `folder`. One that can't be read, or belongs to another volume, starts anew.
    History(const std::string& folder, const std::string& volume);

    /// Whether the history was there before this start.
    bool continues() const { return continues_; }

    /// Its updates are committed and discarded together with the changes.
    Inventory& inventory() { return *inventory_; }

    const std::string& storeUUID() const { return uuid_; }
    /// The newest ID that is on disk.
    std::uint64_t lastID() const { return committedID_; }

    /// After a reboot, skips the IDs that clients may have seen but that a power loss kept from reaching the disk.
    void leaveLostIDs();

    /// A row for a folder's path, good for the next change and for those that follow, up to `isRowGood`.
    std::uint64_t addFolder(const std::string& path);
    bool isRowGood(std::uint64_t row) const;

    /// An item that changed.
    void add(std::uint64_t folderRow, std::string_view name, std::uint64_t item, std::uint32_t flags);
    /// Like `add`, but never coalesced.
    void addAlone(std::uint64_t folderRow, std::string_view name, std::uint64_t item, std::uint32_t flags);
    /// Adds the type's flags to the waiting changes that have none: `types` by item, else those of a file.
    void describe(const std::unordered_map<std::uint64_t, std::uint32_t>& types);

    std::size_t waiting() const { return changes_.size(); }
    /// Throws `DatabaseError`; the changes then stay buffered.
    void commit();
    /// Drops the buffered changes.
    void discard();

    /// Forgets everything and takes another UUID; IDs go on.
    void renew();

private:
    struct Change {
        std::uint64_t id;
        std::uint64_t folder;
        std::string name;
        std::uint64_t item;
        std::uint32_t flags;
    };
    struct FolderRow {
        std::uint64_t id;
        std::string path;
    };

    void open(const std::string& file, const std::string& volume);
    void start(const std::string& volume);
    void write();
    void purge();
    std::int64_t purgeStep() const;
    std::int64_t removeLeadingDrops();
    void clear();

    std::unique_ptr<Database> database_;
    std::optional<Inventory> inventory_;
    const std::string boot_;
    std::string uuid_;
    bool continues_ = false;
    bool hasRestarted_ = false;
    std::uint64_t committedID_ = 0;
    std::uint64_t nextID_ = 0;
    std::uint64_t oldestGoodRow_ = 1;
    std::int64_t events_ = 0;
    const std::int64_t mostEvents_;

    std::vector<Change> changes_;
    std::vector<FolderRow> folders_;
    std::unordered_map<std::size_t, std::size_t>
        latest_; // hash of folder and name → the item's last change, if joinable
};

} // namespace platform::fseventsd
