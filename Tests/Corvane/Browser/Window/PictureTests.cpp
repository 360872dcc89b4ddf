#include "Platform/Foundation/Text.h"
#include "Sources/Base/CaseNames.h"
#include "Tests/Corvane/Browser/Window/SampleWindow.h"

#include <cstdlib>

namespace corvane::samples {
namespace {

using namespace platform::ui;

struct Look {
    const char* language;
    ColorScheme scheme;
    Size size;
};

void drawPages(FixtureBrowser::Scenario scenario, const Look& look, const std::string& folder)
{
    const auto source = std::make_shared<FixtureBrowser>(
        scenario, std::nullopt, platform::Calendar::current(), FixtureNames::marketing(look.language));
    SampleWindow window(source, look.size, {.locale = look.language, .colorScheme = look.scheme});
    BrowserModel& model = *window.model;
    const auto save = [&](const char* page) {
        window.settle();
        window.shown.save(platform::concat(folder, '/', caseName(scenario), '-', page, '-', look.language,
            look.scheme == ColorScheme::dark ? "-dark-" : "-light-", static_cast<int>(look.size.width), ".png"));
    };

    save("glance");
    model.setSection(allChanges);
    save("all");
    model.setSection(BrowserSection::filter(ChangeFilter::deleted));
    save("deleted");
    if (scenario != FixtureBrowser::Scenario::normal)
        return;
    model.setSection(BrowserSection::filter(ChangeFilter::lastCopyAtRisk));
    save("risk");
    model.setSection(BrowserSection::health());
    save("health");

    window.show(allChanges);
    for (const ChangeGroup& group : (*model.listing)->groups)
        model.setExpanded(ChangeRows::hiddenRowID(group), true);
    model.setSelection(ChangeRows::hiddenRowID((*model.listing)->groups.front()));
    window.waitFor([&] { return !window.isLoadingLevel(); });
    save("hidden");

    model.pinFolder(home + "Library");
    model.pinFolder(home + "Documents/Gone");
    window.waitFor([&] { return !model.pinStates->gone.empty(); });
    save("gone");
    model.pinFolder(home + "Library");
    window.settle();
    window.waitFor([&] { return !window.isLoadingLevel(); });
    save("pinned");

    model.setTreatment(ChangeVisibility::shown, home + ".ssh", false);
    model.setTreatment(ChangeVisibility::hidden, source->data().path("Documents/notes.md"), true);
    model.showsOverrides = true;
    save("overrides");
    model.showsOverrides = false;

    model.setQuery("pdf");
    window.waitFor([&] {
        return model.selectedSearchResult() && *model.selectionHistory &&
               (*model.selectionHistory)->path == *model.searchSelection;
    });
    save("search");
    model.openHistory(source->data().path("Documents/Taxes 2026/receipts.pdf"));
    window.waitFor([&] { return model.fileHistory->has_value(); });
    save("history");
}

/// Draws every page for people to look at, into the folder that CORVANE_PICTURES names.
TEST(WindowPictures, EveryPageInEveryScenario)
{
    const char* const folder = std::getenv("CORVANE_PICTURES");
    if (!folder)
        GTEST_SKIP() << "CORVANE_PICTURES names no folder";
    for (const char* language : {"en", "de", "es"}) {
        UILanguage::setPinned(language); // also for the source's threads
        for (const FixtureBrowser::Scenario scenario : allCases<FixtureBrowser::Scenario>()) {
            for (const ColorScheme scheme : {ColorScheme::light, ColorScheme::dark}) {
                for (const Size size : {Size{788, 520}, Size{1280, 800}})
                    drawPages(scenario, {language, scheme, size}, folder);
            }
        }
    }
    UILanguage::setPinned(std::nullopt);
}

} // namespace
} // namespace corvane::samples
