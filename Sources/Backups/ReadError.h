#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

namespace corvane {

/// Why an item can't be read as it was in a backup. `what` is in English; the texts that `failed` and
/// `destinationNotConnected` carry are localised, and begin in lower case since they follow a colon.
class ReadError : public std::runtime_error {
public:
    enum class Kind {
        destinationNotConnected, // no backup disk was found or could be attached
        otherDiskNotConnected,   // the backup is on another destination
        backupNotOnDestination,
        snapshotGone,
        fileNotInBackup,
        isFolder,
        tooLarge,
        notPermitted,
        needsClick, // only read on the user's explicit request
        cancelled,  // also: the reader was closed, or the copy took too long
        onlyInCloud,
        failed,
    };

    /// For the kinds without further data.
    ReadError(Kind kind);
    static ReadError destinationNotConnected(std::optional<std::string> text = std::nullopt);
    static ReadError otherDiskNotConnected(std::string name, bool isNetwork);
    static ReadError tooLarge(std::int64_t size);
    static ReadError needsClick(std::optional<std::int64_t> size = std::nullopt);
    static ReadError failed(std::string text);

    Kind kind() const { return kind_; }
    /// The disk's name for `otherDiskNotConnected`, else the localised text.
    const std::optional<std::string>& text() const { return text_; }
    bool isNetwork() const { return isNetwork_; }
    const std::optional<std::int64_t>& size() const { return size_; }

    friend bool operator==(const ReadError& a, const ReadError& b)
    {
        return a.kind_ == b.kind_ && a.text_ == b.text_ && a.isNetwork_ == b.isNetwork_ && a.size_ == b.size_;
    }

private:
    ReadError(Kind kind, std::optional<std::string> text, bool isNetwork, std::optional<std::int64_t> size);

    Kind kind_;
    std::optional<std::string> text_;
    bool isNetwork_ = false;
    std::optional<std::int64_t> size_;
};

} // namespace corvane
