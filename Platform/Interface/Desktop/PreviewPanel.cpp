/*
 * Shows one file at a time in a single tool window: as text, as a picture, or as its icon with a
 * few facts. Opening the panel or changing the index asks the source for the count and the item
 * and builds new content, whose task then loads the file into a state that the body watches. Who
 * supplies the source depends on the window with the keyboard: a focus change looks up its
 * controller in a map and hands the panel over. The panel, the map and the last key window are
 * shared by the whole process and have no lock.
 */
#include "Platform/Interface/Desktop/PreviewPanel.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Nodes/FileReads.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/Thumbnails.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Dates.h"
#include "Platform/Language/Numbers.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

#include <algorithm>
#include <fstream>
#include <map>
#include <string_view>

namespace platform::ui {
namespace {

/// What a file holds, as far as it can be shown.
struct Loaded {
    std::optional<FileInfo> item;
    std::string text;
    ImageData picture;
};

/// The first `length` bytes, or a little less: no character is cut through.
std::string_view beginning(std::string_view text, std::size_t length)
{
    if (text.size() <= length)
        return text;
    // In UTF-8 every byte of a character after its first has 10 as its top bits. For 61 c3 a9
    // ("aé") and a length of 2, byte 2 is a9, so the length drops to 1; byte 1 is c3, which starts
    // a character, and the result is "a".
    const auto continues = [&](std::size_t place) { return (static_cast<unsigned char>(text[place]) & 0xc0) == 0x80; };
    while (length > 0 && continues(length))
        --length;
    return text.substr(0, length);
}

Loaded load(const std::string& path, double scale, const IsCancelled& isCancelled)
{
    const auto item = files::info(path);
    // Only plain files are tried as text. Folders, unknown paths and files without showable text,
    // empty ones included, go on to the thumbnail.
    std::string text = item && item->kind == FileInfo::Kind::file ? previewText(path) : std::string();
    if (!text.empty())
        return {item, std::move(text), {}};
    return {item, {}, makeThumbnail(path, {900, 900}, scale, isCancelled)};
}

// The parameters are taken by value because the coroutine outlives the call: references could
// dangle once it is suspended at `co_await`.
Task<> loadInto(std::string path, State<std::optional<Loaded>> shown, double scale)
{
    // Clears the previous file first, so that its content doesn't stand under the new title while
    // the new one is read.
    shown = std::nullopt;
    const std::function<Loaded(const IsCancelled&)> read = [path, scale](const IsCancelled& isCancelled) {
        return load(path, scale, isCancelled);
    };
    shown = co_await readInTurn(read);
}

/// "1.2 MB · 3 Sep 2024, 14:10"
std::string sizeAndDate(const FileInfo& item, const Locale& locale)
{
    const Time modified{static_cast<double>(item.modifiedNanoseconds) / 1e9};
    const std::string date = dateText(modified, "dMMMyjmm", Calendar::current(), locale);
    // A folder gets its date alone.
    return item.kind == FileInfo::Kind::file ? concat(byteCountText(item.size, locale), " · ", date) : date;
}

// A snapshot of what the source said when the content was built, so drawing it again doesn't ask
// the source. `index` counts from 0: index 2 of 5 reads "3 / 5", and a single item gets no
// subtitle.
struct PreviewContent {
    std::optional<PreviewItem> item;
    int index = 0;
    int count = 0;

    Element body() const
    {
        if (!item)
            // tr: The preview panel, while no file is selected.
            return EmptyPage(localized("Nothing to show"), "eye");
        auto shown = state(std::optional<Loaded>());
        const double scale = environment().scale;
        return VStack({.spacing = 0},
            {
                WindowBar(
                    {.title = item->title, .subtitle = count > 1 ? concat(index + 1, " / ", count) : std::string()}),
                when(*shown, [this](const Loaded& loaded) { return content(loaded); }) | fill() |
                    task(item->path, [this, shown, scale] { return loadInto(item->path, shown, scale); }),
            });
    }

private:
    // Picks the first form that the load produced: text, then picture, then icon. It dereferences
    // `item`, so `body` may call it only after its check for an empty one.
    Element content(const Loaded& shown) const
    {
        if (!shown.text.empty())
            return ScrollView(Text(shown.text) | font({12, Weight::regular, true}) | selectable() |
                              fillWidth(Horizontal::leading) | padding(16));
        if (!shown.picture.isEmpty())
            return Image(shown.picture) | padding(16);
        // If the file's facts couldn't be read, it gets the icon of a file and no line with size
        // and date.
        const bool isFolder = shown.item && shown.item->kind == FileInfo::Kind::folder;
        return VStack({.spacing = 12},
            {
                Image(fileIcon(item->path, isFolder, 128, environment().scale)) | frame(128, 128),
                Text(item->title) | font(Font::title3),
                when(shown.item,
                    [](const FileInfo& known) {
                        return Text(sizeAndDate(known, Locale(environment().locale))) | foreground(Color::secondary);
                    }),
            });
    }
};

} // namespace

std::string previewText(const std::string& path)
{
    constexpr std::size_t mostText = 200 << 10;
    constexpr std::size_t longestLine = 5000; // the time for a line grows with the square of its length
    // The one byte beyond the limit shows whether the file goes on: 204,801 bytes read mean that
    // something is left out, 204,800 or fewer that this is all.
    std::string bytes(mostText + 1, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // A short read sets the stream's error state but leaves its bytes in place, and `gcount` tells
    // how many. A file that can't be opened gives 0 and so an empty result.
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    // Must come before the UTF-8 check, which would otherwise reject a long text merely because
    // the limit fell inside a character.
    const std::string_view text = beginning(bytes, mostText);
    if (text.find('\0') != std::string::npos || !isValidUTF8(text) || text.starts_with("%PDF"))
        return {};

    std::string shown;
    for (std::size_t start = 0; start < text.size();) {
        // Without a further newline `find` gives the largest value, and `min` turns it into the
        // last byte. In "ab\ncd" the lines end at 3 and 5, so each keeps its newline. The
        // subtraction can't wrap, as the loop doesn't run for empty text.
        const std::size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
        const std::string_view line = text.substr(start, end - start);
        const std::string_view head = beginning(line, longestLine);
        shown += head;
        // The newline was cut off with the rest of the line and is put back, or the next line
        // would join this one. A line of 6000 letters becomes 5000 letters, "…" and the newline.
        if (head.size() < line.size())
            shown += line.ends_with('\n') ? "…\n" : "…";
        start = end;
    }
    // Marks a file that goes on after the limit, unless its last line was shortened and already
    // ends in the mark.
    return text.size() < bytes.size() && !shown.ends_with("…") ? shown + "…" : shown;
}

struct PreviewPanel::Impl final : SceneWidget {
    explicit Impl(PreviewPanel& owner) : SceneWidget(nullptr, Qt::Tool), panel(owner)
    {
        // KWin gives a tool window no keyboard focus anyway, and takes the attribute for a call for attention.
        setAttribute(Qt::WA_ShowWithoutActivating, !windowSystem::isDesktop("KDE"));
        titleChanged = [this](const std::string& title) { setWindowTitle(toQt(title)); };
        resize(620, 520);
        const QRect area = QGuiApplication::primaryScreen()->availableGeometry();
        move(area.center() - rect().center());
        // Any focus change in the program can change the controller, but a hidden panel isn't
        // handed around.
        connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this] {
            if (QWidget::isVisible())
                panel.updateController();
        });
    }

    void keyPressEvent(QKeyEvent* event) override
    {
        const KeyPress press = keyPressOf(*event);
        // The source sees each key first, so it can take even Escape and the arrows for itself.
        if (source && source->handlePreviewKey(panel, press))
            return;
        if (press.key == Key::escape)
            panel.orderOut();
        else if (press.key == Key::left || press.key == Key::up)
            panel.setCurrentIndex(index - 1);
        else if (press.key == Key::right || press.key == Key::down)
            panel.setCurrentIndex(index + 1);
        else
            SceneWidget::keyPressEvent(event);
    }

    // Only rebuilds the content, and hides `QWidget::show`; `orderFront` therefore names the base
    // class to make the window appear. No source, no items and a null item all end in the empty
    // page.
    void show()
    {
        const int count = source ? source->previewItemCount(panel) : 0;
        const auto item = count > 0 ? source->previewItem(panel, index) : nullptr;
        scene().show(PreviewContent{item ? std::optional(*item) : std::nullopt, index, count});
    }

    PreviewPanel& panel;
    PreviewController* controller = nullptr;
    PreviewSource* source = nullptr;
    int index = 0;
};

namespace {

std::map<Window*, PreviewController*>& controllers()
{
    static std::map<Window*, PreviewController*> all;
    return all;
}

PreviewPanel* thePanel = nullptr;
Window* lastKey = nullptr; // counts while the panel itself has the keyboard

} // namespace

PreviewPanel::PreviewPanel() : impl_(std::make_unique<Impl>(*this)) { joinWindows(*impl_); }

PreviewPanel::~PreviewPanel() = default;

bool PreviewPanel::exists() { return thePanel != nullptr; }

PreviewPanel& PreviewPanel::shared()
{
    if (!thePanel)
        thePanel = new PreviewPanel; // until the process ends, like the system's own
    return *thePanel;
}

void PreviewPanel::setController(Window& window, PreviewController* controller)
{
    // For a window without an entry `operator[]` adds a null one, so `former` is null then. The
    // entry is erased again below if no controller is set.
    PreviewController* const former = std::exchange(controllers()[&window], controller);
    if (!controller) {
        controllers().erase(&window);
        // `orderFront` reaches through `lastKey`, so a window that takes out its controller is
        // forgotten here too.
        if (lastKey == &window)
            lastKey = nullptr;
    }
    // Runs after the map has changed, because `updateController` reads it. The former controller
    // gets its `endPreviewPanelControl` before this returns, while it must still be alive.
    if (thePanel && former && thePanel->impl_->controller == former && former != controller)
        thePanel->updateController();
}

bool PreviewPanel::isVisible() const { return impl_->QWidget::isVisible(); }

void PreviewPanel::orderFront()
{
    // Needed even if the index hasn't changed: `setCurrentIndex` builds nothing while the panel is
    // hidden, and `orderOut` has emptied the scene.
    impl_->show();
    impl_->winId(); // makes the system's window
    // `windowHandle` is null until `winId` has run. The parent is set before the window shows, so
    // that it appears above its window from the start.
    impl_->windowHandle()->setTransientParent(lastKey ? lastKey->widget()->windowHandle() : nullptr);
    impl_->QWidget::show();
    impl_->raise();
}

void PreviewPanel::orderOut()
{
    impl_->hide();
    // Drops the content with its text or picture, after hiding, so that nobody sees the panel go
    // blank.
    impl_->scene().show({});
}

void PreviewPanel::updateController()
{
    // With no key window among the program's own, `lastKey` stays, so the panel keeps its
    // controller when the user clicks into it.
    if (Window* const key = Window::key())
        lastKey = key;
    const auto found = controllers().find(lastKey);
    PreviewController* next = found == controllers().end() ? nullptr : found->second;
    if (next && !next->acceptsPreviewPanelControl(*this))
        next = nullptr;
    // Focus changes are frequent; without this the same controller would be ended and begun at
    // each of them.
    if (next == impl_->controller)
        return;
    // The new controller is stored before either callback, so a callback that leads back here
    // finds the change already made. The former ends first and can clear its source without wiping
    // out the one that the next sets.
    if (PreviewController* const former = std::exchange(impl_->controller, next))
        former->endPreviewPanelControl(*this);
    if (next)
        next->beginPreviewPanelControl(*this);
}

PreviewSource* PreviewPanel::source() const { return impl_->source; }

void PreviewPanel::setSource(PreviewSource* source)
{
    impl_->source = source;
    reloadData();
}

void PreviewPanel::reloadData() { setCurrentIndex(impl_->index); }

int PreviewPanel::currentIndex() const { return impl_->index; }

void PreviewPanel::setCurrentIndex(int index)
{
    const int count = impl_->source ? impl_->source->previewItemCount(*this) : 0;
    // The inner `max` keeps the upper bound from falling below the lower, which `clamp` doesn't
    // allow. With 3 items, 7 becomes 2 and -1 becomes 0; with none the index is 0.
    impl_->index = std::clamp(index, 0, std::max(0, count - 1));
    if (isVisible())
        impl_->show();
}

} // namespace platform::ui
