#pragma once

#include "Sources/Backups/Ports/LocalSnapshotSource.h"

#include <functional>

namespace corvane {

/// Time Machine's snapshots of the data volume, as the volume lists them; where it lists none, as `tmutil` does.
class TMLocalSnapshots final : public LocalSnapshotSource {
public:
    using VolumeList = std::function<std::vector<LocalSnapshot>()>;
    using TMUtilDates = std::function<std::vector<platform::Time>(bool strict)>;

    /// `strict`: an answer of `tmutil` without any date in it is an error.
    explicit TMLocalSnapshots(bool strict);
    TMLocalSnapshots(bool strict, VolumeList volumeList, TMUtilDates tmutilDates);

    /// In the order of `snapshots`. Both throw what `TMUtil::localSnapshotDates` throws.
    std::vector<platform::Time> dates() override;
    std::vector<LocalSnapshot> snapshots() override;

private:
    const bool strict_;
    const VolumeList volumeList_;
    const TMUtilDates tmutilDates_;
};

} // namespace corvane
