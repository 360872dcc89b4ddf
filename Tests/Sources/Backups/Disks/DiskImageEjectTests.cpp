/*
 * Checks how the disk image behind a Time Machine volume is found and ejected, and above all when
 * that is refused. The fixture attaches a real image on a practice machine, looks it up by its
 * volume and hands the record to the ejector together with the set of images that may be ejected.
 * The tests after it take the steps apart: the checks before a tool runs, the choice of the image
 * for a device, the reading of the system's list, and the wording of tool failures.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/PropertyList.h"
#include "Sources/Backups/Disks/DiskImageEject.h"
#include "Sources/Backups/Disks/DiskNode.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Tests/Sources/Backups/Disks/FakeTools.h"

#include <fcntl.h>
#include <gmock/gmock.h>

using namespace corvane;
using namespace platform;
using DiskImageEject::Failure;
using DiskImageEject::InfoImage;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// An empty string means that nothing was thrown. Exceptions other than Failure pass through and
// fail the test.
std::string failureOf(const std::function<void()>& action)
{
    try {
        action();
    } catch (const Failure& failure) {
        return failure.what();
    }
    return "";
}

class ImageEject : public testing::Test {
protected:
    ImageEject()
    {
        machine.addServer("nas");
        machine.attach("nas");
        // The source is read while the image is attached and kept, so a test can still ask for the
        // volume after an eject.
        volume = LiveSnapshotMounter::volumeSource(machine.diskFolder("nas")).value();
    }

    std::string failureOfEject(const AttachedImage& image, const std::set<AttachedImage>& ejectable)
    {
        return failureOf([&] { ejector.eject(image, ejectable); });
    }

    PracticeMachine machine;
    std::string volume;
    LiveDiskImageEjector ejector;
};

TEST_F(ImageEject, FindsAnImageBehindItsVolumeAndEjectsIt)
{
    const AttachedImage image = ejector.image(volume).value();
    EXPECT_EQ(image.volume, volume);
    EXPECT_TRUE(image.imagePath.ends_with(".sparsebundle")) << image.imagePath;
    EXPECT_TRUE(files::exists(machine::path(image.device)));
    EXPECT_EQ(ejector.image("/dev/disk3s5"), std::nullopt) << "the data volume is in no image";

    // The second argument is the permission: an image is ejected when its own record is in that
    // set.
    EXPECT_EQ(failureOfEject(image, {image}), "");
    EXPECT_FALSE(files::exists(machine::path(image.device)));
    EXPECT_EQ(ejector.image(volume), std::nullopt);
}

TEST_F(ImageEject, LeavesEveryOtherDisk)
{
    const AttachedImage image = ejector.image(volume).value();
    const std::string device = image.device;
    EXPECT_EQ(failureOfEject(image, {}), "eject refused: " + device + " wasn't attached by a scan the user started");

    // The changed record is also put in the set, so the permission check passes and the refusal
    // must come from comparing the record with the disk that is attached now.
    AttachedImage unknown = image;
    unknown.registryID = std::nullopt;
    EXPECT_EQ(failureOfEject(unknown, {unknown}), "eject refused: " + device +
                                                      " is another disk now (its registry entry changed: detached and "
                                                      "attached again)");
    // Here the registry ID is still right and the path alone differs, which leads to the other
    // message.
    AttachedImage renamed = image;
    renamed.imagePath = "/other.sparsebundle/";
    EXPECT_EQ(failureOfEject(renamed, {renamed}),
        "eject refused: " + device +
            " is no longer /other.sparsebundle/ (detached, or the number went to another disk)");

    machine.detach("nas");
    machine.attach("nas");
    // This must hold for the rest to mean anything: with the same device number, the old record
    // can't be told from the new disk by its name.
    ASSERT_EQ(ejector.image(volume)->device, device) << "the same number again";
    EXPECT_NE(failureOfEject(image, {image}), "");
    // The refusal must also leave the newly attached disk in place.
    EXPECT_TRUE(files::exists(machine::path(device)));
}

TEST_F(ImageEject, TellsWhyTheSystemRefuses)
{
    const AttachedImage image = ejector.image(volume).value();
    // An open folder keeps the volume in use until the test ends. O_CLOEXEC keeps the descriptor
    // out of the tools that are started meanwhile.
    const Descriptor open(::open(machine.diskFolder("nas").c_str(), O_RDONLY | O_CLOEXEC));
    try {
        ejector.eject(image, {image});
        ADD_FAILURE() << "a disk in use was ejected";
    } catch (const Failure& failure) {
        // Sets a failure of the tool apart from a refusal, in which the tool has no part.
        EXPECT_TRUE(failure.isEjectFailed());
        EXPECT_THAT(failure.what(), testing::MatchesRegex("diskutil eject exited 1: The volume .* is in use\\."));
    }
}

TEST(DiskImageEject, ChecksBeforeATool)
{
    const AttachedImage good{"/a/b.sparsebundle/", "/dev/disk5", "/dev/disk6s1", 7};
    // These are slices of the Mac's own disk. The case with /dev/disk3 appears in neither, so the
    // check has to compare whole disks: /dev/disk3s5 belongs to /dev/disk3.
    const std::set<std::string> own = {"/dev/disk3s1s1", "/dev/disk3s5"};
    struct Case {
        std::string device;
        std::string path;
        std::string text;
    };
    // An empty text means that the check passes. The device has to match as a whole, so a slice or
    // a trailing newline is refused, and the bundle needs both an absolute path and a known
    // ending.
    const Case cases[] = {
        {"/dev/disk5", "/a/b.backupbundle", ""},
        {"/dev/disk5s1", "/a/b.sparsebundle", "not a /dev/diskN whole disk: /dev/disk5s1"},
        {"/dev/disk5\n", "/a/b.sparsebundle", "not a /dev/diskN whole disk: /dev/disk5\n"},
        {"-x", "/a/b.sparsebundle", "not a /dev/diskN whole disk: -x"},
        {"/dev/disk5", "/a/b.dmg", "not a Time Machine bundle: /a/b.dmg"},
        {"/dev/disk5", "b.sparsebundle", "not a Time Machine bundle: b.sparsebundle"},
        {"/dev/disk3", "/a/b.sparsebundle", "/dev/disk3 is one of this Mac's own disks"},
    };
    for (const Case& example : cases) {
        const AttachedImage image{example.path, example.device, good.volume, good.registryID};
        // The image is put in the permitted set itself, so a missing permission can't hide the
        // refusal under test.
        EXPECT_EQ(failureOf([&] {
            DiskImageEject::check(image, {image, good}, own);
        }),
            example.text.empty() ? "" : "eject refused: " + example.text);
    }
}

TEST(DiskImageEject, FindsTheOneImageBehindADevice)
{
    // The last character serves as the registry ID, so /dev/disk5 gets '5'. For disk9 there is
    // none, as if the disk had gone.
    const auto idOf = [](const std::string& device) -> std::optional<std::uint64_t> {
        return device == "/dev/disk9" ? std::nullopt : std::optional<std::uint64_t>(device.back());
    };
    const InfoImage image{"/a.sparsebundle", {"/dev/disk5", "/dev/disk5s1", "/dev/disk6", "/dev/disk6s1"}};
    // The chain runs from the volume's container up to the disk that the image provides.
    const std::vector<std::string> above = {"/dev/disk6", "/dev/disk5s1", "/dev/disk5"};
    using DiskImageEject::findImage;
    // The image lists two whole disks, disk6 and disk5. The chain decides for disk5, which lies at
    // its far end, and the ID is then that of disk5 and not of the volume.
    EXPECT_EQ(findImage("/dev/disk6s1", above, {image, {"/b.sparsebundle", {"/dev/disk7"}}}, idOf),
        (AttachedImage{"/a.sparsebundle", "/dev/disk5", "/dev/disk6s1", '5'}));
    // Two images claim the same volume, so neither is picked.
    EXPECT_EQ(findImage("/dev/disk6s1", above, {image, {"/b.sparsebundle", {"/dev/disk6s1"}}}, idOf), std::nullopt);
    EXPECT_EQ(findImage("/dev/disk6s1", above, {{"/a.dmg", image.devices}}, idOf), std::nullopt);
    EXPECT_EQ(findImage("/dev/disk6s1", {}, {image}, idOf), std::nullopt) << "two whole disks, and no way to choose";
    // Without a chain, an image with a single whole disk still leaves no doubt.
    EXPECT_EQ(findImage("/dev/disk5s1", {}, {{"/a.sparsebundle", {"/dev/disk5", "/dev/disk5s1"}}}, idOf)->device,
        "/dev/disk5");
    // An image whose disk has no registry ID is left out, because it could not be recognised again
    // before an eject.
    EXPECT_EQ(findImage("/dev/disk9", {}, {{"/a.sparsebundle", {"/dev/disk9"}}}, idOf), std::nullopt);
}

TEST(DiskImageEject, ReadsWhatTheSystemLists)
{
    using DiskImageEject::readInfo;
    EXPECT_EQ(failureOf([] { readInfo("<broken"); }), "hdiutil info: not a property list");
    EXPECT_EQ(failureOf([] { readInfo(PropertyList(PropertyArray()).xml()); }),
        "hdiutil info: top level is not a dictionary");
    // A value of the wrong type under "images" reads as an empty list, unlike a broken top level,
    // which throws.
    EXPECT_THAT(readInfo(PropertyList(PropertyDictionary{{"images", 7}}).xml()), IsEmpty());

    const auto entity = [](PropertyList device) { return PropertyDictionary{{"dev-entry", std::move(device)}}; };
    // Just the first image survives. It loses the slash at its end, and of its devices the number,
    // the unfinished "disk5s", the raw device and the bare string are dropped. The others lack
    // devices or a path, or are no dictionary.
    const PropertyArray images = {
        PropertyDictionary{{"image-path", "/a.sparsebundle/"},
            {"system-entities", PropertyArray{entity("/dev/disk5"), entity(5), entity("/dev/disk5s1s2"),
                                    entity("/dev/disk5s"), entity("/dev/rdisk5"), "x"}}},
        PropertyDictionary{{"image-path", "/no-devices.sparsebundle"}},
        PropertyDictionary{{"system-entities", PropertyArray{entity("/dev/disk7")}}},
        "x",
    };
    // The list is given in binary form here and as XML above, and both have to be read.
    EXPECT_THAT(readInfo(PropertyList(PropertyDictionary{{"images", images}}).binary()),
        ElementsAre(InfoImage{"/a.sparsebundle", {"/dev/disk5", "/dev/disk5s1s2"}}));
}

TEST(DiskImageEject, TellsHowAToolFailed)
{
    const FakeTools tools;
    const auto infoFailure = [&](const std::string& script) {
        tools.write("hdiutil", script);
        return failureOf([] { DiskImageEject::run(machine::hdiutil, std::nullopt, 0.5); });
    };
    // Both outputs are trimmed, and the error output comes first.
    EXPECT_EQ(infoFailure("echo ' out '; echo ' err ' >&2; exit 4"), "hdiutil info exited 4: err\nout");
    EXPECT_EQ(infoFailure("echo out; exit 4"), "hdiutil info exited 4: out");
    // With exec, sleep takes the place of the shell, so it is the very process that the limit of
    // 0.5 seconds applies to.
    EXPECT_EQ(infoFailure("exec sleep 60"), "hdiutil info timed out");
    // The script echoes its arguments, so the message also proves which command line the tool was
    // given.
    tools.write("diskutil", "echo \"$@\" >&2; exit 1");
    EXPECT_EQ(failureOf([] { DiskImageEject::run(machine::diskutil, "/dev/disk5"); }),
        "diskutil eject exited 1: eject /dev/disk5");
}

TEST(DiskNode, CountsOnlyAsAWhole)
{
    // Everything from the first slice on is cut, here "s1s3", and both digits of the number stay.
    EXPECT_EQ(DiskNode::wholeDisk("/dev/disk12s1s3"), "/dev/disk12");
    for (const char* none : {"/dev/disk", "/dev/disk5s", "/dev/disk5s1\n", "/dev/disk5 s1", "x/dev/disk5", "disk5", ""})
        EXPECT_FALSE(DiskNode::isDisk(none)) << none;
}

} // namespace
