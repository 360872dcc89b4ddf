#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/PropertyListBudget.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <bit>
#include <unicode/utf16.h>
#include <unicode/utf8.h>
#include <unordered_map>
#include <utility>

namespace platform {
namespace {

constexpr double secondsFrom1970To2001 = 978'307'200;
constexpr std::size_t headerSize = 8;
constexpr std::size_t trailerSize = 32;

/// The high half of an object's first byte; the low half is its size or says that a whole number with it follows.
enum Kind {
    simple = 0x0,
    whole = 0x1,
    real = 0x2,
    date = 0x3,
    data = 0x4,
    ascii = 0x5,
    utf16 = 0x6,
    uid = 0x8,
    array = 0xa,
    dictionary = 0xd
};
constexpr unsigned char falseMark = 0x08;
constexpr unsigned char trueMark = 0x09;
constexpr unsigned sizeFollows = 0xf;

[[noreturn]] void fail() { throw PropertyListError("the binary property list is damaged"); }

std::uint64_t bigEndian(std::string_view bytes)
{
    std::uint64_t number = 0;
    for (const char byte : bytes)
        number = number << 8 | static_cast<unsigned char>(byte);
    return number;
}

void appendBigEndian(std::string& bytes, std::uint64_t number, std::size_t size)
{
    while (size-- > 0)
        bytes += static_cast<char>(number >> (8 * size));
}

std::string fromUTF16(std::string_view bytes)
{
    std::string text;
    const auto unit = [&](std::size_t index) { return static_cast<char16_t>(bigEndian(bytes.substr(index * 2, 2))); };
    const std::size_t length = bytes.size() / 2;
    for (std::size_t index = 0; index < length; ++index) {
        UChar32 point = unit(index);
        if (U16_IS_LEAD(point) && index + 1 < length && U16_IS_TRAIL(unit(index + 1)))
            point = U16_GET_SUPPLEMENTARY(point, unit(++index));
        else if (U_IS_SURROGATE(point))
            point = 0xfffd;
        char encoded[U8_MAX_LENGTH];
        std::size_t size = 0;
        U8_APPEND_UNSAFE(encoded, size, point);
        text.append(encoded, size);
    }
    return text;
}

class BinaryReader {
public:
    BinaryReader(std::string_view bytes, PropertyListBudget budget) : bytes_(bytes), budget_(budget)
    {
        if (bytes.size() < headerSize + trailerSize || !bytes.starts_with("bplist0"))
            fail();
        const std::string_view trailer = bytes.substr(bytes.size() - trailerSize);
        offsetSize_ = static_cast<unsigned char>(trailer[6]);
        referenceSize_ = static_cast<unsigned char>(trailer[7]);
        count_ = bigEndian(trailer.substr(8, 8));
        top_ = bigEndian(trailer.substr(16, 8));
        table_ = bigEndian(trailer.substr(24, 8));
        const std::uint64_t end = bytes.size() - trailerSize;
        if (offsetSize_ < 1 || offsetSize_ > 8 || referenceSize_ < 1 || referenceSize_ > 8 || table_ > end ||
            count_ > (end - table_) / offsetSize_)
            fail();
    }

    PropertyList top() { return value(top_, 0); }

private:
    struct Container {
        PropertyList value;
        std::uint64_t cost;
        int height; // of all that is nested in it
    };

    std::string_view part(std::uint64_t start, std::uint64_t size) const
    {
        if (start > table_ || size > table_ - start) // objects lie before the table of their places
            fail();
        return bytes_.substr(start, size);
    }

    /// An object that holds itself ends at the limit of depth.
    PropertyList value(std::uint64_t number, int depth)
    {
        reach(depth);
        if (const auto known = containers_.find(number); known != containers_.end()) {
            budget_.spend(known->second.cost);
            reach(depth + known->second.height);
            return known->second.value;
        }
        if (number >= count_)
            fail();
        const std::uint64_t before = budget_.spent();
        budget_.spend(PropertyListBudget::valueCost);
        std::uint64_t place = bigEndian(bytes_.substr(table_ + number * offsetSize_, offsetSize_));
        const auto mark = static_cast<unsigned char>(part(place++, 1)[0]);
        const unsigned low = mark & 0xf;
        switch (mark >> 4) {
        case Kind::simple: return boolean(mark);
        case Kind::whole: return wholeNumber(place, low);
        case Kind::real: return realNumber(place, low);
        case Kind::date: return Time{realNumber(place, low) + secondsFrom1970To2001};
        case Kind::data: return PropertyData{text(place, low, 1)};
        case Kind::ascii: return text(place, low, 1);
        case Kind::utf16: return fromUTF16(text(place, low, 2));
        case Kind::uid: return uniqueID(place, low);
        case Kind::array:
        case Kind::dictionary: {
            const int outside = std::exchange(deepest_, depth);
            const PropertyList list =
                mark >> 4 == Kind::array ? elements(place, low, depth) : entries(place, low, depth);
            containers_.emplace(number, Container{list, budget_.spent() - before, deepest_ - depth});
            deepest_ = std::max(deepest_, outside);
            return list;
        }
        default: fail();
        }
    }

    void reach(int depth)
    {
        PropertyListBudget::checkDepth(depth);
        deepest_ = std::max(deepest_, depth);
    }

    static bool boolean(unsigned char mark)
    {
        if (mark != falseMark && mark != trueMark)
            fail();
        return mark == trueMark;
    }

    PropertyList wholeNumber(std::uint64_t place, unsigned low) const
    {
        if (low > 4)
            fail();
        const std::string_view bytes = part(place, 1u << low);
        if (low < 4)
            return static_cast<std::int64_t>(bigEndian(bytes));
        // 16 bytes hold what is too large for a signed number of 8.
        const std::uint64_t high = bigEndian(bytes.substr(0, 8));
        const std::uint64_t number = bigEndian(bytes.substr(8));
        if (high == 0 && number > INT64_MAX)
            return static_cast<double>(number);
        return static_cast<std::int64_t>(number);
    }

    PropertyList uniqueID(std::uint64_t place, unsigned low)
    {
        if (low > 7)
            fail();
        budget_.spend(2 * PropertyListBudget::valueCost);
        return PropertyDictionary{{"CF$UID", static_cast<std::int64_t>(bigEndian(part(place, low + 1)))}};
    }

    double realNumber(std::uint64_t place, unsigned low) const
    {
        if (low == 2)
            return std::bit_cast<float>(static_cast<std::uint32_t>(bigEndian(part(place, 4))));
        if (low != 3)
            fail();
        return std::bit_cast<double>(bigEndian(part(place, 8)));
    }

    std::uint64_t size(std::uint64_t& place, unsigned low) const
    {
        if (low != sizeFollows)
            return low;
        const auto mark = static_cast<unsigned char>(part(place++, 1)[0]);
        if (mark >> 4 != Kind::whole || (mark & 0xf) > 3)
            fail();
        const std::size_t length = std::size_t{1} << (mark & 0xf);
        const std::uint64_t size = bigEndian(part(place, length));
        place += length;
        return std::min(size, table_ + 1); // past the end whatever is counted, and safe to multiply
    }

    std::string text(std::uint64_t place, unsigned low, std::uint64_t unit)
    {
        const std::uint64_t length = size(place, low) * unit;
        const std::string_view bytes = part(place, length);
        budget_.spend(length * 2); // a text of two-byte units may grow by half
        return std::string(bytes);
    }

    std::uint64_t reference(std::string_view references, std::uint64_t index) const
    {
        return bigEndian(references.substr(index * referenceSize_, referenceSize_));
    }

    PropertyList elements(std::uint64_t place, unsigned low, int depth)
    {
        const std::uint64_t count = size(place, low);
        const std::string_view references = part(place, count * referenceSize_);
        PropertyArray values;
        for (std::uint64_t index = 0; index < count; ++index)
            values.push_back(value(reference(references, index), depth + 1));
        return values;
    }

    PropertyList entries(std::uint64_t place, unsigned low, int depth)
    {
        const std::uint64_t count = size(place, low);
        const std::string_view references = part(place, count * referenceSize_ * 2);
        PropertyDictionary values;
        for (std::uint64_t index = 0; index < count; ++index) {
            const PropertyList key = value(reference(references, index), depth + 1);
            if (!key.text())
                fail();
            values.insert_or_assign(*key.text(), value(reference(references, count + index), depth + 1));
        }
        return values;
    }

    std::string_view bytes_;
    std::uint64_t offsetSize_ = 0;
    std::uint64_t referenceSize_ = 0;
    std::uint64_t count_ = 0;
    std::uint64_t top_ = 0;
    std::uint64_t table_ = 0;
    PropertyListBudget budget_;
    int deepest_ = 0;
    std::unordered_map<std::uint64_t, Container> containers_;
};

class Writer {
public:
    std::string write(const PropertyList& list)
    {
        referenceSize_ = bytesFor(countValues(list));
        add(list);
        const std::uint64_t table = bytes_.size();
        const std::size_t offsetSize = bytesFor(table);
        for (const std::uint64_t offset : offsets_)
            appendBigEndian(bytes_, offset, offsetSize);
        bytes_.append(6, '\0');
        bytes_ += static_cast<char>(offsetSize);
        bytes_ += static_cast<char>(referenceSize_);
        appendBigEndian(bytes_, offsets_.size(), 8);
        appendBigEndian(bytes_, 0, 8); // the first object is the top one
        appendBigEndian(bytes_, table, 8);
        return std::move(bytes_);
    }

private:
    static std::size_t bytesFor(std::uint64_t number)
    {
        return number < 1u << 8 ? 1 : number < 1u << 16 ? 2 : number < 1ull << 32 ? 4 : 8;
    }

    static std::uint64_t countValues(const PropertyList& list)
    {
        std::uint64_t count = 1;
        if (const PropertyArray* values = list.array()) {
            for (const PropertyList& value : *values)
                count += countValues(value);
        } else if (const PropertyDictionary* entries = list.dictionary()) {
            for (const auto& [key, value] : *entries)
                count += 1 + countValues(value);
        }
        return count;
    }

    void mark(Kind kind, std::uint64_t size)
    {
        bytes_ += static_cast<char>(kind << 4 | std::min<std::uint64_t>(size, sizeFollows));
        if (size >= sizeFollows) {
            const std::size_t length = bytesFor(size);
            bytes_ += static_cast<char>(Kind::whole << 4 | std::countr_zero(length));
            appendBigEndian(bytes_, size, length);
        }
    }

    void addText(const std::string& text)
    {
        const bool isASCII = std::all_of(
            text.begin(), text.end(), [](char letter) { return static_cast<unsigned char>(letter) < 0x80; });
        if (isASCII) {
            mark(Kind::ascii, text.size());
            bytes_ += text;
            return;
        }
        std::u16string units;
        for (std::size_t index = 0; index < text.size();) {
            UChar32 point = 0;
            U8_NEXT_OR_FFFD(text.data(), index, text.size(), point);
            if (point > 0xffff)
                units += U16_LEAD(point);
            units += point > 0xffff ? U16_TRAIL(point) : static_cast<char16_t>(point);
        }
        mark(Kind::utf16, units.size());
        for (const char16_t unit : units)
            appendBigEndian(bytes_, unit, 2);
    }

    void addReal(Kind kind, double number)
    {
        mark(kind, 3);
        appendBigEndian(bytes_, std::bit_cast<std::uint64_t>(number), 8);
    }

    /// Appends the value with all it holds; its number among the objects.
    std::uint64_t add(const PropertyList& list)
    {
        const std::uint64_t number = begin();
        if (const PropertyDictionary* entries = list.dictionary())
            addContainer(Kind::dictionary, entries->size(), entries->size() * 2, [&](auto& references) {
                for (const auto& [key, value] : *entries) {
                    references.push_back(begin());
                    addText(key);
                }
                for (const auto& [key, value] : *entries)
                    references.push_back(add(value));
            });
        else if (const PropertyArray* values = list.array())
            addContainer(Kind::array, values->size(), values->size(), [&](auto& references) {
                for (const PropertyList& value : *values)
                    references.push_back(add(value));
            });
        else if (const std::string* text = list.text())
            addText(*text);
        else if (const PropertyData* data = list.data()) {
            mark(Kind::data, data->bytes.size());
            bytes_ += data->bytes;
        } else if (const std::optional<Time> time = list.date())
            addReal(Kind::date, *time - Time{secondsFrom1970To2001});
        else if (const std::optional<bool> boolean = list.boolean())
            bytes_ += static_cast<char>(*boolean ? trueMark : falseMark);
        else if (list.isInteger()) {
            mark(Kind::whole, 3);
            appendBigEndian(bytes_, static_cast<std::uint64_t>(*list.integer()), 8);
        } else
            addReal(Kind::real, *list.number());
        return number;
    }

    std::uint64_t begin()
    {
        offsets_.push_back(bytes_.size());
        return offsets_.size() - 1;
    }

    /// The references stand before the objects that they mean, and are filled in when those are written.
    template <class AddAll>
    void addContainer(Kind kind, std::uint64_t size, std::uint64_t count, const AddAll& addAll)
    {
        mark(kind, size);
        const std::size_t place = bytes_.size();
        bytes_.append(count * referenceSize_, '\0');
        std::vector<std::uint64_t> references;
        references.reserve(count);
        addAll(references);
        std::string encoded;
        for (const std::uint64_t reference : references)
            appendBigEndian(encoded, reference, referenceSize_);
        bytes_.replace(place, encoded.size(), encoded);
    }

    std::string bytes_ = "bplist00";
    std::vector<std::uint64_t> offsets_;
    std::size_t referenceSize_ = 1;
};

} // namespace

PropertyList parseBinaryPropertyList(std::string_view bytes, PropertyListBudget budget)
{
    return BinaryReader(bytes, budget).top();
}

std::string PropertyList::binary() const { return Writer().write(*this); }

} // namespace platform
