#pragma once

#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Handler.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/Speech.h"

#include <string>
#include <vector>

class QWidget;

namespace platform::ui {

class Node;

/// One element as a screen reader finds it.
struct SpeechItem {
    enum class Role { text, button, link, toggle, image, header, group, field, list, row, table, progress, menuButton };

    Role role = Role::group;
    std::string label;
    std::string value;
    std::string hint;
    bool isEnabled = true;
    bool isSelected = false;
    bool isHeader = false;
    Handler<> press;
    Handler<std::vector<MenuItem>()> menu;
    Handler<void(const std::string&)> setText; // for fields
    std::vector<Speech::Action> actions;
    Rect frame; // in the scene
    Node* node = nullptr;
    QWidget* field = nullptr; // a native field, which Qt makes accessible itself
    std::vector<SpeechItem> children;
};
using SpeechItems = std::vector<SpeechItem>;

const char* roleName(SpeechItem::Role role);

/// The words of all these, as one sentence: "Backup Health, Backed up".
std::string joinedWords(const SpeechItems& items);

} // namespace platform::ui
