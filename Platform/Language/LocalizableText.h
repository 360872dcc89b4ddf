#pragma once

#include "Platform/Language/Locale.h"

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace platform {

/// Names a text of the catalogues by its English words. scripts/texts finds the words in the sources: they stand there
/// as literals, in `TextKey(…)`, `counted(…)`, `inContext(…)` or directly in the call that looks the text up. Where a
/// condition chooses between two texts, each needs its own `TextKey`.
struct TextKey {
    std::string_view english;
    std::string_view englishPlural; // empty: no plural forms
    std::string_view context;       // tells apart equal English words that other languages word differently

    constexpr explicit TextKey(const char* words) : english(words) {}
    constexpr TextKey(const char* note, const char* one, const char* many)
        : english(one), englishPlural(many), context(note)
    {}
};

/// A text with plural forms; its first number chooses: counted("%lld change", "%lld changes"). A text with two counts
/// is put together from two such texts.
constexpr TextKey counted(const char* one, const char* many) { return {"", one, many}; }

/// A text with a gettext context, which is part of its key: inContext("the view", "Deleted").
constexpr TextKey inContext(const char* context, const char* english) { return {context, english, ""}; }

/// A text to be shown, in any language: its key and the values for its placeholders. "%@" takes a text, "%lld" a whole
/// number, "%%" is a percent sign; a translation may reorder them ("%2$@"). Comments for translators begin with "tr:"
/// and stand right before the text:
///     // tr: Header of the popover: %@ the disk's name.
///     engineString({"Backed up to %@", disk});
class LocalizableText {
public:
    using Value = std::variant<std::int64_t, std::string>;

    template <class... Values>
    LocalizableText(const char* english, Values&&... values) : LocalizableText(TextKey(english), values...)
    {}
    template <class... Values>
    LocalizableText(TextKey key, Values&&... values) : key_(key), values_{value(values)...}
    {}

    const TextKey& key() const { return key_; }
    const std::vector<Value>& values() const { return values_; }

    /// The number that chooses the plural form: the first one among the values.
    std::uint64_t count() const;

    /// The text in English, its numbers as `locale` writes them.
    std::string english(const Locale& locale) const;
    /// The text in the words of `translation`. Where its placeholders don't fit the values, English takes its place.
    std::string translated(std::string_view translation, const Locale& locale) const;

private:
    template <std::integral Number>
    requires(!std::same_as<Number, bool> && !std::same_as<Number, char>) static Value value(Number number)
    {
        return std::in_range<std::int64_t>(number) ? static_cast<std::int64_t>(number) : INT64_MAX;
    }
    static Value value(std::string_view text) { return std::string(text); }

    TextKey key_;
    std::vector<Value> values_;
};

/// `format` with its placeholders filled from `values`, in one pass: placeholders within values are plain text. Nothing
/// where a placeholder is unknown, asks for a value that isn't there or that is of the other kind. In Spanish a
/// preposition contracts with the article of a date that follows: "la copia de %@" gives "la copia del 8 oct".
std::optional<std::string> fillPlaceholders(
    std::string_view format, const std::vector<LocalizableText::Value>& values, const Locale& locale);

} // namespace platform
