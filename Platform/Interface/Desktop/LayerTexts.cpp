/*
 * Holds one language state for the whole process, which `setLayerLocale` replaces and `localized`
 * reads. A text comes from the catalogue of the language's folder, or is the English one if there
 * is no folder or catalogue.
 */
#include "Platform/Interface/Desktop/LayerTexts.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Services/Installation.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <QPointer>
#include <QTranslator>

namespace platform::ui {
namespace {

struct LayerLanguage {
    Locale locale{"en"};
    std::shared_ptr<const Bundle> bundle; // the language's folder; null if there is none
    QPointer<QTranslator> toolkitTexts;
};

LayerLanguage& layerLanguage()
{
    static auto& language = *new LayerLanguage;
    return language;
}

} // namespace

void setLayerLocale(const std::string& identifier)
{
    LayerLanguage& language = layerLanguage();
    // The state starts as "en", so choosing "en" first opens no folder.
    if (language.locale == Locale(identifier))
        return;
    language.locale = Locale(identifier);
    const std::string code = language.locale.language();
    // The code "de" leads to the folder "de.lproj" here and to the toolkit's "qtbase_de" below.
    language.bundle =
        Bundle::open(paths::append(resourcesFolder(), concat(installation::applicationName, ".app/", code, ".lproj")));

    // A translator's destructor also uninstalls it. The QPointer then becomes null, so returning
    // early below leaves no dangling pointer for the next change.
    delete language.toolkitTexts;
    if (!language.bundle)
        return; // the toolkit stays English too, so that a dialog is in one language
    language.toolkitTexts = new QTranslator(QCoreApplication::instance());
    if (language.toolkitTexts->load(
            QString::fromStdString("qtbase_" + code), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(language.toolkitTexts);
}

std::string localized(const LocalizableText& text)
{
    const LayerLanguage& language = layerLanguage();
    const Catalogue* const catalogue = language.bundle ? language.bundle->texts() : nullptr;
    return catalogue ? catalogue->text(text, language.locale) : text.english(language.locale);
}

} // namespace platform::ui
