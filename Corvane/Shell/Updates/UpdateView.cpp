#include "Corvane/Shell/Updates/UpdateView.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

using platform::updates::UpdateError;

namespace {

struct UpdateMessage {
    Element icon;
    std::string headline;
    std::string detail;
};

std::string updateFailureText(UpdateError::Kind failure)
{
    switch (failure) {
    case UpdateError::Kind::download:
        // tr: Update window: why the check failed.
        return UILanguage::localized("The update server can’t be reached. Check your connection and try again.");
    case UpdateError::Kind::signature:
        // tr: Update window: why the check failed.
        return UILanguage::localized("The list of updates doesn’t carry Quillmere’s signature, so it was ignored.");
    case UpdateError::Kind::format: break;
    }
    // tr: Update window: why the check failed.
    return UILanguage::localized("The list of updates can’t be read. Try again later.");
}

UpdateMessage updateMessage(const UpdateView& view)
{
    // tr: Update window, below its headline. %@: the running version, such as “1.0.1”.
    const std::string running = UILanguage::localized({"You have version %@.", view.runningVersion});
    if (!view.outcome) {
        // tr: Update window while it checks.
        return {Spinner() | controlSize(ControlSize::small), UILanguage::localized("Checking for updates…"), running};
    }
    if (view.outcome->failure) {
        return {Symbol("exclamationmark.triangle") | foreground(CorvaneAttention),
            // tr: Update window: the check failed.
            UILanguage::localized("Couldn’t check for updates"), updateFailureText(*view.outcome->failure)};
    }
    if (view.outcome->update) {
        return {Symbol("arrow.down.circle") | foreground(Color::accent),
            // tr: Update window. %@: the new version, such as “1.0.1”.
            UILanguage::localized({"Quillmere %@ is available", view.outcome->update->version}), running};
    }
    // tr: Update window: there is no newer version.
    const std::string headline = UILanguage::localized("Quillmere is up to date");
    return {Symbol("checkmark.circle.fill") | foreground(Color::green), headline, running};
}

Element releaseNotesBox(const std::string& notes)
{
    const Shape card = Shape::roundedRectangle(6);
    return ScrollView(Text(notes) | font(12) | selectable() | fillWidth(Horizontal::leading) | padding(10)) |
           frame({.height = 140}) | background(Color::textBackground, card) | border(Color::separator, card);
}

Element updateButtons(const UpdateView& view)
{
    if (!view.outcome)
        return Button(UILanguage::localized("Cancel"), view.close) | cancelAction();
    if (!view.outcome->update)
        return Button(UILanguage::localized("OK"), view.close) | defaultAction();
    return HStack({
        // tr: Update window: closes it without installing.
        Button(UILanguage::localized("Not Now"), view.close) | cancelAction(),
        // tr: Update window: opens the website's page of the new version.
        Button(UILanguage::localized("Install…"), view.install) | defaultAction(),
    });
}

} // namespace

Element UpdateView::body() const
{
    const UpdateMessage message = updateMessage(*this);
    const std::string notes = outcome && outcome->update ? outcome->update->notes : "";
    const Element texts = VStack({.alignment = Horizontal::leading, .spacing = 2},
                              {
                                  Text(message.headline) | font(15, Weight::semibold),
                                  Text(message.detail) | font(12) | foreground(Color::secondary),
                              }) |
                          idealHeight() | fillWidth(Horizontal::leading);
    return VStack({.alignment = Horizontal::trailing, .spacing = 16},
               {
                   HStack({.spacing = 12}, {message.icon | font(24) | frame(32, 32) | unspoken(), texts}),
                   when(!notes.empty(), [&] { return releaseNotesBox(notes); }),
                   updateButtons(*this),
               }) |
           padding(20) | frame({.width = 420});
}

} // namespace corvane
