/*
 * Reads typed values out of property list nodes that may be null or of another kind, so that
 * callers can pass the result of a lookup on without checking it. The scalar readers give nothing
 * for a misfit. The array readers differ in strictness: `elements` takes whatever is there, while
 * `dictionaries` and `texts` give nothing as soon as one element doesn't fit.
 */
#include "Sources/Backups/TimeMachine/PropertyValues.h"

#include <algorithm>
#include <cmath>

namespace corvane::propertyValues {

using platform::PropertyArray;
using platform::PropertyList;

std::optional<std::string> text(const PropertyList* value)
{
    return value && value->text() ? std::optional(*value->text()) : std::nullopt;
}

std::optional<bool> truth(const PropertyList* value)
{
    const std::optional<double> found = number(value);
    return found ? std::optional(*found != 0) : std::nullopt;
}

std::optional<double> number(const PropertyList* value) { return value ? value->number() : std::nullopt; }

std::optional<std::int64_t> integer(const PropertyList* value) { return value ? value->integer() : std::nullopt; }

std::optional<platform::Time> date(const PropertyList* value)
{
    const std::optional<platform::Time> found = value ? value->date() : std::nullopt;
    // A NaN would break the strict ordering that `std::ranges::sort` requires.
    return found && std::isfinite(found->seconds) ? found : std::nullopt; // dates get sorted and compared
}

PropertyArray elements(const PropertyList* value)
{
    // A missing array and an empty one look the same to the caller; use `dictionaries` or `texts`
    // where that matters.
    return value && value->array() ? *value->array() : PropertyArray();
}

std::optional<PropertyArray> dictionaries(const PropertyList* value)
{
    const bool isArray = value && value->array();
    // `all_of` holds for an empty array, which therefore gives an empty result and not `nullopt`.
    if (!isArray || !std::ranges::all_of(*value->array(), [](const PropertyList& one) { return one.dictionary(); }))
        return std::nullopt;
    return *value->array();
}

std::optional<std::vector<std::string>> texts(const PropertyList* value)
{
    if (!value || !value->array())
        return std::nullopt;
    std::vector<std::string> found;
    for (const PropertyList& element : *value->array()) {
        if (!element.text())
            return std::nullopt;
        found.push_back(*element.text());
    }
    return found;
}

} // namespace corvane::propertyValues
