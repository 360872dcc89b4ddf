#pragma once

#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/Compare/VersionReads.h"
#include "Corvane/Browser/History/QuickLookController.h"
#include "CorvaneAppModel/VersionKey.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct BrowserText;

/// A file on one side of a comparison.
struct ComparedFile {
    std::string url;
    std::string caption;
    std::string inSentence = caption;
    bool sameAsMac = false; // this Mac's file, standing in for a backup that holds the same

    friend bool operator==(const ComparedFile&, const ComparedFile&) = default;
};

/// What a `VersionPreview` has on its two sides at one moment. It reads the observed state of the version reads and
/// touches no file.
struct PreviewSides {
    PreviewSides(const VersionPreview& preview, const VersionReads& reads, const BrowserText& text);

    std::vector<VersionKey> keys;         // the left version's, then the newer one's
    std::string leftName;                 // empty without a subject
    std::optional<ComparedFile> left;     // once its copy is ready
    std::optional<ComparedFile> right;    // once there is something to compare with
    std::optional<VersionKey> awaited;    // the newer version, while it belongs on the right and isn't ready
    std::optional<VersionKey> newerClick; // the newer version, where a click would read it from the backup disk
    bool hasMacFile = false;              // and it is not a cloud placeholder

    /// The left file, then the right one; none before the left one is ready.
    std::vector<QuickLookItem> quickLookItems() const;
};

/// How the preview wants that version read: with its size, where the history knows it.
VersionReads::Request readRequest(const VersionPreview& preview, const VersionKey& key);

} // namespace corvane
