/*
 * Keeps an element in a scene of its own, so that code can look at it and operate it as a user
 * would. Calls that change something pass it to the scene and then settle, which refreshes the
 * scene so that the next question sees the result. Controls are found by their spoken label in the
 * front layer, through item(), which throws if none suits; texts and views are gathered from all
 * the scene's layers. Pointer and key calls go to the scene directly.
 */
#include "Platform/Interface/Shown.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Nodes/ViewNode.h"
#include "Platform/Threads/MainLoop.h"

#include <QBuffer>
#include <QImage>
#include <QPainter>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <stdexcept>
#include <thread>

namespace platform::ui {
namespace {

// Walks the tree with parents before children. A concealed node hides everything below it too. The
// pointers gathered are not owned, so they are of use only while the views exist.
void gatherViews(const Node& node, const std::type_info& type, std::vector<const void*>& found)
{
    if (node.isConcealed())
        return;
    if (const auto* shown = dynamic_cast<const ViewNode*>(&node); shown && shown->view().type() == type)
        found.push_back(shown->view().value());
    for (const Node* child : node.children())
        gatherViews(*child, type, found);
}

// Writes one line per item and indents children by two spaces a level. A selected button labelled
// Save, one level down, becomes two spaces and then: button "Save", selected.
void describe(const SpeechItems& items, int depth, std::string& text)
{
    for (const SpeechItem& item : items) {
        text += std::string(static_cast<std::size_t>(depth) * 2, ' ') + roleName(item.role);
        if (!item.label.empty())
            text += " \"" + item.label + "\"";
        if (!item.value.empty())
            text += ", value \"" + item.value + "\"";
        if (!item.hint.empty())
            text += ", hint \"" + item.hint + "\"";
        if (item.isHeader)
            text += ", header";
        if (item.isSelected)
            text += ", selected";
        if (!item.isEnabled)
            text += ", disabled";
        for (const auto& action : item.actions)
            text += ", action \"" + action.name + "\"";
        text += "\n";
        describe(item.children, depth + 1, text);
    }
}

// Looks at an item before its children and returns the first that has the name and suits. One with
// the right name that doesn't suit doesn't end the search. The result points into the items given,
// so they must outlive it.
const SpeechItem* find(
    const SpeechItems& items, const std::string& name, const std::function<bool(const SpeechItem&)>& suits)
{
    for (const SpeechItem& item : items) {
        if (item.label == name && suits(item))
            return &item;
        if (const SpeechItem* inside = find(item.children, name, suits))
            return inside;
    }
    return nullptr;
}

} // namespace

Shown::Shown(Element element, Proposal offered, Environment environment) : scene_(std::make_unique<Scene>())
{
    needToolkit();
    // Environment and offer are set before the content, so that the single refresh in show()
    // already works with both.
    scene_->setEnvironment(std::move(environment));
    scene_->offer(offered);
    show(std::move(element));
}

// Defined here, where Scene is a complete type, as the unique pointer needs to delete it.
Shown::~Shown() = default;

void Shown::settle() { scene_->refresh(); }

void Shown::show(Element element)
{
    scene_->show(std::move(element));
    settle();
}

void Shown::resize(Proposal offered)
{
    scene_->offer(offered);
    settle();
}

void Shown::setEnvironment(Environment environment)
{
    scene_->setEnvironment(std::move(environment));
    settle();
}

Environment Shown::environment() const { return scene_->environment(); }

Size Shown::size() { return scene_->size(); }

ImageData Shown::image()
{
    const Size points = size();
    const double scale = scene_->environment().scale;
    // Rounded up so that a part of a pixel at the edge isn't lost: 100.5 points at scale 1.5 are
    // 150.75 pixels and get 151.
    QImage image(static_cast<int>(std::ceil(points.width * scale)), static_cast<int>(std::ceil(points.height * scale)),
        QImage::Format_ARGB32_Premultiplied);
    // The image is null if a side is zero or if its memory can't be had.
    if (image.isNull())
        throw std::runtime_error("the picture would be empty, or too large");
    image.setDevicePixelRatio(scale);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    scene_->paint(painter, {0, 0, points.width, points.height});
    // The painter has to let go of the image before it is moved away.
    painter.end();
    return ImageData(std::move(image));
}

void Shown::save(const std::string& path)
{
    QByteArray bytes;
    QBuffer buffer(&bytes);
    // The picture is encoded in memory first, so a failure up to here leaves the file at the path
    // as it was.
    if (!buffer.open(QIODevice::WriteOnly) || !image().image().save(&buffer, "PNG"))
        throw std::runtime_error("the picture can't be made");
    // For "out/a/b.png" this creates "out/a". A bare name has no folder to create, nor has a file
    // directly under the root.
    if (const auto slash = path.rfind('/'); slash != std::string::npos && slash > 0)
        files::createFolders(path.substr(0, slash));
    files::writeAtomically(path, {bytes.constData(), static_cast<std::size_t>(bytes.size())});
}

std::vector<const void*> Shown::viewsOfType(const std::type_info& type)
{
    settle();
    std::vector<const void*> found;
    for (const Node* layer : scene_->layers())
        gatherViews(*layer, type, found);
    return found;
}

void Shown::failCount(const std::type_info& type, std::size_t count)
{
    throw std::runtime_error(concat(count, " views of type ", type.name(), " are on show, not one"));
}

std::vector<std::string> Shown::texts()
{
    settle();
    std::vector<std::string> texts;
    // A lambda can't call itself by name, so it is handed itself as its first argument.
    const auto gather = [&](const auto& self, const Node& node) -> void {
        if (node.isConcealed())
            return;
        if (const auto own = node.text(); !own.empty())
            texts.push_back(own);
        for (const Node* child : node.children())
            self(self, *child);
    };
    for (const Node* layer : scene_->layers())
        gather(gather, *layer);
    return texts;
}

bool Shown::hasText(const std::string& text)
{
    const auto all = texts();
    // The whole text of a node has to match; a part of it isn't enough.
    return std::find(all.begin(), all.end(), text) != all.end();
}

std::string Shown::spoken()
{
    settle();
    std::string text;
    describe(scene_->frontLayer()->speech(), 0, text);
    return text;
}

// What an item must be able to do is decided by suits; ability only words the error. The item is
// returned as a copy because the list it was found in ends with this call.
SpeechItem Shown::item(
    const std::string& name, const std::string& ability, const std::function<bool(const SpeechItem&)>& suits)
{
    settle();
    const SpeechItems items = scene_->frontLayer()->speech();
    const SpeechItem* const found = find(items, name, suits);
    // The message lists all that the front layer says, so that a wrong name is easy to spot.
    if (!found)
        throw std::runtime_error(concat("nothing named \"", name, "\" ", ability, "; there are:\n", spoken()));
    return *found;
}

void Shown::press(const std::string& name)
{
    // The condition makes sure there is something to call, so press() is never called on an item
    // without it.
    item(name, "can be pressed", [](const SpeechItem& item) { return static_cast<bool>(item.press); }).press();
    settle();
}

void Shown::perform(const std::string& name, const std::string& action)
{
    const auto isIt = [&](const Speech::Action& one) { return one.name == action; };
    const SpeechItem found = item(name, concat("has the action \"", action, "\""),
        [&](const SpeechItem& item) { return std::any_of(item.actions.begin(), item.actions.end(), isIt); });
    // The search can't come up empty, since item() only accepts an item that has this action.
    std::find_if(found.actions.begin(), found.actions.end(), isIt)->run();
    settle();
}

Rect Shown::frameOf(const std::string& name)
{
    return item(name, "is there", [](const SpeechItem&) { return true; }).frame;
}

void Shown::enter(const std::string& name, const std::string& text)
{
    item(name, "can be written into", [](const SpeechItem& item) {
        return static_cast<bool>(item.setText);
    }).setText(text);
    settle();
}

std::vector<MenuItem> Shown::menu(const std::string& name)
{
    return item(name, "has a menu", [](const SpeechItem& item) { return static_cast<bool>(item.menu); }).menu();
}

void Shown::choose(const std::string& name, const std::string& itemTitle)
{
    const MenuItems items = menu(name);
    const auto found =
        std::find_if(items.begin(), items.end(), [&](const MenuItem& item) { return item.title == itemTitle; });
    // Only the first item with the title counts. If it is disabled this throws, even if an enabled
    // one of the same title follows.
    if (found == items.end() || !found->isEnabled)
        throw std::runtime_error(concat("the menu of \"", name, "\" has no item \"", itemTitle, "\" to choose"));
    found->action();
    settle();
}

void Shown::moveTo(Point point)
{
    // Settled before, so that the point meets the current layout, and after, so that what the
    // pointer caused is in place.
    settle();
    scene_->pointerMoved(point);
    settle();
}

// A drag that goes nowhere: the pointer moves to the point, is pressed, moves to the same point
// and is released.
void Shown::click(Point point) { drag(point, point); }

void Shown::drag(Point from, Point to)
{
    moveTo(from);
    scene_->pointerDown(from, 1);
    scene_->pointerMoved(to);
    scene_->pointerUp(to);
    settle();
}

void Shown::tick()
{
    scene_->tick(scene_->now());
    settle();
}

void Shown::doubleClick(Point point)
{
    // The first click is complete and settled before the second press, which alone carries the
    // count of 2.
    click(point);
    scene_->pointerDown(point, 2);
    scene_->pointerUp(point);
    settle();
}

void Shown::leave()
{
    scene_->pointerLeft();
    settle();
}

void Shown::scroll(Point at, double points)
{
    settle();
    scene_->scroll(at, {0, points});
    settle();
}

bool Shown::type(const KeyPress& press)
{
    settle();
    // Kept before settling, as the answer belongs to the layout that received the key.
    const bool isHandled = scene_->keyDown(press);
    settle();
    return isHandled;
}

bool Shown::wait(const std::function<bool()>& isDone)
{
    // Pending work runs and the scene settles before each question, so a condition that already
    // holds needs one turn and no sleep. Otherwise it takes 10000 sleeps of a millisecond, at
    // least ten seconds, until this gives up and returns false.
    for (int turn = 0; turn < 10000; ++turn) {
        MainLoop::shared().runPending();
        settle();
        if (isDone())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

std::string Shown::tooltipAt(Point point)
{
    settle();
    return scene_->tooltip(point);
}

} // namespace platform::ui
