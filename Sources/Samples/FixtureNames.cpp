/*
 * Rewrites sample paths for marketing pictures and leaves them alone otherwise. A path inside the
 * sample project first gets its web app counterpart, which needs the whole path in its original
 * spelling. Then the path is split, each component is translated on its own through the language's
 * table, and the parts are joined again. The tables hold string views of literals, so nothing here
 * depends on the lifetime of a caller's text.
 */
#include "Sources/Samples/FixtureNames.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace corvane {
namespace {

// Tables of these are searched for an exact match, so `from` is a complete name or path and not a
// fragment.
struct Replacement {
    std::string_view from;
    std::string_view to;
};

// clang-format off
constexpr Replacement englishNames[] = {
    {"Corvane pitch.key", "Quarterly review.key"},
    {"Steuer 2024", "Tax return 2024"},
    {"Steuer 2025_final.pdf", "Tax return 2025_final.pdf"},
    {"Steuer 2025 Belege.numbers", "Tax return 2025.numbers"},
    {"Nebenkosten.pdf", "Utilities.pdf"},
    {"Spenden.xlsx", "Donations.xlsx"},
};

// Each entry matches a whole component: "Taxes 2026" needs its own row because the "Taxes" row
// doesn't apply inside it. The order of the rows has no effect while the `from` values are unique.
constexpr Replacement germanNames[] = {
    {"Projects", "Projekte"},
    {"Photos", "Fotos"},
    {"Lisbon", "Lissabon"},
    {"Taxes 2026", "Steuern 2026"},
    {"Taxes", "Steuern"},
    {"receipts.pdf", "Belege.pdf"},
    {"Contracts", "Verträge"},
    {"lease.pdf", "Mietvertrag.pdf"},
    {"Letters", "Briefe"},
    {"landlord.docx", "Vermieter.docx"},
    {"quote-quembry.docx", "Angebot Quembry.docx"},
    {"notes.md", "Notizen.md"},
    {"Archive 2025", "Archiv 2025"},
    {"invoice-0412.pdf", "Rechnung-0412.pdf"},
    {"invoice-0519.pdf", "Rechnung-0519.pdf"},
    {"invoice-0623.pdf", "Rechnung-0623.pdf"},
    {"contract-draft.docx", "Vertragsentwurf.docx"},
    {"old-invoice-scan.pdf", "alter-Rechnungsscan.pdf"},
    {"photos-2025.zip", "Fotos-2025.zip"},
    {"draft-reply.txt", "Antwort-Entwurf.txt"},
    {"Drafts", "Entwürfe"},
    {"Offer Harrowel v2.pages", "Angebot Harrowel v2.pages"},
    {"Travel", "Reisen"},
    {"Lisbon itinerary.pdf", "Reiseplan Lissabon.pdf"},
    {"Talks", "Vorträge"},
    {"slides.pdf", "Folien.pdf"},
    {"Corvane pitch.key", "Quartalsbericht.key"},
};

// Unlike the German table, this one also has rows for the files whose sample names are already
// German.
constexpr Replacement spanishNames[] = {
    {"Projects", "Proyectos"},
    {"Photos", "Fotos"},
    {"Lisbon", "Lisboa"},
    {"Taxes 2026", "Impuestos 2026"},
    {"Taxes", "Impuestos"},
    {"receipts.pdf", "Recibos.pdf"},
    {"Contracts", "Contratos"},
    {"lease.pdf", "Contrato de alquiler.pdf"},
    {"Letters", "Cartas"},
    {"landlord.docx", "Casero.docx"},
    {"quote-quembry.docx", "Presupuesto Quembry.docx"},
    {"notes.md", "Notas.md"},
    {"Archive 2025", "Archivo 2025"},
    {"invoice-0412.pdf", "Factura-0412.pdf"},
    {"invoice-0519.pdf", "Factura-0519.pdf"},
    {"invoice-0623.pdf", "Factura-0623.pdf"},
    {"contract-draft.docx", "Borrador de contrato.docx"},
    {"old-invoice-scan.pdf", "escaneo-factura-antigua.pdf"},
    {"photos-2025.zip", "Fotos-2025.zip"},
    {"draft-reply.txt", "Borrador de respuesta.txt"},
    {"Drafts", "Borradores"},
    {"Offer Harrowel v2.pages", "Oferta Harrowel v2.pages"},
    {"Travel", "Viajes"},
    {"Lisbon itinerary.pdf", "Itinerario Lisboa.pdf"},
    {"Talks", "Charlas"},
    {"slides.pdf", "Diapositivas.pdf"},
    {"Corvane pitch.key", "Informe trimestral.key"},
    {"Steuer 2024", "Renta 2024"},
    {"Steuer 2025_final.pdf", "Renta 2025_final.pdf"},
    {"Steuer 2025 Belege.numbers", "Renta 2025 recibos.numbers"},
    {"Nebenkosten.pdf", "Gastos de la comunidad.pdf"},
    {"Spenden.xlsx", "Donativos.xlsx"},
};

// These keys are paths below the project folder and may span several components, so they must be
// looked up before the path is split.
constexpr Replacement webAppSources[] = {
    {"Sources/TMUtil.cpp", "src/checkout.ts"},
    {"Package.cpp", "vite.config.ts"},
    {"Sources/BackupHealth.cpp", "src/cart.ts"},
    {"Sources/ChangeIndex.cpp", "components/Cart.ts"},
    {"Sources/WatchdogStatus.cpp", "src/api.ts"},
    {"Sources/TMPreferences.cpp", "src/format.ts"},
    {"Sources/Pipeline.cpp", "components/Checkout.ts"},
    {"Tests/TMUtilTests.cpp", "tests/checkout.test.ts"},
    {"Tests/WatchdogStatusTests.cpp", "tests/cart.test.ts"},
};
// clang-format on

struct NameLanguage {
    std::span<const Replacement> names;
    // The defaults are the English spellings, so a screenshot name keeps its text when only
    // `names` is set.
    std::string_view screenshot = "Screenshot ";
    std::string_view at = " at ";
};

// The code must match exactly: "de" selects German, but "de-DE" falls through to English.
NameLanguage nameLanguage(const std::string& code)
{
    if (code == "de")
        return {germanNames, "Bildschirmfoto ", " um "};
    if (code == "es")
        return {spanishNames, "Captura de pantalla ", " a las "};
    return {englishNames};
}

std::optional<std::string> replacementFor(std::string_view text, std::span<const Replacement> table)
{
    const auto found = std::ranges::find(table, text, &Replacement::from);
    return found == table.end() ? std::nullopt : std::optional<std::string>(found->to);
}

// The search resumes behind the inserted text. Replacing " at " with " at ", as English does,
// would otherwise find the same spot forever. `from` must not be empty, since an empty text is
// found at every position.
std::string replacingAll(std::string text, std::string_view from, std::string_view to)
{
    for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    return text;
}

/// The web app's counterpart of a path inside the sample project.
std::string webAppPath(const std::string& path)
{
    constexpr std::string_view bundle = "build/Corvane.app/";
    constexpr std::string_view objects = ".build/arm64-apple-macosx/debug/CorvaneCore.build/";
    constexpr std::string_view objectEnding = ".cpp.o";

    if (const auto source = replacementFor(path, webAppSources))
        return *source;
    // For example, "build/Corvane.app/Contents/MacOS/Corvane" becomes "out/Web
    // App.app/Contents/MacOS/Web App". Other files in the bundle, such as "Contents/Info.plist",
    // only change their prefix.
    if (path.starts_with(bundle)) {
        const std::string rest =
            replacingAll(path.substr(bundle.size()), "Frameworks/CorvaneCore.framework/Versions/A/CorvaneCore",
                "Frameworks/Electron Framework.framework/Versions/A/Electron Framework");
        return "out/Web App.app/" + replacingAll(rest, "MacOS/Corvane", "MacOS/Web App");
    }
    // "TMUtil.cpp.o" in the objects folder becomes "node_modules/.vite/deps/tmutil.ts". The prefix
    // ends in a slash and the ending contains none, so the two can't overlap and the length below
    // can't wrap around.
    if (path.starts_with(objects) && path.ends_with(objectEnding)) {
        const std::string name = path.substr(objects.size(), path.size() - objects.size() - objectEnding.size());
        return "node_modules/.vite/deps/" + platform::lowercased(name) + ".ts";
    }
    // A project file without a rule, such as "README.md", keeps its name and only moves to the web
    // app's folder.
    return path;
}

std::string translatedName(const std::string& name, const NameLanguage& language)
{
    if (const auto translated = replacementFor(name, language.names))
        return *translated;
    // Both parts must be present, so that an ordinary name with " at " in it is left alone. In
    // German, "Screenshot 2026-10-03 at 11.02.png" becomes "Bildschirmfoto 2026-10-03 um
    // 11.02.png".
    if (name.starts_with("Screenshot ") && name.find(" at ") != std::string::npos)
        return replacingAll(replacingAll(name, "Screenshot ", language.screenshot), " at ", language.at);
    return name;
}

} // namespace

FixtureNames FixtureNames::marketing(std::string language)
{
    FixtureNames names;
    // The code is stored as given and only interpreted in `relative`. Two unsupported codes
    // therefore produce the same names but compare as different.
    names.marketingLanguage_ = std::move(language);
    return names;
}

std::string FixtureNames::relative(const std::string& path) const
{
    if (!marketingLanguage_)
        return path;
    constexpr std::string_view project = "Projects/corvane/";
    // With "de", "Projects/corvane/Package.cpp" becomes "Projects/web-app/vite.config.ts" here and
    // "Projekte/web-app/vite.config.ts" after the loop. Translating first would change "Projects"
    // and the prefix would no longer match.
    const std::string rewritten =
        path.starts_with(project) ? "Projects/web-app/" + webAppPath(path.substr(project.size())) : path;

    const NameLanguage language = nameLanguage(*marketingLanguage_);
    std::vector<std::string> components = platform::split(rewritten, '/');
    for (std::string& component : components)
        component = translatedName(component, language);
    return platform::join(components, "/");
}

std::string FixtureNames::path(const std::string& path, const std::string& home) const
{
    // The slash keeps a sibling such as "/Users/jorin2" from counting as part of the home folder.
    const std::string prefix = home + "/";
    return path.starts_with(prefix) ? prefix + relative(path.substr(prefix.size())) : path;
}

// The whole path is mapped before its last component is taken, because the project rules depend on
// the folders: "Package.cpp" alone would stay as it is.
std::string FixtureNames::name(const std::string& path) const { return platform::paths::lastComponent(relative(path)); }

} // namespace corvane
