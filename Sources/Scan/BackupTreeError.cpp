#include "Sources/Scan/BackupTreeError.h"

#include "Platform/Foundation/SystemError.h"

namespace corvane {

BackupTreeError::BackupTreeError(Kind kind, std::string path, int number)
    : std::runtime_error(
          kind == Kind::gone ? "the backup is no longer mounted" : path + ": " + platform::errorText(number)),
      kind_(kind),
      path_(std::move(path)),
      number_(number)
{}

} // namespace corvane
