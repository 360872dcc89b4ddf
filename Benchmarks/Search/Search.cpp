/*
 * Fills a change index with generated paths and times searches for rare and common words in it.
 * fill writes the store and returns the same names as one text, which scan then searches as the
 * rival and search uses to check the store's answers. The index must be filled before
 * copyWithoutNames copies its file, and that copy gives the times without the full-text table. A
 * wrong answer ends the program with status 1, so no ratio is printed for it.
 */
#include "Benchmarks/Measure.h"
#include "Platform/Database/Database.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <random>

// One page of a search by name: through the change index, and by a look at every name in memory. The closing ratio
// is that of rare and common words together. Neither side counts collecting the names; the index's cost for that is the
// first line.

namespace {

using namespace corvane;
using Words = std::vector<std::string>;

constexpr int nameCount = 2'000'000;
constexpr int namesInFolder = 20;
// nameCount must be a multiple of this, because fill writes only full sets: here 10 of them.
constexpr int namesInSet = 200'000;
constexpr std::int64_t pageSize = 2'000;

/// Searched in turns, so that no answer is kept from the last time.
const Words rareWords = {"quetzal", "zeppelin"};
const Words commonWords = {"report", "invoice"};

// Makes names that differ from each other by a running number, and plants the searched words at
// fixed intervals.
class Names {
public:
    std::string next()
    {
        ++count_;
        std::string name = word() + (random_() % 2 ? " " : "_") + word();
        // With 2,000,000 names this marks 19 with a rare word: number 100,003 gets "zeppelin",
        // 200,006 gets "quetzal". Every 50th name gets a common word, 20,000 for each, far more
        // than one page holds.
        if (count_ % 100'003 == 0)
            name += "-" + rareWords[count_ % 2];
        else if (count_ % 50 == 0)
            name += "-" + commonWords[count_ / 50 % 2];
        return platform::concat(name, "-", count_, count_ % 3 ? ".txt" : ".JPG");
    }

private:
    /// Consonants and vowels in turns, about as often as in English.
    std::string word()
    {
        // Repeated letters are the weights: a letter that stands here eight times is drawn eight
        // times as often as one that stands here once.
        static constexpr std::string_view consonants = "ttttttttnnnnnnnssssssrrrrrrhhhhhhlllldddccmmfffppgwbbvkjxqz";
        static constexpr std::string_view vowels = "eeeeeeeeeeeeaaaaaaaaoooooooiiiiiiiuuuy";
        std::string word;
        // Takes 3 to 9 turns. The count runs down to 1, which is odd, so the last turn adds a
        // consonant; an even count starts the word with a vowel.
        for (std::size_t count = random_() % 7 + 3; count > 0; --count) {
            const std::string_view letters = count % 2 ? consonants : vowels;
            word += letters[random_() % letters.size()];
            if (random_() % 5 == 0)
                word += consonants[random_() % consonants.size()];
        }
        if (random_() % 3 == 0)
            word[0] = static_cast<char>(std::toupper(word[0]));
        return word;
    }

    // The fixed seed repeats the same names on each run, which keeps the timings comparable.
    std::mt19937 random_{1};
    std::size_t count_ = 0;
};

/// The names in small letters, one after the other: the quickest thing to search through.
std::string fill(ChangeIndexStore& store)
{
    Names names;
    std::string everyName;
    // The inner loop advances the index, so each pass writes one set. The sets get the keys 0 and
    // 1, then 200,000 and 200,001, and so on.
    for (int index = 0; index < nameCount;) {
        ChangeSetRecord record;
        record.scope = "/home";
        record.olderKey = index;
        record.newerKey = index + 1;
        record.status = ChangeSetRecord::Status::complete;
        std::vector<ChangeEntry> entries;
        for (int end = index + namesInSet; index < end; ++index) {
            const std::string name = names.next();
            // Each name needs its line break, the last one too: countNames jumps to it after a
            // hit.
            everyName += platform::lowercased(name) + '\n';
            const int folder = index / namesInFolder;
            // Name 1,234,567 goes to folder 61,728, thus to /home/user/61/61728/. These folder
            // parts can't contain a searched word, so hits in paths and hits in names agree.
            entries.emplace_back(platform::concat("/home/user/", folder / 1000, "/", folder, "/", name),
                ChangeEntry::Change::added, false, false, ItemState::absent, ItemState::file, StateBasis::live,
                StateBasis::live);
        }
        store.replaceSet(record, entries);
    }
    return everyName;
}

// Counts each name once, however often it holds the word, by going on from the end of its line.
// The word must be in small letters, like the text.
std::size_t countNames(const std::string& everyName, const std::string& word)
{
    std::size_t count = 0;
    const char* const end = everyName.data() + everyName.size();
    const char* place = everyName.data();
    while ((place = static_cast<const char*>(
                memmem(place, static_cast<std::size_t>(end - place), word.data(), word.size())))) {
        ++count;
        place = static_cast<const char*>(memchr(place, '\n', static_cast<std::size_t>(end - place)));
    }
    return count;
}

// Only the store's searches are timed; the check against the text in memory comes afterwards. A
// page ends at its limit, so for a common word the expected count is 2,000 and not the 20,000 or
// more that match.
double search(ChangeIndexStore& store, const std::string& everyName, const Words& words)
{
    std::vector<std::size_t> found;
    const double seconds = measure::secondsFor([&] {
        for (const std::string& word : words)
            found.push_back(store.searchPaths({word}, std::nullopt, pageSize).size());
    });
    for (std::size_t index = 0; index < words.size(); ++index) {
        if (found[index] != std::min<std::size_t>(pageSize, countNames(everyName, words[index]))) {
            std::cerr << "wrong answer for " << words[index] << ": " << found[index] << '\n';
            std::exit(1);
        }
    }
    return seconds;
}

double scan(const std::string& everyName, const Words& words)
{
    std::size_t found = 0;
    const double seconds = measure::secondsFor([&] {
        for (const std::string& word : words)
            found += countNames(everyName, word);
    });
    // Using the sum here also keeps the compiler from dropping the counting as unused work.
    if (found == 0)
        std::exit(1);
    return seconds;
}

/// A second index like the first, but for the full-text index over its names.
std::unique_ptr<ChangeIndexStore> copyWithoutNames(ChangeIndexStore& store, const std::string& file)
{
    // The copy takes only the main database file, so what is still in the write-ahead log has to
    // be moved there first.
    store.truncateWAL();
    const std::string copy = file + "-plain";
    std::filesystem::copy_file(file, copy);
    platform::Database(copy, platform::Database::Access::readWrite, 1000).execute("DROP TABLE path_names");
    return std::make_unique<ChangeIndexStore>(copy);
}

} // namespace

int main()
{
    const TestFolder folder;
    const std::string file = folder / "index.sqlite";
    {
        ChangeIndexStore store(file);
        store.collectsPathsAfterWrites = false;
        std::string everyName;
        const double filling = measure::secondsFor([&] { everyName = fill(store); });
        measure::print("writing the index", filling, nameCount, "names");

        // Each list has two words and each word asks for one page, so this must change with the
        // lists.
        const double searches = 2;
        const auto plain = copyWithoutNames(store, file);
        measure::print("rare word, without full-text index", search(*plain, everyName, rareWords), searches, "pages");
        measure::print(
            "common word, without full-text index", search(*plain, everyName, commonWords), searches, "pages");
        const auto compare = [&](const std::string& kind, const Words& words) {
            return measure::compare("search-" + kind, {kind + " word", [&] { return search(store, everyName, words); }},
                {kind + " word, scan in memory", [&] { return scan(everyName, words); }}, searches, "pages");
        };
        const measure::Fastest rare = compare("rare", rareWords);
        const measure::Fastest common = compare("common", commonWords);
        measure::printRatio("search", rare.ours + common.ours, rare.other + common.other);
    }
}
