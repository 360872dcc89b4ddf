#pragma once

#include "Platform/Interface/Nodes/SpeechItem.h"

#include <QAccessible>

#include <memory>
#include <vector>

namespace platform::ui {

class AccessibleElement;

/// Events for screen readers, collected while the tree changes and sent once it is consistent again.
using AccessibleEvents = std::vector<std::unique_ptr<QAccessibleEvent>>;

/// The children of a scene or an element in the accessibility tree. An element keeps its interface for as long as its
/// node is shown, so that a screen reader doesn't lose its place when the scene is refreshed.
class AccessibleChildren {
public:
    AccessibleChildren(QAccessibleInterface& parent, QWidget& window) : parent_(parent), window_(window) {}
    ~AccessibleChildren();
    AccessibleChildren(const AccessibleChildren&) = delete;
    AccessibleChildren& operator=(const AccessibleChildren&) = delete;

    /// Matches `items` with the present elements by their nodes: updates those that stay, adds and removes the others.
    void update(SpeechItems items, AccessibleEvents& events);

    int count() const { return static_cast<int>(ids_.size()); }
    QAccessibleInterface* at(int index) const;
    QAccessibleInterface* atPoint(int x, int y) const;
    int indexOf(const QAccessibleInterface* child) const;
    /// The elements at all depths, parents first. Qt's own fields are left out.
    void collect(std::vector<AccessibleElement*>& elements) const;

private:
    QAccessibleInterface& parent_;
    QWidget& window_;
    std::vector<QAccessible::Id> ids_; // the toolkit's cache owns the interfaces
};

/// One element of a scene, as Qt's accessibility bridge sees it.
class AccessibleElement final : public QAccessibleInterface,
                                public QAccessibleActionInterface,
                                public QAccessibleValueInterface {
public:
    AccessibleElement(QAccessibleInterface& parent, QWidget& window);

    /// As of the last update, without its children. Its node may be gone once the scene has changed.
    const SpeechItem& item() const { return item_; }
    const AccessibleChildren& children() const { return children_; }
    void update(SpeechItem item, AccessibleEvents& events);
    void setFocus(bool isFocusable, bool isFocused);

    // QAccessibleInterface
    bool isValid() const override { return true; }
    QObject* object() const override { return nullptr; }
    QWindow* window() const override;
    QAccessibleInterface* parent() const override { return &parent_; }
    QAccessibleInterface* childAt(int x, int y) const override { return children_.atPoint(x, y); }
    QAccessibleInterface* child(int index) const override { return children_.at(index); }
    int childCount() const override { return children_.count(); }
    int indexOfChild(const QAccessibleInterface* child) const override { return children_.indexOf(child); }
    QString text(QAccessible::Text which) const override;
    void setText(QAccessible::Text which, const QString& text) override;
    QRect rect() const override;
    QAccessible::Role role() const override;
    QAccessible::State state() const override;
    void* interface_cast(QAccessible::InterfaceType type) override;

    // QAccessibleActionInterface
    QStringList actionNames() const override;
    void doAction(const QString& name) override;
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

    // QAccessibleValueInterface, for a progress bar's percentage
    QVariant currentValue() const override;
    void setCurrentValue(const QVariant&) override {}
    QVariant minimumValue() const override { return 0; }
    QVariant maximumValue() const override { return 100; }
    QVariant minimumStepSize() const override { return 1; }

private:
    bool hasPercentage() const;

    QAccessibleInterface& parent_;
    QWidget& window_;
    SpeechItem item_;
    AccessibleChildren children_{*this, window_};
    bool isFocusable_ = false;
    bool isFocused_ = false;
};

} // namespace platform::ui
