/*
 * Checks the property list reader and writer in both the binary and the XML form. One sample
 * value, everything, is compared with foreign bytes, written and read back, cut short and damaged
 * byte by byte. Hostile lists are put together by hand with binaryOf and inXML, since no normal
 * writer would produce them; they have to end in a PropertyListError with a fitting reason.
 */
#include "Platform/Foundation/PropertyList.h"

#include "Platform/Foundation/Text.h"

#include <gmock/gmock.h>
#include <limits>

using namespace platform;
using testing::HasSubstr;

namespace {

std::string fromHexadecimal(std::string_view digits)
{
    std::string bytes;
    for (std::size_t index = 0; index < digits.size(); index += 2)
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(index, 2)), nullptr, 16));
    return bytes;
}

std::string inXML(const std::string& value) { return "<plist version=\"1.0\">" + value + "</plist>"; }

std::string repeated(const std::string& text, int count)
{
    std::string all;
    for (int index = 0; index < count; ++index)
        all += text;
    return all;
}

// Writes the highest byte first: 300 in two bytes becomes 01 2c. The size must not exceed 8, as a
// 64-bit number cannot be shifted further.
std::string bigEndian(std::size_t number, std::size_t size)
{
    std::string bytes;
    while (size-- > 0)
        bytes += static_cast<char>(number >> (8 * size));
    return bytes;
}

/// A binary list whose objects are given as bytes, the first object on top.
std::string binaryOf(const std::vector<std::string>& objects, std::size_t referenceSize = 1)
{
    std::string bytes = "bplist00";
    std::string offsets;
    for (const std::string& object : objects) {
        // The offset is noted before the object is appended, so the first object lies at 8, right
        // behind the header.
        offsets += bigEndian(bytes.size(), 4);
        bytes += object;
    }
    // The trailer has 32 bytes. Writing 4 into seven bytes gives six zero bytes and then the
    // offset size; the reference size, the number of objects, the top object's index 0 and the
    // start of the offset table follow.
    return bytes + offsets + bigEndian(4, 7) + bigEndian(referenceSize, 1) + bigEndian(objects.size(), 8) +
           bigEndian(0, 8) + bigEndian(bytes.size(), 8);
}

// Mixes the kinds of values with edge cases: a negative number, one that needs two bytes, text
// outside ASCII, a zero byte in data and an empty dictionary inside an array.
const PropertyList everything = PropertyDictionary{
    {"date", Time{1717156800}},
    {"n", -5},
    {"big", 300},
    {"x", 2.5},
    {"t", true},
    {"s", "é😀"},
    {"data", PropertyData{std::string("\0\377", 2)}},
    {"l", PropertyArray{"a", PropertyDictionary()}},
};

} // namespace

TEST(PropertyListTest, ReadsABinaryListOfAnotherWriter)
{
    EXPECT_EQ(PropertyList::parse(fromHexadecimal(
                  "62706c6973743030d80102030405060708090a0b0c0f1011125362696754646174615464617465516c516e51735174517811"
                  "012c4200ff3341c604f9a0000000a20d0e5161d013fffffffffffffffb6300e9d83dde000923400400000000000008191d22"
                  "27292b2d2f313437404345464f56570000000000000101000000000000001300000000000000000000000000000060")),
        everything);
}

TEST(PropertyListTest, ReadsXMLWithEntitiesCommentsAndBlanks)
{
    const PropertyList list = PropertyList::parse(R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//X//DTD PLIST 1.0//EN" "http://example.com/x.dtd">
<plist version="1.0">
<dict> <!-- <key>no</key> -->
  <key>a &amp; b</key><string> &lt;&#xE9;&#128512;&gt;<![CDATA[<&amp;]]> </string>
  <key>hex</key><integer>0x1F</integer>
  <key>huge</key><integer>18446744073709551615</integer>
  <key>date</key><date>2024-02-29T23:59:60Z</date>
  <key>data</key><data>
    AP8=
  </data>
  <key>none</key><string/>
  <key>inf</key><real>-infinity</real>
</dict>
</plist>
)");
    EXPECT_EQ(*list["a & b"]->text(), " <é😀><&amp; ");
    EXPECT_EQ(list["hex"]->integer(), 31);
    // This number does not fit into a signed 64-bit integer, so it is compared as a double.
    EXPECT_EQ(list["huge"]->number(), 18446744073709551615.0);
    // A leap second is accepted and counts as the next second, the start of 1 March 2024.
    EXPECT_EQ(list["date"]->date(), Time{1709251200});
    EXPECT_EQ(list["data"]->data()->bytes, std::string("\0\377", 2));
    EXPECT_EQ(*list["none"]->text(), "");
    EXPECT_EQ(list["inf"]->number(), -std::numeric_limits<double>::infinity());
}

TEST(PropertyListTest, BothFormsReadBackWhatTheyWrote)
{
    PropertyArray many;
    for (std::int64_t number = 0; number < 70'000; ++number) // references of more than two bytes
        many.push_back(number);
    // The other values are hard to carry through XML: 10.0 must not return as an integer, a
    // carriage return would be read as a line feed if written plainly, and the control character
    // \1 is not allowed in XML 1.0 at all.
    const PropertyList list = PropertyDictionary{{"everything", everything}, {"many", many},
        {"long", std::string(300, 'x')}, {"least", INT64_MIN}, {"real", 10.0}, {"old", Time{-1e9}},
        {"text", "a<b>&\"\r\n\t\1"}, {"far", Time{1e300}.seconds}};
    EXPECT_EQ(PropertyList::parse(list.binary()), list);
    EXPECT_EQ(PropertyList::parse(list.xml()), list);

    const PropertyList path = "/home/caf\351"; // not UTF-8
    EXPECT_EQ(PropertyList::parse(path.xml()), path);
}

TEST(PropertyListTest, NumbersAreReadLeniently)
{
    EXPECT_EQ(PropertyList(true).integer(), 1);
    // The fraction is cut off towards zero, unlike Time's floorSeconds, which would give -3.
    EXPECT_EQ(PropertyList(-2.9).integer(), -2);
    // A double outside the 64-bit range gives no value, because converting it would be undefined.
    EXPECT_EQ(PropertyList(1e300).integer(), std::nullopt);
    EXPECT_EQ(PropertyList(std::numeric_limits<double>::quiet_NaN()).integer(), std::nullopt);
    EXPECT_EQ(PropertyList("1").number(), std::nullopt);
    EXPECT_EQ(PropertyList("1")["key"], nullptr);
}

TEST(PropertyListTest, EveryTruncatedListIsAnError)
{
    for (const std::string& whole : {everything.xml(), everything.binary()}) {
        // The longest prefix tried is two bytes shorter than the whole; a list that lacks just its
        // last byte is left out.
        for (std::size_t length = 0; length + 1 < whole.size(); ++length)
            EXPECT_THROW(PropertyList::parse(whole.substr(0, length)), PropertyListError) << length;
    }
}

TEST(PropertyListTest, DamagedBytesNeverDoMoreThanFail)
{
    const std::string whole = everything.binary();
    for (std::size_t place = 0; place < whole.size(); ++place) {
        for (const char byte : {'\0', '\1', '\x5f', '\x7f', '\xd1', '\xff'}) {
            std::string damaged = whole;
            damaged[place] = byte;
            try {
                // Writing the result as XML also tests lists that were damaged but still accepted.
                // Any exception other than PropertyListError fails the test.
                PropertyList::parse(damaged).xml();
            } catch (const PropertyListError&) {
            }
        }
    }
}

TEST(PropertyListTest, RefusesWhatWouldNotEnd)
{
    // Twelve levels of 14 references each would unfold to 14^12, about 5.7e13, strings from only
    // 13 objects, so a limit on depth or file size would not catch it.
    const std::string bomb = [] {
        std::vector<std::string> objects;
        for (char level = 1; level <= 12; ++level) // each list holds the next one 14 times
            objects.push_back('\xae' + std::string(14, level));
        objects.push_back("\x51x");
        return binaryOf(objects);
    }();
    const std::string tower = [] {
        constexpr std::size_t lists = 60'000;
        constexpr std::size_t floor = 200; // each list holds the one before, and the top one meets every 200th first
        // The top list refers to lists 200, 400 and so on up to 60,000, which makes 300 entries. A
        // reader that keeps finished lists goes down only 200 new levels per entry and would never
        // notice that the last one is 60,000 deep. So depth has to be counted through kept lists
        // too.
        std::vector<std::string> objects{"\xaf\x11" + bigEndian(lists / floor, 2)};
        for (std::size_t list = floor; list <= lists; list += floor)
            objects[0] += bigEndian(list, 2);
        for (std::size_t list = 1; list <= lists; ++list)
            objects.push_back(list == 1 ? "\xa0" : '\xa1' + bigEndian(list - 1, 2));
        // References need two bytes, as 60,001 objects are too many for one.
        return binaryOf(objects, 2);
    }();
    // The reasons are parts of the expected messages, so rewording a message in the parser can
    // break a case. 2023 has no 29 February, and D800 is half of a surrogate pair and no
    // character.
    const std::pair<std::string, const char*> cases[] = {
        {tower, "nested too deeply"},
        {binaryOf({std::string("\xa1\0", 2)}), "nested too deeply"}, // a list that holds itself
        {bomb, "too large"},
        {inXML(repeated("<array>", 100'000)), "nested too deeply"},
        {"<!DOCTYPE plist [<!ENTITY a \"aaaa\">]>" + inXML("<string>&a;</string>"), "entities of its own"},
        {inXML("<string>&a;</string>"), "unknown entity"},
        {inXML("<string>&#xD800;</string>"), "character reference"},
        {inXML("<date>2023-02-29T00:00:00Z</date>"), "date"},
        {inXML("<array></dict>"), "not a known element"},
        {inXML("<dict><string>x</string></dict>"), "no key"},
        {inXML("<true/>") + "x", "after its end"},
    };
    for (const auto& [bytes, reason] : cases) {
        try {
            PropertyList::parse(bytes);
            ADD_FAILURE() << "read, in place of: " << reason;
        } catch (const PropertyListError& error) {
            EXPECT_THAT(error.what(), HasSubstr(reason));
        }
    }
}
