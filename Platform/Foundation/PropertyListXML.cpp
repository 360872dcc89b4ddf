/*
 * Reads and writes property lists as XML. For reading, one reader object holds the text still to
 * come and the budget left, and its methods each consume from the front, so they have to run in
 * document order. It walks elements recursively: containers call back for their members, while
 * leaf elements first gather their decoded text and then hand it to a converter for numbers, dates
 * or base64. Damage is reported by throwing, so a partly built list never reaches the caller.
 * Writing is a separate recursion that appends to one string and uses the same element names and
 * date form.
 */
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/PropertyListBudget.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <limits>
#include <unicode/utf8.h>

namespace platform {
namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

[[noreturn]] void fail(const std::string& reason)
{
    throw PropertyListError(concat("the XML property list is damaged: ", reason));
}

std::string withoutBlanks(std::string_view text)
{
    std::string kept;
    std::copy_if(text.begin(), text.end(), std::back_inserter(kept),
        [](char letter) { return blanks.find(letter) == std::string_view::npos; });
    return kept;
}

// Each digit adds six bits, and a byte is emitted as soon as eight are held. For "TWE=", T and W
// give 12 bits, which yield 'M' and leave 4; E makes 10, which yield 'a' and leave 2. Those
// leftover bits are padding and are dropped.
std::string fromBase64(std::string_view text)
{
    std::string bytes;
    std::uint32_t bits = 0;
    int count = 0;
    for (const char letter : withoutBlanks(text)) {
        if (letter == '=')
            break;
        const std::size_t digit = base64Digits.find(letter);
        if (digit == std::string_view::npos)
            fail("a <data> element is not valid base64");
        bits = bits << 6 | static_cast<std::uint32_t>(digit);
        count += 6;
        if (count >= 8) {
            count -= 8;
            // `bits` still holds digits already used above the wanted byte; the cast to `char`
            // cuts them off, so they need no clearing.
            bytes += static_cast<char>(bits >> count);
        }
    }
    return bytes;
}

std::string toBase64(std::string_view bytes)
{
    std::string text;
    for (std::size_t index = 0; index < bytes.size(); index += 3) {
        std::uint32_t bits = 0;
        const std::size_t count = std::min<std::size_t>(3, bytes.size() - index);
        // Bytes missing from the last group count as zero, so that the shifts below are the same
        // for every group.
        for (std::size_t next = 0; next < 3; ++next)
            bits = bits << 8 | (next < count ? static_cast<unsigned char>(bytes[index + next]) : 0);
        // A group of n bytes needs n + 1 digits, and '=' fills the rest. The single byte "M" (77)
        // gives the digits 19 and 16, hence "TQ==".
        for (std::size_t digit = 0; digit < 4; ++digit)
            text += digit <= count ? base64Digits[bits >> (18 - 6 * digit) & 63] : '=';
    }
    return text;
}

/// "2024-05-31T12:00:00Z"
Time parseDate(std::string_view text)
{
    // Each 'd' stands for one digit; any other character must match exactly. Each separator moves
    // on to the next part, and as no digit follows the final 'Z', `part` stays within the array
    // whenever it is used.
    constexpr std::string_view form = "dddd-dd-ddTdd:dd:ddZ";
    std::array<int, 6> parts{};
    std::size_t part = 0;
    bool fits = text.size() == form.size();
    for (std::size_t index = 0; fits && index < form.size(); ++index) {
        if (form[index] != 'd') {
            fits = text[index] == form[index];
            ++part;
        } else {
            fits = text[index] >= '0' && text[index] <= '9';
            parts[part] = parts[part] * 10 + (text[index] - '0');
        }
    }
    using namespace std::chrono;
    // `std::chrono::day` is spelled out because the variable `day` already hides the type inside
    // its own initializer.
    const year_month_day day(
        year(parts[0]), month(static_cast<unsigned>(parts[1])), std::chrono::day(static_cast<unsigned>(parts[2])));
    // `day.ok()` refuses dates such as February 30. Second 60 is let through for leap seconds and
    // counts as the first second of the next minute.
    if (!fits || !day.ok() || parts[3] > 23 || parts[4] > 59 || parts[5] > 60)
        fail("a <date> element holds no valid date");
    // Whole days since 1970 plus the time of day: "1970-01-02T00:01:05Z" gives 86,400 + 60 + 5 =
    // 86,465.
    return {static_cast<double>(sys_days(day).time_since_epoch().count()) * 86'400 + parts[3] * 3600 + parts[4] * 60 +
            parts[5]};
}

std::string dateText(Time time)
{
    constexpr std::int64_t year1 = -62'135'596'800;
    constexpr std::int64_t year10000 = 253'402'300'800;
    // Clamping to the years 1 to 9999 keeps the year at four digits, which `parseDate` requires. A
    // time that is NaN arrives here as 0 and is written as the start of 1970.
    const std::int64_t seconds = std::clamp(time.floorSeconds(), year1, year10000 - 1);
    using namespace std::chrono;
    const sys_seconds point{std::chrono::seconds(seconds)};
    // `floor` and not a cast, which would round towards 1970 and make the clock negative for
    // earlier times. Second -1 belongs to the midnight at -86,400 and becomes
    // 1969-12-31T23:59:59Z.
    const sys_days midnight = floor<days>(point);
    const year_month_day day(midnight);
    const hh_mm_ss clock(point - midnight);
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", static_cast<int>(day.year()),
        static_cast<unsigned>(day.month()), static_cast<unsigned>(day.day()), static_cast<int>(clock.hours().count()),
        static_cast<int>(clock.minutes().count()), static_cast<int>(clock.seconds().count()));
    return text;
}

// Tries signed decimal first, then hexadecimal, then unsigned decimal. "0x10" fails the first
// attempt because parsing stops at the 'x', and then gives 16.
PropertyList parseInteger(const std::string& text)
{
    std::int64_t number = 0;
    if (parseNumber(text, number))
        return number;
    if (text.starts_with("0x")) {
        const auto [end, error] = std::from_chars(text.data() + 2, text.data() + text.size(), number, 16);
        if (error == std::errc() && end == text.data() + text.size())
            return number;
    }
    std::uint64_t large = 0;
    if (!parseNumber(text, large))
        fail("an <integer> element holds no valid integer");
    // Only values above the signed 64-bit range get here. They become doubles and may lose their
    // last digits: 18446744073709551615 turns into 18446744073709551616.
    return static_cast<double>(large);
}

// `parseNumber` refuses everything that is not finite, so the names of NaN and the infinities are
// matched here, in any mix of cases. A number too large for a double, such as "1e999", matches no
// name and fails.
PropertyList parseReal(const std::string& text)
{
    double number = 0;
    if (parseNumber(text, number))
        return number;
    std::string name = text;
    for (char& letter : name) // not `lowercased`, which would make every tool load ICU
        letter = letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
    if (name == "nan")
        return std::numeric_limits<double>::quiet_NaN();
    if (name == "inf" || name == "+infinity" || name == "infinity")
        return std::numeric_limits<double>::infinity();
    if (name == "-inf" || name == "-infinity")
        return -std::numeric_limits<double>::infinity();
    fail("a <real> element holds no valid number");
}

// Reads one document, once. Tag names are views into the caller's text, which must therefore
// outlive the reader.
class XMLReader {
public:
    XMLReader(std::string_view text, PropertyListBudget budget) : rest_(text), budget_(budget)
    {
        // A UTF-8 byte order mark is neither a blank nor a '<', so `nextTag` would take it for
        // stray text.
        if (rest_.starts_with("\xEF\xBB\xBF"))
            rest_.remove_prefix(3);
    }

    // The <plist> wrapper is optional: without it, the first element is itself the value. Comments
    // and blanks may follow the end, but nothing else.
    PropertyList document()
    {
        Tag tag = nextTag();
        const bool isWrapped = tag.name == "plist";
        if (isWrapped)
            tag = nextTag();
        PropertyList list = value(tag, 0);
        if (isWrapped)
            expectEnd("plist");
        skipMisc();
        if (!rest_.empty())
            fail("there is more text after its end");
        return list;
    }

private:
    struct Tag {
        std::string_view name; // with a leading slash where it ends an element
        // Set for "<dict/>". Such an element has no end tag, so whoever handles it must return
        // without looking for one.
        bool isEmpty = false;
    };

    // Returns what stands before `end` and consumes both. The result is a view, not a copy.
    std::string_view take(std::string_view end)
    {
        const std::size_t place = rest_.find(end);
        if (place == std::string_view::npos)
            fail("it ends too early");
        const std::string_view taken = rest_.substr(0, place);
        rest_.remove_prefix(place + end.size());
        return taken;
    }

    /// Blanks, comments, processing instructions and the document type. Entities that a document defines for itself are
    /// refused with it.
    void skipMisc()
    {
        for (;;) {
            // With only blanks left, the search returns `npos`; `std::min` turns that into the
            // remaining length.
            rest_.remove_prefix(std::min(rest_.find_first_not_of(blanks), rest_.size()));
            if (rest_.starts_with("<!--")) {
                // The opening goes first, so that its own hyphens can't serve as part of the
                // closing "-->".
                rest_.remove_prefix(4);
                take("-->");
            } else if (rest_.starts_with("<?")) {
                take("?>");
            } else if (rest_.starts_with("<!DOCTYPE")) {
                // Definitions stand in brackets, and the '[' comes before the first '>', so the
                // piece taken is enough to notice them. An external document type is skipped and
                // never loaded.
                if (take(">").find('[') != std::string_view::npos)
                    fail("it defines entities of its own");
            } else {
                return;
            }
        }
    }

    Tag nextTag()
    {
        skipMisc();
        if (!rest_.starts_with('<'))
            fail(rest_.empty() ? "it ends too early" : "an element is expected, but there is text");
        rest_.remove_prefix(1);
        std::string_view inside = take(">");
        Tag tag;
        if (inside.ends_with('/')) {
            tag.isEmpty = true;
            inside.remove_suffix(1);
        }
        // The name ends at the first blank, so attributes are ignored: "plist version="1.0"" gives
        // "plist". For "<dict />" the slash is already gone, and the blank before it is cut here.
        tag.name = inside.substr(0, inside.find_first_of(blanks));
        return tag;
    }

    void expectEnd(std::string_view name)
    {
        const Tag tag = nextTag();
        if (!tag.name.starts_with('/') || tag.name.substr(1) != name)
            fail(concat("the end of <", name, "> is missing"));
    }

    // Gathers text, entities and CDATA up to the element's own end tag. A child element ends the
    // loop too, but then `expectEnd` refuses it, as its name has no leading slash.
    std::string content(const Tag& tag)
    {
        std::string text;
        if (tag.isEmpty)
            return text;
        for (;;) {
            const std::size_t end = rest_.find_first_of("<&");
            if (end == std::string_view::npos)
                fail("it ends too early");
            // Charged before the copy, so that the budget stops a huge text before memory is used
            // for it.
            budget_.spend(end);
            text += rest_.substr(0, end);
            rest_.remove_prefix(end);
            if (rest_[0] == '&') {
                rest_.remove_prefix(1);
                appendEntity(text);
            } else if (rest_.starts_with("<![CDATA[")) {
                // CDATA is taken literally: "&amp;" inside it stays five characters.
                rest_.remove_prefix(9);
                const std::string_view literal = take("]]>");
                budget_.spend(literal.size());
                text += literal;
            } else if (rest_.starts_with("<!--")) {
                take("-->");
            } else {
                expectEnd(tag.name);
                return text;
            }
        }
    }

    // Expects the '&' to be consumed already.
    void appendEntity(std::string& text)
    {
        // The short window makes a stray '&' fail at once instead of finding a semicolon far away.
        // The longest reference without extra zeros, "#x10FFFF;", takes 9 characters.
        const std::size_t end = rest_.substr(0, 12).find(';');
        if (end == std::string_view::npos)
            fail("an entity lacks its semicolon");
        std::string_view name = rest_.substr(0, end);
        rest_.remove_prefix(end + 1);
        budget_.spend(U8_MAX_LENGTH);
        constexpr std::pair<std::string_view, char> known[] = {
            {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};
        for (const auto& [entity, letter] : known) {
            if (name == entity) {
                text += letter;
                return;
            }
        }
        if (!name.starts_with('#'))
            fail("it uses an unknown entity");
        name.remove_prefix(1);
        const int base = name.starts_with('x') ? 16 : 10;
        name.remove_prefix(base == 16 ? 1 : 0);
        std::uint32_t point = 0;
        const auto [last, error] = std::from_chars(name.data(), name.data() + name.size(), point, base);
        // Surrogates and numbers above 0x10FFFF have no UTF-8 form, and `U8_APPEND_UNSAFE` checks
        // nothing itself, so this test must come first. "&#233;" passes and becomes the bytes C3
        // A9.
        if (error != std::errc() || last != name.data() + name.size() || point > 0x10ffff || U_IS_SURROGATE(point))
            fail("a character reference is invalid");
        char encoded[U8_MAX_LENGTH];
        std::size_t size = 0;
        U8_APPEND_UNSAFE(encoded, size, point);
        text.append(encoded, size);
    }

    // Expects the start tag to be consumed and consumes the rest of the element. The root has
    // depth 0 and each container adds one; the limit bounds the recursion and with it the use of
    // the stack. The fixed cost is charged first, so that even "<true/>" counts.
    PropertyList value(const Tag& tag, int depth)
    {
        PropertyListBudget::checkDepth(depth);
        budget_.spend(PropertyListBudget::valueCost);
        if (tag.name == "dict")
            return entries(tag, depth);
        if (tag.name == "array")
            return elements(tag, depth);
        if (tag.name == "string")
            return content(tag);
        if (tag.name == "integer")
            return parseInteger(trimmed(content(tag)));
        if (tag.name == "real")
            return parseReal(trimmed(content(tag)));
        if (tag.name == "date")
            return parseDate(trimmed(content(tag)));
        if (tag.name == "data")
            return PropertyData{fromBase64(content(tag))};
        // A misplaced end tag, such as "/dict" right after a key, is also refused here. Cutting
        // the name at 40 bytes can split a character, which `repairedUTF8` mends for the message.
        if (tag.name != "true" && tag.name != "false")
            fail(concat("<", repairedUTF8(tag.name.substr(0, 40)), "> is not a known element"));
        if (!trimmed(content(tag)).empty())
            fail("a boolean element is not empty");
        return tag.name == "true";
    }

    PropertyList elements(const Tag& tag, int depth)
    {
        PropertyArray values;
        if (tag.isEmpty)
            return values;
        // Only "/array" ends the loop; another end tag goes to `value`, which refuses it, and a
        // text that stops early makes `nextTag` throw.
        for (Tag next = nextTag(); next.name != "/array"; next = nextTag())
            values.push_back(value(next, depth + 1));
        return values;
    }

    PropertyList entries(const Tag& tag, int depth)
    {
        PropertyDictionary values;
        if (tag.isEmpty)
            return values;
        for (Tag next = nextTag(); next.name != "/dict"; next = nextTag()) {
            if (next.name != "key")
                fail("a dictionary entry has no key");
            budget_.spend(PropertyListBudget::valueCost);
            // The key is read in a statement of its own because the order in which call arguments
            // are evaluated is not fixed, and the key must be consumed before its value. Of
            // duplicate keys, the last one wins.
            std::string key = content(next);
            values.insert_or_assign(std::move(key), value(nextTag(), depth + 1));
        }
        return values;
    }

    std::string_view rest_;
    // The reader's own copy, which all levels of the recursion draw on.
    PropertyListBudget budget_;
};

/// Bytes that are not UTF-8 stay as they are: paths must come back exactly.
void appendEscaped(std::string& text, std::string_view raw)
{
    // A carriage return becomes "&#13;", since XML parsers turn a bare one into a line feed. The
    // cast to `unsigned char` matters where `char` is signed: byte C3 would be -61 there and pass
    // for a control character.
    for (const char letter : raw) {
        if (letter == '&')
            text += "&amp;";
        else if (letter == '<')
            text += "&lt;";
        else if (letter == '>')
            text += "&gt;";
        else if (static_cast<unsigned char>(letter) < 0x20 && letter != '\n' && letter != '\t')
            text += concat("&#", static_cast<int>(letter), ";");
        else
            text += letter;
    }
}

// Only the content is escaped, so `name` must be a plain element name.
void appendElement(std::string& text, std::string_view name, std::string_view content)
{
    text += concat("<", name, ">");
    appendEscaped(text, content);
    text += concat("</", name, ">\n");
}

// Writes its own indentation and ends with a line break, so a caller adds neither. An empty
// container becomes one self-closing tag and gets no end tag.
void appendValue(std::string& text, const PropertyList& list, std::size_t depth)
{
    const std::string indent(depth, '\t');
    text += indent;
    if (const PropertyDictionary* entries = list.dictionary()) {
        text += entries->empty() ? "<dict/>\n" : "<dict>\n";
        for (const auto& [key, value] : *entries) {
            text += indent + "\t";
            appendElement(text, "key", key);
            appendValue(text, value, depth + 1);
        }
        if (!entries->empty())
            text += indent + "</dict>\n";
    } else if (const PropertyArray* values = list.array()) {
        text += values->empty() ? "<array/>\n" : "<array>\n";
        for (const PropertyList& value : *values)
            appendValue(text, value, depth + 1);
        if (!values->empty())
            text += indent + "</array>\n";
    } else if (const std::string* string = list.text()) {
        appendElement(text, "string", *string);
    } else if (const PropertyData* data = list.data()) {
        appendElement(text, "data", toBase64(data->bytes));
    } else if (const std::optional<Time> date = list.date()) {
        appendElement(text, "date", dateText(*date));
    } else if (const std::optional<bool> boolean = list.boolean()) {
        text += *boolean ? "<true/>\n" : "<false/>\n";
    } else if (list.isInteger()) {
        appendElement(text, "integer", concat(*list.integer()));
    } else {
        appendElement(text, "real", shortestDecimal(*list.number()));
    }
}

} // namespace

PropertyList parseXMLPropertyList(std::string_view text, PropertyListBudget budget)
{
    return XMLReader(text, budget).document();
}

std::string PropertyList::xml() const
{
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
    // The root value is written at depth 0, without a tab, although it stands inside <plist>.
    appendValue(text, *this, 0);
    return text + "</plist>\n";
}

} // namespace platform
