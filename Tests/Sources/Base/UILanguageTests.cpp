#include "Sources/Base/UILanguage.h"

#include "Sources/Base/ByteSize.h"
#include "Sources/Base/EngineResources.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

using namespace corvane;
using platform::Locale;

/// Pins a language for the life of the object.
struct Pinned {
    explicit Pinned(const char* language) { UILanguage::setPinned(language); }
    ~Pinned() { UILanguage::setPinned(std::nullopt); }
};

TEST(UILanguageTest, IsEnglishUnlessPinnedOrOverridden)
{
    EXPECT_EQ(UILanguage::supportedLanguages(), (std::vector<std::string>{"de", "en", "es"}));
    EXPECT_FALSE(UILanguage::isRunningAsApp());
    EXPECT_EQ(UILanguage::current(), "en");
    const Pinned german("de-AT");
    EXPECT_EQ(UILanguage::pinned(), "de") << "the closest supported one is stored";
    {
        const UILanguage::Override spanish("es");
        const UILanguage::Override unknown("ja");
        EXPECT_EQ(UILanguage::current(), "en");
        std::jthread([] { EXPECT_EQ(UILanguage::current(), "de"); });
    }
    EXPECT_EQ(UILanguage::current(), "de");
    EXPECT_EQ(UILanguage::preferredLanguage({{"fr", "es-MX"}}), "es");
    EXPECT_EQ(UILanguage::preferredLanguage({{"fr"}}), "en");
}

TEST(UILanguageTest, LocalesSpeakTheLanguageAndKeepTheUsersHabits)
{
    EXPECT_EQ(UILanguage::locale("de", Locale("de_AT")), Locale("de_AT"));
    EXPECT_EQ(UILanguage::locale("de", Locale("en_CH@hours=h23")), Locale("de_CH@hours=h23"));
}

TEST(UILanguageTest, TextsComeFromTheLanguagesTable)
{
    const platform::LocalizableText size(platform::counted("%lld byte", "%lld bytes"), 1200);
    EXPECT_EQ(UILanguage::engineString(size, Locale("en_US")), "1,200 bytes");
    const Pinned german("de");
    EXPECT_EQ(UILanguage::engineString(size, Locale("de_DE")), "1.200 Bytes");
    EXPECT_EQ(UILanguage::engineString({"A text that no table has: %@", "x"}), "A text that no table has: x");
    EXPECT_EQ(UILanguage::engineFormat("%@ %lld%%", {"Copying", 42}), "Copying 42%");
    EXPECT_EQ(UILanguage::engineFormat("100%"), "100%");
    EXPECT_EQ(UILanguage::engineFormat("%s%n", {"x"}), "%s%n");
    const auto tool = platform::Bundle::main(); // has no texts: it answers with the words of the sources
    EXPECT_EQ(UILanguage::bundle(tool), tool);
    EXPECT_EQ(UILanguage::localized(size, tool, Locale("en")), "1,200 bytes");
}

TEST(ByteSizeTest, SizesAreWordedInTheLanguage)
{
    const auto size = [](std::int64_t bytes) { return ByteSize::string(bytes, UILanguage::currentLocale()); };
    EXPECT_EQ(size(0), "Zero KB");
    EXPECT_EQ(size(1), "1 byte");
    EXPECT_EQ(size(999), "999 bytes");
    EXPECT_EQ(size(1000), "1 KB");
    EXPECT_EQ(size(-2000), "-2 KB");
    EXPECT_EQ(size(12'345'678), "12.3 MB");
    const Pinned german("de");
    EXPECT_EQ(size(0), "Null KB");
    EXPECT_EQ(size(1), "1 Byte");
}

} // namespace
