/*
 * Picks the preference store on the first call and returns that same object, which is never
 * destroyed, from then on.
 */
#include "Corvane/Shell/AppPreferences.h"

#include "Corvane/Shell/PipelineService.h"

namespace corvane {

platform::Defaults& appPreferences()
{
    using platform::Defaults;
    static Defaults& preferences =
        PipelineService::isScratchStore() ? *new Defaults(Defaults::inMemory()) : Defaults::standard();
    return preferences;
}

} // namespace corvane
