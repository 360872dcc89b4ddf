#pragma once

#include "Platform/Language/Locale.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

/// What this folder's sources share of the Unicode library. Not for others: no other header includes it.
namespace platform::unicode {

/// The library's own locale; an unknown language becomes English, where the library would take the process's default.
icu::Locale resolved(const Locale& locale);

inline icu::UnicodeString wide(std::string_view text)
{
    return icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())});
}

inline std::string narrow(const icu::UnicodeString& text)
{
    std::string bytes;
    return text.toUTF8String(bytes);
}

/// Formats are slow to make and quick to use: each is made once a key and then shared by all threads.
template <class Format>
class Cache {
public:
    template <class Make>
    std::shared_ptr<const Format> get(const std::string& key, const Make& make)
    {
        {
            const std::lock_guard guard(lock_);
            if (const auto found = formats_.find(key); found != formats_.end())
                return found->second;
        }
        std::shared_ptr<const Format> format = make();
        const std::lock_guard guard(lock_);
        if (formats_.size() >= limit)
            formats_.clear();
        return formats_[key] = std::move(format);
    }

private:
    static constexpr std::size_t limit = 200;

    std::mutex lock_;
    std::map<std::string, std::shared_ptr<const Format>> formats_;
};

} // namespace platform::unicode
