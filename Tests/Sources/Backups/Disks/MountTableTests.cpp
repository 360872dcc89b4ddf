/*
 * Checks the search for a mounted APFS volume by UUID. The mount table and the UUID lookup are
 * both passed in, so the test controls what is mounted and sees which devices are asked about.
 */
#include "Sources/Backups/Disks/MountTable.h"

#include <gtest/gtest.h>

using namespace corvane;

namespace {

TEST(MountTable, FindsAVolumeByItsUUID)
{
    const std::vector<MountTable::Entry> table = {
        {"//user@server/share", "/Volumes/share", "smbfs"},
        {"/dev/disk4s2", "/Volumes/old", "hfs"},
        {"x@/dev/disk5s1", "/Volumes/snapshot", "apfs"},
        {"/dev/disk6s1", "/Volumes/unknown", "apfs"},
        {"/dev/disk7s1", "/Volumes/A", "apfs"},
        {"/dev/disk8s1", "/Volumes/A 1", "apfs"},
    };
    // The share, the HFS disk and the snapshot must be passed over without a lookup. disk6s1 has
    // no UUID, and the other two have the same one.
    const auto uuidOf = [](const std::string& name) -> std::optional<std::string> {
        EXPECT_TRUE(name == "disk6s1" || name == "disk7s1" || name == "disk8s1") << "asked for " << name;
        return name == "disk6s1" ? std::nullopt : std::optional<std::string>("ABCD");
    };
    // The first match in table order wins, and the result carries the UUID as it was asked for, in
    // lower case.
    EXPECT_EQ(MountTable::apfsVolume({"FFFF", "abcd"}, table, uuidOf), (MountTable::Volume{"/Volumes/A", "abcd"}));
    EXPECT_EQ(MountTable::apfsVolume({"FFFF"}, table, uuidOf), std::nullopt);

    const auto unasked = [](const std::string&) -> std::optional<std::string> {
        ADD_FAILURE() << "there was nothing to look for";
        return std::nullopt;
    };
    EXPECT_EQ(MountTable::apfsVolume({}, table, unasked), std::nullopt);
    EXPECT_EQ(MountTable::apfsVolume({"ABCD"}, {}, unasked), std::nullopt);
}

} // namespace
