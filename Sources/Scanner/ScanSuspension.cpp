/*
 * Keeps a suspension in two places: a flag for this process and a note in the store that names the
 * build. Both queries try the flag as well as the note, and a note counts only for the build that
 * it names. `isSuspended` changes nothing, so it can be asked without the file lock;
 * `checkIsSuspended` may delete the note, and the scanner's loop calls it only once it holds the
 * lock.
 */
#include "Sources/Scanner/ScanSuspension.h"

#include "Platform/Foundation/Text.h"

namespace corvane {
namespace {

constexpr const char* suspendedKey = "suspended"; // "BUILD|SECONDS SINCE 1970|REASON"

} // namespace

void ScanSuspension::suspend(const LogText& reason)
{
    // Set before the write, so that the suspension holds in this process even if the store fails.
    isSuspendedHere_ = true;
    const auto now = static_cast<std::int64_t>(context_.now().seconds);
    try {
        context_.services.store->setMeta(
            suspendedKey, platform::concat(context_.configuration.build, "|", now, "|", reason.text()));
    } catch (const BackupScanStore::StoreError&) {
        // Then it holds until the next launch, whose own checks decide.
    }
    context_.log(PipelineLogLevel::error,
        {"backfill: suspended until the next build: ", reason, "; the sets already saved stay"});
    context_.recordError("the backfill is suspended: " + reason.text());
}

bool ScanSuspension::isSuspended() const
{
    const std::optional<std::string> stored = context_.storedNote(suspendedKey);
    return isSuspendedHere_ || (stored && platform::split(*stored, '|').front() == context_.configuration.build);
}

bool ScanSuspension::checkIsSuspended()
{
    if (isSuspendedHere_)
        return true;
    const std::optional<std::string> stored = context_.storedNote(suspendedKey);
    if (!stored)
        return false;
    const std::vector<std::string> parts = platform::split(*stored, '|'); // the reason may have more of them
    // A reason with a bar in it, as in "7|1000|a|b", gives four parts, hence at least three and
    // not exactly three.
    if (parts.size() >= 3 && parts.front() == context_.configuration.build)
        return true;
    try {
        context_.services.store->deleteMeta(suspendedKey);
    } catch (const BackupScanStore::StoreError&) {
        // It doesn't hold for this build in any case.
    }
    context_.log(
        PipelineLogLevel::notice, {"backfill: a new build: the suspension after a failed self-check is lifted"});
    return false;
}

} // namespace corvane
