#pragma once

#include "Platform/Language/Locale.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

/// Helpers around ICU, private to this folder: no other header includes this one.
namespace platform::unicode {

/// The ICU locale. An unknown language becomes English, where ICU would fall back to the process's default.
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

/// A cache of ICU formatters, which are slow to create: one per key, shared by all threads.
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
