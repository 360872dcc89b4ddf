/*
 * Makes the node for views and wraps elements in identity and group recipes, which bring no node
 * of their own; an identity modifier can be applied to several elements.
 */
#include "Platform/Interface/Element.h"

#include "Platform/Interface/Nodes/ElementRecipes.h"
#include "Platform/Interface/Nodes/ViewNode.h"

namespace platform::ui {

std::unique_ptr<Node> AnyViewRecipe::makeNode() const { return std::make_unique<ViewNode>(); }

Modifier identity(Identity identity)
{
    return [identity = std::move(identity)](
               Element element) { return Element(std::make_shared<IdentityRecipe>(std::move(element), identity)); };
}

Element group(Elements members) { return Element(std::make_shared<GroupRecipe>(std::move(members))); }

} // namespace platform::ui
