/*
 * Turns the choices into JSON text and back, with paths in their stored form and visibilities by
 * name. When decoding, errors from the JSON library are turned into a DecodingError, the same type
 * that an unknown visibility name raises.
 */
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include "Sources/Base/StoredPath.h"

#include <nlohmann/json.hpp>

namespace corvane {
namespace {

using nlohmann::json;

json encodedChoices(const FolderOverrides::Choices& choices)
{
    // A default json value is null, so an empty map would be written as null, which decodedChoices
    // rejects.
    json object = json::object();
    for (const auto& [path, visibility] : choices)
        object[storedForm(path)] = caseName(visibility);
    return object;
}

FolderOverrides::Choices decodedChoices(const json& object)
{
    FolderOverrides::Choices choices;
    for (const auto& [path, name] : object.get_ref<const json::object_t&>()) {
        const auto visibility = caseNamed<ChangeVisibility>(name.get_ref<const std::string&>());
        if (!visibility)
            throw FolderOverrides::DecodingError("a stored choice has an unknown value");
        // If two stored keys yield the same path, the first one read is kept.
        choices.emplace(pathOfStoredForm(path), *visibility);
    }
    return choices;
}

} // namespace

std::string FolderOverrides::encoded() const
{
    const json object = {{"folders", encodedChoices(folders)}, {"files", encodedChoices(files)}};
    // Bytes that are not valid UTF-8 are replaced; the default handler would throw.
    return object.dump(-1, ' ', false, json::error_handler_t::replace);
}

FolderOverrides FolderOverrides::decoded(std::string_view text)
{
    try {
        const json object = json::parse(text);
        FolderOverrides overrides;
        overrides.folders = decodedChoices(object.at("folders"));
        // Missing files mean no choices, while missing folders throw above.
        if (const auto files = object.find("files"); files != object.end())
            overrides.files = decodedChoices(*files);
        return overrides;
    } catch (const json::exception&) {
        throw DecodingError("the stored choices are not in the expected format");
    }
}

} // namespace corvane
