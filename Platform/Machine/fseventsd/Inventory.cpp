#include "Platform/Machine/fseventsd/Inventory.h"

#include <algorithm>

namespace platform::fseventsd {
namespace {

constexpr const char* inventorySchema = R"(
    CREATE TABLE IF NOT EXISTS inventory(
        folder INTEGER, name TEXT, item INTEGER, type INTEGER, contents INTEGER, changed INTEGER, access INTEGER,
        PRIMARY KEY(folder, name)) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS inventory_state(id INTEGER PRIMARY KEY, complete_for INTEGER))";

constexpr std::uint64_t oddMultiplier = 0x9E3779B97F4A7C15;
constexpr std::size_t mostKeptBuckets = 1 << 15;

/// The first eight bytes as a number that sorts as they do.
std::uint64_t leadingBytes(std::string_view name)
{
    std::uint64_t bytes = 0;
    for (std::size_t index = 0; index < sizeof bytes; ++index)
        bytes = bytes << 8 | (index < name.size() ? static_cast<unsigned char>(name[index]) : 0);
    return bytes;
}

/// Keeps the buckets for the next batch, but not those of a large catch-up.
template <class Map>
void empty(Map& map)
{
    if (map.bucket_count() > mostKeptBuckets)
        map = Map();
    else if (!map.empty())
        map.clear();
}

} // namespace

Inventory::Stamp Inventory::Stamp::of(const FileInfo& info)
{
    if (info.kind == FileInfo::Kind::folder)
        return {};
    return {
        static_cast<std::uint64_t>(info.size) * oddMultiplier ^ static_cast<std::uint64_t>(info.modifiedNanoseconds),
        info.changedNanoseconds, std::uint64_t{info.owner} << 12 | info.mode, info.links > 1};
}

std::size_t Inventory::KeyHash::operator()(const Key& key) const
{
    return std::hash<std::string>()(key.name) ^ key.folder * oddMultiplier;
}

Inventory::Inventory(Database& database) : database_(database)
{
    database_.execute(inventorySchema);
    storedCompleteFor_ = completeFor_ =
        static_cast<std::uint64_t>(database_.integer("SELECT complete_for FROM inventory_state").value_or(0));
}

// MARK: Reading

Inventory::Contents Inventory::contents(std::uint64_t folder) const
{
    Contents contents;
    Query row = database_.query("SELECT name, item, type, contents, changed, access FROM inventory WHERE folder = ?1");
    for (row.with(folder); row.step();) {
        const auto access = static_cast<std::uint64_t>(row.integer(5));
        const Stamp stamp{static_cast<std::uint64_t>(row.integer(3)), row.integer(4), access >> 1, (access & 1) != 0};
        contents.emplace(row.string(0),
            Item{static_cast<std::uint64_t>(row.integer(1)), static_cast<std::uint32_t>(row.integer(2)), stamp});
    }
    return contents;
}

std::vector<std::uint64_t> Inventory::folders() const
{
    std::vector<std::uint64_t> folders;
    for (Query row = database_.query("SELECT DISTINCT folder FROM inventory"); row.step();)
        folders.push_back(static_cast<std::uint64_t>(row.integer(0)));
    return folders;
}

// MARK: Updates

void Inventory::put(std::uint64_t folder, std::string_view name, const Item& item)
{
    updates_.insert_or_assign({folder, std::string(name)}, Update{Update::Kind::put, item});
}

void Inventory::erase(std::uint64_t folder, std::string_view name, std::uint64_t identity)
{
    const Update erasure{Update::Kind::eraseItem, {identity}};
    Update& update = updates_.try_emplace({folder, std::string(name)}, erasure).first->second;
    if (update.kind == Update::Kind::put && update.item.identity == identity)
        update.kind = Update::Kind::eraseName; // the put has replaced whatever is stored
    else if (update.kind == Update::Kind::touch)
        update = erasure;
}

void Inventory::touch(std::uint64_t folder, std::string_view name, std::uint64_t identity)
{
    updates_.try_emplace({folder, std::string(name)}, Update{Update::Kind::touch, {identity}});
}

void Inventory::clearAll()
{
    discard();
    clearsAll_ = true;
}

std::size_t Inventory::waiting() const
{
    return updates_.size() + cleared_.size() + (clearsAll_ || completeFor_ != storedCompleteFor_);
}

void Inventory::write()
{
    if (clearsAll_)
        database_.execute("DELETE FROM inventory");
    Query clear = database_.query("DELETE FROM inventory WHERE folder = ?1");
    for (const std::uint64_t folder : cleared_)
        clear.again().with(folder).run();

    // In about the table's order, which touches each page once. The sort keys lie side by side, so that sorting doesn't
    // follow pointers.
    struct Sorted {
        std::pair<std::uint64_t, std::uint64_t> order;
        const std::pair<const Key, Update>* entry;
    };
    std::vector<Sorted> ordered;
    ordered.reserve(updates_.size());
    for (const auto& entry : updates_)
        ordered.push_back({{entry.first.folder, leadingBytes(entry.first.name)}, &entry});
    std::ranges::sort(ordered, {}, &Sorted::order);

    Query put = database_.query("INSERT OR REPLACE INTO inventory VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7)");
    Query touch = database_.query("UPDATE inventory SET type = ?4, contents = ?5, changed = ?6, access = ?7 "
                                  "WHERE folder = ?1 AND name = ?2 AND item = ?3");
    Query eraseItem = database_.query("DELETE FROM inventory WHERE folder = ?1 AND name = ?2 AND item = ?3");
    Query eraseName = database_.query("DELETE FROM inventory WHERE folder = ?1 AND name = ?2");
    for (const Sorted& sorted : ordered) {
        const auto& [key, update] = *sorted.entry;
        const bool stores = update.kind == Update::Kind::put || update.kind == Update::Kind::touch;
        const auto described = stores ? described_.find(update.item.identity) : described_.end();
        const Item& item = described == described_.end() ? update.item : described->second;
        const auto store = [&, &key = key](Query& statement) {
            statement.again()
                .with(key.folder, key.name, item.identity, item.type, item.stamp.contents, item.stamp.changed,
                    item.stamp.access << 1 | item.stamp.isHardLinked)
                .run();
        };
        switch (update.kind) {
        case Update::Kind::put: store(put); break;
        case Update::Kind::touch:
            if (described != described_.end())
                store(touch);
            break;
        case Update::Kind::eraseItem: eraseItem.again().with(key.folder, key.name, item.identity).run(); break;
        case Update::Kind::eraseName: eraseName.again().with(key.folder, key.name).run(); break;
        }
    }
    if (completeFor_ != storedCompleteFor_)
        database_.query("INSERT OR REPLACE INTO inventory_state VALUES(1, ?1)").with(completeFor_).run();
}

void Inventory::didCommit()
{
    storedCompleteFor_ = completeFor_;
    discard();
}

void Inventory::discard()
{
    clearsAll_ = false;
    cleared_.clear();
    empty(updates_);
    empty(described_);
}

} // namespace platform::fseventsd
