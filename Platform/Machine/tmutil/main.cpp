/*
 * Runs one `tmutil` verb per call. The first word picks an entry from the reading or the changing
 * table, and the rest is parsed into items and options, which the verb's function gets. Options
 * are checked against the verb's own usage text, so that text decides what is accepted. Exceptions
 * become messages on standard error and exit codes here.
 */
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/tmutil/Verbs.h"

#include <iostream>
#include <set>
#include <sys/resource.h>

namespace platform::timemachine {

const std::string& Arguments::item(std::size_t index) const
{
    if (index >= items.size())
        throw UsageError("an argument is missing");
    return items[index];
}

namespace {

constexpr int usageExitCode = 64;

Arguments parse(const std::vector<std::string>& words)
{
    // These options take the next word whatever it looks like: "--at -p" stores "-p" under "--at"
    // and sets no option "-p". A repeated option keeps its last value.
    static const std::set<std::string> withValue = {"--at", "--destination", "-d", "-t"};
    Arguments arguments;
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (!words[i].starts_with('-'))
            arguments.items.push_back(words[i]);
        else if (withValue.count(words[i]) == 0)
            arguments.options[words[i]] = "";
        else if (i + 1 < words.size())
            arguments.options[words[i]] = words[i + 1], ++i;
        else
            throw UsageError(concat(words[i], " needs a value"));
    }
    return arguments;
}

/// A verb that changes something must not run on a misunderstanding, such as "--help".
void requireKnownOptions(const Arguments& arguments, const Verb& verb)
{
    for (const auto& [option, value] : arguments.options) {
        const std::string_view usage = verb.usage;
        // The bracket and the closing "]" or space make the match exact: "--a" isn't found in
        // "[--at DATE]".
        if (usage.find(concat("[", option, "]")) == usage.npos && usage.find(concat("[", option, " ")) == usage.npos)
            throw UsageError(concat("unknown option ", option));
    }
}

void printUsage()
{
    for (const auto* verbs : {&readingVerbs, &changingVerbs}) {
        for (const auto& [name, verb] : *verbs)
            std::cerr << "tmutil " << name << ' ' << verb.usage << '\n';
    }
}

/// Folders are open all the way down while a tree is copied.
void allowManyOpenFiles()
{
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) == 0) {
        // A process may raise its soft limit up to the hard one without privileges. If it can't,
        // the old limit stays.
        limit.rlim_cur = limit.rlim_max;
        ::setrlimit(RLIMIT_NOFILE, &limit);
    }
}

int run(const std::vector<std::string>& words)
{
    const std::string name = words.empty() ? "" : words.front();
    const bool isReading = readingVerbs.count(name) != 0;
    if (!isReading && changingVerbs.count(name) == 0) {
        printUsage();
        return usageExitCode;
    }
    const Verb& verb = isReading ? readingVerbs.at(name) : changingVerbs.at(name);
    try {
        const Arguments arguments = parse({words.begin() + 1, words.end()});
        // Reading verbs run in spite of unknown options, except beside "--help": unless the usage
        // lists that, the check throws, and the usage is printed.
        if (!isReading || arguments.has("--help"))
            requireKnownOptions(arguments, verb);
        verb.run(arguments);
        // Buffered output may fail only when it is written, as on a full disk; flushing first lets
        // the exit code tell.
        std::cout.flush();
        return std::cout ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (const UsageError& error) {
        std::cerr << "tmutil " << name << ' ' << verb.usage << ": " << error.what() << '\n';
        return usageExitCode;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}

} // namespace
} // namespace platform::timemachine

int main(int count, char** words)
{
    platform::timemachine::allowManyOpenFiles();
    return platform::timemachine::run({words + 1, words + count});
}
