/*
 * Keeps a Qt input widget in step with its node. `prepareField` makes the widget and, if the scene
 * has a host widget, puts it there and registers the node to follow its place; it must run before
 * measuring, placing or drawing, which use the field unchecked. `followPlace` then carries font,
 * colours, position, clipping and visibility over to the widget. Focus travels both ways: `Filter`
 * reports the widget's to the scene, and `focusChanged` hands the scene's to the widget.
 */
#include "Platform/Interface/Nodes/NativeNode.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"

#include <QFocusEvent>
#include <QFontMetricsF>
#include <QKeyEvent>

#include <cmath>

namespace platform::ui {

/// Tells the scene of the field's focus, and of keys that aren't for editing.
class NativeNode::Filter final : public QObject {
public:
    explicit Filter(NativeNode& node) : node_(node) {}

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::FocusIn) {
            node_.scene().setFocus(&node_);
        } else if (event->type() == QEvent::FocusOut) {
            const auto reason = static_cast<QFocusEvent*>(event)->reason();
            // When the window is left or a popup opens, the scene keeps its focus, so that typing
            // can go on afterwards.
            const bool isPassing = reason == Qt::ActiveWindowFocusReason || reason == Qt::PopupFocusReason;
            // If the scene's focus is already on another node, clearing it would take it from that
            // node.
            if (!isPassing && node_.scene().focus() == &node_)
                node_.scene().setFocus(nullptr);
        } else if (event->type() == QEvent::KeyPress) {
            const KeyPress press = keyPressOf(*static_cast<QKeyEvent*>(event));
            const bool isForViews = press.key == Key::tab || press.key == Key::escape || press.key == Key::enter ||
                                    press.key == Key::up || press.key == Key::down;
            // True stops the event, so a key that the scene handled never reaches the widget. Keys
            // that it leaves, and all others, go on to the field.
            return isForViews && node_.scene().keyDown(press);
        }
        return false;
    }

private:
    NativeNode& node_;
};

// Both are defined here because the header only declares `Filter`, and its `unique_ptr` needs the
// whole type.
NativeNode::NativeNode() = default;
NativeNode::~NativeNode() = default;

void NativeNode::prepareField()
{
    // Further calls do nothing, so the widget keeps its text and cursor.
    if (field_)
        return;
    field_ = makeField();
    filter_ = std::make_unique<Filter>(*this);
    field_->installEventFilter(filter_.get());
    if (SceneHost* const host = scene().host(); host && host->widget()) {
        field_->setParent(host->widget());
        isOnScreen_ = true;
        scene().followPlaceOf(*this);
    }
}

Measured NativeNode::measureFor(const Proposal& proposal)
{
    const Font font = environment().font;
    const QFontMetricsF metrics(toQt(font));
    const double text = std::ceil(metrics.ascent() + metrics.descent());
    const double height = std::max(text, static_cast<double>(field_->minimumSizeHint().height()));
    // Centres the line of text in the height. With an ascent of 12.5, a descent of 3.2 and a field
    // 22 high, the text takes 16 and the baseline is round(3 + 12.5) = 16.
    const double baseline = std::round((height - text) / 2 + metrics.ascent());
    return {{proposal.width.value_or(140), height}, baseline, baseline};
}

void NativeNode::followPlace()
{
    field_->setFont(toQt(environment().font));
    field_->setEnabled(environment().isEnabled);
    QPalette palette = paletteFor(environment().colorScheme);
    // Lets what the scene has painted beneath the field show through.
    palette.setColor(QPalette::Base, Qt::transparent);
    field_->setPalette(palette);
    if (!isOnScreen_)
        return;
    const Rect place = frameInScene();
    Rect seen = place;
    bool isInFront = false;
    // Collects what the ancestors do to the field: a concealed one hides it, and clipping ones cut
    // it down. The walk ends at a presentation, as `frameInScene` does, but only after testing
    // whether that is the front layer.
    for (const Node* node = this; node; node = node->parent()) {
        if (node->isConcealed())
            seen = {};
        if (node != this && node->clipsChildren())
            seen = seen.intersected(node->frameInScene());
        if (node == scene().frontLayer())
            isInFront = true;
        if (node->isPresentation())
            break;
    }
    const QRect area = toQt(place).toRect();
    field_->setGeometry(area);
    // A mask counts from the widget's own corner. A field at x = 10, 100 wide, in an area that
    // ends at x = 60, shows its first 50.
    if (seen == place)
        field_->clearMask();
    else
        field_->setMask(QRegion(toQt(seen).toRect().translated(-area.topLeft())));
    const bool wasHidden = field_->isHidden();
    // A child widget would cover a sheet in front of it, so it is hidden there and `draw` paints
    // it instead.
    field_->setVisible(isInFront && !seen.isEmpty());
    // The toolkit forgets a focus that was set while the field was hidden and its window inactive. The reason
    // isn't the tab key: that selects the text, and the next key would replace it.
    if (wasHidden && !field_->isHidden() && scene().focus() == this)
        field_->setFocus(Qt::OtherFocusReason);
}

void NativeNode::draw(Painting& painting, Point origin)
{
    if (isOnScreen_ && field_->isVisible())
        return;
    // A field without a host isn't registered to follow its place, so its font and colours are set
    // here.
    if (!isOnScreen_)
        followPlace();
    const Point corner = snapped(origin, painting.scale);
    field_->resize(static_cast<int>(std::ceil(frame().width)), static_cast<int>(std::ceil(frame().height)));
    painting.painter.save();
    painting.painter.translate(corner.x, corner.y);
    // Leaves out the window background, which would cover what is already painted.
    field_->render(&painting.painter, {}, {}, QWidget::DrawChildren);
    painting.painter.restore();
}

bool NativeNode::pointerDown(const PointerEvent&)
{
    scene().setFocus(this);
    return true;
}

void NativeNode::focusChanged(bool hasFocus)
{
    // Asking the widget first keeps a change that began there from being sent back to it.
    if (hasFocus && !field_->hasFocus())
        field_->setFocus(Qt::TabFocusReason);
    else if (!hasFocus && field_->hasFocus())
        field_->clearFocus();
    fieldFocused(hasFocus);
}

SpeechItems NativeNode::fieldSpeech(std::string label, std::string value, Handler<void(const std::string&)> setText)
{
    SpeechItem item;
    item.role = SpeechItem::Role::field;
    item.label = std::move(label);
    item.value = std::move(value);
    item.isEnabled = environment().isEnabled;
    if (item.isEnabled)
        item.setText = std::move(setText);
    item.frame = frameInScene();
    item.node = this;
    item.field = fieldOnScreen();
    return {std::move(item)};
}

} // namespace platform::ui
