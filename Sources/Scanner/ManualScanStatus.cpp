/*
 * Estimates how long the remaining backups will take from the median of the measured scan times,
 * so that one unusually slow backup hardly shifts the estimate.
 */
#include "Sources/Scanner/ManualScanStatus.h"

#include <algorithm>

namespace corvane {

double ManualScanStatus::medianScanSeconds() const
{
    if (scanSeconds.empty())
        return 0;
    std::vector<double> sorted = scanSeconds;
    std::ranges::sort(sorted);
    const std::size_t middle = sorted.size() / 2;
    // With 10, 20, 40 and 90 s, middle is 2 and the result (20 + 40) / 2 = 30.
    return sorted.size() % 2 == 1 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2;
}

std::optional<double> ManualScanStatus::estimatedSeconds(std::int64_t remaining) const
{
    constexpr std::size_t enough = 3;
    if (remaining <= 0 || scanSeconds.size() < enough)
        return std::nullopt;
    return static_cast<double>(remaining) * medianScanSeconds();
}

} // namespace corvane
