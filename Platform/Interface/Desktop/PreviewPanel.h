#pragma once

#include "Platform/Interface/Keys.h"

#include <memory>
#include <string>

namespace platform::ui {

/// A file to look at.
struct PreviewItem {
    std::string path;
    std::string title;
};

class PreviewPanel;

/// Who says what the panel shows. `PreviewPanel` asks the windows' controllers, in turn, whether they want to.
class PreviewController {
public:
    virtual ~PreviewController() = default;
    virtual bool acceptsPreviewPanelControl(PreviewPanel&) = 0;
    /// From here to `endPreviewPanelControl` the panel is this controller's: it sets itself as `source`.
    virtual void beginPreviewPanelControl(PreviewPanel&) = 0;
    virtual void endPreviewPanelControl(PreviewPanel&) = 0;
};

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

/// The one window of the process in which files are looked at without being opened. The arrow keys go from item to
/// item, Escape closes it. It doesn't take the keyboard from the window below when it appears, and stays above it.
class PreviewPanel {
public:
    static bool exists();
    /// Made on first use.
    static PreviewPanel& shared();

    /// The controller after this window in its chain, until the window goes; null takes it out.
    static void setController(Window& window, PreviewController* controller);

    bool isVisible() const;
    void orderFront();
    void orderOut();
    /// Looks for a controller again: the key window's, or the main window's while the panel is key. The former one is
    /// told first that it ends.
    void updateController();

    PreviewSource* source() const;
    void setSource(PreviewSource* source);
    /// Asks for count and items again.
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
