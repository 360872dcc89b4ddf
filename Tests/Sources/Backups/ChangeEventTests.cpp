/*
 * Checks how a file system event's flag word is boiled down to the small kind bits of a
 * ChangeEvent, and how such an event travels through JSON. The first test feeds flag words to
 * kindOf, the second encodes one event, decodes it, and then edits the JSON to see what the
 * decoder accepts.
 */
#include "Sources/Backups/ChangeEvent.h"

#include "Sources/Backups/ChangeEventCoding.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <cstdint>
#include <utility>

using namespace corvane;

namespace {

TEST(ChangeEvent, KindTellsWhatTheFlagsSay)
{
    // The folder bit 0x10 shows up just beside another change: 0x20000 alone gives 0, while
    // 0x20800 gives 0x08 for the rename plus 0x10, which is 0x18.
    const std::pair<std::uint32_t, std::uint32_t> cases[] = {
        {0x20000, 0},       // a folder, but nothing changed
        {0x410000, 0x01},   // cloned file
        {0x10300, 0x05},    // created and removed
        {0x20800, 0x18},    // renamed folder
        {0x48000, 0xC0},    // a link's attributes
        {0x1000, 0x02},     // modified
        {0x400, 0x40},      // metadata, each kind
        {0x2000, 0x40},     //
        {0x4000, 0x40},     //
        {0x1, 0x20},        // scan, user drop, kernel drop
        {0x2, 0x20},        //
        {0x4, 0x20},        //
        {0x20001, 0x30},    //
        {0x8, 0},           // notices
        {0x10, 0},          //
        {0x20, 0},          //
        {0x40, 0},          //
        {0x80, 0},          //
        {0x80000, 0},       // own event
        {0xFFFFFFFF, 0xFF}, // everything
    };
    for (const auto& [flags, kind] : cases)
        EXPECT_EQ(rawValue(ChangeEvent::kindOf(static_cast<FSEventFlags>(flags))), kind) << std::hex << flags;
}

TEST(ChangeEvent, CodesAsAnObject)
{
    // The path holds a byte that is not UTF-8, which a json value can carry but dump() would throw
    // on. That is why the path is replaced before the text is compared.
    const ChangeEvent event{
        UINT64_MAX, "/a/\xFF", ChangeEvent::Kind::created, {12.5}, 0x100, 7, ChangeEvent::Source::history};
    nlohmann::ordered_json json = event;
    EXPECT_EQ(json.get<ChangeEvent>(), event);
    json["path"] = "/a";
    EXPECT_EQ(json.dump(),
        R"({"eventID":18446744073709551615,"path":"/a","kind":1,"observedAt":12.5,"rawFlags":256,"fileID":7,"source":1})");

    json["unknown"] = true;
    json["fileID"] = nullptr;
    EXPECT_EQ(json.get<ChangeEvent>().fileID, std::nullopt);
    json["source"] = 2;
    EXPECT_THROW(json.get<ChangeEvent>(), nlohmann::json::exception);
    // The source is made valid again, so that the missing kind is the one reason left to throw.
    json["source"] = 0;
    json.erase("kind");
    EXPECT_THROW(json.get<ChangeEvent>(), nlohmann::json::exception);
}

} // namespace
