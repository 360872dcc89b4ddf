#pragma once

namespace platform {

/// Gives the memory that this process has freed back to the system, which otherwise gets it late or never. Takes some
/// milliseconds, in which other threads may wait for memory.
void returnFreeMemory();

} // namespace platform
