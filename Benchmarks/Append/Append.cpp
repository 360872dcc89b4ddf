/*
 * Times how fast a journal store takes in generated events, and how much of that time the plain
 * inserts need by themselves. makeEvents builds the input once; main appends it to one store
 * before any timing, and readRows takes from that store the node and path IDs that insertBare
 * writes again through prepared statements. Both sides work through the same batches, each time
 * into a new store. An event and its path ID are matched only by batch and position, so the two
 * lists must stay in step.
 */
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <random>
#include <sqlite3.h>

// A million events into the journal, against the rows that they end up as, inserted bare.

using namespace corvane;

namespace {

constexpr std::size_t eventCount = 1'000'000;
constexpr std::size_t batchSize = 1'000;

using Batches = std::vector<std::vector<ChangeEvent>>;

/// Bursts of changes in one folder after another, as programs make them: a file is often touched several times.
Batches makeEvents()
{
    // The fixed seed gives the same draws in every run, so that separate runs time the same input.
    std::mt19937 random(1);
    Batches batches;
    std::string folder;
    for (std::uint64_t id = 1; id <= eventCount; ++id) {
        // IDs start at 1, so batches begin at 1, 1001, 2001 and so on, and ID 1000 still falls
        // into the first. As eventCount is a multiple of batchSize, every batch is full, which
        // insertBare relies on.
        if (id % batchSize == 1)
            batches.emplace_back();
        if (id % 40 == 1)
            folder = "/Users/ann/Projects/project" + std::to_string(random() % 50) + "/Sources/part" +
                     std::to_string(random() % 200) + "/build";
        ChangeEvent event;
        event.eventID = id;
        // The 40 events of a burst draw from only 30 names, so at least ten of them name a file
        // again.
        event.path = folder + "/object-file-" + std::to_string(random() % 30) + ".o";
        event.kind = ChangeEvent::Kind::modified;
        event.observedAt = {1.7e9 + static_cast<double>(id / batchSize)};
        event.rawFlags = 0x11000;
        event.fileID = random();
        batches.back().push_back(std::move(event));
    }
    return batches;
}

struct Node {
    std::int64_t id, parent;
    std::string name;
};

/// The rows that the events became, batch by batch: new nodes first.
struct Rows {
    std::vector<std::vector<Node>> nodes;
    std::vector<std::vector<std::int64_t>> pathIDs;
};

// Gives each node to the first batch whose largest path ID reaches it, which rests on node IDs
// that grow as paths are added. If the largest is 900 in the first batch and 1,700 in the second,
// the second gets nodes 901 to 1,700.
Rows readRows(JournalStore& store)
{
    Rows rows;
    const auto guard = store.lock();
    platform::Query nodes = guard.database().query("SELECT id, parent, name FROM nodes ORDER BY id");
    platform::Query events = guard.database().query("SELECT path_id FROM events ORDER BY event_id");
    // The node query stands one row ahead: a node too new for this batch waits there for a later
    // one, so this flag has to live across batches.
    bool hasNode = nodes.step();
    for (std::size_t batch = 0; batch < eventCount / batchSize; ++batch) {
        std::vector<Node>& newNodes = rows.nodes.emplace_back();
        std::vector<std::int64_t>& ids = rows.pathIDs.emplace_back();
        while (ids.size() < batchSize && events.step())
            ids.push_back(events.integer(0));
        // The maximum needs at least one ID, so the store must hold events for every batch. A
        // batch that only touches known paths gets an empty list of nodes.
        for (const std::int64_t last = *std::ranges::max_element(ids); hasNode && nodes.integer(0) <= last;
             hasNode = nodes.step())
            newNodes.push_back({nodes.integer(0), nodes.integer(1), nodes.string(2)});
    }
    return rows;
}

void check(bool isRight)
{
    if (!isRight) {
        std::fputs("SQLite failed\n", stderr);
        std::exit(1);
    }
}

void insertBare(sqlite3* database, const Batches& batches, const Rows& rows)
{
    const auto prepare = [database](const char* sql) {
        sqlite3_stmt* statement = nullptr;
        check(sqlite3_prepare_v2(database, sql, -1, &statement, nullptr) == SQLITE_OK);
        return statement;
    };
    // None of these statements returns rows, so any result but SQLITE_DONE is an error. The reset
    // readies the statement for new values and another step.
    const auto run = [](sqlite3_stmt* statement) {
        check(sqlite3_step(statement) == SQLITE_DONE);
        sqlite3_reset(statement);
    };
    sqlite3_stmt* begin = prepare("BEGIN IMMEDIATE");
    sqlite3_stmt* commit = prepare("COMMIT");
    sqlite3_stmt* node = prepare("INSERT INTO nodes(id, parent, name) VALUES (?, ?, ?)");
    sqlite3_stmt* insertion = prepare("INSERT INTO events VALUES (?, ?, ?, ?, ?, ?, ?)");
    for (std::size_t batch = 0; batch < batches.size(); ++batch) {
        run(begin);
        // Nodes go in before the events of their batch, whose path IDs refer to them.
        for (const Node& row : rows.nodes[batch]) {
            sqlite3_bind_int64(node, 1, row.id);
            sqlite3_bind_int64(node, 2, row.parent);
            // With SQLITE_STATIC, SQLite keeps the pointer and makes no copy. The names belong to
            // rows, which outlives the statements.
            sqlite3_bind_text(node, 3, row.name.data(), static_cast<int>(row.name.size()), SQLITE_STATIC);
            run(node);
        }
        for (std::size_t index = 0; index < batchSize; ++index) {
            const ChangeEvent& event = batches[batch][index];
            sqlite3_bind_int64(insertion, 1, static_cast<std::int64_t>(event.eventID));
            sqlite3_bind_int64(insertion, 2, rows.pathIDs[batch][index]);
            sqlite3_bind_int64(insertion, 3, static_cast<std::int64_t>(event.kind));
            sqlite3_bind_int64(insertion, 4, event.rawFlags);
            sqlite3_bind_int64(insertion, 5, static_cast<std::int64_t>(*event.fileID));
            sqlite3_bind_double(insertion, 6, event.observedAt.seconds);
            sqlite3_bind_int64(insertion, 7, static_cast<std::int64_t>(event.source));
            run(insertion);
        }
        run(commit);
    }
    for (sqlite3_stmt* statement : {begin, commit, node, insertion})
        sqlite3_finalize(statement);
}

} // namespace

int main()
{
    const Batches batches = makeEvents();
    const TestFolder folder;
    int files = 0;
    // Each call names another file, so every run starts on a store of its own.
    const auto newFile = [&] { return folder / std::to_string(++files); };

    // Filled once before the clock runs: the other side needs its rows, and the reading is timed on it.
    const auto filled = JournalStore::open(newFile(), {});
    for (const auto& batch : batches)
        filled->append(batch);
    const Rows rows = readRows(*filled);

    // One project in 50 draws about 500 of the 25,000 bursts, so some 20,000 events are to be
    // expected here.
    std::size_t found = 0;
    const double reading =
        measure::secondsFor([&] { found = filled->events("/Users/ann/Projects/project7", 0, eventCount).size(); });
    measure::print(
        "reading one folder's " + std::to_string(found) + " events", reading, static_cast<double>(found), "events");

    const SelfExclusion own = SelfExclusion{{"/Users/ann/store"}, {"/Users/ann/.local/share/Quillmere"}};
    measure::compare("append",
        {"journal store, batches of 1000",
            [&] {
                const auto store = JournalStore::open(newFile(), own);
                return measure::secondsFor([&] {
                    for (const auto& batch : batches)
                        store->append(batch);
                });
            }},
        {"the same rows, bare prepared statements",
            [&] {
                const auto store = JournalStore::open(newFile(), {}); // for the same tables and settings
                const auto guard = store->lock();
                return measure::secondsFor([&] { insertBare(guard.database().handle(), batches, rows); });
            }},
        eventCount, "events");
}
