/*
 * Counts how often the check of one pair has failed in a row, in a single note of the store, so
 * the count outlasts a restart. Each failure reads the note, raises the count and writes it back.
 * A failure of another pair replaces the record and starts again at 1.
 */
#include "Sources/Scanner/Pairs/PairCheckFailures.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/LogDate.h"

#include <array>

namespace corvane {

using Record = PairCheckFailures::Record;

namespace {

constexpr const char* failuresKey = "pairCheckFailures";

} // namespace

std::string Record::text() const
{
    // The error comes last because it may contain commas itself. The time loses its fraction.
    return platform::concat(
        olderKey, ",", newerKey, ",", attempts, ",", static_cast<std::int64_t>(since.seconds), ",", lastError);
}

std::optional<Record> Record::parse(std::string_view text)
{
    std::array<std::int64_t, 4> numbers{};
    for (std::int64_t& number : numbers) {
        // Only the first four commas separate: "100,200,3,300,disk, full" gives the error "disk,
        // full". Fewer commas or a bad number make the whole note invalid, and note() then starts
        // a new record.
        const std::size_t end = text.find(',');
        if (end == std::string_view::npos || !platform::parseNumber(text.substr(0, end), number))
            return std::nullopt;
        text.remove_prefix(end + 1);
    }
    return Record{numbers[0], numbers[1], numbers[2], {static_cast<double>(numbers[3])}, std::string(text)};
}

void PairCheckFailures::note(const ScanPair& pair, const LogText& error)
{
    const std::optional<std::string> stored = context_.storedNote(failuresKey);
    std::optional<Record> record = stored ? Record::parse(*stored) : std::nullopt;
    if (!record || record->olderKey != pair.older.key || record->newerKey != pair.newer.key)
        record = Record{pair.older.key, pair.newer.key, 0, context_.now(), ""};
    ++record->attempts;
    record->lastError = error.text();
    try {
        context_.services.store->setMeta(failuresKey, record->text());
    } catch (const BackupScanStore::StoreError&) {
        // Then this failure doesn't count.
    }
    // Compared for equality so that the report comes once: with a limit of 5, the fifth failure is
    // reported and the sixth isn't.
    if (record->attempts != context_.configuration.stuckPairCheckAfter)
        return;
    context_.log(
        PipelineLogLevel::error, {"backfill check ", pair.label(), ": stuck, failed ", record->attempts,
                                     " times in a row since ", logDate(record->since), " (last: ", error, ")"});
    context_.recordError("the check of " + pair.label() + " keeps failing");
}

void PairCheckFailures::clear()
{
    // Saves a write in the usual case that nothing has failed.
    if (!context_.storedNote(failuresKey))
        return;
    try {
        context_.services.store->deleteMeta(failuresKey);
    } catch (const BackupScanStore::StoreError&) {
        // The next failure starts anew in any case, unless it is of the same pair.
    }
}

} // namespace corvane
