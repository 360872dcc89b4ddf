/*
 * Decides whether two files can be compared line by line and, if so, builds the diff. The files'
 * bytes are read first and then compared as data, which is offered to the property list conversion
 * before anything else; converted texts go through the same comparison again. An exceeded limit
 * ends the work with an outcome instead of a diff, and the line diff itself comes last.
 */
#include "Sources/Versions/TextComparison.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Types/TextFiles.h"
#include "Sources/Versions/PropertyListTexts.h"

#include <cerrno>

namespace corvane {
namespace {

using ComparisonKind = TextComparison::Kind;

bool looksLikeText(const std::string& file)
{
    return platform::mayHoldText(platform::lowercased(platform::paths::extension(file)));
}

struct Text {
    LineDiff::Lines lines;
    bool endsWithNewline = false;
};

/// Nothing where the bytes are not text.
std::optional<Text> textOf(const std::string& data)
{
    // A NUL byte is valid UTF-8, so it needs a test of its own.
    if (data.find('\0') != std::string::npos || !platform::isValidUTF8(data))
        return std::nullopt;
    Text text;
    if (data.empty())
        return text;
    text.lines = platform::split(data, '\n');
    text.endsWithNewline = data.back() == '\n';
    // "a\nb\n" splits into "a", "b" and an empty piece that is no line; the flag keeps the fact
    // that a newline was there.
    if (text.endsWithNewline)
        text.lines.pop_back();
    return text;
}

/// A file's bytes, or why they can't be compared.
struct Reading {
    std::string data;
    std::optional<ComparisonKind> problem;
};

Reading read(const std::string& file, std::size_t maxBytes)
{
    try {
        return {platform::files::read(file, maxBytes), std::nullopt};
    } catch (const platform::SystemError& error) {
        return {"", error.number() == EFBIG ? ComparisonKind::tooLarge : ComparisonKind::notText};
    }
}

} // namespace

TextComparison TextComparison::compare(const std::string& oldFile, const std::string& newFile, const Limits& limits)
{
    // One promising extension is enough, and neither file has been opened yet.
    if (!looksLikeText(newFile) && !looksLikeText(oldFile))
        return {ComparisonKind::notText, std::nullopt};
    const Reading oldReading = read(oldFile, limits.maxBytes);
    const Reading newReading = read(newFile, limits.maxBytes);
    // The order ranks the problems: with one file too large and the other unreadable, the answer
    // is `notText`.
    for (const ComparisonKind problem : {ComparisonKind::notText, ComparisonKind::tooLarge}) {
        if (oldReading.problem == problem || newReading.problem == problem)
            return {problem, std::nullopt};
    }
    return compareData(oldReading.data, newReading.data, limits);
}

TextComparison TextComparison::compareData(const std::string& oldData, const std::string& newData, const Limits& limits)
{
    if (oldData.size() > limits.maxBytes || newData.size() > limits.maxBytes)
        return {ComparisonKind::tooLarge, std::nullopt};

    const PropertyListTexts texts = PropertyListTexts::convert(oldData, newData, limits.maxBytes);
    if (texts.outcome == PropertyListTexts::Outcome::tooLarge)
        return {ComparisonKind::tooLarge, std::nullopt};
    if (texts.outcome == PropertyListTexts::Outcome::converted) {
        // The converted texts have to pass the size and line limits too. This relies on `convert`
        // not converting its own output again, or the calls would not end.
        TextComparison comparison = compareData(texts.oldText, texts.newText, limits);
        if (comparison.diff)
            comparison.diff->isConvertedPropertyList = true;
        return comparison;
    }

    const std::optional<Text> oldText = textOf(oldData);
    const std::optional<Text> newText = textOf(newData);
    if (!oldText || !newText)
        return {ComparisonKind::notText, std::nullopt};
    if (oldText->lines.size() > limits.maxLines || newText->lines.size() > limits.maxLines)
        return {ComparisonKind::tooLarge, std::nullopt};
    std::optional<LineDiff> diff = LineDiff::build(oldText->lines, newText->lines, limits.context, limits.maxEdits);
    if (!diff)
        return {ComparisonKind::tooManyChanges, std::nullopt};
    // "a\n" and "a" give equal lines and thus no hunks; without the flag they would pass for
    // identical.
    diff->onlyFinalNewlineDiffers = diff->hunks.empty() && oldText->endsWithNewline != newText->endsWithNewline;
    return {ComparisonKind::diff, std::move(diff)};
}

} // namespace corvane
