#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The addresses of the product's website. German and Spanish have pages of their own.
namespace corvane::Website {

/// An https address without a path.
const std::string& base();
/// The host's name.
std::string name();
/// `path` is relative and ends in "/".
std::string page(std::string_view path, std::string_view language);
std::string support(std::string_view language);
/// The notes of this version where it has a page, else the list of all releases.
std::string releases(const std::optional<std::string>& version, std::string_view language);

/// "1.4.2" and "1.4.2-rc.1", but not "1.4", "01.4.2" or "1.4.2-beta".
bool isReleaseVersion(std::string_view version);
/// "alpha", "beta" or "rc" of a release version that names one.
std::optional<std::string> preReleaseKind(std::string_view version);

} // namespace corvane::Website
