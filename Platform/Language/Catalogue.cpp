/*
 * Reads a compiled gettext catalogue and looks translations up in it. The reader checks offsets
 * against the file's size while the constructor walks both tables and turns them into entries
 * sorted by key; the empty original carries the header with the plural rule. A lookup searches
 * those entries and picks the plural form, and `text` falls back to English where nothing usable
 * is found.
 */
#include "Platform/Language/Catalogue.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace platform {

namespace {

/// The file's numbers, in either byte order; every read is checked.
class Reader {
public:
    explicit Reader(std::string_view bytes) : bytes_(bytes)
    {
        constexpr std::uint32_t magic = 0x950412de;
        // The bytes are read as little-endian first; if the magic number appears only when
        // reversed, the file is big-endian.
        if (number(0) != magic) {
            isReversed_ = true;
            if (number(0) != magic)
                throw CatalogueError("not a catalogue of texts");
        }
        if (number(4) >> 16 > 1)
            throw CatalogueError("the catalogue of texts has an unknown format");
    }

    std::uint32_t number(std::uint64_t offset) const
    {
        if (offset + 4 > bytes_.size())
            throw damaged();
        std::uint32_t value = 0;
        for (std::uint64_t i = 0; i < 4; ++i)
            value |= std::uint32_t{static_cast<unsigned char>(bytes_[offset + (isReversed_ ? 3 - i : i)])} << 8 * i;
        return value;
    }

    /// The text that an entry of one of the two tables points at: its length, then its place.
    std::string_view text(std::uint64_t entry) const
    {
        // Both numbers are below 2^32, so their sum can't wrap in 64 bits and slip past the check.
        const std::uint64_t length = number(entry);
        const std::uint64_t offset = number(entry + 4);
        if (offset + length > bytes_.size())
            throw damaged();
        return bytes_.substr(offset, length);
    }

private:
    static CatalogueError damaged() { return CatalogueError("the catalogue of texts is damaged"); }

    std::string_view bytes_;
    bool isReversed_ = false;
};

constexpr char contextEnd = '\4';

PluralRule pluralRule(std::string_view header)
{
    constexpr std::string_view name = "Plural-Forms:";
    const std::size_t start = header.find(name);
    if (start == std::string_view::npos)
        return PluralRule();
    const std::string_view rest = header.substr(start + name.size());
    try {
        return PluralRule(rest.substr(0, rest.find('\n')));
    } catch (const std::invalid_argument&) {
        throw CatalogueError("the catalogue of texts has no usable plural rule");
    }
}

} // namespace

// The entries are views into these bytes. Shared ownership keeps the bytes in place when the
// catalogue is copied or moved.
Catalogue::Catalogue(std::string bytes) : bytes_(std::make_shared<const std::string>(std::move(bytes)))
{
    const Reader reader(*bytes_);
    const std::uint64_t count = reader.number(8);
    const std::uint64_t originals = reader.number(12);
    const std::uint64_t translations = reader.number(16);
    // The count comes from the file and may be far too high. An entry takes 16 bytes in the two
    // tables, so the file's size limits what is reserved.
    entries_.reserve(std::min<std::uint64_t>(count, bytes_->size() / 16));
    for (std::uint64_t i = 0; i < count; ++i) {
        const std::string_view original = reader.text(originals + 8 * i);
        const std::string_view translation = reader.text(translations + 8 * i);
        // Originals with plural forms hold singular and plural with a null byte between them; just
        // the singular becomes the key.
        if (original.empty())
            plural_ = pluralRule(translation);
        else
            entries_.push_back({original.substr(0, original.find('\0')), translation});
    }
    std::sort(entries_.begin(), entries_.end(), [](const Entry& a, const Entry& b) { return a.key < b.key; });
}

Catalogue Catalogue::read(const std::string& path) { return Catalogue(files::read(path)); }

std::optional<std::string_view> Catalogue::find(const TextKey& key, std::uint64_t count) const
{
    const std::string wanted =
        key.context.empty() ? std::string(key.english) : concat(key.context, contextEnd, key.english);
    const auto entry = std::lower_bound(entries_.begin(), entries_.end(), wanted,
        [](const Entry& one, const std::string& sought) { return one.key < sought; });
    if (entry == entries_.end() || entry->key != wanted)
        return std::nullopt;

    std::string_view translation = entry->translation;
    // Forms are separated by null bytes: for form 2 of three, the first two are dropped in turn.
    // With too few forms there is no translation.
    for (std::size_t form = key.englishPlural.empty() ? 0 : plural_.form(count); form > 0; --form) {
        const std::size_t end = translation.find('\0');
        if (end == std::string_view::npos)
            return std::nullopt;
        translation.remove_prefix(end + 1);
    }
    translation = translation.substr(0, translation.find('\0'));
    // An empty translation counts as none, which makes `text` use the English words.
    return translation.empty() ? std::nullopt : std::optional(translation);
}

std::string Catalogue::text(const LocalizableText& text, const Locale& locale) const
{
    const std::optional<std::string_view> translation = find(text.key(), text.count());
    return translation ? text.translated(*translation, locale) : text.english(locale);
}

} // namespace platform
