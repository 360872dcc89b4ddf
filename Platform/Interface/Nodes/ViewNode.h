#pragma once

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Observed.h"

#include <functional>
#include <map>
#include <memory>
#include <source_location>
#include <string_view>
#include <tuple>

namespace platform::ui {

/// A node whose content is built by the application's code: it keeps the state of that code and rebuilds when a value
/// that the code read has changed.
class BuildingNode : public WrapperNode {
public:
    /// The node that is building now; null outside of a `body()`.
    static BuildingNode* current();

    std::shared_ptr<void> cell(
        const std::source_location& where, const std::function<std::shared_ptr<void>()>& makeCell);
    const Environment& readEnvironment();

protected:
    /// Runs `content` with the view `owner` as the one that its callbacks keep.
    void build(std::shared_ptr<const void> owner, const std::function<Element()>& content);
    /// Builds again what `build` built last.
    virtual void rebuild() = 0;
    bool readsEnvironment() const { return readsEnvironment_; }
    const Element& content() const { return content_; }

private:
    /// A source location, and how often this run of the body has reached it before.
    using Place = std::tuple<std::string_view, std::uint_least32_t, std::uint_least32_t, int>;

    Observer observer_{[this] { scheduleRebuild(); }};
    std::map<Place, std::shared_ptr<void>> cells_;
    std::map<Place, int> visits_;
    Element content_;
    bool readsEnvironment_ = false;

    void scheduleRebuild();
};

/// Shows a view of the application.
class ViewNode final : public BuildingNode {
public:
    const AnyViewRecipe& view() const { return static_cast<const AnyViewRecipe&>(*recipe()); }

protected:
    void update(const Recipe* previous) override;
    void rebuild() override;

private:
    EnvironmentPointer builtIn_;
};

} // namespace platform::ui
