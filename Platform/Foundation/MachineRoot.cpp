#include "Platform/Foundation/MachineRoot.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <sys/stat.h>

namespace platform::machine {
namespace {

constexpr const char* programs[] = {tmutil, hdiutil, diskutil, mountAPFS, umount, fseventsd};

/// Nobody but root can list the folder, so a command that sweeps the home folder ("find", "grep -r") doesn't reach the
/// local snapshots. Whoever knows a path below it can use that.
constexpr std::uint32_t unlistable = 0300;

std::string environment(const char* variable)
{
    const char* value = std::getenv(variable);
    return value ? value : "";
}

/// The environment may name a folder that others use too, such as a whole disk. One that was made here is private.
bool isOwn(const std::string& root)
{
    return environment("CORVANE_SYSTEM_ROOT").empty() || files::info(root).value_or(FileInfo()).mode == 0700;
}

/// A folder with its links resolved, remembered for as long as the environment names the same one.
class ResolvedFolder {
public:
    std::string get(const std::string& named, bool creates)
    {
        const std::lock_guard guard(lock_);
        if (named_ == named && !resolved_.empty())
            return resolved_;
        if (creates) {
            try {
                files::createFolders(named, 0700);
            } catch (const SystemError&) {
                // Whoever opens something below it learns why.
            }
        }
        const std::optional<std::string> real = paths::real(named);
        if (creates && real && isOwn(*real))
            ::chmod(real->c_str(), unlistable); // where that can't be, the machine works all the same
        named_ = named;
        resolved_ = real.value_or("");
        return real ? *real : paths::standardized(named);
    }

private:
    std::mutex lock_;
    std::string named_;
    std::string resolved_;
};

std::string programFolder()
{
    const std::string named = environment("CORVANE_PROGRAMS");
    return named.empty() ? paths::parent(files::linkTarget("/proc/self/exe")) : named;
}

} // namespace

std::string root()
{
    static ResolvedFolder& folder = *new ResolvedFolder;
    const std::string named = environment("CORVANE_SYSTEM_ROOT");
    return folder.get(named.empty() ? paths::append(folders::applicationSupport(), "Quillmere/Machine") : named, true);
}

std::string dataVolumeFolder()
{
    static ResolvedFolder& folder = *new ResolvedFolder;
    const std::string named = environment("CORVANE_DATA_VOLUME");
    return folder.get(named.empty() ? folders::home() : named, false);
}

std::string path(const std::string& systemLocation)
{
    if (std::find(std::begin(programs), std::end(programs), systemLocation) != std::end(programs))
        return paths::append(programFolder(), paths::lastComponent(systemLocation));
    if (paths::isInside(systemLocation, dataVolume))
        return paths::append(dataVolumeFolder(), systemLocation.substr(std::char_traits<char>::length(dataVolume)));
    const std::string machineRoot = root();
    return paths::isInside(systemLocation, machineRoot) ? systemLocation : paths::append(machineRoot, systemLocation);
}

} // namespace platform::machine
