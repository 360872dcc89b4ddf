#pragma once

#include "Platform/Interface/Nodes/Node.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

class QWidget;

namespace platform::ui {

class PresentationNode;

/// What a scene asks of the window or picture that it is shown in.
class SceneHost {
public:
    virtual ~SceneHost() = default;
    /// `refresh` is due, on the next turn of the main loop.
    virtual void refreshSoon() {}
    virtual void repaint(Rect) {}
    /// `tick` is due after this many seconds.
    virtual void tickAfter(double) {}
    virtual void openURL(const std::string&) {}
    virtual void focusMoved() {}
    /// Opens a menu below an area of the scene, or at a point where the area is empty.
    virtual void showMenu(const MenuItems&, Rect) {}
    virtual void setTitle(const std::string&) {}
    /// The parent of native Qt fields; null in a picture.
    virtual QWidget* widget() { return nullptr; }
};

/// A tree of nodes with its root element: keeps it up to date, lays it out, draws it and hands events to it.
class Scene {
public:
    explicit Scene(SceneHost* host = nullptr) : host_(host) {}
    ~Scene();
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;

    void show(Element root);
    void setEnvironment(Environment environment);
    const Environment& environment() const { return *environment_; }
    void offer(const Proposal& proposal);

    /// Brings the tree up to date: bodies, layout, and what elements do on appearing.
    void refresh();
    Size size();
    Size idealSize(const Proposal& proposal = {});
    void paint(QPainter& painter, Rect exposed);
    Node* root() const { return root_.get(); }
    /// The root and its overlays, the frontmost last. Only the frontmost layer takes input and is spoken.
    std::vector<Node*> layers() const;
    Node* frontLayer() const;
    SceneHost* host() const { return host_; }

    // Input, in the scene's coordinates
    void pointerMoved(Point position);
    void pointerLeft();
    bool pointerDown(Point position, int clicks);
    void pointerUp(Point position);
    bool scroll(Point position, Point by);
    std::string tooltip(Point position);
    Node::Pointer pointer(Point position);
    bool keyDown(const KeyPress& press);
    MenuItems contextMenu(Point position);
    /// The menu of the menu key, and where its element is.
    std::pair<MenuItems, Rect> focusMenu();

    Node* focus() const { return focus_; }
    void setFocus(Node* node);
    void moveFocus(bool forward);
    /// To the first field or list, as when a window opens.
    void focusFirst();

    /// For nodes
    void needsBody(Node& node, std::function<void()> build);
    void layoutChanged();
    /// Only this node's children are to be placed anew.
    void rearrange(Node& node);
    void damage(Rect rect);
    void forget(Node& node);
    /// Its `followPlace` is called after each refresh.
    void followPlaceOf(Node& node) { followers_.push_back(&node); }
    void present(PresentationNode& card);
    void withdraw(PresentationNode& card);
    /// Runs after the tree is up to date.
    void afterRefresh(std::function<void()> action);
    /// Calls `step` at each tick until it returns false. An `interval` of 0 means every frame.
    void animate(Node& node, double interval, std::function<bool(double now)> step);
    void tick(double now);
    double now() const;

private:
    struct Build {
        Node* node;
        std::function<void()> run;
    };
    struct Animation {
        Node* node;
        double interval;
        double due;
        std::function<bool(double)> step;
    };

    void requestRefresh();
    bool isSettled() const;
    void buildBodies();
    void layOut();
    void runActions();
    std::vector<Node*> pathTo(Point position);
    void setHovered(std::vector<Node*> path);
    void scheduleTick();

    SceneHost* host_;
    std::unique_ptr<Node> root_;
    Element element_;
    EnvironmentPointer environment_ = std::make_shared<Environment>();
    Proposal offered_;
    bool needsLayout_ = true;
    bool isRefreshRequested_ = false;
    bool isRefreshing_ = false;
    std::vector<Build> builds_;
    std::vector<Node*> rearranged_;
    std::vector<std::function<void()>> actions_;
    std::vector<Animation> animations_;
    std::vector<PresentationNode*> presented_;
    std::vector<Node*> followers_;
    std::vector<Node*> hovered_;
    Node* pressed_ = nullptr;
    Node* focus_ = nullptr;
    Node* focusHeir_ = nullptr;  // the nearest remaining ancestor of a focused node that was removed
    Node* focusBelow_ = nullptr; // regains the focus when the last sheet closes
    std::optional<Point> pointer_;
};

} // namespace platform::ui
