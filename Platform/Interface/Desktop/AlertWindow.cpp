/*
 * Shows an alert as an application-modal window and blocks its caller in a nested event loop until
 * there is an answer. A pressed button stores its index and ends the loop; Escape and the window's
 * close button end it without an index, and the cancel button's index is returned instead. An
 * alert of several buttons without a cancel button can't be dismissed in these two ways.
 */
#include "Platform/Interface/Desktop/AlertWindow.h"

#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Views.h"

#include <QCloseEvent>
#include <QEventLoop>
#include <QScreen>
#include <QWindow>

namespace platform::ui {
namespace {

struct AlertContent {
    Alert alert;
    Handler<void(int)> answer;

    Element body() const
    {
        return VStack({.alignment = Horizontal::leading, .spacing = 8},
                   {
                       Text(alert.title) | font(14, Weight::semibold) | speech({.isHeader = true}),
                       when(!alert.text.empty(), [this] { return Text(alert.text) | selectable(); }),
                       buttons() | padding({.top = 12}),
                   }) |
               padding(20) | frame({.width = 420});
    }

private:
    /// The first button is the default one and stands at the trailing edge.
    Element buttons() const
    {
        // The spacer takes the free width, and the loop runs backwards: buttons 0, 1, 2 are laid
        // out as 2, 1, 0.
        Elements row{Spacer()};
        for (int index = static_cast<int>(alert.buttons.size()) - 1; index >= 0; --index) {
            const Element button =
                Button(Text(alert.buttons[static_cast<std::size_t>(index)]) | frame({.minWidth = 52}),
                    [this, index] { answer(index); });
            row.push_back(index == 0 ? button | defaultAction() : button);
        }
        return HStack({.spacing = 8}, std::move(row));
    }
};

class AlertWindow final : public SceneWidget {
public:
    // A single button is also the cancel button, whatever the alert says, so such an alert can
    // always be dismissed.
    explicit AlertWindow(const Alert& alert)
        : SceneWidget(nullptr, Qt::Dialog), cancelButton_(alert.buttons.size() == 1 ? 0 : alert.cancelButton)
    {
        setWindowModality(Qt::ApplicationModal);
        setAccessibleName(QString::fromStdString(alert.title));
        setAccessibleDescription(QString::fromStdString(alert.text));
        setFollowsContent(true);
        otherKey = [this](const KeyPress& press) {
            if (press.key == Key::escape && cancelButton_)
                loop_.quit();
            return true; // the main menu's commands wait for the answer
        };
        joinWindows(*this);
        scene().show(AlertContent{alert, [this](int index) {
                                      pressed_ = index;
                                      loop_.quit();
                                  }});
        refresh();
    }
    ~AlertWindow() override { leaveWindows(*this); }

    /// `owner` isn't made the parent: it may be destroyed while the alert is open.
    int run(QWidget* owner)
    {
        move((owner ? owner->geometry() : screen()->availableGeometry()).center() - rect().center());
        // Without this `windowHandle()` would be null in the next line. The transient parent is
        // set before `show`, so that the window manager knows it when the window appears.
        winId(); // creates the native window
        windowHandle()->setTransientParent(owner ? owner->windowHandle() : nullptr);
        show();
        activateWindow();
        setFocus();
        loop_.exec();
        // With cancel button 2, Escape gives 2. The final 0 is for a loop that ended without an
        // answer though there is no cancel button, as when the application exits.
        return pressed_.value_or(cancelButton_.value_or(0));
    }

protected:
    void closeEvent(QCloseEvent* event) override
    {
        // An ignored event keeps the window open.
        event->setAccepted(cancelButton_.has_value());
        if (cancelButton_)
            loop_.quit();
    }

private:
    const std::optional<int> cancelButton_;
    std::optional<int> pressed_;
    QEventLoop loop_;
};

} // namespace

int runAlertWindow(Alert alert, QWidget* owner)
{
    if (alert.buttons.empty())
        // tr: The only button of an alert that just informs.
        alert.buttons = {localized("OK")};
    return AlertWindow(alert).run(owner);
}

} // namespace platform::ui
