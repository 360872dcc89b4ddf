/*
 * Builds the view of one version beside its counterpart and ties the reads and the Quick Look
 * panel to its time on screen. Each run of the body derives both sides from the observed read
 * states, so placeholders stand there until the left copy is ready and the comparison then takes
 * their place. Changed keys are claimed and checked in the version reads, while changed items go
 * to the Quick Look controller under this view's owner token. A background task finds unreadable
 * files, which narrows those items. Disappearing gives up both claims.
 */
#include "Corvane/Browser/Compare/VersionPreview.h"

#include "Corvane/Browser/Changes/FilePreview.h"
#include "Corvane/Browser/Compare/ComparisonView.h"
#include "Corvane/Browser/Compare/PreviewSides.h"
#include "Corvane/Browser/Compare/VersionStatus.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>
#include <set>
#include <utility>

namespace corvane {

using namespace platform::ui;

namespace {

using QuickLookItems = std::vector<QuickLookItem>;

/// What one preview holds in its model while it is shown: its keys on screen and its Quick Look items.
struct PreviewClaims {
    QuickLookController::Owner owner = QuickLookController::makeOwner();
    // Exactly the keys last counted with `setOnScreen`; they have to be counted down again once,
    // or a read would be cancelled too early or kept too long.
    std::vector<VersionKey> keys = {};
};

/// The new keys are counted before the old ones are dropped, so that the read of a key in both goes on.
void claimKeys(const VersionPreview& preview, PreviewClaims& claims, const std::vector<VersionKey>& keys)
{
    VersionReads& reads = preview.model->versionReads;
    reads.setOnScreen(keys, true);
    // The exchange stores the new keys and hands back the old ones. Going from {A, B} to {B, C}, B
    // counts 1, 2, 1 and its read goes on, while A falls to 0.
    reads.setOnScreen(std::exchange(claims.keys, keys), false);
    for (const VersionKey& key : keys)
        reads.checkVersion(key, readRequest(preview, key));
}

// Takes its arguments by value, because the coroutine goes on after the caller's variables are
// gone.
platform::Task<> findUnreadable(QuickLookItems items, State<std::set<std::string>> unreadable)
{
    if (items.empty())
        co_return;
    const auto test = [items] {
        std::set<std::string> urls;
        for (const QuickLookItem& item : items) {
            if (!QuickLookItem::makeIfReadable(item.url, item.title))
                urls.insert(item.url);
        }
        return urls;
    };
    // Replaces the whole set, so a file that has become readable again loses its mark.
    unreadable = co_await BlockingWork::run("Quick Look items", platform::Quality::userInitiated, test);
}

/// The right file is never shown without the left one.
QuickLookItems readableItems(QuickLookItems items, const std::set<std::string>& unreadable)
{
    // Cuts from the first unreadable item to the end: of [left, right], an unreadable left leaves
    // nothing and an unreadable right leaves [left].
    items.erase(std::ranges::find_if(items, [&](const QuickLookItem& item) { return unreadable.contains(item.url); }),
        items.end());
    return items;
}

Element waitingPreview(const VersionPreview& preview, const PreviewSides& sides)
{
    // A last copy is compared with nothing, so even a file that is at the path now gets no tile.
    const bool isLastCopy = preview.subject && preview.subject->kind == VersionPreview::Subject::Kind::lastCopy;
    const bool showsMac = sides.hasMacFile && !isLastCopy;
    if (preview.layout == VersionPreview::Layout::inspector)
        return FilePreview{preview.path, preview.isFolder, showsMac} | frame({.height = 170}) | fillWidth();

    const auto tile = [&](bool exists, std::optional<std::string> caption) {
        return FilePreview{preview.path, preview.isFolder, exists, std::move(caption)} |
               frame({.height = 200, .maxWidth = 240});
    };
    // The left tile is drawn as not existing, since no copy is ready to show.
    return HStack({.alignment = Vertical::top, .spacing = 16},
        {
            tile(false, preview.subject ? std::optional(sides.leftName) : std::nullopt),
            when(showsMac, [&] { return tile(true, HistoryTexts::thisMac()); }),
        });
}

// Needs a subject, which it dereferences unchecked.
Element versionStatus(const VersionPreview& preview, const VersionKey& key, std::optional<VersionKey> alsoRead)
{
    return VersionStatus{preview.model, key, readRequest(preview, key), std::move(alsoRead),
        preview.subject->kind == VersionPreview::Subject::Kind::lastCopy,
        preview.layout == VersionPreview::Layout::history ? ControlSize::large : ControlSize::regular};
}

// Opens at index 0, the left file, because the items come left first.
Element quickLookButton(const VersionPreview& preview, const QuickLookItems& items)
{
    const std::string help =
        // tr: Help of the Quick Look button under a version.
        items.size() < 2
            ? UILanguage::localized("Show this version in Quick Look")
            // tr: Help of the Quick Look button under two versions.
            : UILanguage::localized("Show both versions in Quick Look; the arrow keys switch between them");
    // tr: Button under a version that opens it in the preview panel.
    return Button(Label(UILanguage::localized("Quick Look"), "eye"), [&preview] { preview.model->quickLook.show(0); }) |
           controlSize(ControlSize::small) | disabled(items.empty()) | tooltip(help);
}

Elements previewParts(const VersionPreview& preview, const PreviewSides& sides, const QuickLookItems& items)
{
    // Without a left copy there may be no subject either, so `keys.front()` is read only inside
    // the `when` that tests for one.
    if (!sides.left)
        return {
            waitingPreview(preview, sides),
            when(preview.subject, [&] { return versionStatus(preview, sides.keys.front(), sides.newerClick); }),
        };
    // Below the comparison comes the status of an awaited newer version, else the offer to read it
    // on a click, else nothing.
    return {
        ComparisonView{preview.model, *sides.left, sides.right, preview.isFolder, preview.layout},
        quickLookButton(preview, items),
        sides.awaited ? versionStatus(preview, *sides.awaited, std::nullopt)
                      : when(sides.newerClick,
                            [&](const VersionKey& key) {
                                return NewerVersionOffer{preview.model, key};
                            }),
    };
}

} // namespace

Element VersionPreview::body() const
{
    // Shared by the closures below and kept across runs of the body, so that `leave` releases what
    // the others claimed.
    const std::shared_ptr<PreviewClaims> claims = state([] { return std::make_shared<PreviewClaims>(); });
    const PreviewSides sides(*this, model->versionReads, model->text());

    // Files count as readable until a test off the main thread says otherwise.
    const auto unreadable = state(std::set<std::string>());
    const QuickLookItems candidates = sides.quickLookItems();
    // The panel gets the filtered list, but the test runs on the candidates. Were the task keyed
    // by the filtered list, its own result would restart it.
    const QuickLookItems items = readableItems(candidates, unreadable);

    const auto showKeys = [this, claims](const std::vector<VersionKey>& keys) { claimKeys(*this, *claims, keys); };
    const auto showItems = [this, claims](
                               const QuickLookItems& shown) { model->quickLook.setItems(shown, claims->owner); };
    const auto leave = [this, claims] {
        claimKeys(*this, *claims, {});
        model->quickLook.releaseOwner(claims->owner);
    };
    // The handlers also run on first appearance, or the initial keys would never be claimed. The
    // generation number in the task's key repeats the test even where the candidates stay equal.
    return VStack({.alignment = Horizontal::leading, .spacing = 10}, previewParts(*this, sides, items)) |
           onChange(sides.keys, showKeys, First::included) | onChange(items, showItems, First::included) |
           onDisappear(leave) |
           task(std::pair(candidates, model->comparisons.macGeneration()),
               [candidates, unreadable] { return findUnreadable(candidates, unreadable); });
}

} // namespace corvane
