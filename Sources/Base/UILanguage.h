#pragma once

#include "Platform/Language/Bundle.h"
#include "Platform/Language/Locale.h"
#include "Platform/Language/LocalizableText.h"
#include "Platform/Threads/TaskLocal.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The process's interface language, and the lookup of translated texts. Thread-safe.
struct UILanguage {
    using BundlePointer = std::shared_ptr<const platform::Bundle>;

    static constexpr const char* fallbackLanguage = "en";

    /// The languages that the engine's resources provide, sorted.
    static const std::vector<std::string>& supportedLanguages();
    static bool isRunningAsApp();
    /// The user's preferred language in the application; English in every other program.
    static const std::string& defaultLanguage();

    /// The language of every lookup: the active `Override`, else the pinned language, else the default.
    static std::string currentLanguage();
    static std::string current() { return currentLanguage(); }

    /// The supported language that suits these preferences (without any: the user's own) best.
    static std::string preferredLanguage(const std::optional<std::vector<std::string>>& preferences = std::nullopt);

    /// The language pinned for the whole process. An unsupported one is stored as the closest supported one.
    static std::optional<std::string> pinned();
    static void setPinned(const std::optional<std::string>& language);

    /// Overrides the language while this object lives: for the running task and the tasks that it starts or, outside a
    /// task, for this thread.
    class Override : public platform::TaskLocal<std::string>::Binding {
    public:
        explicit Override(std::string language);
    };

    /// The language's folder within `base`, or `base` itself where it has none.
    static BundlePointer bundle(const BundlePointer& base, const std::string& language = currentLanguage());
    static BundlePointer engineBundle();

    /// `base` in another language: region, calendar and number settings stay.
    static platform::Locale locale(const std::string& language, const platform::Locale& base);
    static platform::Locale currentLocale();

    /// The text from the bundle's table in the current language; its numbers are written as `locale` has it (without
    /// one: the current locale). A program without a table of its own, such as an example, reads the engine's.
    static std::string localized(const platform::LocalizableText& text,
        const BundlePointer& base = platform::Bundle::main(), const std::optional<platform::Locale>& locale = {});
    /// Like `localized`, from the engine's own table.
    static std::string engineString(
        const platform::LocalizableText& text, const std::optional<platform::Locale>& locale = {});
    /// The engine's text for a key that is known only at run time, filled with `values`.
    static std::string engineFormat(
        const std::string& key, const std::vector<platform::LocalizableText::Value>& values = {});
};

/// Short for `UILanguage::engineString`.
inline std::string engineString(const platform::LocalizableText& text) { return UILanguage::engineString(text); }

} // namespace corvane
