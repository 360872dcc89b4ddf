#include "Platform/Interface/Nodes/Toolkit.h"

#include <QApplication>

namespace platform::ui {

void needToolkit()
{
    if (QCoreApplication::instance())
        return;
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    static int count = 1;
    static char name[] = "quillmere";
    static char* arguments[] = {name, nullptr};
    static auto* const application =
        new QApplication(count, arguments); // as long as the process: nothing may outlive it
    static_cast<void>(application);
}

} // namespace platform::ui
