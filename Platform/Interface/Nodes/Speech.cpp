/*
 * Works out what the interface says of itself when spoken. Items are built from the inside out: a
 * SpeechNode asks its content for items, then merges, groups or keeps them, and lays its own
 * Speech over the result. An UnspokenNode can silence its content altogether. The two functions at
 * the end turn roles and items into words.
 */
#include "Platform/Interface/Speech.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/SpeechItem.h"

namespace platform::ui {
namespace {

struct SpeechValues {
    Element content;
    Speech speech;
};

class SpeechNode final : public NodeWith<SpeechNode, WrapperNode, SpeechValues> {
public:
    SpeechItems speech() override
    {
        const Speech& said = values().speech;
        SpeechItems inside = WrapperNode::speech();
        // A single item is taken over whole, so it keeps its role, value and children and is only
        // changed where this Speech says something.
        const bool isOne = inside.size() == 1 && (!said.children || said.children == Speech::Children::combined);
        SpeechItem item;
        if (isOne) {
            item = std::move(inside.front());
        } else if (said.children != Speech::Children::contained && (said.children || said.label)) {
            // Several elements become one, that keeps what can be done with the first that can be pressed.
            if (said.children != Speech::Children::ignored) {
                item.label = joinedWords(inside);
                for (const SpeechItem& one : inside) {
                    // Only the first press is kept, as an item has just one, while the actions of
                    // all are gathered.
                    if (one.press && !item.press)
                        item.press = one.press;
                    item.actions.insert(item.actions.end(), one.actions.begin(), one.actions.end());
                }
            }
            // Content that says nothing also gets here if there is a label, and so becomes an item
            // of its own.
            item.role = SpeechItem::Role::text;
        } else if (said.children == Speech::Children::contained) {
            item.children = std::move(inside);
        } else {
            // With neither a label nor a wish about the children, each item stays separate and
            // gets the same changes.
            for (SpeechItem& one : inside)
                apply(one);
            return inside;
        }
        // This node's frame replaces that of a single item taken over from inside.
        item.frame = frameInScene();
        item.node = this;
        // Applied last, so that a label given here replaces the joined words.
        apply(item);
        return {std::move(item)};
    }

protected:
    void update(const Recipe*) override { show(values().content); }

private:
    // Label, value, hint and press replace what the item had, but only where they are given.
    // Header and selected can be switched on here and not off, and actions are added to those
    // already there.
    void apply(SpeechItem& item) const
    {
        const Speech& said = values().speech;
        if (said.label)
            item.label = said.label->words(scene().now());
        if (said.value)
            item.value = *said.value;
        if (said.hint)
            item.hint = *said.hint;
        if (said.isButton)
            item.role = SpeechItem::Role::button;
        item.isHeader |= said.isHeader;
        item.isSelected |= said.isSelected;
        if (said.press)
            item.press = said.press;
        item.actions.insert(item.actions.end(), said.actions.begin(), said.actions.end());
    }
};

struct UnspokenValues {
    Element content;
    bool isUnspoken;
};

class UnspokenNode final : public NodeWith<UnspokenNode, WrapperNode, UnspokenValues> {
public:
    SpeechItems speech() override { return values().isUnspoken ? SpeechItems() : WrapperNode::speech(); }

protected:
    void update(const Recipe*) override { show(values().content); }
};

} // namespace

Modifier speech(Speech speech)
{
    return [speech = std::move(speech)](Element element) {
        return makeElement<SpeechNode>({std::move(element), speech});
    };
}

Modifier unspoken(bool isUnspoken)
{
    return [=](Element element) { return makeElement<UnspokenNode>({std::move(element), isUnspoken}); };
}

const char* roleName(SpeechItem::Role role)
{
    // Looked up by the role's number without a check, so the names must keep the order of
    // SpeechItem::Role, and a new role needs its name here.
    constexpr const char* names[] = {"text", "button", "link", "switch", "image", "header", "group", "field", "list",
        "row", "table", "progress", "menu"};
    return names[static_cast<int>(role)];
}

std::string joinedWords(const SpeechItems& items)
{
    std::string words;
    for (const SpeechItem& item : items) {
        // An item without a label speaks through its children; if they have no words either, it is
        // left out along with its value. Volume with the value 40%, followed by Mute, gives
        // "Volume, 40%, Mute".
        const std::string own = item.label.empty() ? joinedWords(item.children) : item.label;
        if (own.empty())
            continue;
        if (!words.empty())
            words += ", ";
        words += own;
        if (!item.value.empty())
            words += ", " + item.value;
    }
    return words;
}

} // namespace platform::ui
