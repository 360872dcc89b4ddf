/*
 * Runs the bodies of views and keeps their state cells from one run to the next. During a run a
 * thread-local pointer names the node, which is how environment() and stateCell() find it; outside
 * of a run they throw. An observer tracks what the body reads and asks the scene for a rebuild
 * when that changes.
 */
#include "Platform/Interface/Nodes/ViewNode.h"

#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/State.h"

#include <stdexcept>

namespace platform::ui {
namespace {

thread_local BuildingNode* building = nullptr;

BuildingNode& buildingNode(const char* caller)
{
    if (!building)
        throw std::logic_error(std::string(caller) + " is for use in a view's body()");
    return *building;
}

} // namespace

BuildingNode* BuildingNode::current() { return building; }

std::shared_ptr<void> BuildingNode::cell(
    const std::source_location& where, const std::function<std::shared_ptr<void>()>& makeCell)
{
    Place place{where.file_name(), where.line(), where.column(), 0};
    // Calls from one location, as in a loop, are numbered 0, 1, 2 and get a cell each. The cell
    // belongs to the position in the loop, so items that change places don't take their state
    // along.
    std::get<3>(place) = visits_[place]++;
    auto& cell = cells_[place];
    if (!cell)
        cell = makeCell();
    return cell;
}

const Environment& BuildingNode::readEnvironment()
{
    readsEnvironment_ = true;
    return environment();
}

void BuildingNode::build(std::shared_ptr<const void> owner, const std::function<Element()>& content)
{
    visits_.clear();
    readsEnvironment_ = false;
    content_ = observer_.track([&] {
        struct Scope {
            explicit Scope(BuildingNode* node) : outer(std::exchange(building, node)) {}
            // Restores the outer node even if the body throws.
            ~Scope() { building = outer; }
            BuildingNode* outer;
        } scope(this);
        detail::CurrentView view(std::move(owner));
        return content();
    });
    show(content_);
}

void BuildingNode::scheduleRebuild()
{
    scene().needsBody(*this, [this] { rebuild(); });
}

void ViewNode::update(const Recipe* previous)
{
    if (previous && view().equals(static_cast<const AnyViewRecipe&>(*previous))) {
        if (builtIn_ == environmentPointer())
            return;
        // The body can't give a different result, but nodes below may use the new environment, so
        // the old content is shown again.
        if (!readsEnvironment()) {
            builtIn_ = environmentPointer();
            show(content());
            return;
        }
    }
    rebuild();
}

void ViewNode::rebuild()
{
    builtIn_ = environmentPointer();
    build(recipe(), [this] { return view().body(); });
}

const Environment& environment() { return buildingNode("environment()").readEnvironment(); }

std::shared_ptr<void> detail::stateCell(
    const std::source_location& where, const std::function<std::shared_ptr<void>()>& makeCell)
{
    return buildingNode("state()").cell(where, makeCell);
}

} // namespace platform::ui
