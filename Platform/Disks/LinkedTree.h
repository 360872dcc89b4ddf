#pragma once

#include <string>

namespace platform::disks {

/// Fills the empty folder `to` with what `from` holds: folders are made anew, with their dates, rights and attributes,
/// everything else is the same item under one more name. Both must be on one file system. Throws `SystemError`; `to` is
/// then half-filled.
void linkTree(const std::string& from, const std::string& to);

/// Deletes such a tree, also folders that refuse it.
void removeLinkedTree(const std::string& tree);

} // namespace platform::disks
