/*
 * Builds compiled gettext catalogues in memory, so that both byte orders, wrong translations and
 * damaged bytes can be tried without files. compiled() lays out the bytes with the help of
 * number(), Catalogue reads them, and text() looks up an original, picks a plural form and fills
 * in the values. What can't be used has two outcomes: a translation that doesn't fit gives way to
 * the original, while a broken catalogue or plural rule throws.
 */
#include "Platform/Language/Catalogue.h"

#include "Platform/Foundation/Text.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace platform;

const Locale english("en");

// Writes the lowest byte first: 28 becomes 1c 00 00 00, or 00 00 00 1c when reversed. The order of
// the machine plays no part.
std::string number(std::uint32_t value, bool isReversed = false)
{
    std::string bytes;
    for (int i = 0; i < 4; ++i)
        bytes += static_cast<char>(value >> 8 * i);
    if (isReversed)
        std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

using Texts = std::vector<std::pair<std::string, std::string>>;

/// A compiled catalogue as msgfmt writes it, without the hash table.
std::string compiled(const Texts& texts, bool isReversed = false)
{
    const auto count = static_cast<std::uint32_t>(texts.size());
    std::string head;
    // Seven numbers of four bytes make a head of 28 bytes, after which the originals' table
    // starts. Each table takes 8 bytes per text, so with the five Polish entries the translations'
    // table starts at 28 + 40 = 68 and the strings at 28 + 80 = 108.
    for (const std::uint32_t value : {0x950412deu, 0u, count, 28u, 28 + 8 * count, 0u, 0u})
        head += number(value, isReversed);
    std::string originals, translations, strings;
    const auto add = [&](std::string& table, const std::string& text) {
        table += number(static_cast<std::uint32_t>(text.size()), isReversed);
        // The position has to be taken before the text is appended. The closing zero is written
        // but isn't counted in the length.
        table += number(static_cast<std::uint32_t>(28 + 16 * count + strings.size()), isReversed);
        strings += text + '\0';
    };
    for (const auto& [original, translation] : texts) {
        add(originals, original);
        add(translations, translation);
    }
    return head + originals + translations + strings;
}

const std::string header = "Language: pl\nPlural-Forms: nplurals=3; plural=(n==1 ? 0 : n%10>=2 && n%10<=4 && "
                           "(n%100<12 || n%100>14) ? 1 : 2);\nX: y\n";
// The length is given because a view made from the plain literal would end before the zero and be
// empty.
constexpr std::string_view zero("\0", 1); // between plural forms
// The entry with the empty original carries the header, and with it the plural rule. The character
// \4 separates a context from its text, which keeps the two entries for "Deleted" apart.
const Texts polish{{"", header},
    {join({"%lld file", "%lld files"}, zero), join({"%lld plik", "%lld pliki", "%lld plików"}, zero)},
    {"Deleted", "Usunięte"}, {"the view\4Deleted", "Usunięte pliki"}, {"%@ of %@", "%2$@: %1$@"}};

TEST(CatalogueTest, FindsTextsByWordsContextAndCount)
{
    for (const bool isReversed : {false, true}) {
        const Catalogue texts(compiled(polish, isReversed));
        const auto files = [&](std::int64_t count) {
            return texts.text({counted("%lld file", "%lld files"), count}, english);
        };
        EXPECT_EQ(files(1), "1 plik");
        EXPECT_EQ(files(3), "3 pliki");
        // 13 ends in 3 but lies between 12 and 14, so it takes the last form, unlike 3. 1022
        // leaves 22 after % 100 and takes the middle one; its comma comes from the English locale.
        EXPECT_EQ(files(13), "13 plików");
        EXPECT_EQ(files(1022), "1,022 pliki");
        EXPECT_EQ(texts.text("Deleted", english), "Usunięte");
        EXPECT_EQ(texts.text(inContext("the view", "Deleted"), english), "Usunięte pliki");
        EXPECT_EQ(texts.text(inContext("another", "Deleted"), english), "Deleted");
        // The translation swaps the two values, and both contain something that looks like a
        // placeholder. Filling in one after the other over the same text would replace these as
        // well.
        EXPECT_EQ(texts.text({"%@ of %@", "100%@", "%1$@"}, english), "%1$@: 100%@")
            << "values are never read as texts";
        EXPECT_EQ(texts.text("", english), "") << "the header is no text";
    }
}

TEST(CatalogueTest, AWrongTranslationGivesWayToEnglish)
{
    // Kinds of placeholder that don't exist or don't fit a text value, positions other than 1 and
    // 2, unfinished ones, and one more placeholder than there are values.
    for (const char* wrong :
        {"%s", "%lld", "%3$@", "%0$@", "%99999999999999999999$@", "%", "%2$", "%1$lld %2$@", "%@ %@ %@", "%n", "%ld"}) {
        const Catalogue texts(compiled({{"%@ at %@", wrong}}));
        EXPECT_EQ(texts.text({"%@ at %@", "a", "b"}, english), "a at b") << wrong;
    }
    EXPECT_EQ(LocalizableText("%lld files", "three").english(english), "%lld files") << "a mistake of our own";
    // The doubled percent sign stands for a single one, and the byte ff, which can't occur in
    // UTF-8, becomes the replacement character.
    EXPECT_EQ(LocalizableText("%lld%% of %@", 42, "\xff").english(english), "42% of \uFFFD");
    EXPECT_EQ(LocalizableText(counted("%lld file", "%lld files"), std::size_t{1}).english(english), "1 file");
}

TEST(CatalogueTest, DamagedFilesAreRecognised)
{
    const std::string whole = compiled(polish);
    // Stops before the cut that would take away only the last closing zero, since the bytes of
    // each text would still be complete then.
    for (std::size_t length = 0; length + 1 < whole.size(); ++length)
        EXPECT_THROW(Catalogue(whole.substr(0, length)), CatalogueError) << length;
    // Starts after the four bytes that identify the format and goes through the rest of the head
    // and both tables, which hold the lengths and positions.
    for (std::size_t at = 4; at < 28 + 16 * polish.size(); ++at) { // any answer, but none from outside the bytes
        std::string damaged = whole;
        damaged[at] = static_cast<char>(0xff);
        try {
            const Catalogue texts(damaged);
            texts.text({counted("%lld file", "%lld files"), 3}, english);
            texts.text("Deleted", english);
        } catch (const CatalogueError&) {
        }
    }
    // A plural rule may only calculate with n; a function call makes the whole catalogue invalid.
    EXPECT_THROW(Catalogue(compiled({{"", "Plural-Forms: nplurals=2; plural=system(n);"}})), CatalogueError);
}

TEST(PluralRuleTest, IsCalculatedLikeC)
{
    const PluralRule arabic("nplurals=6; plural=(n==0 ? 0 : n==1 ? 1 : n==2 ? 2 : n%100>=3 && n%100<=10 ? 3 : "
                            "n%100>=11 ? 4 : 5);");
    // The last three depend on n % 100: 103 leaves 3 and takes form 3, 111 leaves 11 and takes
    // form 4, and 100 leaves 0 and falls through to form 5.
    const std::pair<std::uint64_t, std::size_t> forms[] = {{0, 0}, {1, 1}, {2, 2}, {103, 3}, {111, 4}, {100, 5}};
    for (const auto& [count, form] : forms)
        EXPECT_EQ(arabic.form(count), form) << count;
    // With the usual precedence this is 1 + 6 - 2 == 5, and 3 < 3 is false, so both sides hold and
    // the result is 1.
    EXPECT_EQ(PluralRule("nplurals=2; plural=1 + 2 * 3 - 4 / 2 == 5 && !(n < 3)").form(3), 1u);
    // Dividing by zero must not stop the program; the answer is the first form.
    EXPECT_EQ(PluralRule("nplurals=2; plural=n/0+n%0;").form(7), 0u);
    EXPECT_EQ(PluralRule("nplurals=2; plural=n;").form(7), 0u) << "a form that there is not";
    // Correct in its grammar, but with 100,000 additions. Rules that are this long or this deeply
    // nested have to be refused with the same exception as malformed ones.
    std::string sum = "nplurals=2; plural=n";
    for (int count = 0; count < 100'000; ++count)
        sum += "+n";
    for (const std::string& wrong :
        {sum, std::string(), std::string("nplurals=0; plural=0;"), std::string("nplurals=2; plural=;"),
            std::string("nplurals=2; plural=n n;"), std::string("nplurals=2; plural=(n;"),
            std::string("nplurals=999; plural=n;"), "nplurals=2; plural=" + std::string(100'000, '('),
            "nplurals=2; plural=" + std::string(100'000, '!') + "n"})
        EXPECT_THROW(PluralRule rule(wrong), std::invalid_argument) << wrong.substr(0, 40);
}

} // namespace
