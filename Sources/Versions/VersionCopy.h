#pragma once

#include <functional>
#include <string>

namespace corvane {

/// Copies what an item holds, a package with all in it, for reading alone: without its dates, rights and attributes.
/// What is only in the cloud is left out, and so are sockets and devices. `isStopped` is asked after every step; then
/// `ReadError` (`cancelled`), as for everything else that can go wrong with the source. Failures to write are
/// `platform::SystemError`s.
void copyForReading(const std::string& source, const std::string& destination, const std::function<bool()>& isStopped);

} // namespace corvane
