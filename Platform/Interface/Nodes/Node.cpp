/*
 * Turns elements into a lasting tree of nodes, and lays out, paints and searches that tree.
 * Resolving strips wrappers and groups and gives each element a key; `showIn` and
 * `ContainerNode::show` use the key and the recipe's type to decide which nodes live on.
 * `invalidateLayout` drops cached sizes upwards, and `place` then works downwards, arranging only
 * where something changed. A node must be attached and have received a recipe before it is
 * measured or placed.
 */
#include "Platform/Interface/Nodes/Node.h"

#include "Platform/Interface/Nodes/ElementRecipes.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Stacks.h"

#include <typeinfo>
#include <unordered_map>

namespace platform::ui {
namespace {

/// Whether an ancestor that is being placed has its whole area drawn anew anyway.
thread_local bool isCovered = false;

// The order of the arguments matters, so that member 1 of group 2 and member 2 of group 1 get
// different keys.
std::uint64_t mixed(std::uint64_t hash, std::uint64_t value)
{
    hash ^= value + 0x9e3779b97f4a7c15ull + (hash << 6) + (hash >> 2);
    hash *= 0xff51afd7ed558ccdull;
    return hash ^ (hash >> 32);
}

std::uint64_t keyOf(const Identity& identity) { return mixed(1, std::hash<std::string>()(identity.text())); }

/// Takes off the recipes that only say something about their content.
Resolved withoutWrappers(const Element& element, EnvironmentPointer environment, std::uint64_t key)
{
    std::shared_ptr<const Recipe> recipe = element.recipe();
    for (;;) {
        if (const auto* changing = dynamic_cast<const EnvironmentRecipe*>(recipe.get())) {
            // The environment is shared with other elements, so the change is made to a copy.
            // Wrappers come off from the outside in, so the inner of two changes to one value
            // wins.
            auto changed = std::make_shared<Environment>(*environment);
            changing->change(*changed);
            environment = std::move(changed);
            recipe = changing->content.recipe();
        } else if (const auto* identified = dynamic_cast<const IdentityRecipe*>(recipe.get())) {
            // An identity replaces the key made from the position, so the element is known again
            // after it moves within its list.
            key = keyOf(identified->identity);
            recipe = identified->content.recipe();
        } else {
            return {std::move(recipe), std::move(environment), key};
        }
    }
}

void gather(const Elements& elements, const EnvironmentPointer& environment, std::uint64_t outerKey,
    std::vector<Resolved>& found)
{
    std::uint64_t index = 0;
    for (const Element& element : elements) {
        // Empty elements count too. In a list of A, nothing and C, the key of C comes from 3, and
        // stays so when the gap is filled.
        ++index;
        if (!element)
            continue;
        Resolved resolved = withoutWrappers(element, environment, index);
        // The group's key goes in as well, as the index starts from 1 again in every group.
        resolved.key = mixed(outerKey, resolved.key);
        if (const auto* group = dynamic_cast<const GroupRecipe*>(resolved.recipe.get()))
            gather(group->members, resolved.environment, resolved.key, found);
        else if (resolved.recipe)
            found.push_back(std::move(resolved));
    }
}

} // namespace

Resolved resolve(const Element& element, EnvironmentPointer environment)
{
    Resolved resolved = withoutWrappers(element, std::move(environment), 0);
    if (const auto* group = dynamic_cast<const GroupRecipe*>(resolved.recipe.get())) {
        if (group->members.size() == 1)
            return resolve(group->members.front(), resolved.environment);
        // One place can show only one node, so several members are stacked; an empty group shows
        // nothing.
        resolved.recipe = group->members.empty() ? nullptr : VStack(group->members).recipe();
    }
    return resolved;
}

std::vector<Resolved> resolveAll(const Elements& elements, const EnvironmentPointer& environment)
{
    std::vector<Resolved> found;
    found.reserve(elements.size());
    gather(elements, environment, 0, found);
    return found;
}

void showIn(std::unique_ptr<Node>& place, const Resolved& resolved, Node& parent)
{
    const Recipe* recipe = resolved.recipe.get();
    // The types must match because nodes cast their recipe, and the previous one, to their own
    // type without a check.
    if (place && recipe && place->key() == resolved.key && typeid(*place->recipe()) == typeid(*recipe)) {
        place->receive(resolved.recipe, resolved.environment);
        return;
    }
    if (!place && !recipe)
        return;
    // The old area must be reported while the old node still knows its frame.
    if (place)
        place->repaint();
    std::unique_ptr<Node> fresh;
    if (recipe) {
        fresh = recipe->makeNode();
        // Attaching comes first, since `receive` calls `update`, which may need the scene or the
        // parent.
        fresh->attach(&parent, parent.scene(), resolved.key);
        fresh->receive(resolved.recipe, resolved.environment);
    }
    place = std::move(fresh);
    parent.invalidateLayout();
}

Node::~Node()
{
    if (scene_)
        scene_->forget(*this);
}

void Node::attach(Node* parent, Scene& scene, std::uint64_t key)
{
    parent_ = parent;
    scene_ = &scene;
    key_ = key;
}

int Node::depth() const
{
    int depth = 0;
    for (const Node* node = parent_; node; node = node->parent_)
        ++depth;
    return depth;
}

void Node::receive(std::shared_ptr<const Recipe> recipe, EnvironmentPointer environment)
{
    // Comparing pointers spares most of the full comparisons. An equal environment leaves the old
    // pointer in place, so children are handed the same one again.
    const bool sameEnvironment = environment_ && (environment_ == environment || *environment_ == *environment);
    if (recipe_ == recipe && sameEnvironment)
        return;
    // Keeps the former recipe alive until `update` has compared it with the new one.
    const auto previous = std::exchange(recipe_, std::move(recipe));
    if (!sameEnvironment)
        environment_ = std::move(environment);
    update(previous.get());
}

Measured Node::measure(const Proposal& proposal)
{
    constexpr std::size_t mostKnown = 8;
    for (const Known& known : known_)
        if (known.proposal == proposal)
            return known.measured;
    Measured measured = measureFor(proposal);
    // With eight proposals known, a ninth drops the second, the oldest after the first.
    if (known_.size() >= mostKnown)
        known_.erase(known_.begin() + 1); // the first is what a parent asks first, and again
    known_.push_back({proposal, measured});
    return measured;
}

void Node::place(Point origin, const Proposal& proposal)
{
    const Size size = measure(proposal).size;
    const Rect frame{origin.x, origin.y, size.width, size.height};
    // Frames count from the parent, so a node that only moves takes its children along without
    // arranging them.
    const bool moved = !isPlaced_ || frame != frame_;
    const bool arranges = !isPlaced_ || needsArranging_ || size != frame_.size() || proposal != proposal_;
    if (!moved && !arranges)
        return;
    // Damages the old area before the frame is overwritten; the new one follows after arranging.
    if (moved && isPlaced_ && !isCovered)
        repaint();
    frame_ = frame;
    proposal_ = proposal;
    isPlaced_ = true;
    needsArranging_ = false;
    if (arranges) {
        // If this node moved, its own repaints take in its children, which then skip theirs.
        // Otherwise each child that moves reports itself. The outer value is put back for the
        // siblings.
        const bool outer = std::exchange(isCovered, isCovered || moved);
        arrange(size, proposal);
        isCovered = outer;
    }
    if (moved && !isCovered)
        repaint();
}

void Node::placeFromLeading(Point origin, const Proposal& proposal)
{
    // In a parent 200 wide, a child 50 wide at 10 from the leading edge gets x = 200 - 10 - 50 =
    // 140. `place` stores the parent's frame before it arranges, so the width is the new one.
    if (parent_->environment_->isRightToLeft)
        origin.x = parent_->frame_.width - origin.x - measure(proposal).size.width;
    place(origin, proposal);
}

void Node::setConcealed(bool isConcealed)
{
    if (isConcealed_ == isConcealed)
        return;
    // `repaint` ignores concealed nodes, so the first call counts when hiding and the second when
    // showing.
    repaint();
    isConcealed_ = isConcealed;
    repaint();
}

Rect Node::frameInScene() const
{
    Rect frame = frame_;
    // Stops at a presentation, whose frame already counts from the scene.
    for (const Node* node = this; node->parent_ && !node->isPresentation(); node = node->parent_)
        frame = frame.moved(node->parent_->frame_.origin());
    return frame;
}

Rect Node::reach() const
{
    // Starts one unit beyond the frame on each side; children that stick out widen it further.
    Rect reach{-1, -1, frame_.width + 2, frame_.height + 2};
    for (const Node* child : children())
        if (child->isPlaced_ && !child->isConcealed_)
            reach = reach.united(child->reach().moved(child->frame_.origin()));
    return reach;
}

void Node::repaint()
{
    if (!isPlaced_ || isConcealed_)
        return;
    scene_->damage(reach().moved(frameInScene().origin()));
}

void Node::paint(Painting& painting, Point origin)
{
    if (isConcealed_ || !isPlaced_)
        return;
    draw(painting, origin);
    drawChildren(painting, origin);
}

void Node::drawChildren(Painting& painting, Point origin)
{
    for (Node* child : children())
        child->paint(painting, origin + child->frame_.origin());
}

Node* Node::hit(Point point)
{
    const auto inside = children();
    // Children are listed from back to front, so the search runs backwards to find the topmost
    // first. Their results aren't limited to this node's frame, so a child that sticks out can be
    // hit.
    for (auto child = inside.rbegin(); child != inside.rend(); ++child)
        if (!(*child)->isConcealed_ && (*child)->isPlaced_)
            if (Node* found = (*child)->hit(point - (*child)->frame_.origin()))
                return found;
    // Null lets the parent go on to the siblings behind.
    return takesPointer() && Rect{0, 0, frame_.width, frame_.height}.contains(point) ? this : nullptr;
}

SpeechItems Node::speech()
{
    SpeechItems items;
    for (Node* child : children()) {
        if (child->isConcealed_)
            continue;
        SpeechItems inside = child->speech();
        items.insert(items.end(), std::make_move_iterator(inside.begin()), std::make_move_iterator(inside.end()));
    }
    return items;
}

void Node::invalidateLayout()
{
    for (Node* node = this; node; node = node->parent_) {
        node->known_.clear();
        node->needsArranging_ = true;
        // The node itself is passed over, as only an ancestor can place it anew. A boundary that
        // was never placed has no size to arrange in, so the walk goes on to the top.
        if (node != this && node->isPlaced_ && node->isLayoutBoundary()) {
            scene_->rearrange(*node);
            return;
        }
    }
    scene_->layoutChanged();
}

void Node::rearrange()
{
    if (!isPlaced_)
        return;
    needsArranging_ = false;
    // The whole node is damaged once, so the children needn't report their moves.
    repaint();
    const bool outer = std::exchange(isCovered, true);
    arrange(frame_.size(), proposal_);
    isCovered = outer;
}

void Node::reveal(Rect area)
{
    // Each step up turns the area into the parent's coordinates.
    if (parent_)
        parent_->reveal(area.moved(frame_.origin()));
}

void WrapperNode::show(const Element& element, EnvironmentPointer environment)
{
    showIn(child_, resolve(element, std::move(environment)), *this);
}

std::vector<Node*> ContainerNode::children() const
{
    std::vector<Node*> children;
    children.reserve(members_.size());
    for (const auto& member : members_)
        children.push_back(member.get());
    return children;
}

void ContainerNode::show(std::vector<Resolved> elements)
{
    // Nodes that are used again are moved out and leave null behind, so what remains at the end is
    // gone from the list.
    std::vector<std::unique_ptr<Node>> former = std::exchange(members_, {});
    std::unordered_map<std::uint64_t, std::size_t> places;
    bool isSameOrder = former.size() == elements.size();
    members_.reserve(elements.size());
    for (std::size_t index = 0; index < elements.size(); ++index) {
        const std::uint64_t key = elements[index].key;
        std::unique_ptr<Node> place;
        // An unchanged list takes this path throughout and never builds the map.
        if (index < former.size() && former[index] && former[index]->key() == key) {
            place = std::move(former[index]);
        } else {
            isSameOrder = false;
            // Built at the first mismatch, from the nodes not yet taken. When A, B, C becomes B,
            // A, C, the map finds B and then A, and C matches in its place.
            if (places.empty())
                for (std::size_t old = 0; old < former.size(); ++old)
                    if (former[old])
                        places.emplace(former[old]->key(), old);
            // With a key that occurs twice, the second may find its node already taken; the place
            // is then null and `showIn` makes a new node.
            if (const auto found = places.find(key); found != places.end())
                place = std::move(former[found->second]);
        }
        showIn(place, elements[index], *this);
        members_.push_back(std::move(place));
    }
    // Must come before `former` goes out of scope and destroys the nodes.
    for (const auto& gone : former)
        if (gone)
            gone->repaint();
    // Covers added, removed and reordered members; `showIn` has already asked for a new layout
    // where it exchanged a node.
    if (!isSameOrder)
        invalidateLayout();
}

} // namespace platform::ui
