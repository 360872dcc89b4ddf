#pragma once

#include "Platform/Language/Locale.h"

#include <cstdint>
#include <string>

/// Locale-aware formatting of numbers: digits, separators and units.
namespace platform {

/// Grouped: "12,400".
std::string numberText(std::int64_t number, const Locale& locale);
/// With exactly `fractionDigits` digits after the point: "2.1".
std::string decimalText(double number, int fractionDigits, const Locale& locale);
/// With at most three digits after the point, without trailing zeros: "3", "0.25".
std::string decimalText(double number, const Locale& locale);
/// A fraction as a whole percentage: "42%".
std::string percentText(double fraction, const Locale& locale);

/// A size as file managers show it, in decimal units: "Zero KB", "999 bytes", "1 kB", "12.3 MB", "4.56 GB".
std::string byteCountText(std::int64_t bytes, const Locale& locale);

/// A duration in whole minutes, abbreviated, never in hours: "125 min". Below 0 counts as 0.
std::string minutesText(double seconds, const Locale& locale);

} // namespace platform
