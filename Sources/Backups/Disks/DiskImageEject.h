#pragma once

#include "Sources/Backups/Ports/DiskImageEjecting.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

/// Finding and ejecting the disk images on which Time Machine keeps backups. A disk is ejected only if a user-started
/// scan attached it, it is not a system disk, and it is still the same attachment (device numbers are reused).
namespace corvane::DiskImageEject {

constexpr double timeout = 60; // seconds, of each tool

/// An attached image as the system lists it.
struct InfoImage {
    std::string path;
    std::vector<std::string> devices;

    friend bool operator==(const InfoImage&, const InfoImage&) = default;
};

class Failure : public std::runtime_error {
public:
    enum class Kind {
        refused, // before the disk was touched
        ejectFailed,
        failed,
        timedOut,
        outputUnread,
        unreadableInfo,
    };

    static Failure refused(const std::string& reason);
    /// The tool that `verb` names ended with an error.
    static Failure failed(const std::string& verb, std::int32_t exitCode, const std::string& output);
    static Failure timedOut(const std::string& verb);
    static Failure outputUnread(const std::string& verb, std::int32_t exitCode);
    static Failure unreadableInfo(const std::string& reason);

    Kind kind() const { return kind_; }
    /// The system refused to eject, perhaps only for now.
    bool isEjectFailed() const { return kind_ == Kind::ejectFailed; }

    friend bool operator==(const Failure& a, const Failure& b)
    {
        return a.kind_ == b.kind_ && std::string_view(a.what()) == b.what();
    }

private:
    Failure(Kind kind, const std::string& text) : std::runtime_error(text), kind_(kind) {}
    Kind kind_;
};

/// What "diskutil eject DEVICE" prints or, without a device, "hdiutil info -plist".
std::string run(const std::string& tool, const std::optional<std::string>& device, double seconds = timeout);
std::vector<InfoImage> readInfo(std::string_view bytes);

/// A number that is new at every attachment; nothing where there is no such device.
std::optional<std::uint64_t> registryID(const std::string& device);
/// The devices that a device lies on, nearest first.
std::vector<std::string> ancestorDevices(const std::string& device);

using RegistryID = std::function<std::optional<std::uint64_t>(const std::string& device)>;
std::optional<AttachedImage> findImage(const std::string& device, const std::vector<std::string>& ancestors,
    const std::vector<InfoImage>& images, const RegistryID& idOf);

/// Throws `Failure::refused` for an image that must not be ejected.
void check(
    const AttachedImage& image, const std::set<AttachedImage>& ejectable, const std::set<std::string>& ownDevices);
/// Also throws the errors of `TMUtil::runProcess`.
void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable,
    const std::set<std::string>& ownDevices, double seconds = timeout);

} // namespace corvane::DiskImageEject

namespace corvane {

class LiveDiskImageEjector final : public DiskImageEjecting {
public:
    std::optional<AttachedImage> image(const std::string& device) override;
    void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable) override;
};

} // namespace corvane
