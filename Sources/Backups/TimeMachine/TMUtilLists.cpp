/*
 * Gets lists of backups and of local snapshot dates from verbs that print plain text. `lines` cuts
 * the output into trimmed lines that aren't empty, and the two parsers then filter them:
 * `parseBackupList` keeps absolute paths, `parseSnapshotDates` keeps what reads as a date. The
 * functions that run the tool only pass its output on to these parsers.
 */
#include "Sources/Backups/TimeMachine/TMUtilLists.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/BackupDate.h"

#include <algorithm>

namespace corvane::TMUtil {

namespace {

/// The length of the line break at the start of `text`, 0 where there is none.
std::size_t lineBreak(std::string_view text)
{
    // `text` must not be empty, which the loop in `lines` ensures. The range covers line feed,
    // vertical tab, form feed and carriage return. "\r\n" counts as two breaks, and the empty line
    // between them is dropped by `lines`.
    if (text.front() >= '\n' && text.front() <= '\r')
        return 1;
    // These breaks take two or three bytes in UTF-8, hence the length as the result.
    for (const std::string_view wide : {"\u0085", "\u2028", "\u2029"})
        if (text.starts_with(wide))
            return wide.size();
    return 0;
}

/// Without white space around them; empty ones left out.
std::vector<std::string> lines(std::string_view text)
{
    std::vector<std::string> found;
    std::string line;
    const auto end = [&] {
        if (std::string piece = platform::trimmed(line); !piece.empty())
            found.push_back(std::move(piece));
        line.clear();
    };
    while (!text.empty()) {
        const std::size_t length = lineBreak(text);
        if (length > 0)
            end();
        else
            line += text.front();
        // An ordinary byte has length 0 but must still be consumed, or the loop would never end.
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    // The last line may lack a line break.
    end();
    return found;
}

} // namespace

std::vector<std::string> listBackups(double timeout)
{
    return parseBackupList(run(ReadOnlyVerb::listbackups, {}, timeout));
}

std::optional<std::string> latestBackup(double timeout)
{
    const std::vector<std::string> folders = parseBackupList(run(ReadOnlyVerb::latestbackup, {}, timeout));
    // Takes the last path where several are printed, and nothing where no line is a path.
    return folders.empty() ? std::nullopt : std::optional(folders.back());
}

std::vector<std::string> parseBackupList(std::string_view output)
{
    std::vector<std::string> folders = lines(output);
    // Drops any message printed among the paths; the order of the output is kept.
    std::erase_if(folders, [](const std::string& line) { return !line.starts_with('/'); });
    return folders;
}

std::vector<platform::Time> localSnapshotDates(bool strict, double timeout)
{
    return parseSnapshotDates(run(ReadOnlyVerb::listlocalsnapshotdates, {}, timeout), strict);
}

std::vector<platform::Time> parseSnapshotDates(std::string_view output, bool strict, const platform::Calendar& calendar)
{
    std::vector<std::string> entries = lines(output);
    // Headings go before the strict check, so output that has nothing but headings is an empty
    // list and no error.
    std::erase_if(entries, [](const std::string& line) { return line.ends_with(':'); }); // headings
    std::vector<platform::Time> dates;
    for (const std::string& entry : entries)
        if (const std::optional<platform::Time> date = backupDate(entry, calendar))
            dates.push_back(*date);
    // Strict only guards against output that can't be read at all: one line "abc" throws, but
    // "abc" next to a readable date is skipped silently.
    if (strict && dates.empty() && !entries.empty())
        throw ParseError(ReadOnlyVerb::listlocalsnapshotdates,
            platform::concat(entries.size(), " line(s) but no snapshot date parsed"));
    std::ranges::sort(dates);
    return dates;
}

} // namespace corvane::TMUtil
