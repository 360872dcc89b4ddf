#pragma once

namespace platform::disks {

/// Enters a new user and mount namespace, in which an ordinary user's process and the programs that it runs can mount
/// snapshots. Nobody else sees these mounts, and they go when the last of those processes ends. Call it before the
/// first thread starts. Root needs no namespace and enters none.
///
/// The launcher (Launcher.h) is forked first. Whatever outlives this process or belongs to the user, such as services,
/// the web browser and the file manager, must be started with `launchProgram`, which goes through the launcher.
///
/// False if the system doesn't allow it; snapshots are then shown as folders of hard links.
bool enterMountNamespace();

/// Whether this process may mount: as root outside a container, or in a namespace that it has entered.
bool mayMount();

} // namespace platform::disks
