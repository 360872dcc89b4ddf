/*
 * Keeps a tree of nodes and the cards presented over it up to date, and passes the host's
 * painting, pointer, key and clock events on to them. Changes are only noted at first: bodies to
 * build, layout, nodes to rearrange, actions. One refresh is asked of the host, and it works
 * through them in rounds until nothing is left. Questions about size and painting refresh first,
 * so they see the current state. Nodes are held here as plain pointers, so a node must be
 * forgotten before it goes.
 */
#include "Platform/Interface/Nodes/Scene.h"

#include "Platform/Foundation/Time.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Presentation.h"

#include <algorithm>
#include <cmath>

namespace platform::ui {
namespace {

struct Root {
    Element content;
};

// A fixed top node, so that new content reaches the existing tree as an update and the tree need
// not be made anew.
class RootNode final : public NodeWith<RootNode, WrapperNode, Root> {
protected:
    void update(const Recipe*) override { show(values().content); }
};

// Searches depth first, a node before its children, and leaves out concealed branches entirely.
Node* firstFocus(Node& node)
{
    if (node.isConcealed())
        return nullptr;
    if (node.takesFocus() && node.wantsFirstFocus())
        return &node;
    for (Node* child : node.children())
        if (Node* found = firstFocus(*child))
            return found;
    return nullptr;
}

} // namespace

Scene::~Scene()
{
    // The nodes go while the scene's lists and host are still there. Waiting actions then run once
    // with neither root nor host, so an action must cope with both being gone; what it queues in
    // turn is not run.
    root_.reset();
    host_ = nullptr;
    runActions();
}

void Scene::show(Element root)
{
    element_ = std::move(root);
    if (!root_) {
        root_ = std::make_unique<RootNode>();
        root_->attach(nullptr, *this, 0);
    }
    root_->receive(makeElement<RootNode>({element_}).recipe(), environment_);
    requestRefresh();
}

// The root receives its own recipe again, which carries the new environment into the tree. Before
// there is a root it is only stored, and show hands it over.
void Scene::setEnvironment(Environment environment)
{
    environment_ = std::make_shared<Environment>(std::move(environment));
    if (root_) {
        root_->receive(root_->recipe(), environment_);
        damage({0, 0, infinity, infinity});
        requestRefresh();
    }
}

void Scene::offer(const Proposal& proposal)
{
    if (offered_ == proposal)
        return;
    offered_ = proposal;
    layoutChanged();
}

void Scene::refresh()
{
    // A call from within building or layout does nothing; the refresh already under way goes on
    // with the work.
    if (isRefreshing_ || !root_)
        return;
    isRefreshRequested_ = false;
    constexpr int mostRounds = 20; // elements that answer their own size with another one would never settle
    for (int round = 0; round < mostRounds; ++round) {
        // Followers may ask for more work, such as the rows that have come into sight.
        if (isSettled() || round == mostRounds - 1) {
            // Goes through a copy, since following may change the list. Whether all is settled is
            // asked again afterwards, because followers can add work.
            for (Node* node : std::vector<Node*>(followers_))
                node->followPlace();
        }
        if (isSettled())
            break;
        // While this is set, requests do not reach the host, as this loop will see the new work
        // anyway. Actions run after it is cleared, so they may refresh or ask for it themselves.
        isRefreshing_ = true;
        buildBodies();
        layOut();
        isRefreshing_ = false;
        runActions();
    }
    // When a page replaces the one that had the focus, its first list or field takes over, also if that loads later.
    if (focusHeir_ && presented_.empty()) {
        if (Node* const successor = firstFocus(*focusHeir_))
            setFocus(successor);
    }
    // Work left after the last round goes to a later refresh, so the host gets control in between.
    if (!isSettled())
        requestRefresh();
    // Layout may have moved other nodes under a pointer that stands still. During a press the
    // hovered nodes stay as they are.
    if (pointer_ && !pressed_)
        setHovered(pathTo(*pointer_));
}

bool Scene::isSettled() const { return builds_.empty() && !needsLayout_ && rearranged_.empty() && actions_.empty(); }

void Scene::layOut()
{
    // Cleared before placing, so that a change reported during layout is kept for the next round.
    if (std::exchange(needsLayout_, false)) {
        root_->place({0, 0}, offered_);
        for (PresentationNode* card : presented_) {
            constexpr double margin = 24;
            const Size room = root_->frame().size();
            const Proposal offered{room.width - 2 * margin, room.height - 2 * margin};
            const Size size = card->measure(offered).size;
            // Centred across, but above the middle: in a room of 800 by 600, a card of 400 by 300
            // lands at 200, 120. A card that is too high starts at the top.
            card->place({std::round((room.width - size.width) / 2),
                            std::round(std::max(0.0, (room.height - size.height) * 0.4))},
                offered);
        }
    }
    while (!rearranged_.empty()) {
        Node* const node = rearranged_.back();
        // Taken off before the call, because rearranging may add nodes to this list, the same one
        // included.
        rearranged_.pop_back();
        node->rearrange();
    }
}

void Scene::buildBodies()
{
    while (!builds_.empty()) {
        // Parents first: they may replace or drop the others.
        const auto first = std::min_element(builds_.begin(), builds_.end(),
            [](const Build& a, const Build& b) { return a.node->depth() < b.node->depth(); });
        // The work is moved out and its entry erased before it runs, as building can add or forget
        // nodes and so invalidate the iterator.
        const auto run = std::move(first->run);
        builds_.erase(first);
        run();
    }
}

void Scene::runActions()
{
    // The list is emptied first, so actions queued by these wait for the next round and do not
    // disturb the loop.
    for (const auto& action : std::exchange(actions_, {}))
        action();
}

Size Scene::size()
{
    refresh();
    return root_ ? root_->frame().size() : Size();
}

Size Scene::idealSize(const Proposal& proposal)
{
    refresh();
    return root_ ? root_->measure(proposal).size : Size();
}

void Scene::paint(QPainter& painter, Rect exposed)
{
    refresh();
    if (!root_)
        return;
    Painting painting{painter, exposed, environment_->scale};
    root_->paint(painting, {});
    for (PresentationNode* card : presented_) {
        constexpr Color dimming{{0, 0, 0, 0.14}, {0, 0, 0, 0.4}};
        // Each card dims all that lies below it, so with two cards the lower one is dimmed as
        // well.
        fillRect(painting, exposed, dimming.in(environment_->colorScheme));
        card->paint(painting, card->frame().origin());
    }
}

std::vector<Node*> Scene::layers() const
{
    std::vector<Node*> layers;
    if (root_)
        layers.push_back(root_.get());
    layers.insert(layers.end(), presented_.begin(), presented_.end());
    return layers;
}

Node* Scene::frontLayer() const { return presented_.empty() ? root_.get() : presented_.back(); }

void Scene::focusFirst()
{
    if (Node* const layer = frontLayer())
        setFocus(firstFocus(*layer));
}

void Scene::present(PresentationNode& card)
{
    // Only the first card notes the focus below. A second one would otherwise overwrite it with a
    // node of the first card.
    if (presented_.empty())
        focusBelow_ = focus_;
    presented_.push_back(&card);
    setFocus(nullptr);
    // The card's content may not be built yet, so its first focus is looked for after the refresh,
    // and only if the card is still in front and nothing else has taken the focus.
    afterRefresh([this, &card] {
        if (!presented_.empty() && presented_.back() == &card && !focus_)
            focusFirst();
    });
    damage({0, 0, infinity, infinity});
    layoutChanged();
}

void Scene::withdraw(PresentationNode& card)
{
    std::erase(presented_, &card);
    // Once the last card has gone, the focus returns to where it was. If that node has been
    // forgotten meanwhile, the pointer is null and nothing gets the focus.
    if (presented_.empty())
        afterRefresh([this] {
            if (!focus_ && presented_.empty())
                setFocus(focusBelow_);
        });
    damage({0, 0, infinity, infinity});
    requestRefresh();
}

// The nodes under the position, innermost first. Only the front layer is searched and the path
// ends with the card, so what lies below a card gets no pointer events.
std::vector<Node*> Scene::pathTo(Point position)
{
    std::vector<Node*> path;
    Node* const layer = frontLayer();
    for (Node* node = layer ? layer->hit(position - layer->frame().origin()) : nullptr; node; node = node->parent()) {
        path.push_back(node);
        if (node->isPresentation())
            break;
    }
    return path;
}

// Only the difference is told: nodes that were left first, then those newly entered. A node in
// both paths hears nothing.
void Scene::setHovered(std::vector<Node*> path)
{
    const auto former = std::exchange(hovered_, path);
    for (Node* node : former)
        if (std::find(path.begin(), path.end(), node) == path.end())
            node->pointerOver(false);
    for (Node* node : path)
        if (std::find(former.begin(), former.end(), node) == former.end())
            node->pointerOver(true);
}

void Scene::pointerMoved(Point position)
{
    pointer_ = position;
    // The pressed node gets the moves until the release, even from outside its frame; the last
    // value tells it whether the pointer is inside.
    if (pressed_) {
        const Rect frame = pressed_->frameInScene();
        pressed_->pointerMoved({position - frame.origin(), 1, frame.contains(position)});
    } else {
        setHovered(pathTo(position));
    }
}

void Scene::pointerLeft()
{
    pointer_.reset();
    if (!pressed_)
        setHovered({});
}

bool Scene::pointerDown(Point position, int clicks)
{
    pointer_ = position;
    // From the innermost node outwards, the first to accept the press keeps it until the release.
    for (Node* node : pathTo(position)) {
        if (node->pointerDown({position - node->frameInScene().origin(), clicks, true})) {
            pressed_ = node;
            return true;
        }
    }
    return false;
}

void Scene::pointerUp(Point position)
{
    // Cleared before the node hears of the release, so its handler already finds no press under
    // way. The move below then brings the hovered nodes up to date, unless the pointer has left.
    if (Node* node = std::exchange(pressed_, nullptr)) {
        const Rect frame = node->frameInScene();
        node->pointerUp({position - frame.origin(), 1, frame.contains(position)});
    }
    if (pointer_)
        pointerMoved(position);
}

bool Scene::scroll(Point position, Point by)
{
    for (Node* node : pathTo(position))
        if (node->scroll(by))
            return true;
    return false;
}

std::string Scene::tooltip(Point position)
{
    for (Node* node : pathTo(position))
        if (std::string text = node->tooltip(position - node->frameInScene().origin()); !text.empty())
            return text;
    return {};
}

Node::Pointer Scene::pointer(Point position)
{
    for (Node* node : pathTo(position))
        if (const auto pointer = node->pointer(position - node->frameInScene().origin());
            pointer != Node::Pointer::arrow)
            return pointer;
    return Node::Pointer::arrow;
}

namespace {

bool pressShortcut(Node& node, const KeyPress& press)
{
    if (node.isConcealed())
        return false;
    for (Node* child : node.children())
        if (pressShortcut(*child, press))
            return true;
    return node.shortcutPressed(press);
}

void gatherFocusable(Node& node, std::vector<Node*>& found)
{
    if (node.isConcealed())
        return;
    if (node.takesFocus())
        found.push_back(&node);
    for (Node* child : node.children())
        gatherFocusable(*child, found);
}

} // namespace

// Keys go to the focused node and outwards, then Tab moves the focus, then shortcuts in the front
// layer are tried. A focused node that yields its keys is asked after those around it. The climb
// stops at a card, and an open card swallows what is left, with Escape dismissing it.
bool Scene::keyDown(const KeyPress& press)
{
    const auto around = [](Node* node) { return node->isPresentation() ? nullptr : node->parent(); };
    Node* const yielding = focus_ && focus_->yieldsKeys() ? focus_ : nullptr;
    for (Node* node = yielding ? around(yielding) : focus_; node; node = around(node))
        if (node->keyDown(press))
            return true;
    // The focus is compared again because a handler further out may have moved it or dropped the
    // node.
    if (yielding && focus_ == yielding && yielding->keyDown(press))
        return true;
    if (press.key == Key::tab && !press.command && !press.option) {
        moveFocus(!press.shift);
        return true;
    }
    if (frontLayer() && pressShortcut(*frontLayer(), press))
        return true;
    if (presented_.empty())
        return false;
    if (press == KeyPress{Key::escape})
        presented_.back()->dismiss();
    return true; // nothing below gets it
}

MenuItems Scene::contextMenu(Point position)
{
    for (Node* node : pathTo(position))
        if (MenuItems items = node->contextMenu(position - node->frameInScene().origin()); !items.empty())
            return items;
    return {};
}

std::pair<MenuItems, Rect> Scene::focusMenu()
{
    // Asked from the keyboard there is no pointer, so a position outside the node is passed. The
    // area is returned in scene coordinates.
    for (Node* node = focus_; node; node = node->parent())
        if (MenuItems items = node->contextMenu({-1, -1}); !items.empty())
            return {std::move(items), node->menuArea().moved(node->frameInScene().origin())};
    return {};
}

void Scene::setFocus(Node* node)
{
    if (focus_ == node)
        return;
    const auto tell = [](Node& changed, bool hasFocus) {
        changed.focusChanged(hasFocus);
        for (Node* ancestor = changed.parent(); ancestor; ancestor = ancestor->parent())
            ancestor->descendantFocusChanged(hasFocus);
    };
    focusHeir_ = nullptr;
    // The new focus is stored before the former node is told, so its handlers already see the new
    // state.
    if (Node* former = std::exchange(focus_, node))
        tell(*former, false);
    // Those handlers may have set yet another focus. That inner call has then told its node, and
    // telling this one would be wrong.
    if (focus_ && focus_ == node) {
        tell(*focus_, true);
        focus_->reveal({0, 0, focus_->frame().width, focus_->frame().height});
    }
    if (host_)
        host_->focusMoved();
}

void Scene::moveFocus(bool forward)
{
    std::vector<Node*> order;
    if (Node* const layer = frontLayer())
        gatherFocusable(*layer, order);
    if (order.empty())
        return setFocus(nullptr);
    const auto current = std::find(order.begin(), order.end(), focus_);
    // Without a focus in this layer, going forward starts at the first node and going back at the
    // last.
    if (current == order.end())
        return setFocus(forward ? order.front() : order.back());
    const auto index = static_cast<std::size_t>(current - order.begin());
    // Wraps around at both ends. With three nodes, going back from index 0 gives (0 + 2) % 3 = 2;
    // adding size - 1 avoids a negative index.
    setFocus(order[(index + (forward ? 1 : order.size() - 1)) % order.size()]);
}

// A node waits at most once. A second request keeps the build that was noted first, so it must
// read its values when it runs.
void Scene::needsBody(Node& node, std::function<void()> build)
{
    const auto known = std::find_if(builds_.begin(), builds_.end(), [&](const Build& b) { return b.node == &node; });
    if (known == builds_.end())
        builds_.push_back({&node, std::move(build)});
    requestRefresh();
}

void Scene::layoutChanged()
{
    needsLayout_ = true;
    requestRefresh();
}

// For a node whose own arrangement changed; the layout from the root down is not repeated for it.
void Scene::rearrange(Node& node)
{
    if (std::find(rearranged_.begin(), rearranged_.end(), &node) == rearranged_.end())
        rearranged_.push_back(&node);
    requestRefresh();
}

void Scene::requestRefresh()
{
    // The host is asked once, until the next refresh clears the mark.
    if (isRefreshing_ || std::exchange(isRefreshRequested_, true))
        return;
    if (host_)
        host_->refreshSoon();
}

void Scene::damage(Rect rect)
{
    if (host_)
        host_->repaint(rect);
}

// Removes the plain pointers to a node that is going away. Its parent must still be valid here.
void Scene::forget(Node& node)
{
    std::erase_if(builds_, [&](const Build& build) { return build.node == &node; });
    std::erase_if(animations_, [&](const Animation& animation) { return animation.node == &node; });
    std::erase(rearranged_, &node);
    std::erase(followers_, &node);
    std::erase(hovered_, &node);
    if (pressed_ == &node)
        pressed_ = nullptr;
    if (focusBelow_ == &node)
        focusBelow_ = nullptr;
    // The parent inherits the search for a new focus. If it is forgotten as well, the claim moves
    // up again, and so ends at the nearest ancestor that stays.
    if (focus_ == &node || focusHeir_ == &node)
        focusHeir_ = node.parent();
    if (focus_ == &node) {
        focus_ = nullptr;
        if (host_)
            host_->focusMoved();
    }
}

void Scene::afterRefresh(std::function<void()> action)
{
    actions_.push_back(std::move(action));
    requestRefresh();
}

// A node has one animation at a time, and a new one replaces the old. The first step comes after
// one interval, and a step returns whether it wants to go on.
void Scene::animate(Node& node, double interval, std::function<bool(double)> step)
{
    std::erase_if(animations_, [&](const Animation& animation) { return animation.node == &node; });
    animations_.push_back({&node, interval, now() + interval, std::move(step)});
    scheduleTick();
}

void Scene::tick(double now)
{
    for (std::size_t index = 0; index < animations_.size();) {
        Animation& animation = animations_[index];
        if (animation.due > now) {
            ++index;
            continue;
        }
        // Counted from now and not from the missed time, so a late tick does not lead to a burst
        // of steps.
        animation.due = now + animation.interval;
        Node* const node = animation.node;
        // Node and step are copied out because the step may change the list, after which the
        // reference above is no longer valid.
        const auto step = animation.step;
        if (step(now))
            ++index;
        else
            std::erase_if(animations_, [&](const Animation& one) { return one.node == node; });
    }
    scheduleTick();
}

void Scene::scheduleTick()
{
    if (!host_ || animations_.empty())
        return;
    double due = infinity;
    for (const Animation& animation : animations_)
        due = std::min(due, animation.due);
    constexpr double frame = 1.0 / 60;
    // The earliest due time decides, but never less than a sixtieth of a second, so an interval of
    // 0 gives at most 60 steps a second.
    host_->tickAfter(std::max(frame, due - now()));
}

// An environment can bring its own clock, which then drives due times and drawing alike. The time
// passed to tick has to come from the same clock.
double Scene::now() const { return environment_->now ? environment_->now() : Time::now().seconds; }

} // namespace platform::ui
