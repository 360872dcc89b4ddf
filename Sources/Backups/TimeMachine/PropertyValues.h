#pragma once

#include "Platform/Foundation/PropertyList.h"

#include <cstdint>
#include <optional>
#include <string>

/// Lenient reading of Time Machine's property lists: a value that is missing or of another kind gives nothing.
namespace corvane::propertyValues {

std::optional<std::string> text(const platform::PropertyList* value);
/// Any number is a truth value: true unless it is 0.
std::optional<bool> truth(const platform::PropertyList* value);
std::optional<double> number(const platform::PropertyList* value);
std::optional<std::int64_t> integer(const platform::PropertyList* value);
std::optional<platform::Time> date(const platform::PropertyList* value);

/// The elements of an array; empty for any other value.
platform::PropertyArray elements(const platform::PropertyList* value);
/// The elements of an array that holds only dictionaries.
std::optional<platform::PropertyArray> dictionaries(const platform::PropertyList* value);
/// The elements of an array that holds only strings.
std::optional<std::vector<std::string>> texts(const platform::PropertyList* value);

} // namespace corvane::propertyValues
