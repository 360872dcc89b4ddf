#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <set>
#include <string>

namespace corvane {

/// A disk image that is attached as a disk.
struct AttachedImage {
    std::string imagePath;
    std::string device; // its whole disk: "/dev/disk5"
    std::string volume; // the device through which it was found
    /// Distinguishes this attachment from a later one with the same device number.
    std::optional<std::uint64_t> registryID;

    friend auto operator<=>(const AttachedImage&, const AttachedImage&) = default;
};

/// Ejects the disk images that the scanner attached. Calls block.
class DiskImageEjecting {
public:
    virtual ~DiskImageEjecting() = default;

    /// Time Machine's disk image behind a device; nothing where there is none, or it can't be told.
    virtual std::optional<AttachedImage> image(const std::string& device) = 0;

    /// `ejectable`: the images that user-started scans attached. No other image is ever ejected.
    virtual void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable) = 0;
};

} // namespace corvane
