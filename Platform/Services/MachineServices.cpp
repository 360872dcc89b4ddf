/*
 * Launches fseventsd once at construction, then looks after the backup scheduler: first on the
 * constructing thread, later on the queue. Each look makes sure that Time Machine's preferences
 * exist, launches backupd if they name a destination, and posts the next look. Failures on the way
 * are logged and not passed on, so that a failed launch doesn't end the looks.
 */
#include "Platform/Services/MachineServices.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/ItemCopy.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Services/Installation.h"

namespace platform {
namespace {

/// Never replaces a file that `tmutil` writes at the same moment.
void createEmptyPreferences(const std::string& file)
{
    files::createFolders(machine::root(), 0700);
    files::createFolders(paths::parent(file));
    const std::string draft = concat(file, ".", newUUID());
    // The complete file is written under a unique name first and then moved, but only to a free
    // name. Nobody sees a half-written file, and one that another program has written meanwhile
    // stays.
    files::writeAtomically(draft, PropertyList().xml());
    try {
        files::moveToFreeName(draft, file);
    } catch (const SystemError&) {
        // If the name was taken meanwhile, only this look fails: the next one finds the file and
        // reads it.
        files::remove(draft);
        throw;
    }
}

/// Whether Time Machine has a destination. Its preferences file exists afterwards.
bool prepareTimeMachine()
{
    const std::string file = machine::path(machine::timeMachinePreferences);
    try {
        if (!files::exists(file))
            createEmptyPreferences(file);
        const PropertyList preferences = PropertyList::read(file);
        const PropertyList* destinations = preferences["Destinations"];
        // A missing key, a value that is no array and an empty array all mean that there is no
        // destination.
        return destinations && destinations->array() && !destinations->array()->empty();
    } catch (const std::exception& error) {
        Log("services").error("Time Machine's preferences: ", Private{error.what()});
        return false;
    }
}

void start(const std::string& program)
{
    if (isToldToEnd.test())
        return;
    try {
        launchProgram(program, {});
    } catch (const std::exception& error) {
        Log("services").error("a service doesn't start: ", Private{error.what()});
    }
}

} // namespace

MachineServices::MachineServices(double secondsBetweenLooks)
    : secondsBetweenLooks_(secondsBetweenLooks), queue_("machine services", Quality::utility)
{
    start(machine::path(machine::fseventsd));
    keepScheduler();
}

void MachineServices::keepScheduler()
{
    if (prepareTimeMachine())
        start(installation::program("backupd"));
    try {
        // The next look is posted only at the end of this one, so looks never overlap.
        queue_.postAfter(
            secondsBetweenLooks_, [this] { keepScheduler(); }, secondsBetweenLooks_ / 4);
    } catch (const std::system_error& error) { // no thread can be had
        Log("services").error("the backup scheduler isn't watched: ", error.what());
    }
}

} // namespace platform
