#include "Platform/Foundation/PropertyList.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/PropertyListBudget.h"

#include <cmath>

namespace platform {
namespace {

template <class Value>
const Value* pointee(const std::shared_ptr<const Value>* shared)
{
    return shared ? shared->get() : nullptr;
}

} // namespace

PropertyList::PropertyList(PropertyArray value) : value_(std::make_shared<const PropertyArray>(std::move(value))) {}
PropertyList::PropertyList(PropertyDictionary value)
    : value_(std::make_shared<const PropertyDictionary>(std::move(value)))
{}

const PropertyDictionary* PropertyList::dictionary() const
{
    return pointee(std::get_if<std::shared_ptr<const PropertyDictionary>>(&value_));
}

const PropertyArray* PropertyList::array() const
{
    return pointee(std::get_if<std::shared_ptr<const PropertyArray>>(&value_));
}

std::optional<Time> PropertyList::date() const
{
    const Time* date = std::get_if<Time>(&value_);
    return date ? std::optional(*date) : std::nullopt;
}

std::optional<bool> PropertyList::boolean() const
{
    const bool* boolean = std::get_if<bool>(&value_);
    return boolean ? std::optional(*boolean) : std::nullopt;
}

std::optional<std::int64_t> PropertyList::integer() const
{
    if (const std::int64_t* whole = std::get_if<std::int64_t>(&value_))
        return *whole;
    const std::optional<double> number = this->number();
    if (!number || !(std::fabs(*number) < 0x1p63))
        return std::nullopt;
    return static_cast<std::int64_t>(*number);
}

std::optional<double> PropertyList::number() const
{
    if (const std::int64_t* whole = std::get_if<std::int64_t>(&value_))
        return static_cast<double>(*whole);
    if (const double* real = std::get_if<double>(&value_))
        return *real;
    if (const bool* boolean = std::get_if<bool>(&value_))
        return *boolean ? 1 : 0;
    return std::nullopt;
}

const PropertyList* PropertyList::operator[](const std::string& key) const
{
    const PropertyDictionary* entries = dictionary();
    if (!entries)
        return nullptr;
    const auto entry = entries->find(key);
    return entry == entries->end() ? nullptr : &entry->second;
}

bool operator==(const PropertyList& a, const PropertyList& b)
{
    if (a.dictionary() && b.dictionary())
        return a.dictionary() == b.dictionary() || *a.dictionary() == *b.dictionary();
    if (a.array() && b.array())
        return a.array() == b.array() || *a.array() == *b.array();
    return a.value_ == b.value_;
}

PropertyList PropertyList::parse(std::string_view bytes, std::uint64_t memoryLimit)
{
    const PropertyListBudget budget(memoryLimit);
    return bytes.starts_with("bplist") ? parseBinaryPropertyList(bytes, budget) : parseXMLPropertyList(bytes, budget);
}

PropertyList PropertyList::read(const std::string& path) { return parse(files::read(path)); }

} // namespace platform
