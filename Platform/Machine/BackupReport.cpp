/*
 * Keeps the outcome of the latest backup in a state file and puts it into words for people. A
 * report is published once as a log entry and a property list; later readers decode that list and
 * turn it into lines. Lists of items may be shorter than the counts beside them, so that the file
 * stays small while the totals remain true. A report that can't be read counts as none.
 */
#include "Platform/Machine/BackupReport.h"

#include "Platform/Disks/StateFile.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/StateFolder.h"

#include <cerrno>

namespace platform::timemachine {
namespace {

std::string reportFile() { return stateFile("report.plist"); }

/// Texts that hold paths are stored as data, since paths need not be UTF-8.
std::string bytesAt(const PropertyList& list, const char* key)
{
    const PropertyList* value = list[key];
    return value && value->data() ? value->data()->bytes : "";
}

PropertyArray encodedPaths(const std::vector<std::string>& paths)
{
    PropertyArray list;
    for (const std::string& path : paths)
        list.push_back(PropertyData{path});
    return list;
}

std::vector<std::string> pathsAt(const PropertyList& list, const char* key)
{
    std::vector<std::string> paths;
    if (const PropertyList* value = list[key]; value && value->array()) {
        for (const PropertyList& path : *value->array()) {
            // Entries that aren't data are skipped, so the list can come back shorter than it was
            // stored.
            if (path.data())
                paths.push_back(path.data()->bytes);
        }
    }
    return paths;
}

std::int64_t integerAt(const PropertyList& list, const char* key)
{
    const PropertyList* value = list[key];
    // A missing count becomes 0, which lines() takes to mean that there is nothing beyond the
    // listed items.
    return value ? value->integer().value_or(0) : 0;
}

PropertyList encodedReport(const BackupReport& report)
{
    PropertyArray leftOut;
    for (const BackupReport::LeftOut& item : report.leftOut)
        leftOut.push_back(PropertyDictionary{{"Path", PropertyData{item.path}}, {"Error", item.error}});
    return PropertyDictionary{
        {"Date", report.date},
        {"DestinationID", PropertyData{report.destinationID}},
        {"Failure", PropertyData{report.failure}},
        {"LeftOut", leftOut},
        {"LeftOutCount", report.leftOutCount},
        {"LinkedFolders", encodedPaths(report.linkedFolders)},
        {"PossiblyTorn", encodedPaths(report.torn)},
        {"PossiblyTornCount", report.tornCount},
    };
}

std::optional<BackupReport> decodedReport(const PropertyList& list)
{
    const PropertyList* date = list["Date"];
    const PropertyList* leftOut = list["LeftOut"];
    // Without a date and a list of left out items the file doesn't count as a report. The other
    // entries may be missing and then decode as empty or 0.
    if (!date || !date->date() || !leftOut || !leftOut->array())
        return std::nullopt;
    BackupReport report{.date = *date->date(),
        .destinationID = bytesAt(list, "DestinationID"),
        .failure = bytesAt(list, "Failure"),
        .leftOutCount = integerAt(list, "LeftOutCount"),
        .linkedFolders = pathsAt(list, "LinkedFolders"),
        .torn = pathsAt(list, "PossiblyTorn"),
        .tornCount = integerAt(list, "PossiblyTornCount")};
    for (const PropertyList& item : *leftOut->array())
        report.leftOut.push_back({bytesAt(item, "Path"), static_cast<int>(integerAt(item, "Error"))});
    return report;
}

} // namespace

std::string BackupReport::LeftOut::reason() const
{
    // These two get words of their own because the system's texts for them speak of links across
    // devices and long file names, which would mislead somebody who reads about a backup.
    return error == EXDEV          ? "Another file system is mounted there"
           : error == ENAMETOOLONG ? "Nested too deeply"
                                   : errorText(error);
}

std::vector<std::string> BackupReport::lines() const
{
    std::vector<std::string> lines;
    if (!failure.empty())
        lines.push_back(concat("The last backup failed: ", failure));
    for (const LeftOut& item : leftOut)
        lines.push_back(concat("Not backed up: ", item.path, ": ", item.reason()));
    // The signed size keeps the difference signed. With a count of 130 and 100 listed items the
    // line says 30 more; with a count of 0 and 5 items the difference is -5 and no line appears.
    if (const std::int64_t more = leftOutCount - std::ssize(leftOut); more > 0)
        lines.push_back(concat("Not backed up: ", more, " more"));
    for (const std::string& path : linkedFolders)
        lines.push_back(concat("Not backed up: the folder outside the home folder to which this link leads: ", path));
    // Torn files are in the backup, so their wording differs from that of the items above, which
    // are missing from it.
    for (const std::string& path : torn)
        lines.push_back(concat("Possibly torn, since it was written to all the time: ", path));
    if (const std::int64_t more = tornCount - std::ssize(torn); more > 0)
        lines.push_back(concat("Possibly torn: ", more, " more"));
    return lines;
}

std::optional<BackupReport> BackupReport::latest()
{
    try {
        // A file that is missing or can't be read ends in SystemError, one that can't be parsed in
        // PropertyListError. Callers see no difference between them.
        return decodedReport(PropertyList::read(reportFile()));
    } catch (const SystemError&) {
        return std::nullopt;
    } catch (const PropertyListError&) {
        return std::nullopt;
    }
}

void BackupReport::publish() const
{
    const Log log("backupd");
    // After a failure the left out items are not logged, since they may stem from an earlier
    // backup that did read the files. The stored report still holds them.
    if (!failure.empty())
        log.error("the backup failed: ", Private{failure});
    else if (!leftOut.empty())
        log.notice("items left out of the backup: ", leftOutCount, "; the first: ", Private{leftOut.front().path}, ": ",
            leftOut.front().reason());
    if (!torn.empty())
        log.notice("files that may be torn in the backup: ", tornCount, "; the first: ", Private{torn.front()});
    // By now the outcome is in the log, so a report that can't be written costs only the stored
    // copy and doesn't turn a completed backup into a failed one.
    try {
        // The false means not waiting for the disk. A report damaged by a power loss is
        // acceptable, because latest() then returns nothing.
        disks::writeStateFile(reportFile(), encodedReport(*this).binary(), false);
    } catch (const SystemError& error) {
        log.error("the backup's report can't be kept: ", Private{error.what()});
    }
}

} // namespace platform::timemachine
