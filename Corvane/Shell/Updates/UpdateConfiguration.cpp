/*
 * Decides from a description of the process whether updates may run. Run::current gathers the
 * build type, arguments, environment and bundle settings; read judges that Run and nothing else,
 * so a test can pass one of its own. The checks stop at the first failure and leave feed and key
 * empty.
 */
#include "Corvane/Shell/Updates/UpdateConfiguration.h"

#include "Platform/Foundation/Invocation.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Updates/Download.h"
#include "Platform/Updates/UpdateFeed.h"
#include "Sources/Base/StoreLocation.h"
#include "WidgetModel/WidgetShared.h"

#include <algorithm>

namespace corvane {
namespace {

bool isScratchRun(const UpdateConfiguration::Run& run)
{
    const auto isSet = [&](const char* variable) {
        // A variable that is set but empty counts as not set.
        const auto found = run.environment.find(variable);
        return found != run.environment.end() && !found->second.empty();
    };
    return std::ranges::count(run.arguments, StoreLocation::argument) > 0 || isSet(StoreLocation::environmentKey) ||
           isSet(WidgetShared::directoryVariable);
}

} // namespace

UpdateConfiguration::Run UpdateConfiguration::Run::current()
{
#ifdef NDEBUG
    constexpr bool isDebugBuild = false;
#else
    constexpr bool isDebugBuild = true;
#endif
    const platform::Bundle& bundle = *platform::Bundle::main();
    return {isDebugBuild, platform::invocation::arguments(), platform::invocation::environment(),
        bundle.info("updateFeed"), bundle.info("updatePublicKey")};
}

UpdateConfiguration UpdateConfiguration::read(const Run& run)
{
    if (run.isDebugBuild)
        return {Reason::debugBuild};
    if (isScratchRun(run))
        return {Reason::scratchRun};
    const std::string address = platform::trimmed(run.feed.value_or(""));
    if (!platform::updates::isSecureAddress(address))
        return {Reason::noFeed};
    // A missing key and one of only white space both end up empty and give noPublicKey;
    // invalidPublicKey is left for text that fails to decode.
    const std::string encodedKey = platform::trimmed(run.publicKey.value_or(""));
    if (encodedKey.empty())
        return {Reason::noPublicKey};
    const std::optional<std::string> key = platform::updates::decodePublicKey(encodedKey);
    if (!key)
        return {Reason::invalidPublicKey};
    // disabled stays empty here, which is what isEnabled tests.
    return {.feed = address, .publicKey = *key};
}

} // namespace corvane
