#pragma once

namespace platform::disks {

/// Lets an ordinary user's process mount snapshots, and the programs that it starts from then on: all of them see these
/// mounts, nobody else does, and they are gone when the last of them has ended. To be called before the first thread
/// starts. False where the system does not allow it, and then nothing has changed: snapshots are shown as folders of
/// links. Root needs none of it.
bool enterMountNamespace();

} // namespace platform::disks
