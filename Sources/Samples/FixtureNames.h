#pragma once

#include <optional>
#include <string>

namespace corvane {

/// The form in which the sample files are named: as written, or translated for marketing pictures, where the sample
/// project is also replaced by a web app.
class FixtureNames {
public:
    static FixtureNames sample() { return {}; }
    /// Languages other than "de" and "es" get the English names.
    static FixtureNames marketing(std::string language);

    /// Maps a path that is relative to the sample home folder.
    std::string relative(const std::string& path) const;
    /// Maps an absolute path. The home folder itself and paths outside it are unchanged.
    std::string path(const std::string& path, const std::string& home) const;
    /// The last component of the mapped relative path.
    std::string name(const std::string& path) const;

    friend bool operator==(const FixtureNames&, const FixtureNames&) = default;

private:
    std::optional<std::string> marketingLanguage_;
};

} // namespace corvane
