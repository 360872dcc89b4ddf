/*
 * Has glibc's allocator release unused heap memory to the kernel.
 */
#include "Platform/Services/FreeMemory.h"

#include <malloc.h>

namespace platform {

void returnFreeMemory() { ::malloc_trim(0); }

} // namespace platform
