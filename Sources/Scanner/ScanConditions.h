#pragma once

#include <optional>

namespace corvane {

/// The conditions under which the scanner may work. Both are polled often, from any thread.
class ScanConditions {
public:
    virtual ~ScanConditions() = default;

    virtual bool isOnACPower() = 0;
    /// Whether Time Machine is backing up; nothing where that isn't known.
    virtual std::optional<bool> backupActivity() = 0;
};

} // namespace corvane
