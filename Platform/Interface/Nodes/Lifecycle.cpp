/*
 * Runs handlers and tasks as an element comes, changes or goes. Each modifier wraps the element in
 * a node that shows it and watches for its own occasion: the first arrange, an update with another
 * value, or its destruction. The handlers go to the scene's afterRefresh instead of being called
 * in the middle of an update or a layout.
 */
#include "Platform/Interface/Lifecycle.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Scene.h"

namespace platform::ui {
namespace {

/// A wrapper that knows when it comes on screen: when it is first given its place.
template <class NodeType, class Values>
class AppearingNode : public NodeWith<NodeType, WrapperNode, Values> {
protected:
    virtual void appeared() = 0;
    bool hasAppeared() const { return hasAppeared_; }

    void arrange(Size size, const Proposal& proposal) override
    {
        // The content gets its place first, so it is already laid out when appeared() is called.
        // The flag is never reset, which makes that once for each node.
        WrapperNode::arrange(size, proposal);
        if (!std::exchange(hasAppeared_, true))
            appeared();
    }

private:
    bool hasAppeared_ = false;
};

struct AppearValues {
    Element content;
    Handler<> action;
};

class AppearNode final : public AppearingNode<AppearNode, AppearValues> {
protected:
    void update(const Recipe*) override { show(values().content); }
    void appeared() override { scene().afterRefresh(values().action); }
};

class DisappearNode final : public AppearingNode<DisappearNode, AppearValues> {
public:
    // A node that was never placed has not appeared, so it doesn't report that it disappears. The
    // values belong to a base class and still exist here.
    ~DisappearNode() override
    {
        if (hasAppeared())
            scene().afterRefresh(values().action);
    }

protected:
    void update(const Recipe*) override { show(values().content); }
    void appeared() override {}
};

struct ChangeValues {
    Element content;
    std::shared_ptr<const detail::AnyValue> value;
    bool alsoAtFirst;
    Handler<> action;
};

class ChangeNode final : public AppearingNode<ChangeNode, ChangeValues> {
protected:
    void update(const Recipe* previous) override
    {
        // A change before the node has appeared is not reported. The action that runs is the one
        // from the new recipe, not the one that came with the old value.
        if (previous && hasAppeared() && !valuesOf(*previous).value->equals(*values().value))
            scene().afterRefresh(values().action);
        show(values().content);
    }
    void appeared() override
    {
        if (values().alsoAtFirst)
            scene().afterRefresh(values().action);
    }
};

struct TaskValues {
    Element content;
    std::shared_ptr<const detail::AnyValue> identity;
    Handler<Task<>()> work;
};

class TaskNode final : public AppearingNode<TaskNode, TaskValues> {
protected:
    void update(const Recipe* previous) override
    {
        // Before the node has appeared there is nothing to restart: appeared() will start the work
        // with the values of that time.
        if (previous && hasAppeared() && !valuesOf(*previous).identity->equals(*values().identity))
            restart();
        show(values().content);
    }
    void appeared() override { restart(); }

private:
    void restart()
    {
        running_ = std::make_shared<OwnedTasks>(); // cancels the former run
        // The weak pointer ties the start to this run. If the node goes or restarts before the
        // scene gets to it, the pointer is empty and the outdated work never begins. It is taken
        // from `running_`, so the new object has to be assigned first.
        scene().afterRefresh([work = values().work, place = std::weak_ptr(running_)] {
            if (const auto running = place.lock())
                running->start(work);
        });
    }

    // Owned by the node alone, apart from the moment of starting, so the tasks end with it.
    std::shared_ptr<OwnedTasks> running_;
};

} // namespace

Modifier onAppear(Handler<> action)
{
    // The action is copied into the modifier and from there into each node, so one modifier can
    // serve several elements.
    return [=](Element element) { return makeElement<AppearNode>({std::move(element), action}); };
}

Modifier onDisappear(Handler<> action)
{
    return [=](Element element) { return makeElement<DisappearNode>({std::move(element), action}); };
}

Modifier detail::onChange(std::shared_ptr<const AnyValue> value, bool alsoAtFirst, Handler<> action)
{
    return [=](Element element) { return makeElement<ChangeNode>({std::move(element), value, alsoAtFirst, action}); };
}

Modifier detail::task(std::shared_ptr<const AnyValue> identity, Handler<Task<>()> work)
{
    return [=](Element element) { return makeElement<TaskNode>({std::move(element), identity, work}); };
}

} // namespace platform::ui
