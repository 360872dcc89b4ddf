/*
 * Walks a sample window through its pages and hands each one to the picture check, for the
 * combinations of language, scenario, colour scheme and size. The pages share one window and one
 * model, so the order counts: pins, overrides and the search stay in place for the pages after
 * them. Before each picture the window settles, and steps whose content settle does not cover have
 * a wait of their own.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Base/CaseNames.h"
#include "Tests/Corvane/Browser/Window/SampleWindow.h"
#include "Tests/Support/PictureCheck.h"

namespace corvane::samples {
namespace {

using namespace platform::ui;

struct Look {
    std::string language;
    ColorScheme scheme;
    Size size;
};

void drawPages(FixtureBrowser::Scenario scenario, const Look& look)
{
    const auto source = std::make_shared<FixtureBrowser>(
        scenario, std::nullopt, platform::Calendar::current(), FixtureNames::marketing(look.language));
    SampleWindow window(source, look.size, {.locale = look.language, .colorScheme = look.scheme});
    BrowserModel& model = *window.model;
    const auto check = [&](const char* page) {
        window.settle();
        // The name is made of scenario, page, language, scheme and width, as in "-dark-788". The
        // height is not part of it, so two sizes of equal width would share a picture.
        pictures::check(window.shown,
            platform::concat(caseName(scenario), '-', page, '-', look.language,
                look.scheme == ColorScheme::dark ? "-dark-" : "-light-", static_cast<int>(look.size.width)));
    };

    check("glance");
    model.setSection(allChanges);
    check("all");
    model.setSection(BrowserSection::filter(ChangeFilter::deleted));
    check("deleted");
    // Scenarios other than the normal one stop after three pages.
    if (scenario != FixtureBrowser::Scenario::normal)
        return;
    model.setSection(BrowserSection::filter(ChangeFilter::lastCopyAtRisk));
    check("risk");
    model.setSection(BrowserSection::health());
    check("health");

    window.show(allChanges);
    for (const ChangeGroup& group : (*model.listing)->groups)
        model.setExpanded(ChangeRows::hiddenRowID(group), true);
    model.setSelection(ChangeRows::hiddenRowID((*model.listing)->groups.front()));
    // Hidden levels load on their own; settle looks at the section and the history alone.
    window.waitFor([&] { return !window.isLoadingLevel(); });
    check("hidden");

    model.pinFolder(home + "Library");
    model.pinFolder(home + "Documents/Gone");
    // The sample lookup reports paths that end in "Gone" as missing, which fills this set.
    window.waitFor([&] { return !model.pinStates->gone.empty(); });
    check("gone");
    model.pinFolder(home + "Library");
    window.settle();
    window.waitFor([&] { return !window.isLoadingLevel(); });
    check("pinned");

    // The last argument is false for a choice about a folder and true for one about a file.
    model.setTreatment(ChangeVisibility::shown, home + ".ssh", false);
    model.setTreatment(ChangeVisibility::hidden, source->data().path("Documents/notes.md"), true);
    model.showsOverrides = true;
    check("overrides");
    model.showsOverrides = false;

    model.setQuery("pdf");
    // Waits until the history belongs to the selected search result and is not left over from an
    // earlier selection.
    window.waitFor([&] {
        return model.selectedSearchResult() && *model.selectionHistory &&
               (*model.selectionHistory)->path == *model.searchSelection;
    });
    check("search");
    model.openHistory(source->data().path("Documents/Taxes 2026/receipts.pdf"));
    window.waitFor([&] { return model.fileHistory->has_value(); });
    check("history");
}

TEST(WindowPictures, EveryPageInEveryScenario)
{
    for (const std::string& language : pictures::languages()) {
        UILanguage::setPinned(language); // also for the source's threads
        for (const FixtureBrowser::Scenario scenario : allCases<FixtureBrowser::Scenario>()) {
            for (const ColorScheme scheme : pictures::schemes()) {
                for (const Size size : pictures::variants({Size{788, 520}, Size{1280, 800}}))
                    drawPages(scenario, {language, scheme, size});
            }
        }
    }
    // The pinned language is global, so later tests would inherit the last one.
    UILanguage::setPinned(std::nullopt);
}

} // namespace
} // namespace corvane::samples
