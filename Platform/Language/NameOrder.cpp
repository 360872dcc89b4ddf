/*
 * Orders names with an ICU collator and settles ties by the names' bytes. The collator comes from
 * a static cache keyed by the locale's identifier. Comparing directly and comparing keys must give
 * the same order, so both end with the same tie-break.
 */
#include "Platform/Language/NameOrder.h"

#include "Platform/Language/Unicode.h"

#include <unicode/coll.h>

namespace platform {

struct NameOrder::Collator {
    std::unique_ptr<icu::Collator> rules;
};

NameOrder::NameOrder(const Locale& locale)
{
    static auto& collators = *new unicode::Cache<Collator>;
    collator_ = collators.get(locale.identifier(), [&] {
        UErrorCode status = U_ZERO_ERROR;
        auto made = std::make_shared<Collator>();
        made->rules.reset(icu::Collator::createInstance(unicode::resolved(locale), status));
        // Makes runs of digits compare by value; direct comparison and sort keys both follow this
        // setting.
        made->rules->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
        return made;
    });
}

int NameOrder::compare(std::string_view a, std::string_view b) const
{
    UErrorCode status = U_ZERO_ERROR;
    const auto piece = [](std::string_view text) {
        return icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size()));
    };
    const int order = collator_->rules->compareUTF8(piece(a), piece(b), status);
    return order != 0 ? order : a.compare(b); // "file02" and "file2"
}

std::string NameOrder::key(std::string_view name) const
{
    const icu::UnicodeString text = unicode::wide(name);
    // A first guess at the size: 25 bytes for a name of 3. ICU returns the size it needs, so a key
    // that doesn't fit is made again in a buffer of that size.
    std::string key(3 * name.size() + 16, '\0');
    const auto fill = [&] {
        return static_cast<std::size_t>(collator_->rules->getSortKey(
            text, reinterpret_cast<std::uint8_t*>(key.data()), static_cast<std::int32_t>(key.size())));
    };
    const std::size_t size = fill();
    const bool isWhole = size <= key.size();
    key.resize(size);
    if (!isWhole)
        fill();
    // The name therefore counts only where the collation parts are equal, as in `compare`:
    // "file02" comes before "file2".
    return key.append(name); // the library's part ends with a zero byte
}

} // namespace platform
