/*
 * Runs the placeholder scan on real files in a temporary home, where a file counts as being in the
 * cloud once it has the dataless flag. The tests cover three steps: choosing the roots, walking
 * them up to a limit, and reusing a result while it is fresh. The cache test replaces the walk by
 * a counter and touches no files.
 */
#include "Sources/Pending/PlaceholderScan.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <gmock/gmock.h>

#include <unistd.h>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
namespace files = platform::files;

namespace {

// Owns a folder with a unique name and removes it at the end of the test, so tests can't see each
// other's files.
class Home {
public:
    Home() : path(platform::folders::temporary() + "/home-" + platform::newUUID()) { files::createFolders(path); }
    ~Home() { files::remove(path); }

    void write(const std::string& file, bool isPlaceholder = false) const
    {
        // The parent is everything before the last slash: "cloud/a/away.txt" needs "cloud/a"
        // first.
        const std::string full = path + "/" + file;
        files::createFolders(full.substr(0, full.rfind('/')));
        files::writeQuickly(full, "12345");
        if (isPlaceholder)
            files::setFlags(full, files::datalessFlag);
    }
    // Cuts off the home and its slash, and marks folders with a trailing slash so that a folder
    // can't pass for a file.
    std::vector<std::string> found(const PlaceholderScan::Result& result) const
    {
        std::vector<std::string> found;
        for (const auto& placeholder : result.placeholders)
            found.push_back(placeholder.path.substr(path.size() + 1) + (placeholder.isFolder ? "/" : ""));
        return found;
    }

    const std::string path;
};

} // namespace

TEST(PlaceholderScan, FindsDocumentsThatAreOnlyInTheCloud)
{
    const Home home;
    home.write("cloud/here.txt");
    home.write("cloud/a/away.txt", true);
    home.write("cloud/.cache/away.txt", true);
    home.write("cloud/.away", true);
    home.write("cloud/Whole.app/inside", true);
    home.write("cloud/Away.band/inside", true);
    // Flagged after the write, which creates the folder. A flagged package is reported as one
    // item; the flagged plain folder below is neither reported nor entered.
    files::setFlags(home.path + "/cloud/Away.band", files::datalessFlag);
    home.write("cloud/folder/inside", true);
    files::setFlags(home.path + "/cloud/folder", files::datalessFlag);
    home.write("other/away.txt", true);

    const std::vector<std::string> roots{home.path + "/cloud", home.path + "/other"};
    const auto all = PlaceholderScan::scan(roots, 100, {5});
    EXPECT_THAT(home.found(all), UnorderedElementsAre("cloud/a/away.txt", "cloud/Away.band/", "other/away.txt"));
    // The two roots, the seven items directly in "cloud" and the two reported files called
    // away.txt add up to 11.
    EXPECT_EQ(all.visited, 11);
    EXPECT_FALSE(all.isPartial);
    EXPECT_EQ(all.scannedAt, Time{5});

    // The item that exceeds the limit is still counted, hence 4 for a limit of 3.
    const auto cut = PlaceholderScan::scan(roots, 3, {5});
    EXPECT_EQ(cut.visited, 4);
    EXPECT_TRUE(cut.isPartial);
    // With the first root missing, even the placeholder in the second root isn't reported.
    const auto missing = PlaceholderScan::scan({home.path + "/none", roots[1]}, 100, {5});
    EXPECT_TRUE(missing.isPartial);
    EXPECT_THAT(missing.placeholders, IsEmpty());
    EXPECT_EQ(PlaceholderScan::scan({}, 100, {5}).visited, 0);
}

TEST(PlaceholderScan, LooksWhereCloudServicesKeepTheirFolders)
{
    const Home home;
    EXPECT_THAT(PlaceholderScan::roots(home.path), IsEmpty());
    const std::string drive = home.path + "/Library/Mobile Documents";
    for (const char* folder : {"/com~apple~CloudDocs/Desktop", "/com~apple~CloudDocs/Documents"})
        files::createFolders(drive + folder);
    files::createFolders(home.path + "/Documents");
    // The linked Desktop leads into the drive folder, which is a root already; listing it too
    // would cover the same files twice. Documents is a real folder and so a root of its own.
    ASSERT_EQ(::symlink((drive + "/com~apple~CloudDocs/Desktop").c_str(), (home.path + "/Desktop").c_str()), 0);
    EXPECT_THAT(PlaceholderScan::roots(home.path), ElementsAre(drive, home.path + "/Documents"));
}

TEST(PlaceholderScan, IsRepeatedWhenItIsOldOrForOtherFolders)
{
    PlaceholderScan::Cache cache;
    int scans = 0;
    // Returns the total of scans so far, so an unchanged number means that the cached result was
    // used.
    const auto ask = [&](const char* root, double now) {
        cache.result({root}, {now}, 100, [&](const auto&) {
            ++scans;
            return PlaceholderScan::Result();
        });
        return scans;
    };
    EXPECT_EQ(ask("/a", 1000), 1);
    EXPECT_EQ(ask("/a", 1099), 1);
    // A result is reused at an age of 99 seconds but not at 100, the limit passed in.
    EXPECT_EQ(ask("/a", 1100), 2);
    EXPECT_EQ(ask("/a", 1099), 3) << "the clock was set back";
    EXPECT_EQ(ask("/b", 1099), 4);
}
