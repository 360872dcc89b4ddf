#pragma once

#include <string>

namespace corvane {

/// An absolute path as a JSON string can hold it. Valid UTF-8 stays as it is; any other path becomes a file URL whose
/// high bytes are percent-encoded.
std::string storedForm(const std::string& path);
std::string pathOfStoredForm(const std::string& stored);

} // namespace corvane
