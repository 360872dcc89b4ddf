/*
 * Compares one path in two backups by running `tmutil compare` and parsing its result. Both
 * backups are checked first, and one that fails makes `compare` throw `NotMounted` before anything
 * is run.
 */
#include "Sources/Backups/Disks/TMUtilCompareRunner.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/TimeMachine/CompareParser.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"

namespace corvane {

namespace {

// Checks both backups before throwing, the older first, so the error names each one that fails.
template <class IsUsable>
void require(const BackupPoint& older, const BackupPoint& newer, const IsUsable& isUsable)
{
    std::vector<std::string> missing;
    for (const BackupPoint* backup : {&older, &newer})
        if (!isUsable(*backup))
            missing.push_back(backup->name);
    if (!missing.empty())
        throw TMUtilCompareRunner::NotMounted(std::move(missing));
}

} // namespace

// The base is initialized before `backups`, so the message is joined before `names` is moved from.
TMUtilCompareRunner::NotMounted::NotMounted(std::vector<std::string> names)
    : std::runtime_error("backup not mounted (will not mount): " + platform::join(names, ", ")),
      backups(std::move(names))
{}

std::vector<CompareEntry> TMUtilCompareRunner::compare(
    const std::string& path, const BackupPoint& older, const BackupPoint& newer)
{
    require(older, newer, MountedBackups::isMounted);
    // A mounted backup without a volume folder is reported as not mounted too.
    require(older, newer, [](const BackupPoint& backup) { return backup.volumeFolder.has_value(); });
    return CompareParser::parse(TMUtil::run(
        TMUtil::ReadOnlyVerb::compare, {"-X", *older.pathInBackup(path), *newer.pathInBackup(path)}, timeout_));
}

} // namespace corvane
