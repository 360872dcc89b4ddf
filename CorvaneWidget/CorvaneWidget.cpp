/*
 * Runs the widget extension with a single widget, Quillmere's.
 */
#include "CorvaneWidget/Timeline/QuillmereWidget.h"
#include "Platform/Widgets/WidgetExtension.h"

int main() { return platform::ui::runWidgets({corvane::QuillmereWidget().body()}); }
