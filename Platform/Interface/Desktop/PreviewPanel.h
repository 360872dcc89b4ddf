#pragma once

#include "Platform/Interface/Keys.h"

#include <memory>
#include <string>

namespace platform::ui {

/// A file to preview.
struct PreviewItem {
    std::string path;
    std::string title;
};

class PreviewPanel;

/// A text file as the panel shows it: its beginning, and that of very long lines. Empty for every other file.
std::string previewText(const std::string& path);

/// Decides what the panel shows while its window has the keyboard focus; see `PreviewPanel::setController`.
class PreviewController {
public:
    virtual ~PreviewController() = default;
    virtual bool acceptsPreviewPanelControl(PreviewPanel&) = 0;
    /// The controller owns the panel from now until `endPreviewPanelControl`, and should set the panel's source.
    virtual void beginPreviewPanelControl(PreviewPanel&) = 0;
    virtual void endPreviewPanelControl(PreviewPanel&) = 0;
};

/// Supplies the items that the panel shows.
class PreviewSource {
public:
    virtual ~PreviewSource() = default;
    virtual int previewItemCount(PreviewPanel&) = 0;
    /// Null for an index outside of the items.
    virtual std::unique_ptr<PreviewItem> previewItem(PreviewPanel&, int index) = 0;
    /// A key press in the panel; false leaves it to the panel.
    virtual bool handlePreviewKey(PreviewPanel&, const KeyPress& press) = 0;
};

class Window;

/// The process's one Quick Look panel, which shows files without opening them in another program. The arrow keys go
/// from item to item, and Escape closes it. It stays above its window and doesn't take the keyboard focus when it
/// appears.
class PreviewPanel {
public:
    static bool exists();
    /// Made on first use.
    static PreviewPanel& shared();

    /// Sets the window's controller, which must stay alive until it is replaced or the window is destroyed. Null
    /// removes it.
    static void setController(Window& window, PreviewController* controller);

    bool isVisible() const;
    void orderFront();
    void orderOut();
    /// Hands the panel to the controller of the window that has, or last had, the keyboard focus. The former
    /// controller's `endPreviewPanelControl` is called first.
    void updateController();

    PreviewSource* source() const;
    void setSource(PreviewSource* source);
    /// Asks the source for the count and the items again.
    void reloadData();
    int currentIndex() const; // 0 where there are none
    void setCurrentIndex(int index);

private:
    PreviewPanel();
    ~PreviewPanel();
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
