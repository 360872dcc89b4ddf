#include "Corvane/Shell/AboutPanel.h"

#include "Corvane/Shell/Feedback/Website.h"
#include "Platform/Interface/Desktop/AboutPanel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

Element AboutCredits::body() const
{
    // tr: About panel: a link to the website's release notes of the running version.
    const std::string notes = UILanguage::localized("Release Notes");
    return VStack({.spacing = 6},
               {
                   Text(linked(Website::name(), Website::base())),
                   Text(linked(notes, Website::releases(version, UILanguage::currentLanguage()))),
               }) |
           font(11);
}

void showAboutPanel() { showStandardAboutPanel(AboutCredits{platform::Bundle::main()->info("version")}); }

} // namespace corvane
