#include "Corvane/Browser/Compare/ComparisonView.h"

#include "Corvane/Browser/Changes/FilePreview.h"
#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Compare/DiffView.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

bool isInHistory(const ComparisonView& view) { return view.layout == VersionPreview::Layout::history; }

/// `index`: the file's place among the Quick Look items.
Element comparedTile(const ComparisonView& view, const ComparedFile& file, bool isFolder, int index)
{
    return FilePreview{file.url, isFolder, true, file.caption, [&view, index] { view.model->quickLook.show(index); }} |
           (isInHistory(view) ? frame({.maxWidth = 240}) : fillWidth());
}

Element leftAlone(const ComparisonView& view)
{
    return comparedTile(view, view.left, false, 0) | frame({.height = isInHistory(view) ? 218 : 188});
}

Elements sameText(const ComparisonView& view, const LineDiff& diff)
{
    const std::string& left = view.left.inSentence;
    const std::string& right = view.right->inSentence;
    const std::string message =
        diff.isIdentical()
            // tr: Under No difference. First %@: a backup's name, “Today, 14:10”; second: the other side, “this Mac
            // now” or another backup's name.
            ? UILanguage::localized({"%@ holds the same text as %@.", left, right})
            // tr: Under No difference. First %@: a backup's name, “Today, 14:10”; second: the other side, “this Mac
            // now” or another backup's name.
            : UILanguage::localized({"%@ and %@: only the line break at the end differs.", left, right});
    // tr: Title of a note where two versions hold the same text.
    return {NoteBox{UILanguage::localized("No difference"), message}, leftAlone(view)};
}

Elements differentText(const ComparisonView& view, const std::shared_ptr<const LineDiff>& diff)
{
    return {
        when(diff->isConvertedPropertyList,
            // tr: Note above a line diff.
            [] { return footnote(UILanguage::localized("Binary property list, shown as XML.")); }),
        DiffView{diff, view.left.caption, view.right->caption, isInHistory(view) ? 4000u : 400u, view.layout},
    };
}

Element comparisonNote(const TextComparison& comparison)
{
    if (comparison.kind == TextComparison::Kind::tooLarge)
        // tr: Note above two versions shown side by side.
        return footnote(UILanguage::localized("Too large to compare line by line."));
    if (comparison.kind == TextComparison::Kind::tooManyChanges)
        // tr: Note above two versions shown side by side.
        return footnote(UILanguage::localized("Too many changes to show line by line."));
    return {};
}

Elements comparisonParts(const ComparisonView& view, const std::shared_ptr<const TextComparison>& comparison)
{
    if (comparison && comparison->diff) {
        const LineDiff& diff = *comparison->diff;
        return diff.isIdentical() || diff.onlyFinalNewlineDiffers ? sameText(view, diff)
                                                                  : differentText(view, {comparison, &diff});
    }
    return {
        when(comparison, comparisonNote),
        HStack({.alignment = Vertical::top, .spacing = isInHistory(view) ? 16. : 8.},
            {comparedTile(view, view.left, false, 0), comparedTile(view, *view.right, view.isFolder, 1)}) |
            frame({.height = isInHistory(view) ? 218 : 168}),
    };
}

} // namespace

Element ComparisonView::body() const
{
    if (!right)
        return leftAlone(*this);

    // The files are compared anew whenever the window becomes key. The last result stays on show meanwhile, so that
    // the diff neither flickers nor loses its scroll position.
    struct Result {
        ComparisonKey key;
        std::shared_ptr<const TextComparison> comparison;
    };
    Result& last = **state([] { return std::make_shared<Result>(); });
    const ComparisonKey key{left.url, right->url, model->comparisons.macGeneration()};
    const std::shared_ptr<const TextComparison> current = model->comparisons.comparison(key);
    if (current || last.key.older != key.older || last.key.newer != key.newer)
        last = {key, current};

    return VStack({.alignment = Horizontal::leading, .spacing = 10}, comparisonParts(*this, last.comparison)) |
           onChange(
               key, [this](const ComparisonKey& wanted) { model->comparisons.compare(wanted); }, First::included) |
           identity(key.older);
}

} // namespace corvane
