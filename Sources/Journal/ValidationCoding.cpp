/*
 * Turns a validation report into a JSON object and back. `visitMembers` holds the one list of
 * names and members for both directions, so writing and reading can't drift apart. For writing,
 * maps by reason go through `encoded`; for reading, the overload of `decode` is chosen by the
 * member's type.
 */
#include "Sources/Journal/ValidationCoding.h"

#include <nlohmann/json.hpp>

namespace corvane::Validation {

using nlohmann::ordered_json;

namespace {

template <class Reason>
using Lists = std::map<Reason, std::vector<std::string>>;

template <class Reason>
ordered_json encoded(const Lists<Reason>& lists)
{
    // An empty map must become an empty object: a null would make `decode` throw.
    ordered_json json = ordered_json::object();
    for (const auto& [reason, paths] : lists)
        json[std::string(caseName(reason))] = paths;
    return json;
}

void decode(const ordered_json& json, std::int64_t& count)
{
    // Without this test the library would quietly turn 1.5 into 1.
    if (!json.is_number_integer())
        throw ordered_json::type_error::create(302, "a count is no whole number", &json);
    json.get_to(count);
}

void decode(const ordered_json& json, std::vector<std::string>& paths) { json.get_to(paths); }

template <class Reason>
void decode(const ordered_json& json, Lists<Reason>& lists)
{
    // `get_ref` throws if the value is no object.
    for (const auto& [name, paths] : json.get_ref<const ordered_json::object_t&>()) {
        const std::optional<Reason> reason = caseNamed<Reason>(name);
        if (!reason)
            throw ordered_json::other_error::create(501, "no such reason", &json);
        paths.get_to(lists[*reason]);
    }
}

/// Calls `visit(name, value)` for every member, in the order of the file.
template <class AnyReport, class Visit>
void visitMembers(AnyReport& report, const Visit& visit)
{
    // A new member of `Report` has to be added here, or it is neither written nor read. The order
    // is that of the output, as `ordered_json` keeps the order of insertion.
    visit("journalPaths", report.journalPaths);
    visit("journalIgnoredDirEvents", report.journalIgnoredDirEvents);
    visit("journalMatched", report.journalMatched);
    visit("journalOnly", report.journalOnly);
    visit("compareContent", report.compareContent);
    visit("compareCovered", report.compareCovered);
    visit("compareCoveredByAncestor", report.compareCoveredByAncestor);
    visit("compareMetadataOnly", report.compareMetadataOnly);
    visit("compareMetadataCovered", report.compareMetadataCovered);
    visit("compareIgnoredDirChanges", report.compareIgnoredDirChanges);
    visit("compareOnly", report.compareOnly);
    visit("compareOnlyMetadata", report.compareOnlyMetadata);
}

} // namespace

void to_json(ordered_json& json, const Report& report)
{
    json = ordered_json::object();
    visitMembers(report, [&](const char* name, const auto& value) {
        // `encoded` accepts only maps from a reason to paths; counts and plain lists are assigned
        // directly.
        if constexpr (requires { encoded(value); })
            json[name] = encoded(value);
        else
            json[name] = value;
    });
}

void from_json(const ordered_json& json, Report& report)
{
    // Read into a fresh report first, so that an exception halfway leaves the caller's report
    // unchanged.
    Report read;
    visitMembers(read, [&](const char* name, auto& value) { decode(json.at(name), value); });
    report = std::move(read);
}

} // namespace corvane::Validation
