#include "Sources/Versions/PropertyListTexts.h"

#include "Platform/Foundation/PropertyList.h"

#include <string_view>

namespace corvane {

using platform::PropertyList;

namespace {

/// Adds up what a property list takes as XML, and stops as soon as that is too much: a small binary list may stand for
/// a very long text.
class XMLSize {
public:
    explicit XMLSize(std::size_t limit) : limit_(limit) {}

    /// Whether it is still within the limit.
    bool add(const PropertyList& value, std::size_t depth = 0)
    {
        size_ += depth + 1; // indentation and line end
        if (const auto* array = value.array())
            return addArray(*array, depth);
        if (const auto* dictionary = value.dictionary())
            return addDictionary(*dictionary, depth);
        size_ += leafSize(value);
        return isWithinLimit();
    }

private:
    bool isWithinLimit() const { return size_ <= limit_; }

    static std::size_t leafSize(const PropertyList& value)
    {
        if (const std::string* text = value.text())
            return text->size() + 17;
        if (const platform::PropertyData* data = value.data())
            return (data->bytes.size() + 2) / 3 * 4 + 13;
        if (value.date())
            return 33;
        return value.boolean() ? 7 : 14;
    }

    bool addArray(const platform::PropertyArray& array, std::size_t depth)
    {
        size_ += array.empty() ? 8 : depth + 16;
        for (const PropertyList& element : array) {
            if (!isWithinLimit() || !add(element, depth + 1))
                return false;
        }
        return isWithinLimit();
    }

    bool addDictionary(const platform::PropertyDictionary& dictionary, std::size_t depth)
    {
        size_ += dictionary.empty() ? 7 : depth + 14;
        for (const auto& [key, value] : dictionary) {
            size_ += key.size() + depth + 13;
            if (!isWithinLimit() || !add(value, depth + 1))
                return false;
        }
        return isWithinLimit();
    }

    const std::size_t limit_;
    std::size_t size_ = 170; // the document around the list
};

bool isBinary(std::string_view data) { return data.starts_with("bplist00"); }

} // namespace

PropertyListTexts PropertyListTexts::convert(const std::string& oldData, const std::string& newData, std::size_t limit)
{
    if (!isBinary(oldData) && !isBinary(newData))
        return {};
    try {
        // A value takes at least 8 bytes as XML and about 64 in memory: a list that needs more can't be within `limit`.
        const std::uint64_t memoryLimit = 16 * std::uint64_t{limit};
        const PropertyList oldList = PropertyList::parse(oldData, memoryLimit);
        const PropertyList newList = PropertyList::parse(newData, memoryLimit);
        if (!XMLSize(limit).add(oldList) || !XMLSize(limit).add(newList))
            return {Outcome::tooLarge, "", ""};
        return {Outcome::converted, oldList.xml(), newList.xml()};
    } catch (const platform::PropertyListTooLarge&) {
        return {Outcome::tooLarge, "", ""};
    } catch (const platform::PropertyListError&) {
        return {};
    }
}

} // namespace corvane
