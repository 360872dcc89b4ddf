/*
 * Pins down the text that ScanDiagnostics produces for a user to pass on, and what is removed from
 * it first. The early tests call the static helpers for redaction, ages and the list of other
 * volumes with plain values. The later ones fill the fields of a ScanDiagnostics object and
 * compare the lines of text(home), which draws on those same helpers. Nothing is looked up on the
 * Mac: lookup results, mount points and the current time are all set by hand. The order and
 * wording of the lines are part of what is checked.
 */
#include "Sources/Scanner/ScanDiagnostics.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Destination = BackupDiskLookup::Destination;
using Info = BackupDiskLookup::Info;
using Source = VolumeProbe::Source;
using StatusKind = ScanDiagnostics::StatusMountPoint::Kind;

namespace {

// A fixed time makes each age exact: now - 60 has to read as 60 s ago.
constexpr platform::Time now{1'000'000};
const std::string home = "/home/ann";

// Binds the home folder and one volume name of two words, so that the cases can show the whole
// name and its single words being hidden.
std::string redact(const std::string& message) { return ScanDiagnostics::redact(message, home, {"Backup Disk"}); }

TEST(Redaction, HidesWhatIsTheUsers)
{
    // A path runs on through spaces and line separators up to a colon followed by a space, or to
    // the end. Volume names match in either case, also by single words, but only as whole words,
    // so Backups and Disks stay. Typographic and double quotes mark a name, straight single quotes
    // don't. A file name goes together with the brackets around it, while 2.5 stays a number. A
    // line break turns into one space; the tab and the control character vanish without one, which
    // gives "linesand".
    const std::pair<std::string, std::string> cases[] = {
        {"/home/ann/My letters/a.txt: Permission denied", "<path>: Permission denied"},
        {"cannot read /Volumes/Big Disk/x", "cannot read <path>"},
        {"/a b: one: /c d: two", "<path>: one: <path>: two"},
        {"no\u2028/home/ann/my\u2028letters", "no\u2028<path>"},
        {"backup DISK is full, Backups are not", "<volume> is full, Backups are not"},
        {"the Backup of Disk, Disks", "the <volume> of <volume>, Disks"},
        {"“Letters” «to» „Ann“ \"here\" 'there' ‘x’", "<name> <name> <name> <name> 'there' <name>"},
        {"wrote report.pdf, (notes.txt) in 2.5 s", "wrote <name> <name> in 2.5 s"},
        {"two\r\nlines\tand\x01 more", "two linesand more"},
        {"", ""},
    };
    for (const auto& [message, expected] : cases)
        EXPECT_EQ(redact(message), expected) << message;
    // Names are no expressions.
    EXPECT_EQ(ScanDiagnostics::redact("a (b+) c xbx", "", {"(b+)", "x.x"}), "a <volume> c xbx");
}

TEST(Redaction, KeepsMessagesShort)
{
    const std::string longest(160, 'a');
    EXPECT_EQ(redact(longest), longest);
    // The limit of 160 includes the ellipsis: of 161 letters, 159 stay and the ellipsis is the
    // last character.
    EXPECT_EQ(redact(longest + "a"), std::string(159, 'a') + "…");
    std::string umlauts;
    for (int index = 0; index < 160; ++index)
        umlauts += "u\u0308"; // one character of two
    // Length is counted in characters as a reader sees them. These 160 take up 480 bytes in UTF-8,
    // yet nothing is cut.
    EXPECT_EQ(redact(umlauts), umlauts);
}

TEST(Ages, AreRough)
{
    // A unit is kept until two of the next larger one are full: 119 seconds, but 2 minutes from
    // 120 on. Fractions are cut off and not rounded, so 7199 seconds are 119 minutes. A time in
    // the future counts as 0 seconds ago.
    const std::pair<double, const char*> cases[] = {{-5, "0 s ago"}, {119.9, "119 s ago"}, {120, "2 min ago"},
        {7199, "119 min ago"}, {7200, "2 h ago"}, {172'799, "47 h ago"}, {172'800, "2 days ago"}};
    for (const auto& [seconds, expected] : cases)
        EXPECT_EQ(ScanDiagnostics::age(now - seconds, now), expected);
}

TEST(OtherVolumes, AreThoseThatTheUserSees)
{
    const std::string volumes = platform::machine::path("/Volumes");
    const std::vector<MountTable::Entry> entries = {
        {"/dev/disk3s1", "/", "apfs"},
        {"/dev/disk10s1", volumes + "/Ten", "apfs"},
        {"/dev/disk2s1", volumes + "/Two/", "hfs"},
        {"/dev/disk2s1", volumes + "/Two again", "hfs"},
        {"/dev/disk3s5", volumes + "/Own", "apfs"},
        {"/dev/disk4s1", volumes + "/.hidden", "apfs"},
        {"/dev/disk4s1", volumes + "/Deep/er", "apfs"},
        {"snapshot@/dev/disk4s1", volumes + "/Snapshot", "apfs"},
        {"//user@server/share", volumes + "/Share", "smbfs"},
    };
    using Volume = ScanDiagnostics::DiskVolume;
    // Disk 3 is the Mac's own, so its other volume disk3s5 is left out along with the root. Hidden
    // names, deeper folders, snapshots and network shares are left out as well. The device that is
    // mounted twice appears once, and disk2 comes before disk10 because the numbers are compared,
    // not the letters.
    EXPECT_THAT(ScanDiagnostics::otherDiskVolumes(entries, {"/dev/disk3s1"}),
        ElementsAre(Volume{"/dev/disk2s1", "hfs"}, Volume{"/dev/disk10s1", "apfs"}));
    EXPECT_THAT(ScanDiagnostics::otherDiskVolumes({}, {}), IsEmpty());
}

class Diagnostics : public testing::Test {
protected:
    Diagnostics()
    {
        diagnostics.now = now;
        diagnostics.scan.emplace();
        diagnostics.scan->progress = {.scanned = 3, .total = 9};
        // The text has to hide this name wherever it turns up, as in lastError below, which is
        // printed as "<volume>: <path>".
        diagnostics.scan->destination = ScanDestination{.id = "id", .name = "Backup Disk"};
        diagnostics.scan->setPhase(BackupScannerStatus::Phase::waitingForDisk);
        diagnostics.scan->lastError = "Backup Disk: /Volumes/x";
        diagnostics.scan->lastErrorAt = now - 60;
    }

    ScanDiagnostics diagnostics;
};

TEST_F(Diagnostics, SayWhatWasFound)
{
    // The same volume serves as the mount point of the destination and as the one that tmutil
    // status reports, so both lines have to name disk5s1.
    const VolumeProbe volume{
        .isMounted = true, .fileSystem = "apfs", .source = Source::snapshot, .device = "/dev/disk5s1"};
    BackupDiskLookup& lookup = diagnostics.lookup.emplace();
    lookup.info.destinations = {{.id = "id", .kind = Destination::Kind::local, .hasMountPoint = true, .volume = volume},
        {.kind = Destination::Kind::network}};
    lookup.presentNodes = {"/dev/disk5s1"};
    lookup.backupMounts = 2;
    diagnostics.status = {.kind = StatusKind::reported, .volume = volume};
    diagnostics.otherVolumes.emplace();
    // Five volumes are one more than the line lists, so the last one is only counted as "+1 more".
    // Their file system is not printed by name but as unknown.
    for (int disk = 6; disk < 11; ++disk)
        diagnostics.otherVolumes->push_back({platform::concat("/dev/disk", disk), "exFAT"});
    // The earlier lookup is a copy, made once the current one is filled in. Its time is set on the
    // copy alone, and only the line on the last failed lookup shows an age, 5 minutes for 300
    // seconds.
    diagnostics.scan->diskLookup = lookup;
    diagnostics.scan->diskLookup->at = now - 300;
    diagnostics.scan->timeMachineMountsBackups = true;
    // The failure of a scan that the user started is redacted like other messages: the quoted name
    // is replaced, the command stays.
    diagnostics.scan->manual.failure = {.text = "tmutil: “Letters” is gone"};

    EXPECT_THAT(diagnostics.text(home),
        ElementsAre("Diagnostics (you can delete this):", "Destinations: 2 (local, network); preferences say local",
            "Mount point reported: yes", "Volume: apfs, mounted there",
            "Disk device: disk5s1, node present, not this Mac's own",
            "Time Machine .backup mounts: 2 (0 on this Mac's own volumes)", "Disk lookup now: found disk5s1",
            "tmutil status mount point: yes, apfs, mounted there from disk5s1",
            "Other disk volumes: disk6 unknown, disk7 unknown, disk8 unknown, disk9 unknown, +1 more",
            "Older backups: 3 of 9 scanned, phase waitingForDisk, shown as can't read, Time Machine has backups "
            "mounted",
            "Last not-attached: found disk5s1; 2 destinations; 2 .backup mounts (0 on this Mac's own volumes) (5 min "
            "ago)",
            "Last scanner error: <volume>: <path> (60 s ago)", "Last scan the user started: tmutil: <name> is gone"));
}

TEST_F(Diagnostics, SayWhatIsMissing)
{
    // The two commands fail with different codes, 64 and 70, so a line that took the wrong one
    // would show.
    diagnostics.lookup.emplace().info = {.kind = Info::Kind::failed, .exitCode = 64};
    diagnostics.status = {.kind = StatusKind::failed, .exitCode = 70};
    diagnostics.otherVolumes.emplace();
    // Without a scanner status, nothing is known of the preferences, and the lines on its last
    // errors are dropped altogether.
    diagnostics.scan.reset();
    EXPECT_THAT(diagnostics.text(home),
        ElementsAre("Diagnostics (you can delete this):",
            "Destinations: unknown (tmutil destinationinfo exited 64); preferences say unknown",
            "Mount point reported: unknown", "Volume: none", "Disk device: none",
            "Time Machine .backup mounts: 0 (0 on this Mac's own volumes)",
            "Disk lookup now: tmutil destinationinfo exited 64", "tmutil status mount point: tmutil status exited 70",
            "Other disk volumes: none", "Older backups: the scanner isn't running"));
    // An empty result that didn't fail means 0 destinations, which has to read differently from an
    // unknown number.
    diagnostics.lookup->info = {};
    EXPECT_EQ(diagnostics.text(home)[1], "Destinations: 0; preferences say unknown");
    diagnostics.lookup->info.destinations = {{.kind = Destination::Kind::network}};
    EXPECT_EQ(diagnostics.text(home)[2], "Mount point reported: no (network: not probed)");
}

TEST_F(Diagnostics, ThatTookTooLongSayWhatTheScannerSays)
{
    // After a timeout the lines on destinations, devices and mounts give way to a single one. What
    // the scanner status holds is still printed, and values missing from it read as none.
    diagnostics.timedOut = true;
    diagnostics.scan->destination->isNetwork = true;
    diagnostics.scan->lastError.reset();
    EXPECT_THAT(diagnostics.text(home),
        ElementsAre("Diagnostics (you can delete this):", "Diagnostics: gathering timed out; preferences say network",
            "Older backups: 3 of 9 scanned, phase waitingForDisk", "Last not-attached: none",
            "Last scanner error: none"));
}

} // namespace
