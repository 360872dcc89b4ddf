#pragma once

#include "Sources/Scanner/Disks/OpenBackups.h"
#include "Sources/Scanner/ScannerContext.h"

#include <optional>
#include <set>
#include <vector>

namespace corvane {

/// Ejects the disk images that were attached for scans of the user's, once nothing needs them, and only where that is
/// safe. What can't be ejected is left to Time Machine.
class ImageEjects {
public:
    ImageEjects(ScannerContext& context, OpenBackups& backups) : context_(context), backups_(backups) {}

    /// Queues images for ejection after their scan, and any scan begun since, has ended.
    static void add(ScannerState::Fields& fields, const std::set<AttachedImage>& images);
    /// Forgets images whose disks are gone.
    static void forgetGone(ScannerState::Fields& fields, const ScannerServices& services);

    void ejectPending();
    void retryDue();
    /// In seconds.
    std::optional<double> untilNextRetry() const;

private:
    enum class Try { first, second };
    void eject(const std::vector<AttachedImage>& images, Try attempt);
    void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable, Try attempt);
    void retryLater(const AttachedImage& image);

    ScannerContext& context_;
    OpenBackups& backups_;
};

} // namespace corvane
