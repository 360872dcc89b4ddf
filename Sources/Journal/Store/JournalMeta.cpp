/*
 * Translates between the text values of the `meta` table and ranges, IDs, lists and spans. Parsing
 * works from the outside in: `payload` strips the event store's UUID, commas separate items,
 * colons separate a UUID from its range and hyphens the ends of a range. Malformed items are
 * dropped singly, so one bad entry doesn't cost the rest.
 */
#include "Sources/Journal/Store/JournalMeta.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

namespace {

template <class Number>
std::optional<Number> parsed(std::string_view text)
{
    Number number = 0;
    return platform::parseNumber(text, number) ? std::optional(number) : std::nullopt;
}

// Without the erasure, an empty value or a stray separator could yield an entry with an empty
// name.
std::vector<std::string> nonEmptyPieces(std::string_view text, char separator)
{
    std::vector<std::string> pieces = platform::split(text, separator);
    std::erase(pieces, "");
    return pieces;
}

std::optional<EventRange> range(std::string_view text)
{
    // Exactly two numbers make a range: "10-20" does, "10" and "10-x" don't.
    const std::vector<std::uint64_t> ends = JournalMeta::eventIDs(text);
    return ends.size() == 2 ? std::optional(EventRange{ends[0], ends[1]}) : std::nullopt;
}

} // namespace

std::optional<std::uint64_t> JournalMeta::eventID(const std::optional<std::string>& text)
{
    return text ? parsed<std::uint64_t>(*text) : std::nullopt;
}

std::optional<std::int64_t> JournalMeta::number(const std::optional<std::string>& text)
{
    return text ? parsed<std::int64_t>(*text) : std::nullopt;
}

std::optional<std::string> JournalMeta::payload(const std::optional<std::string>& value, std::string_view storeUUID)
{
    // A missing value is treated like one without a bar, which also keeps the next line from
    // reading an empty optional. A value of another event store counts as absent. "U|" gives ""
    // for U, not nothing.
    const std::size_t bar = value ? value->find('|') : std::string::npos;
    if (bar == std::string::npos || std::string_view(*value).substr(0, bar) != storeUUID)
        return std::nullopt;
    return value->substr(bar + 1);
}

std::vector<EventRange> JournalMeta::ranges(std::string_view text)
{
    std::vector<EventRange> ranges;
    for (const std::string& item : nonEmptyPieces(text, ',')) {
        if (const auto found = range(item))
            ranges.push_back(*found);
    }
    return ranges;
}

std::vector<std::uint64_t> JournalMeta::eventIDs(std::string_view text)
{
    std::vector<std::uint64_t> ids;
    // Flattens single IDs and ranges alike: "50" gives 50, and "10-20,30-40" gives 10, 20, 30, 40.
    for (const std::string& item : platform::split(text, ',')) {
        for (const std::string& piece : platform::split(item, '-')) {
            if (const auto id = parsed<std::uint64_t>(piece))
                ids.push_back(*id);
        }
    }
    return ids;
}

std::vector<std::string> JournalMeta::list(std::string_view text) { return nonEmptyPieces(text, ','); }

JournalMeta::Spans JournalMeta::spans(std::string_view text)
{
    Spans spans;
    for (const std::string& item : list(text)) {
        const std::vector<std::string> parts = nonEmptyPieces(item, ':');
        if (parts.size() != 2)
            continue;
        // If a UUID occurs twice, the later range wins.
        if (const auto span = range(parts[1]))
            spans.insert_or_assign(parts[0], *span);
    }
    return spans;
}

std::string JournalMeta::text(const Spans& spans)
{
    // The map's order makes equal spans yield equal text, so `writeRetiredStores` can compare
    // texts to see whether anything changed.
    std::vector<std::string> items;
    for (const auto& [uuid, span] : spans)
        items.push_back(platform::concat(uuid, ":", span.lowerExclusive, "-", span.upperInclusive));
    return platform::join(items, ",");
}

} // namespace corvane
