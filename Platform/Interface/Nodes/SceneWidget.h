#pragma once

#include "Platform/Interface/Nodes/Scene.h"

#include <QTimer>
#include <QWidget>

#include <functional>

namespace platform::ui {

/// A scene as a Qt widget: window, popover or panel.
class SceneWidget : public QWidget, public SceneHost {
public:
    explicit SceneWidget(QWidget* parent = nullptr, Qt::WindowFlags flags = {});
    ~SceneWidget() override;

    Scene& scene() { return scene_; }
    /// Sets the environment that all windows share, with this widget's scale.
    virtual void useEnvironment(Environment environment);
    /// The widget keeps the size that its content wants.
    void setFollowsContent(bool follows) { followsContent_ = follows; }
    /// Keys that nothing in the scene took.
    std::function<bool(const KeyPress&)> otherKey;
    std::function<void(const std::string&)> titleChanged;

    /// Brings the scene, and the size of a widget that follows its content, up to date now.
    void refresh();

    void refreshSoon() override;
    void repaint(Rect rect) override;
    void tickAfter(double seconds) override;
    void openURL(const std::string& url) override;
    void showMenu(const MenuItems& items, Rect area) override;
    void setTitle(const std::string& title) override;
    void focusMoved() override;
    QWidget* widget() override { return this; }

protected:
    bool event(QEvent* event) override;
    virtual void paintBackground(QPainter& painter, const QRect& exposed);
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    void press(QMouseEvent* event, int clicks);
    /// False where there is none.
    bool showContextMenu(Point position);
    /// The context menu of the element that has the focus.
    void showFocusMenu();

    QTimer refreshTimer_;
    QTimer tickTimer_;
    bool followsContent_ = false;
    Environment shared_;
    Scene scene_{this};
};

KeyPress keyPressOf(const QKeyEvent& event);

} // namespace platform::ui
