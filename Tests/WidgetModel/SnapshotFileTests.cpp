/*
 * Checks how a widget snapshot is written as JSON, read back and kept on disk. Most tests turn the
 * sample into JSON, change one thing in it and see whether the reader still takes it. The reader
 * is expected to be lenient about additions and number forms, but to refuse the whole snapshot if
 * a required part is missing or of the wrong type. The last test works with real files in a
 * temporary folder.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/TestFolder.h"
#include "Tests/WidgetModel/Samples.h"
#include "WidgetModel/WidgetShared.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include <limits>

using namespace corvane;
using nlohmann::json;

namespace {

/// The sample's file after a change to its JSON.
template <class Change>
std::string changed(const Change& change)
{
    json object = json::parse(samples::snapshot().toJSON());
    change(object);
    return object.dump();
}

// Returns a reference into `snapshot`, so what a test sets or erases here ends up in the JSON that
// `changed` writes.
json& firstContent(json& snapshot) { return snapshot["entries"][0]["content"]; }

// Only `CodingError` counts as a refusal. An exception of an unrelated type passes through and
// fails the test.
bool isReadable(const std::string& bytes)
{
    try {
        WidgetSnapshot::fromJSON(bytes);
        return true;
    } catch (const WidgetSnapshot::CodingError&) {
        return false;
    }
}

} // namespace

TEST(WidgetSnapshotFile, KeepsEveryField)
{
    const WidgetSnapshot snapshot = samples::snapshot();
    const std::string bytes = snapshot.toJSON();
    EXPECT_EQ(WidgetSnapshot::fromJSON(bytes), snapshot);
    EXPECT_EQ(bytes.find('\n'), std::string::npos);

    const json object = json::parse(bytes);
    // The number and the names below are written out, so that renaming something in the code can't
    // silently change the format.
    EXPECT_EQ(object["version"], 6);
    EXPECT_EQ(object["entries"][0]["content"]["badge"], "protected");
    EXPECT_EQ(object["entries"][0]["content"]["link"], "not-backed-up-yet");
    EXPECT_FALSE(object["entries"][1]["content"].contains("subtitle")) << "what is absent has no key";
    EXPECT_FALSE(object["strips"][1].contains("strip"));
    // An empty list is still written, unlike an absent optional value, because the reader requires
    // the key.
    EXPECT_TRUE(object["entries"][1]["content"]["lines"].is_array());
}

TEST(WidgetSnapshotFile, KeysAreInOrder)
{
    const std::string bytes = samples::snapshot().toJSON();
    std::size_t place = 0;
    for (const char* key : {"accessibilityLabel", "attention", "badge", "checked", "elapsed", "facts", "firstBackup",
             "footLine", "headline", "kind", "lines", "link", "strip", "stripNote", "subtitle", "wideSubtitle"}) {
        // Each search starts where the last key was found, so a key that comes too early is not
        // seen there. The quotes and the colon keep "strip" from matching "stripNote".
        const std::size_t next = bytes.find('"' + std::string(key) + "\":", place);
        ASSERT_NE(next, std::string::npos) << key;
        place = next;
    }
}

TEST(WidgetSnapshotFile, ReadsWhatOtherWritersMayPut)
{
    const WidgetSnapshot snapshot = samples::snapshot();
    // Only the entries are compared, because `writtenAt` was changed to a whole number. The null
    // subtitle is in the plain content, which has none, so null has to read as absent.
    EXPECT_EQ(WidgetSnapshot::fromJSON(changed([](json& object) {
        firstContent(object)["somethingNew"] = {1, 2};
        object["entries"][1]["content"]["subtitle"] = nullptr;
        object["version"] = 6.0;
        object["writtenAt"] = 1'700'000'100;
    })).entries,
        snapshot.entries);
    EXPECT_EQ(WidgetSnapshot::fromJSON(json::parse(snapshot.toJSON()).dump(4)), snapshot);
}

TEST(WidgetSnapshotFile, RefusesWhatItDoesNotKnowWhole)
{
    const std::string bytes = samples::snapshot().toJSON();
    EXPECT_FALSE(isReadable(""));
    EXPECT_FALSE(isReadable("null"));
    // Nesting this deep must end in a `CodingError`, not in an exhausted stack.
    EXPECT_FALSE(isReadable("[" + std::string(100'000, '[')));
    for (const std::size_t length : {bytes.size() - 1, bytes.size() / 2, std::size_t{1}})
        EXPECT_FALSE(isReadable(bytes.substr(0, length))) << "half written, " << length << " bytes";

    // These keys have no fallback, even where an empty value would be valid: without "lines" the
    // content is refused, with an empty array it is read.
    for (const char* key : {"lines", "facts", "link", "accessibilityLabel", "firstBackup"})
        EXPECT_FALSE(isReadable(changed([=](json& object) { firstContent(object).erase(key); }))) << key;
    for (const char* key : {"entries", "strips", "staleEntries", "notRunning", "clock"})
        EXPECT_FALSE(isReadable(changed([=](json& object) { object.erase(key); }))) << key;
    // Names must match exactly, including case, and types are not converted: 1 is not taken for
    // true. Null is refused for a headline, which is not optional.
    const std::pair<const char*, json> wrong[] = {{"link", "notBackedUpYet"}, {"kind", "Status"}, {"badge", 3},
        {"headline", nullptr}, {"attention", 1}, {"lines", json::object()}, {"subtitle", "text"},
        {"elapsed", {{"since", "now"}, {"locale", "en"}}}};
    for (const auto& [key, value] : wrong)
        EXPECT_FALSE(isReadable(changed([&](json& object) { firstContent(object)[key] = value; }))) << key;
    // Counts must be whole and fit their type, so 4.5, 1e30 and the largest unsigned 64-bit number
    // are refused, not rounded or cut off.
    const std::pair<const char*, json> wrongInDay[] = {{"completed", "4"}, {"completed", 4.5}, {"completed", 1e30},
        {"completed", std::numeric_limits<std::uint64_t>::max()}, {"isToday", nullptr}, {"weekday", 1}};
    for (const auto& [key, value] : wrongInDay)
        EXPECT_FALSE(isReadable(changed([&](json& object) { firstContent(object)["strip"]["days"][0][key] = value; })))
            << key << " " << value;
}

TEST(WidgetSnapshotFile, KnowsItsOwnVersionAlone)
{
    // The neighbours of version 6 on both sides. They get an error of their own that carries the
    // number found.
    for (const int version : {5, 7}) {
        try {
            WidgetSnapshot::fromJSON(changed([=](json& object) { object["version"] = version; }));
            FAIL() << "read";
        } catch (const WidgetSnapshot::UnknownVersion& error) {
            EXPECT_EQ(error.version, version);
        }
    }
}

TEST(WidgetSnapshotFile, IsReplacedWholeOrNotAtAll)
{
    const TestFolder folder;
    const std::string place = folder / "not/there yet";
    EXPECT_EQ(WidgetSnapshot::load(place), std::nullopt);
    WidgetSnapshot snapshot = samples::snapshot();
    snapshot.save(place);
    EXPECT_EQ(WidgetSnapshot::load(place), snapshot);
    // The missing folders were made, and no temporary file is left beside the snapshot.
    EXPECT_THAT(platform::files::contents(place), testing::ElementsAre("widget-snapshot.json"));

    WidgetSnapshot broken = snapshot;
    // JSON has no form for NaN, so saving fails, and the file from the save before must still be
    // there unchanged.
    broken.writtenAt.seconds = std::numeric_limits<double>::quiet_NaN();
    EXPECT_THROW(broken.save(place), WidgetSnapshot::CodingError);
    EXPECT_EQ(WidgetSnapshot::load(place), snapshot);

    // The byte 0xFF can't occur in UTF-8. Saving puts U+FFFD in its place, so one bad name does
    // not cost the whole snapshot.
    snapshot.notRunning.headline = "disk \xff";
    snapshot.save(place);
    EXPECT_EQ(WidgetSnapshot::load(place)->notRunning.headline, "disk \uFFFD");

    // `fromJSON` throws for text that is cut short, but `load` reports it in the same way as a
    // missing file.
    platform::files::writeAtomically(WidgetShared::snapshotFile(place), "{\"version\":6,");
    EXPECT_EQ(WidgetSnapshot::load(place), std::nullopt);
    EXPECT_THROW(snapshot.save(WidgetShared::snapshotFile(place)), platform::SystemError) << "a file is in the way";
}
