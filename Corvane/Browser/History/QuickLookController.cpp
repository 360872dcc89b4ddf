/*
 * Feeds the shared preview panel with the items of the view that set them last. `show` makes the
 * panel look for its controller, and the handover arrives in `beginPreviewPanelControl`, where
 * this object becomes the source from which the panel pulls items by index. `isControlling_`
 * records that handover, and stepping and hiding act only while it holds and the panel is visible.
 */
#include "Corvane/Browser/History/QuickLookController.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Events.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

namespace corvane {

using platform::ui::Key;
using platform::ui::KeyPress;
using platform::ui::PreviewItem;
using platform::ui::PreviewPanel;

std::optional<QuickLookItem> QuickLookItem::makeIfReadable(const std::string& path, std::string title)
{
    if (!path.starts_with('/') || ::access(path.c_str(), R_OK) != 0)
        return std::nullopt;
    return QuickLookItem{platform::paths::standardized(path), std::move(title)};
}

QuickLookController::Owner QuickLookController::makeOwner()
{
    static std::uint64_t made = 0;
    return Owner{++made};
}

QuickLookController::~QuickLookController()
{
    // Dropped first, because `detach` clears the items and would otherwise call into an owner that
    // is being destroyed.
    itemsChanged = nullptr;
    detach();
}

PreviewPanel* QuickLookController::shownPanel() const
{
    // `exists` is asked first, since `shared` would create the panel.
    const bool isShown = isControlling_ && PreviewPanel::exists() && PreviewPanel::shared().isVisible();
    return isShown ? &PreviewPanel::shared() : nullptr;
}

void QuickLookController::assignItems(std::vector<QuickLookItem> items)
{
    if (items == items_)
        return;
    items_ = std::move(items);
    if (itemsChanged)
        itemsChanged();
}

void QuickLookController::setItems(std::vector<QuickLookItem> items, Owner owner)
{
    // Taken over even when the items are equal, so that a late `releaseOwner` of the previous view
    // doesn't clear them.
    owner_ = owner;
    if (items == items_)
        return;
    // Has to be worked out before `assignItems` replaces the old list. Only the path counts, so a
    // new title keeps the index.
    const bool keepsFirst = !items.empty() && !items_.empty() && items.front().url == items_.front().url;
    assignItems(std::move(items));
    // The panel keeps an index within the items, and setting it reloads them.
    if (PreviewPanel* const panel = shownPanel())
        panel->setCurrentIndex(keepsFirst ? panel->currentIndex() : 0);
}

void QuickLookController::releaseOwner(Owner owner)
{
    if (owner_ != owner)
        return;
    owner_.reset();
    assignItems({});
    hidePanel();
}

void QuickLookController::detach()
{
    assignItems({});
    owner_.reset();
    // The panel is shared: when another window's controller is its source, it stays as it is.
    if (PreviewPanel::exists() && PreviewPanel::shared().source() == this) {
        PreviewPanel::shared().orderOut();
        PreviewPanel::shared().setSource(nullptr);
    }
    isControlling_ = false;
}

void QuickLookController::show(int index)
{
    if (items_.empty())
        return;
    PreviewPanel& panel = PreviewPanel::shared();
    // An index past the end selects the last item: with 3 items, 5 becomes 2.
    const int target = std::min(index, previewItemCount(panel) - 1);
    // Read by `beginPreviewPanelControl` if the update hands over control. If this object already
    // had control, the call below sets the index instead.
    pendingIndex_ = target;
    panel.updateController();
    if (isControlling_)
        panel.setCurrentIndex(target);
    if (!panel.isVisible())
        panel.orderFront();
    // An index that no handover used must not select an item in a later one.
    pendingIndex_ = 0;
}

bool QuickLookController::toggle()
{
    if (hidePanel())
        return true;
    show(0);
    // Without items `show` did nothing, so the key press is left to the view.
    return !items_.empty();
}

bool QuickLookController::step(int offset)
{
    PreviewPanel* const panel = shownPanel();
    if (!panel || items_.size() < 2)
        return false;
    panel->setCurrentIndex(panel->currentIndex() + offset);
    return true;
}

bool QuickLookController::hidePanel()
{
    PreviewPanel* const panel = shownPanel();
    if (panel)
        panel->orderOut();
    return panel != nullptr;
}

void QuickLookController::beginPreviewPanelControl(PreviewPanel& panel)
{
    isControlling_ = true;
    panel.setSource(this);
    panel.setCurrentIndex(std::exchange(pendingIndex_, 0));
}

void QuickLookController::endPreviewPanelControl(PreviewPanel& panel)
{
    isControlling_ = false;
    panel.setSource(nullptr);
}

std::unique_ptr<PreviewItem> QuickLookController::previewItem(PreviewPanel& panel, int index)
{
    if (index < 0 || index >= previewItemCount(panel))
        return nullptr;
    const QuickLookItem& item = items_[static_cast<std::size_t>(index)];
    return std::make_unique<PreviewItem>(PreviewItem{item.url, item.title});
}

bool QuickLookController::handlePreviewKey(PreviewPanel&, const KeyPress& press)
{
    // Handles Space while the panel gets the keys; `quickLookKeys` does so while the view has the
    // focus.
    if (press.key != Key::space)
        return false;
    hidePanel();
    return true;
}

platform::ui::Modifier quickLookKeys(QuickLookController& controller)
{
    return platform::ui::onKey([&controller](const KeyPress& press) {
        if (press == KeyPress{Key::space})
            return controller.toggle();
        if (press == KeyPress{Key::escape})
            return controller.hidePanel();
        if (press == KeyPress{Key::left})
            return controller.step(-1);
        // `step` refuses while the panel is hidden or has fewer than two items, so the arrow keys
        // then stay with the view.
        return press == KeyPress{Key::right} && controller.step(+1);
    });
}

} // namespace corvane
