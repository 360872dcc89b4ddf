#pragma once

#include "Corvane/Browser/Compare/VersionReads.h"
#include "CorvaneAppModel/VersionKey.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;

/// What a version that isn't ready is waiting for: the button that reads it, the read's progress, or why it can't be
/// shown.
struct VersionStatus {
    std::shared_ptr<BrowserModel> model;
    VersionKey key;
    VersionReads::Request request;                     // for trying again
    std::optional<VersionKey> alsoRead = std::nullopt; // by the same click
    bool isLastCopy = false;
    platform::ui::ControlSize buttonSize = platform::ui::ControlSize::regular;

    platform::ui::Element body() const;
};

/// Offers to read the newer backup's own version, in place of this Mac's file.
struct NewerVersionOffer {
    std::shared_ptr<BrowserModel> model;
    VersionKey key;

    platform::ui::Element body() const;
};

/// A small spinner with a text.
struct ReadingLine {
    std::string text;

    platform::ui::Element body() const;
};

} // namespace corvane
