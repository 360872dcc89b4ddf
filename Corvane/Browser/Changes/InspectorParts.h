#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Fact.h"
#include "Platform/Interface/Element.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct FileHistory;

/// An inspector's first row: the item's icon, name and folder.
struct InspectorTitle {
    std::string path;
    bool isFolder = false;
    BrowserText text;

    platform::ui::Element body() const;
};

/// Labelled values in two columns.
struct FactGrid {
    std::vector<Fact> facts;

    platform::ui::Element body() const;

    friend bool operator==(const FactGrid&, const FactGrid&) = default;
};

/// A note with a title, as wide as its column.
struct NoteBox {
    std::string title;
    std::string message;
    bool attention = false;

    platform::ui::Element body() const;

    friend bool operator==(const NoteBox&, const NoteBox&) = default;
};

/// A row of an inspector that leads to another page: `label`, then a chevron.
struct InspectorLink {
    platform::ui::Elements label;
    platform::ui::Handler<> action;

    platform::ui::Element body() const;
};

/// The scrolling column that holds an inspector's parts.
platform::ui::Element inspectorColumn(platform::ui::Elements parts);

/// The note for an item that was created and deleted between two backups. `history` may be null.
std::optional<NoteBox> noCopyNote(const FileHistory* history);

/// The fact that ends an inspector's grid: the item's state on this Mac or, without a history, the error of loading it.
std::vector<Fact> historyFacts(
    const FileHistory* history, const std::optional<std::string>& error, const BrowserText& text);

} // namespace corvane
