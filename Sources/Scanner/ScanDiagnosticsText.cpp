/*
 * Writes the gathered diagnostics as lines of text and hides what is the user's. `text` picks the
 * lines by what was gathered, and the small helpers each word one line or a part of one. The
 * scanner's error messages are free text, so they pass through `redact`, which replaces the home
 * folder, disk names, paths, quoted names and file names in a fixed order. The scanner's part is
 * written even after a timeout, because its status doesn't depend on the gathering.
 */
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Patterns.h"
#include "Platform/Language/Wording.h"
#include "Sources/Scanner/ScanDiagnostics.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <utility>

namespace corvane {

using platform::concat;

namespace {

// Continues the destinations line, hence the leading semicolon. "unknown" covers both a scanner
// that isn't running and one without a destination.
std::string preferences(const std::optional<BackupScannerStatus>& scan)
{
    if (!scan || !scan->destination)
        return "; preferences say unknown";
    return scan->destination->isNetwork ? "; preferences say network" : "; preferences say local";
}

// MARK: What the lookup tells

std::string destinationsLine(const BackupDiskLookup& lookup)
{
    // Only a lookup that was read has a list to count; an empty one gives "Destinations: 0", which
    // is not the same as unknown.
    if (lookup.info.kind != BackupDiskLookup::Info::Kind::read)
        return concat("Destinations: unknown (", lookup.reasonText(), ")");
    std::vector<std::string> kinds;
    for (const BackupDiskLookup::Destination& destination : lookup.info.destinations)
        kinds.emplace_back(caseName(destination.kind));
    return concat("Destinations: ", kinds.size(), kinds.empty() ? "" : concat(" (", platform::join(kinds, ", "), ")"));
}

std::string mountPointLine(const std::optional<BackupDiskLookup::Destination>& destination)
{
    const bool isNetwork = destination && destination->kind == BackupDiskLookup::Destination::Kind::network;
    const char* const answer = !destination ? "unknown" : destination->hasMountPoint ? "yes" : "no";
    return concat("Mount point reported: ", answer, isNetwork ? " (network: not probed)" : "");
}

std::string volumeLine(const std::optional<VolumeProbe>& volume)
{
    if (!volume)
        return "Volume: none";
    if (!volume->isMounted)
        return "Volume: nothing mounted at the mount point";
    return concat("Volume: ", displayedFileSystem(volume->fileSystem), ", mounted there");
}

std::string deviceLine(const std::optional<VolumeProbe>& volume, const BackupDiskLookup& lookup)
{
    if (!volume)
        return "Disk device: none";
    if (!volume->hasDevice())
        return "Disk device: none (not from a disk)";
    // Both sets are searched for the exact device string, so the probe and the sets have to spell
    // it alike.
    return concat("Disk device: ", displayedDevice(volume->device), ", ",
        lookup.presentNodes.contains(volume->device) ? "node present" : "node missing", ", ",
        lookup.ownDevices.contains(volume->device) ? "one of this Mac's own" : "not this Mac's own");
}

void addLookup(const BackupDiskLookup& lookup, std::vector<std::string>& lines)
{
    const std::optional<BackupDiskLookup::Destination> destination = lookup.decidingDestination();
    // Without a deciding destination there is no volume either, and the helpers say so. The mail
    // thus has the same five lines in every case.
    const std::optional<VolumeProbe> volume = destination ? destination->volume : std::nullopt;
    lines.push_back(mountPointLine(destination));
    lines.push_back(volumeLine(volume));
    lines.push_back(deviceLine(volume, lookup));
    lines.push_back(concat("Time Machine .backup mounts: ", lookup.backupMounts, " (", lookup.backupMountsOnOwnDevices,
        " on this Mac's own volumes)"));
    lines.push_back(concat("Disk lookup now: ", lookup.reasonText()));
}

// MARK: What the machine tells

std::string statusText(const ScanDiagnostics::StatusMountPoint& status)
{
    using Kind = ScanDiagnostics::StatusMountPoint::Kind;
    // Filled only for `reported`; the other kinds return from the switch before it is read.
    const VolumeProbe& volume = status.volume;
    switch (status.kind) {
    case Kind::failed: return concat("tmutil status exited ", status.exitCode);
    case Kind::timedOut: return "tmutil status timed out";
    case Kind::unreadable: return "tmutil status gave no usable answer";
    case Kind::none: return "none";
    case Kind::reported: break;
    }
    if (!volume.isMounted)
        return "yes, nothing mounted there";
    return concat("yes, ", displayedFileSystem(volume.fileSystem), ", mounted there",
        volume.hasDevice() ? concat(" from ", displayedDevice(volume.device)) : "");
}

std::string volumesText(const std::vector<ScanDiagnostics::DiskVolume>& volumes)
{
    constexpr std::size_t mostNamed = 4;
    if (volumes.empty())
        return "none";
    std::vector<std::string> named;
    for (const ScanDiagnostics::DiskVolume& volume : volumes) {
        // Tested before adding, so four volumes are all named, while six give four names and "+2
        // more".
        if (named.size() == mostNamed) {
            named.push_back(concat("+", volumes.size() - mostNamed, " more"));
            break;
        }
        named.push_back(concat(displayedDevice(volume.device), " ", displayedFileSystem(volume.fileSystem)));
    }
    return platform::join(named, ", ");
}

// MARK: What the scanner tells

std::string progressLine(const BackupScannerStatus& scan)
{
    return concat("Older backups: ",
        scan.progress ? concat(scan.progress->scanned, " of ", scan.progress->total, " scanned") : "no count",
        ", phase ", caseName(scan.phase()), scan.waitsForMountedLocalDisk() ? ", shown as can't read" : "",
        scan.timeMachineMountsBackups ? ", Time Machine has backups mounted" : "");
}

void addScan(
    const BackupScannerStatus& scan, const std::string& home, platform::Time now, std::vector<std::string>& lines)
{
    // Ages count from the time of gathering, not from when the text is made.
    const auto ago = [&](platform::Time time) { return concat(" (", ScanDiagnostics::age(time, now), ")"); };
    // The destination's name is what `redact` can't recognise by itself and has to be told.
    std::vector<std::string> names;
    if (scan.destination && scan.destination->name)
        names.push_back(*scan.destination->name);

    lines.push_back(progressLine(scan));
    lines.push_back(concat("Last not-attached: ",
        scan.diskLookup ? concat(scan.diskLookup->summary(), ago(scan.diskLookup->at)) : "none"));
    lines.push_back(
        concat("Last scanner error: ", scan.lastError ? concat(ScanDiagnostics::redact(*scan.lastError, home, names),
                                                            scan.lastErrorAt ? ago(*scan.lastErrorAt) : "")
                                                      : "none"));
    // Unlike the lines above, this one is left out if there is nothing to tell.
    if (scan.manual.failure)
        lines.push_back(
            concat("Last scan the user started: ", ScanDiagnostics::redact(scan.manual.failure->text, home, names)));
}

} // namespace

std::vector<std::string> ScanDiagnostics::text(const std::string& home) const
{
    std::vector<std::string> lines = {heading};
    if (timedOut) {
        lines.push_back("Diagnostics: gathering timed out" + preferences(scan));
    } else {
        // The lookup is optional by itself, so a missing one is named rather than left out.
        lines.push_back((lookup ? destinationsLine(*lookup) : "Destinations: not looked up") + preferences(scan));
        if (lookup)
            addLookup(*lookup, lines);
        if (status)
            lines.push_back("tmutil status mount point: " + statusText(*status));
        if (otherVolumes)
            lines.push_back("Other disk volumes: " + volumesText(*otherVolumes));
    }
    if (scan)
        addScan(*scan, home, now, lines);
    else
        lines.emplace_back("Older backups: the scanner isn't running");
    return lines;
}

std::string ScanDiagnostics::age(platform::Time time, platform::Time now)
{
    constexpr std::int64_t minute = 60;
    constexpr std::int64_t hour = 60 * minute;
    constexpr std::int64_t day = 24 * hour;
    // A time in the future, as after a clock change, counts as 0 seconds ago.
    const std::int64_t seconds = std::max<std::int64_t>(platform::Time{now - time}.floorSeconds(), 0);
    // A unit is used from two of it on, so the wording never needs a singular: 119 s stays "119 s
    // ago", 120 s is "2 min ago", 7199 s is "119 min ago" and 7200 s is "2 h ago". Fractions are
    // cut off.
    if (seconds < 2 * minute)
        return concat(seconds, " s ago");
    if (seconds < 2 * hour)
        return concat(seconds / minute, " min ago");
    if (seconds < 2 * day)
        return concat(seconds / hour, " h ago");
    return concat(seconds / day, " days ago");
}

// MARK: Hiding what is the user's

namespace {

constexpr std::int64_t longestMessage = 160; // characters

// Goes on behind each replacement, so inserted text isn't searched again. `old` must not be empty:
// it would match at every place and the loop would not end.
void replaceAll(std::string& text, std::string_view old, std::string_view replacement)
{
    for (std::size_t place = 0; (place = text.find(old, place)) != std::string::npos; place += replacement.size())
        text.replace(place, old.size(), replacement);
}

/// The names and, since texts may shorten them, the words in each.
std::vector<std::string> terms(const std::vector<std::string>& names)
{
    std::vector<std::string> terms;
    for (const std::string& name : names) {
        // The whole name precedes its words. "Photo Disk" is thus replaced as one; with "Photo"
        // first, the full name would no longer be found.
        terms.push_back(name);
        for (const std::string& word : platform::split(name, ' '))
            terms.push_back(word);
    }
    // Single characters would match far too much ordinary text. This also removes the empty words
    // that double spaces leave.
    std::erase_if(terms, [](const std::string& term) { return platform::characterCount(term) < 2; });
    return terms;
}

std::string hidingQuoted(std::string text)
{
    constexpr std::array<std::pair<const char*, const char*>, 5> marks = {
        {{"“", "”"}, {"‘", "’"}, {"\"", "\""}, {"«", "»"}, {"„", "“"}}};
    // An opening mark without its closing one matches nothing and stays. The marks in the
    // expression are the only limits, so a quoted name may hold spaces.
    for (const auto& [opening, closing] : marks)
        text = platform::replacingMatches(text, concat(opening, "[^", closing, "]*", closing), "<name>");
    return text;
}

/// "report.txt", and "report.txt)," as well.
bool endsLikeFileName(std::string_view word)
{
    constexpr std::size_t longestExtension = 8;
    // If the word consists of such marks only, the search gives `npos`, and adding 1 wraps to 0:
    // the word becomes empty and has no dot.
    word = word.substr(0, word.find_last_not_of(")],;:") + 1);
    const std::size_t dot = word.rfind('.');
    if (dot == std::string_view::npos)
        return false;
    const std::string_view extension = word.substr(dot + 1);
    const auto isPlain = [](unsigned char character) { return character < 0x80 && std::isalnum(character); };
    // "report.txt" qualifies. "3.5" doesn't, because its extension starts with a digit, nor does
    // "done.", whose extension is empty. Letters beyond ASCII don't count, and the cast to
    // `unsigned char` keeps `isalnum` within its defined range.
    return !extension.empty() && extension.size() <= longestExtension && std::ranges::all_of(extension, isPlain) &&
           !std::isdigit(extension[0]);
}

} // namespace

// The order matters. With the home folder "/Users/me", "Can't open /Users/me/a b.txt: no access"
// first becomes "Can't open ~/a b.txt: no access" and then "Can't open <path>: no access". Had the
// names gone first, one that occurs in the home folder's path would have kept that path from being
// found.
std::string ScanDiagnostics::redact(
    const std::string& message, const std::string& home, const std::vector<std::string>& names)
{
    std::string text = message;
    // Done first, since the words are split at spaces only and the control characters left at the
    // end are removed without a substitute.
    std::ranges::replace(text, '\r', ' ');
    std::ranges::replace(text, '\n', ' ');
    // An empty home folder would keep `replaceAll` from ending, and "/" would turn every slash
    // into "~".
    if (platform::characterCount(home) >= 2)
        replaceAll(text, home, "~");
    for (const std::string& term : terms(names)) {
        // Matches whole words in any case: the term "Disk" hides "disk" but leaves "diskette".
        // Letters and digits of all scripts count as part of a word.
        const std::string expression =
            concat("(?i)(?<![\\p{L}\\p{N}])", platform::patternForText(term), "(?![\\p{L}\\p{N}])");
        text = platform::replacingMatches(text, expression, "<volume>");
    }
    // A path may hold spaces: it ends where a reason follows.
    text = platform::replacingMatches(text, "(?s)[^\\s]*[/~](?:.*?(?=: )|.*$)", "<path>");
    text = hidingQuoted(std::move(text));

    std::vector<std::string> words = platform::split(text, ' ');
    std::erase(words, "");
    // The whole word goes, with its punctuation: "report.txt)," becomes "<name>".
    std::ranges::replace_if(words, endsLikeFileName, "<name>");
    text = platform::join(words, " ");
    // Compared as `unsigned char`, so that the bytes of UTF-8 characters aren't taken for negative
    // values and removed.
    std::erase_if(text, [](unsigned char character) { return character < 0x20 || character == 0x7F; });
    // Shortened last: a cut made earlier could take away a closing quote or an extension by which
    // a name is recognised.
    return platform::truncated(text, longestMessage);
}

} // namespace corvane
