#pragma once

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform::fseventsd {

/// The volume's items as the history's events have left them: for each folder the names in it, with identity and
/// timestamps. Comparing the volume with it finds what changed while no reports arrived (see `CatchUp`).
///
/// It is a table in the history's file, keyed by the folder's identity, so moving a folder changes one row. Updates are
/// buffered and written in the transaction of their events: after a crash the two still agree.
class Inventory {
public:
    /// What tells that a file has changed. Zero for folders.
    struct Stamp {
        std::uint64_t contents = 0; // a hash of the size and the modification time
        std::int64_t changed = 0;   // the inode's change time, in nanoseconds
        std::uint64_t access = 0;   // owner and mode
        bool isHardLinked = false;

        static Stamp of(const FileInfo& info);
        friend bool operator==(const Stamp&, const Stamp&) = default;
    };
    struct Item {
        std::uint64_t identity = 0;
        std::uint32_t type = 0; // `itemIsFile`, `itemIsFolder` or `itemIsLink`
        Stamp stamp;
    };
    using Contents = std::unordered_map<std::string, Item>; // by name

    /// Creates the tables where they are missing.
    explicit Inventory(Database& database);

    /// The identity of the volume's folder if the stored inventory lists all of it, else 0.
    std::uint64_t completeFor() const { return storedCompleteFor_; }
    void setCompleteFor(std::uint64_t volume) { completeFor_ = volume; }

    /// These two read what is stored, without the buffered updates. They throw `DatabaseError`.
    Contents contents(std::uint64_t folder) const;
    std::vector<std::uint64_t> folders() const;

    void put(std::uint64_t folder, std::string_view name, const Item& item);
    /// Does nothing if another item has the name: a listing can be ahead of the reports.
    void erase(std::uint64_t folder, std::string_view name, std::uint64_t identity);
    /// The file under this name may have changed; `describe` says how.
    void touch(std::uint64_t folder, std::string_view name, std::uint64_t identity);
    /// The type and the stamp for all buffered updates of this file.
    void describe(const Item& file) { described_[file.identity] = file; }
    /// Erases the folder's stored items. Buffered updates are applied afterwards.
    void clear(std::uint64_t folder) { cleared_.push_back(folder); }
    void clearAll();

    std::size_t waiting() const;
    /// Writes the buffered updates, inside the caller's transaction; `didCommit` then drops them.
    void write();
    void didCommit();
    void discard();

private:
    struct Key {
        std::uint64_t folder;
        std::string name;

        friend bool operator==(const Key&, const Key&) = default;
    };
    struct KeyHash {
        std::size_t operator()(const Key& key) const;
    };
    struct Update {
        enum class Kind { put, touch, eraseItem, eraseName };
        Kind kind;
        Item item;
    };

    Database& database_;
    std::uint64_t storedCompleteFor_ = 0;
    std::uint64_t completeFor_ = 0;
    bool clearsAll_ = false;
    std::vector<std::uint64_t> cleared_;
    std::unordered_map<Key, Update, KeyHash> updates_;
    std::unordered_map<std::uint64_t, Item> described_; // by identity
};

} // namespace platform::fseventsd
