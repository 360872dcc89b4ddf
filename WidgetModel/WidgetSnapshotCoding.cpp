/*
 * Writes a snapshot as JSON and reads it back. For each record, one fieldsOf() overload pairs keys
 * with members, and both directions walk that same list, so a member left out of it is neither
 * written nor read. encoded() and decode() then recurse through records, lists, enumerations and
 * plain values by overload. Reading checks each value's type before taking it, and reports damage
 * as `CodingError`, which WidgetSnapshot::load() catches.
 */
#include "Platform/Foundation/Text.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>
#include <concepts>
#include <tuple>

namespace corvane {
namespace {

using nlohmann::json;
using platform::concat;

// A key and a pointer to the member it stands for. The member pointer serves a const record for
// writing and a mutable one for reading.
template <class Record, class Value>
struct Field {
    const char* key;
    Value Record::*member;
};
// Lets `Field{"key", &Record::member}` find both types by itself.
template <class Record, class Value>
Field(const char*, Value Record::*) -> Field<Record, Value>;

// What the file holds of each record.
constexpr auto fieldsOf(const WidgetDay*)
{
    // The pointer parameter only selects the overload and is never dereferenced. A member that is
    // std::optional may be absent from the file; the others must be there.
    return std::tuple(Field{"weekday", &WidgetDay::weekday}, Field{"dayNumber", &WidgetDay::dayNumber},
        Field{"known", &WidgetDay::known}, Field{"completed", &WidgetDay::completed},
        Field{"unfinished", &WidgetDay::unfinished}, Field{"stalls", &WidgetDay::stalls},
        Field{"running", &WidgetDay::running}, Field{"isToday", &WidgetDay::isToday});
}
constexpr auto fieldsOf(const WidgetStrip*)
{
    return std::tuple(Field{"days", &WidgetStrip::days}, Field{"title", &WidgetStrip::title},
        Field{"months", &WidgetStrip::months}, Field{"backupsLabel", &WidgetStrip::backupsLabel},
        Field{"problemsLabel", &WidgetStrip::problemsLabel},
        Field{"attemptsUnknownLabel", &WidgetStrip::attemptsUnknownLabel},
        Field{"unknownLabel", &WidgetStrip::unknownLabel}, Field{"weekAccessibility", &WidgetStrip::weekAccessibility},
        Field{"twoWeeksAccessibility", &WidgetStrip::twoWeeksAccessibility});
}
constexpr auto fieldsOf(const WidgetText*)
{
    // `name` and `detail` are optional, so a text with only `full` is complete.
    return std::tuple(
        Field{"full", &WidgetText::full}, Field{"name", &WidgetText::name}, Field{"detail", &WidgetText::detail});
}
constexpr auto fieldsOf(const WidgetLine*)
{
    return std::tuple(Field{"id", &WidgetLine::id}, Field{"symbol", &WidgetLine::symbol},
        Field{"text", &WidgetLine::text}, Field{"attention", &WidgetLine::attention}, Field{"link", &WidgetLine::link});
}
constexpr auto fieldsOf(const WidgetFact*)
{
    return std::tuple(Field{"id", &WidgetFact::id}, Field{"label", &WidgetFact::label},
        Field{"value", &WidgetFact::value}, Field{"link", &WidgetFact::link});
}
constexpr auto fieldsOf(const WidgetElapsed*)
{
    // The marker is a constant of the type and isn't stored; the texts hold it where the duration
    // goes.
    return std::tuple(Field{"since", &WidgetElapsed::since}, Field{"locale", &WidgetElapsed::locale});
}
constexpr auto fieldsOf(const WidgetContent*)
{
    // Enumerations go through caseNames() and `link` through its name, so the file holds words and
    // not numbers.
    return std::tuple(Field{"kind", &WidgetContent::kind}, Field{"badge", &WidgetContent::badge},
        Field{"attention", &WidgetContent::attention}, Field{"headline", &WidgetContent::headline},
        Field{"subtitle", &WidgetContent::subtitle}, Field{"wideSubtitle", &WidgetContent::wideSubtitle},
        Field{"footLine", &WidgetContent::footLine}, Field{"lines", &WidgetContent::lines},
        Field{"strip", &WidgetContent::strip}, Field{"stripNote", &WidgetContent::stripNote},
        Field{"facts", &WidgetContent::facts}, Field{"checked", &WidgetContent::checked},
        Field{"link", &WidgetContent::link}, Field{"accessibilityLabel", &WidgetContent::accessibilityLabel},
        Field{"firstBackup", &WidgetContent::firstBackup}, Field{"elapsed", &WidgetContent::elapsed});
}
constexpr auto fieldsOf(const WidgetClock*)
{
    return std::tuple(Field{"uptime", &WidgetClock::uptime}, Field{"bootSession", &WidgetClock::bootSession});
}
constexpr auto fieldsOf(const WidgetSnapshot::Entry*)
{
    return std::tuple(Field{"date", &WidgetSnapshot::Entry::date}, Field{"content", &WidgetSnapshot::Entry::content});
}
constexpr auto fieldsOf(const WidgetSnapshot::StripEntry*)
{
    return std::tuple(
        Field{"date", &WidgetSnapshot::StripEntry::date}, Field{"strip", &WidgetSnapshot::StripEntry::strip});
}
constexpr auto fieldsOf(const WidgetSnapshot*)
{
    // `version` is an ordinary field here; fromJSON() compares it once the fields are read.
    return std::tuple(Field{"version", &WidgetSnapshot::version}, Field{"writtenAt", &WidgetSnapshot::writtenAt},
        Field{"clock", &WidgetSnapshot::clock}, Field{"quit", &WidgetSnapshot::quit},
        Field{"entries", &WidgetSnapshot::entries}, Field{"strips", &WidgetSnapshot::strips},
        Field{"staleEntries", &WidgetSnapshot::staleEntries}, Field{"notRunning", &WidgetSnapshot::notRunning});
}

// A type becomes a record by having a fieldsOf() overload. The overloads are declared above, where
// this lookup can find them.
template <class Type>
concept Record = requires(const Type* record)
{
    fieldsOf(record);
};
template <class Type>
concept Case = std::is_enum_v<Type>;

// Writing

json encoded(const std::string& text) { return text; }
json encoded(bool value) { return value; }
json encoded(std::int64_t number) { return number; }
// JSON has no NaN or infinity, and the library would write null, which decode() refuses as a
// number. Throwing here stops the save before the file is replaced.
json encoded(double number)
{
    if (!std::isfinite(number))
        throw WidgetSnapshot::CodingError("the widget's snapshot holds a time that is not a finite number");
    return number;
}
json encoded(platform::Time time) { return encoded(time.seconds); }
json encoded(WidgetLink link) { return link.name(); }
// The enumerator's value is the index into caseNames(), so both must keep the same order:
// Badge::protected_ is 0 and becomes "protected".
template <Case Type>
json encoded(Type value)
{
    return caseNames(value)[static_cast<std::size_t>(value)];
}
// Declared ahead because the list overload and put() below call it for nested records.
template <Record Type>
json encoded(const Type& record);
template <class Item>
json encoded(const std::vector<Item>& items)
{
    // Starts as an array so that an empty list is written as [] and not as null, which decode()
    // would refuse.
    json array = json::array();
    for (const Item& item : items)
        array.push_back(encoded(item));
    return array;
}

template <class Value>
void put(json& object, const char* key, const Value& value)
{
    object[key] = encoded(value);
}
// Being more specialized, this overload is chosen for optional members. An empty one leaves its
// key out, which take() reads back as empty.
template <class Value>
void put(json& object, const char* key, const std::optional<Value>& value)
{
    if (value)
        put(object, key, *value);
}

template <Record Type>
json encoded(const Type& record)
{
    json object = json::object();
    // Calls put() once for each field. The library's default object sorts its keys, so the order
    // in fieldsOf() doesn't show in the file.
    std::apply([&](const auto&... field) { (put(object, field.key, record.*field.member), ...); }, fieldsOf(&record));
    return object;
}

// Reading

void require(bool isRight, const char* wanted)
{
    // `wanted` completes the message: "expected a text". Checks come before each get(), because
    // the library's own type errors aren't std::runtime_error and would pass through load().
    if (!isRight)
        throw WidgetSnapshot::CodingError(concat("the widget's snapshot is damaged: expected ", wanted));
}

void decode(const json& value, std::string& text)
{
    require(value.is_string(), "a text");
    text = value.get<std::string>();
}
void decode(const json& value, bool& truth)
{
    require(value.is_boolean(), "true or false");
    truth = value.get<bool>();
}
void decode(const json& value, double& number)
{
    // Whole numbers are accepted as well, so 12 reads as 12.0.
    require(value.is_number(), "a number");
    number = value.get<double>();
}
void decode(const json& value, std::int64_t& number)
{
    // 2 to the power of 63, which a double holds exactly. It is excluded itself, being one more
    // than the largest std::int64_t, while its negative is the smallest and is allowed.
    constexpr double limit = 0x1p63;
    if (value.is_number_float()) { // other writers may put 12 as 12.0
        const double exact = value.get<double>();
        // Must precede the cast, which is undefined outside the range. 12.0 passes, 12.5 differs
        // from its truncation, and NaN fails the comparisons.
        require(exact >= -limit && exact < limit && exact == std::trunc(exact), "a whole number");
        number = static_cast<std::int64_t>(exact);
        return;
    }
    // The library keeps parsed integers that aren't negative as unsigned, so one above INT64_MAX
    // has to be refused here before it is converted.
    require(value.is_number_integer() &&
                (!value.is_number_unsigned() || value.get<std::uint64_t>() <= static_cast<std::uint64_t>(INT64_MAX)),
        "a whole number");
    number = value.get<std::int64_t>();
}
void decode(const json& value, platform::Time& time) { decode(value, time.seconds); }
void decode(const json& value, WidgetLink& link)
{
    // The name must match exactly; unlike in a URL, capitals aren't accepted.
    const auto found = value.is_string() ? WidgetLink::named(value.get_ref<const std::string&>()) : std::nullopt;
    require(found.has_value(), "a link");
    link = *found;
}
template <Case Type>
void decode(const json& value, Type& result)
{
    // `result` only selects the list of names; its former value doesn't matter. The position found
    // becomes the new value.
    const auto names = caseNames(result);
    const auto found =
        value.is_string() ? std::find(names.begin(), names.end(), value.get_ref<const std::string&>()) : names.end();
    require(found != names.end(), "a known word");
    result = static_cast<Type>(found - names.begin());
}
// Declared ahead for the records inside lists and optional members.
template <Record Type>
void decode(const json& object, Type& record);
template <class Item>
void decode(const json& array, std::vector<Item>& items)
{
    require(array.is_array(), "a list");
    // Each element is decoded in place, after whatever `items` already holds, so the list must
    // start empty, as it does in a new record.
    for (const json& element : array)
        decode(element, items.emplace_back());
}

template <class Value>
void take(const json& object, const char* key, Value& value)
{
    const auto found = object.find(key);
    // A required key with null gets past this and fails in decode() instead, since null has the
    // wrong type.
    if (found == object.end())
        throw WidgetSnapshot::CodingError(concat("the widget's snapshot lacks \"", key, "\""));
    decode(*found, value);
}
template <class Value>
void take(const json& object, const char* key, std::optional<Value>& value)
{
    // A missing key and null both leave the member as it was, which is empty in a new record.
    // Otherwise emplace() makes a value for decode() to fill.
    if (const auto found = object.find(key); found != object.end() && !found->is_null())
        decode(*found, value.emplace());
}

template <Record Type>
void decode(const json& object, Type& record)
{
    // Keys that fieldsOf() doesn't list are ignored.
    require(object.is_object(), "an object");
    std::apply([&](const auto&... field) { (take(object, field.key, record.*field.member), ...); }, fieldsOf(&record));
}

} // namespace

WidgetSnapshot::UnknownVersion::UnknownVersion(std::int64_t found)
    : CodingError(concat("the widget's snapshot has version ", found)), version(found)
{}

// -1 writes everything on one line, and `false` keeps letters outside ASCII as UTF-8 instead of
// escaping them.
std::string WidgetSnapshot::toJSON() const
{
    // A name that is no UTF-8 is repaired: it is here to be shown.
    return encoded(*this).dump(-1, ' ', false, json::error_handler_t::replace);
}

WidgetSnapshot WidgetSnapshot::fromJSON(std::string_view bytes)
{
    // With `false`, a syntax error gives a discarded value instead of the library's own exception,
    // so it can be reported as `CodingError`.
    const json object = json::parse(bytes, nullptr, false);
    if (object.is_discarded())
        throw CodingError("the widget's snapshot is not valid JSON");
    // Filled locally, so a failure halfway never hands out a partly read snapshot.
    WidgetSnapshot snapshot;
    decode(object, snapshot);
    // `UnknownVersion` is a `CodingError` too, so load() treats another version like a damaged
    // file.
    if (snapshot.version != currentVersion)
        throw UnknownVersion(snapshot.version);
    return snapshot;
}

} // namespace corvane
