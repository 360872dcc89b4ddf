/*
 * Compares reading a long history through the event stream with reading its table directly. The
 * service is started and stopped, fill() writes a million rows into its database, and the service
 * is asked again before the timing begins. Both readers count the events and add up their values,
 * and the run ends with an error if too few came.
 */
#include "Benchmarks/BenchMachine.h"
#include "Benchmarks/Measure.h"
#include "Platform/Database/Database.h"
#include "Platform/Foundation/Text.h"

#include <cstdio>

// A million stored events as a stream delivers them, against the same rows read bare from the history's file.

using namespace platform;

namespace {

constexpr std::int64_t eventCount = 1'000'000;

/// Events in the history's own form, in folders that hold twenty of them each.
void fill(const std::string& file)
{
    Database history(file, Database::Access::readWrite, 5000);
    // One transaction holds all the rows, so the inserts aren't committed one by one, and the
    // store's last ID changes together with them.
    Transaction transaction(history);
    const std::int64_t first = history.integer("SELECT last_id FROM store").value() + 1;
    Query folder = history.query("INSERT INTO folders VALUES(?1, ?2)");
    Query event = history.query("INSERT INTO events VALUES(?1, ?2, ?3, ?4, ?5)");
    for (std::int64_t number = 0; number < eventCount; ++number) {
        // A folder's ID is that of the first event in it. With `first` at 1, number 47 gives 1 +
        // 40 = 41; the folder's row is written at number 40, ahead of its events.
        const std::int64_t in = first + number / 20 * 20;
        if (number % 20 == 0)
            folder.again().with(in, concat("/home/ann/Projects/project", number / 100'000, "/build/part", in)).run();
        event.again().with(first + number, in, concat("object-file-", number % 50, ".o"), 0x11000, number * 7919).run();
    }
    // Keeps last_id equal to the highest ID in the table.
    history.query("UPDATE store SET last_id = ?1, events = ?2").with(first + eventCount - 1, eventCount).run();
    transaction.commit();
}

} // namespace

int main()
{
    const measure::BenchMachine machine;
    // Asked before the stop because fill() needs the history's file with its tables and its last
    // ID.
    events::currentEventID();
    events::service::stop();
    const std::string file = paths::append(machine.serviceFolder(), "history.sqlite");
    fill(file);
    events::currentEventID();

    const auto checked = [](std::int64_t count, std::uint64_t sum) {
        // More than a million is fine, as the history may hold events from before fill(). The sum
        // makes both readers use the values they read.
        if (count < eventCount || sum == 0) {
            std::fputs("events are missing\n", stderr);
            std::exit(1);
        }
    };
    const auto stream = [&] {
        return measure::secondsFor([&] {
            std::int64_t count = 0;
            std::uint64_t sum = 0;
            measure::replay(0, [&](const std::vector<events::Entry>& entries) {
                for (const events::Entry& entry : entries) {
                    ++count;
                    sum += entry.id + entry.path.size();
                }
            });
            checked(count, sum);
        });
    };
    const auto bare = [&] {
        return measure::secondsFor([&] {
            std::int64_t count = 0;
            std::uint64_t sum = 0;
            // Opening the database is part of the measured time.
            Database history(file, Database::Access::readOnlyAlone, 5000);
            Query rows = history.query("SELECT id, folder, name, flags, item FROM events ORDER BY id");
            // Touches all five columns, so that the bare side reads whole rows too.
            for (; rows.step(); ++count)
                sum +=
                    static_cast<std::uint64_t>(rows.integer(0) + rows.integer(1) + rows.integer(3) + rows.integer(4)) +
                    rows.text(2).size();
            checked(count, sum);
        });
    };
    measure::compare("replay", {"stream", stream}, {"rows read bare", bare}, eventCount, "events", 10);
}
