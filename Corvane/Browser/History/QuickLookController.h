#pragma once

#include "Platform/Interface/Desktop/PreviewPanel.h"
#include "Platform/Interface/Element.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One file to preview.
struct QuickLookItem {
    std::string url; // a standardized path
    std::string title;

    /// Nothing for a relative path and for a file that is missing or unreadable. Blocks.
    static std::optional<QuickLookItem> makeIfReadable(const std::string& path, std::string title);

    friend bool operator==(const QuickLookItem&, const QuickLookItem&) = default;
};

/// Stands between the views of one browser window and the shared preview panel. The window registers it with
/// `PreviewPanel::setController`. Only `show` and `toggle` ever create the panel. Main thread only.
class QuickLookController final : public platform::ui::PreviewController, public platform::ui::PreviewSource {
public:
    /// The identity of a view that supplies items.
    enum class Owner : std::uint64_t {};
    static Owner makeOwner();

    QuickLookController() = default;
    ~QuickLookController() override;
    QuickLookController(const QuickLookController&) = delete;
    QuickLookController& operator=(const QuickLookController&) = delete;

    const std::vector<QuickLookItem>& items() const { return items_; }
    std::function<void()> itemsChanged;

    /// The latest caller owns the items. The panel stays on its item as long as the first file is the same.
    void setItems(std::vector<QuickLookItem> items, Owner owner);
    /// Clears the items and hides the panel, unless another view has set items since.
    void releaseOwner(Owner owner);
    /// Clears the items whoever owns them and gives up the panel.
    void detach();

    void show(int index);
    /// These three tell whether they acted; a key press that did nothing is left to the view.
    bool toggle();
    bool step(int offset);
    bool hidePanel();

    bool acceptsPreviewPanelControl(platform::ui::PreviewPanel&) override { return true; }
    void beginPreviewPanelControl(platform::ui::PreviewPanel& panel) override;
    void endPreviewPanelControl(platform::ui::PreviewPanel& panel) override;
    int previewItemCount(platform::ui::PreviewPanel&) override { return static_cast<int>(items_.size()); }
    std::unique_ptr<platform::ui::PreviewItem> previewItem(platform::ui::PreviewPanel&, int index) override;
    bool handlePreviewKey(platform::ui::PreviewPanel&, const platform::ui::KeyPress& press) override;

private:
    /// The panel, if it is visible and under this object's control.
    platform::ui::PreviewPanel* shownPanel() const;
    void assignItems(std::vector<QuickLookItem> items);

    std::vector<QuickLookItem> items_;
    std::optional<Owner> owner_;
    bool isControlling_ = false;
    int pendingIndex_ = 0; // selected when the panel next hands over control
};

/// Space, Escape, Left and Right drive the panel while the element has the focus. The view keeps the controller's
/// owner alive.
platform::ui::Modifier quickLookKeys(QuickLookController& controller);

} // namespace corvane
