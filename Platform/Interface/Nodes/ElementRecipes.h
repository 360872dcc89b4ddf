/*
 * Defines the recipes that affect how elements are resolved without adding a node: one carries a
 * change of the environment, one an identity, one a list of members. Their fields are const, so
 * elements can share a recipe.
 */
#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Node.h"

#include <functional>

namespace platform::ui {

/// Recipes that make no node of their own: `resolve` unwraps them.
class TransparentRecipe : public Recipe {
public:
    // Final, so derived recipes cannot make a node either; callers must unwrap them first or they
    // get null.
    std::unique_ptr<Node> makeNode() const final { return nullptr; }
};

class EnvironmentRecipe final : public TransparentRecipe {
public:
    EnvironmentRecipe(Element element, std::function<void(Environment&)> changing)
        : content(std::move(element)), change(std::move(changing))
    {}
    const Element content;
    const std::function<void(Environment&)> change;
};

class IdentityRecipe final : public TransparentRecipe {
public:
    IdentityRecipe(Element element, Identity own) : content(std::move(element)), identity(std::move(own)) {}
    const Element content;
    const Identity identity;
};

class GroupRecipe final : public TransparentRecipe {
public:
    explicit GroupRecipe(Elements elements) : members(std::move(elements)) {}
    const Elements members;
};

} // namespace platform::ui
