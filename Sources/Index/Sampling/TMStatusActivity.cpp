/*
 * Asks `tmutil` for its status and takes a failed query as no running backup.
 */
#include "Sources/Index/Sampling/TMStatusActivity.h"

#include <exception>

namespace corvane {

bool TMStatusActivity::isBackupRunning()
{
    constexpr double timeout = 10;
    try {
        return TMUtil::status(timeout).running;
    } catch (const std::exception&) {
        return false;
    }
}

} // namespace corvane
