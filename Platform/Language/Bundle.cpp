/*
 * Finds the resources installed beside the running program and opens folders of them. The
 * executable's path leads to the resources folder and from there to the program's own bundle,
 * which is looked up once and kept. A bundle reads Info.json when it is opened, but its table of
 * texts only when first asked for; copies share both through one content object. A damaged file is
 * logged and then counts as missing.
 */
#include "Platform/Language/Bundle.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"

#include <nlohmann/json.hpp>

#include <cstdlib>
#include <mutex>

namespace platform {

namespace {

constexpr std::string_view languageType = "lproj";

std::string programPath()
{
    std::string path = files::linkTarget("/proc/self/exe");
    constexpr std::string_view replaced = " (deleted)"; // by an update, while the program runs
    if (path.ends_with(replaced))
        path.resize(path.size() - replaced.size());
    return path;
}

nlohmann::json readInfo(const std::string& folder)
{
    const std::string path = paths::append(folder, "Info.json");
    if (!files::exists(path))
        return {};
    try {
        return nlohmann::json::parse(files::read(path));
    } catch (const std::exception& error) {
        Log("resources").error("unreadable ", Private{path}, ": ", error.what());
        return {};
    }
}

std::shared_ptr<const Bundle> findMain()
{
    const std::string program = programPath();
    // A null from `open` moves the search on: for /usr/bin/reader it tries reader.app, then
    // reader.appex in /usr/share/quillmere, and last /usr/bin itself.
    for (const char* type : {".app", ".appex"})
        if (auto bundle = Bundle::open(paths::append(resourcesFolder(), paths::lastComponent(program) + type)))
            return bundle;
    return Bundle::open(paths::parent(program));
}

} // namespace

struct Bundle::Content {
    nlohmann::json info;
    std::once_flag textsRead;
    std::optional<Catalogue> texts;
};

Bundle::Bundle(std::string folder) : folder_(std::move(folder)), content_(std::make_shared<Content>())
{
    content_->info = readInfo(folder_);
}

std::shared_ptr<const Bundle> Bundle::open(const std::string& folder)
{
    return files::isFolder(folder) ? std::shared_ptr<const Bundle>(new Bundle(folder)) : nullptr;
}

const std::shared_ptr<const Bundle>& Bundle::main()
{
    // Never destroyed, so that code running while the process exits can still use it.
    static const auto& bundle = *new std::shared_ptr<const Bundle>(findMain());
    return bundle;
}

std::optional<std::string> Bundle::info(const std::string& key) const
{
    // After a missing or unreadable Info.json this is a JSON null, in which `find` reaches the end
    // just as for an unknown key.
    const auto value = content_->info.find(key);
    if (value == content_->info.end() || !value->is_string())
        return std::nullopt;
    return value->get<std::string>();
}

std::optional<std::string> Bundle::resource(const std::string& name, const std::string& type) const
{
    const std::string path = paths::append(folder_, concat(name, ".", type));
    return files::exists(path) ? std::optional(path) : std::nullopt;
}

std::vector<std::string> Bundle::localizations() const
{
    std::vector<std::string> languages;
    for (const std::string& name : files::contents(folder_))
        if (paths::extension(name) == languageType)
            languages.push_back(paths::withoutExtension(name));
    return languages;
}

const Catalogue* Bundle::texts() const
{
    // The exception is caught inside the call, so a damaged table is logged once and not read
    // again. If it got out, `call_once` would run anew at the next call.
    std::call_once(content_->textsRead, [&] {
        const std::string path = paths::append(folder_, "texts.mo");
        if (!files::exists(path))
            return;
        try {
            content_->texts = Catalogue::read(path);
        } catch (const std::exception& error) {
            Log("resources").error("unreadable ", Private{path}, ": ", error.what());
        }
    });
    return content_->texts ? &*content_->texts : nullptr;
}

std::string resourcesFolder()
{
    if (const char* folder = std::getenv("CORVANE_RESOURCES"); folder && *folder)
        return folder;
    // Programs lie in "bin" of a build folder, or in "libexec/quillmere" of an installation.
    const std::string above = paths::parent(paths::parent(programPath()));
    // /usr/bin/reader gives /usr; /usr/libexec/quillmere/reader gives /usr/libexec, which has to
    // go up once more to reach the same folder.
    return paths::append(paths::lastComponent(above) == "libexec" ? paths::parent(above) : above, "share/quillmere");
}

} // namespace platform
