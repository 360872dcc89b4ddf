/*
 * Fixes the wording and equality of read errors, and the snapshot names that version sources stand
 * for. One table of errors and texts serves both checks, as every error is also compared with
 * every other.
 */
#include "Sources/Backups/ReadError.h"
#include "Sources/Backups/VersionSource.h"

#include <gtest/gtest.h>

using namespace corvane;

namespace {

TEST(ReadError, SaysWhatItIs)
{
    using Kind = ReadError::Kind;
    // Some kinds appear twice with different details, such as a click with and without a size, so
    // equality has to consider the details and not just the kind.
    const std::pair<ReadError, const char*> cases[] = {
        {ReadError::destinationNotConnected(), "backup disk not connected"},
        {ReadError::destinationNotConnected("no answer"), "backup disk not connected: no answer"},
        {ReadError::otherDiskNotConnected("Blue", true), "on Blue, its backup not open (network)"},
        {ReadError::otherDiskNotConnected("Blue", false), "on Blue, not connected"},
        {Kind::backupNotOnDestination, "backup not on the backup disk"},
        {Kind::snapshotGone, "local snapshot no longer exists"},
        {Kind::fileNotInBackup, "file not in that backup"},
        {Kind::isFolder, "folder"},
        {ReadError::tooLarge(5), "too large (5 bytes)"},
        {Kind::notPermitted, "not permitted"},
        {ReadError::needsClick(), "needs a click"},
        {ReadError::needsClick(5), "needs a click (5 bytes)"},
        {Kind::cancelled, "cancelled"},
        {Kind::onlyInCloud, "only a cloud placeholder (not downloaded then)"},
        {ReadError::failed("can't write the copy"), "can't write the copy"},
    };
    for (const auto& [error, text] : cases) {
        EXPECT_STREQ(error.what(), text);
        // All 225 pairs are compared. The texts are compared as pointers, so a row matches only
        // itself, and each row needs a text of its own.
        for (const auto& [other, otherText] : cases)
            EXPECT_EQ(error == other, text == otherText) << text << " / " << otherText;
    }
}

TEST(VersionSource, KnowsItsSnapshot)
{
    EXPECT_EQ(VersionSource::localSnapshot("com.apple.TimeMachine.2024-03-05-141502.local").snapshotName(),
        "com.apple.TimeMachine.2024-03-05-141502.local");
    // A backup source holds only the date and builds the full name around it, with the ending
    // .backup. A local snapshot already carries its full name and returns it unchanged.
    EXPECT_EQ(
        VersionSource::backup("2024-03-05-141502").snapshotName(), "com.apple.TimeMachine.2024-03-05-141502.backup");
    EXPECT_EQ(VersionSource::unavailable(VersionSource::Unavailable::thinned).snapshotName(), std::nullopt);
}

} // namespace
