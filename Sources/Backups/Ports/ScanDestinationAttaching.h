#pragma once

#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Lets the scanner ask Time Machine to attach its backup disk. Calls block.
class ScanDestinationAttaching {
public:
    virtual ~ScanDestinationAttaching() = default;

    /// The device nodes of all disks and partitions: "/dev/disk5", "/dev/disk5s1".
    virtual std::set<std::string> presentDiskNodes() = 0;

    /// The devices that serve the destination, once it is there. Throws the errors of `TMUtil::run`.
    virtual std::vector<std::string> attach(double timeout) = 0;
};

} // namespace corvane
