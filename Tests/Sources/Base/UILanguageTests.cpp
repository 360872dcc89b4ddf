/*
 * Checks which language the program speaks and how its texts, sizes and dates follow it. A pinned
 * language holds for the whole process, while an Override holds for the thread that made it and
 * comes before the pin. A text is looked up in the language's table and falls back to the words in
 * the source. Tests pin through a guard object, so that the next test starts in English again.
 */
#include "Sources/Base/UILanguage.h"

#include "Platform/Language/Dates.h"
#include "Platform/Threads/Semaphore.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/EngineResources.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace {

using namespace corvane;
using platform::Locale;

/// Pins a language for the life of the object.
struct Pinned {
    explicit Pinned(const char* language) { UILanguage::setPinned(language); }
    // Clears the pin without bringing back an earlier one, so two of these must not be nested.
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
        // The innermost override counts. Its language isn't supported, which gives English and
        // neither the Spanish around it nor the pinned German.
        const UILanguage::Override unknown("ja");
        EXPECT_EQ(UILanguage::current(), "en");
        // The temporary thread is joined at the end of this statement, while both overrides still
        // stand, and yet it sees only the pin.
        std::jthread([] { EXPECT_EQ(UILanguage::current(), "de"); });
    }
    EXPECT_EQ(UILanguage::current(), "de");
    EXPECT_EQ(UILanguage::preferredLanguage({{"fr", "es-MX"}}), "es");
    EXPECT_EQ(UILanguage::preferredLanguage({{"fr"}}), "en");
}

TEST(UILanguageTest, LocalesSpeakTheLanguageAndKeepTheUsersHabits)
{
    EXPECT_EQ(UILanguage::locale("de", Locale("de_AT")), Locale("de_AT"));
    // Only the language is exchanged, while the region and the 23-hour clock stay.
    EXPECT_EQ(UILanguage::locale("de", Locale("en_CH@hours=h23")), Locale("de_CH@hours=h23"));
}

TEST(UILanguageTest, TextsComeFromTheLanguagesTable)
{
    const platform::LocalizableText size(platform::counted("%lld byte", "%lld bytes"), 1200);
    EXPECT_EQ(UILanguage::engineString(size, Locale("en_US")), "1,200 bytes");
    const Pinned german("de");
    EXPECT_EQ(UILanguage::engineString(size, Locale("de_DE")), "1.200 Bytes");
    EXPECT_EQ(UILanguage::engineString({"A text that no table has: %@", "x"}), "A text that no table has: x");
    EXPECT_EQ(UILanguage::engineFormat("%@ is at %lld%%", {"It", 42}), "It is at 42%");
    EXPECT_EQ(UILanguage::engineFormat("100%"), "100%");
    // Only %@, %lld and %% are shown to be replaced. In printf a %n would write through its
    // argument, but here it stays plain text.
    EXPECT_EQ(UILanguage::engineFormat("%s%n", {"x"}), "%s%n");
    const TestFolder empty;
    const auto bare = platform::Bundle::open(empty.path()); // has no texts: it answers with the words of the sources
    ASSERT_TRUE(bare);
    EXPECT_EQ(UILanguage::bundle(bare), bare);
    EXPECT_EQ(UILanguage::localized(size, bare, Locale("en")), "1,200 bytes");
    // The word comes from the pinned German table, but the comma in the number from the English
    // locale passed in.
    EXPECT_EQ(UILanguage::localized(size, platform::Bundle::main(), Locale("en")), "1,200 Bytes")
        << "a program without texts of its own reads the engine's";
}

TEST(ByteSizeTest, SizesAreWordedInTheLanguage)
{
    // Asks for the locale on each call, so the same lambda answers in German once that is pinned.
    const auto size = [](std::int64_t bytes) { return ByteSize::string(bytes, UILanguage::currentLocale()); };
    EXPECT_EQ(size(0), "Zero KB");
    EXPECT_EQ(size(1), "1 byte");
    EXPECT_EQ(size(999), "999 bytes");
    // Units go by 1000, not 1024.
    EXPECT_EQ(size(1000), "1 KB");
    EXPECT_EQ(size(-2000), "-2 KB");
    EXPECT_EQ(size(12'345'678), "12.3 MB");
    const Pinned german("de");
    EXPECT_EQ(size(0), "Null KB");
    EXPECT_EQ(size(1), "1 Byte");
}

/// Loads that nobody waits for go on while the application quits.
TEST(UILanguageDeathTest, TextsAreThereUntilTheProcessIsGone)
{
    // In this style the child process runs the test program anew instead of going on from a fork,
    // which suits a test that starts threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto quitAmidWork = [] {
        platform::Semaphore isBusy;
        for (int thread = 0; thread < 4; ++thread)
            BlockingWork::startThread("texts", platform::Quality::utility, [&isBusy] {
                for (std::int64_t count = 0;; ++count) {
                    ByteSize::string(count * 999, UILanguage::currentLocale());
                    platform::dateText({1e9}, "dMMMy", platform::Calendar::current(), UILanguage::currentLocale());
                    // Each thread signals once, in its eleventh round, so after four waits all of
                    // them are at work.
                    if (count == 10)
                        isBusy.signal();
                }
            });
        for (int thread = 0; thread < 4; ++thread)
            isBusy.wait();
        // Exit destroys static objects while the threads still use texts, and a crash there would
        // spoil the exit code. It doesn't unwind the stack, so isBusy stays valid for them.
        std::exit(0);
    };
    EXPECT_EXIT(quitAmidWork(), testing::ExitedWithCode(0), "");
}

} // namespace
