#pragma once

#include "Platform/Language/LocalizableText.h"
#include "Platform/Language/PluralRule.h"

#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

namespace platform {

/// The texts of one language: a compiled gettext catalogue, read once and never changed. Damaged files are recognised
/// when they are opened; nothing outside their bytes is ever read.
class Catalogue {
public:
    /// Throws `CatalogueError` for bytes that are no catalogue.
    explicit Catalogue(std::string bytes);
    /// Also throws `SystemError`.
    static Catalogue read(const std::string& path);

    /// The translation, for texts with plural forms the one for `count`; nothing where the catalogue has none.
    std::optional<std::string_view> find(const TextKey& key, std::uint64_t count = 0) const;

    /// The text in this language, else in English.
    std::string text(const LocalizableText& text, const Locale& locale) const;

    std::size_t size() const { return entries_.size(); }

private:
    struct Entry {
        std::string_view key; // context, EOT, English words
        std::string_view translation;
    };

    std::shared_ptr<const std::string> bytes_;
    std::vector<Entry> entries_; // by key
    PluralRule plural_;
};

class CatalogueError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace platform
