#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace platform {

class PropertyList;
using PropertyArray = std::vector<PropertyList>;
using PropertyDictionary = std::map<std::string, PropertyList>;

/// Binary data, as opposed to a string.
struct PropertyData {
    std::string bytes;
    friend bool operator==(const PropertyData&, const PropertyData&) = default;
};

/// One value of a property list. Containers are shared between copies and are immutable.
class PropertyList {
public:
    PropertyList() : PropertyList(PropertyDictionary()) {}
    PropertyList(bool value) : value_(value) {}
    PropertyList(int value) : value_(std::int64_t{value}) {}
    PropertyList(std::int64_t value) : value_(value) {}
    PropertyList(double value) : value_(value) {}
    PropertyList(Time value) : value_(value) {}
    PropertyList(const char* value) : value_(std::string(value)) {}
    PropertyList(std::string value) : value_(std::move(value)) {}
    PropertyList(PropertyData value) : value_(std::move(value)) {}
    PropertyList(PropertyArray value);
    PropertyList(PropertyDictionary value);

    /// Each gives the value if it is of that kind, else nothing.
    const PropertyDictionary* dictionary() const;
    const PropertyArray* array() const;
    const std::string* text() const { return std::get_if<std::string>(&value_); }
    const PropertyData* data() const { return std::get_if<PropertyData>(&value_); }
    std::optional<Time> date() const;
    std::optional<bool> boolean() const;
    /// Whether it is a whole number, as opposed to a real one or a boolean.
    bool isInteger() const { return std::holds_alternative<std::int64_t>(value_); }
    /// Whole numbers, real ones (towards zero, within 64 bits) and booleans (1, 0).
    std::optional<std::int64_t> integer() const;
    /// Any number; a boolean counts as 1 or 0.
    std::optional<double> number() const;

    /// The value under `key` of a dictionary; null otherwise.
    const PropertyList* operator[](const std::string& key) const;

    friend bool operator==(const PropertyList& a, const PropertyList& b);

    /// Reads the XML or the binary form. Depth, size and the number of values are bounded, however containers are
    /// shared or nested: past the bounds, or where the bytes are damaged, this throws `PropertyListError`.
    /// `memoryLimit` is in bytes, roughly. A UID is read as the XML form has it: a dictionary with the key "CF$UID".
    static PropertyList parse(std::string_view bytes, std::uint64_t memoryLimit = 1ull << 30);
    static PropertyList read(const std::string& path); // also `SystemError`

    std::string xml() const;
    std::string binary() const;

private:
    std::variant<bool, std::int64_t, double, Time, std::string, PropertyData, std::shared_ptr<const PropertyArray>,
        std::shared_ptr<const PropertyDictionary>>
        value_;
};

class PropertyListError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class PropertyListTooLarge : public PropertyListError {
public:
    PropertyListTooLarge() : PropertyListError("the property list is too large") {}
};

} // namespace platform
