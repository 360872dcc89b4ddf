/*
 * Builds the scanner's default settings with normalised scopes, and describes the running program
 * by its version, its build and the time its file was modified.
 */
#include "Sources/Scanner/BackupScannerConfiguration.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"
#include "Sources/Base/JournalPath.h"

namespace corvane {

std::string currentBuildIdentity()
{
    const auto& bundle = platform::Bundle::main();
    // A missing bundle or key gives "?", so the line keeps its form.
    const auto fact = [&](const char* key) { return (bundle ? bundle->info(key) : std::nullopt).value_or("?"); };
    std::int64_t installed = 0;
    if (const std::optional<std::string> program = platform::paths::real("/proc/self/exe")) {
        // Cut to whole seconds: 1,500,000,000 ns gives 1. It stays 0 if the file can't be looked
        // up.
        if (const std::optional<platform::FileInfo> info = platform::files::info(*program))
            installed = info->modifiedNanoseconds / 1'000'000'000;
    }
    return platform::concat(fact("version"), " (", fact("build"), ") ", installed);
}

BackupScannerConfiguration BackupScannerConfiguration::standard(const std::vector<std::string>& scopes)
{
    BackupScannerConfiguration configuration;
    for (const std::string& scope : scopes)
        configuration.scopes.push_back(JournalPath::normalize(scope));
    return configuration;
}

} // namespace corvane
