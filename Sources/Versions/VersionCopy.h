#pragma once

#include <functional>
#include <string>

namespace corvane {

/// Copies an item's contents (recursively for a package) for viewing, with the date of the last change, but without
/// permissions and attributes. Cloud placeholders, sockets and devices are skipped. `isStopped` is polled after every
/// step and causes `ReadError` (`cancelled`). A source that refuses to be read throws `ReadError`, other failures may
/// be `platform::SystemError`.
void copyForReading(const std::string& source, const std::string& destination, const std::function<bool()>& isStopped);

} // namespace corvane
