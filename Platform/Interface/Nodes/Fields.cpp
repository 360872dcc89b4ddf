/*
 * Builds text, search and date fields around toolkit widgets, and a picker out of a menu. A view
 * reads its binding in body() and hands the value to a node, whose update() copies it into the
 * widget. The user's edits travel back through a handler into the binding and return with the next
 * update, so update() compares before it sets anything. Focus takes a similar way into the view's
 * state, which decides how the frame looks.
 */
#include "Platform/Interface/Fields.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Buttons.h"
#include "Platform/Interface/Events.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/Nodes/NativeNode.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Speech.h"
#include "Platform/Interface/Stacks.h"
#include "Platform/Interface/Symbol.h"
#include "Platform/Interface/Text.h"

#include <QDateEdit>
#include <QDateTime>
#include <QLineEdit>

namespace platform::ui {
namespace {

struct LineValues {
    std::string label;
    std::string text;
    std::string prompt;
    Handler<void(std::string)> edited;
    Handler<void(bool)> focused;
};

/// The toolkit's line of text, without a frame.
class LineNode final : public NodeWith<LineNode, NativeNode, LineValues> {
public:
    std::string text() const override { return values().text.empty() ? values().prompt : values().text; }
    SpeechItems speech() override
    {
        // Text set through speech takes the same way as typed text, through the edited handler.
        return fieldSpeech(
            values().label, values().text, [edited = values().edited](const std::string& text) { edited(text); });
    }

protected:
    std::unique_ptr<QWidget> makeField() override
    {
        auto line = std::make_unique<QLineEdit>();
        line->setFrame(false);
        // Negative margins widen the room for the text by 2 on the left and right.
        line->setTextMargins(-2, 0, -2, 0);
        // textEdited is sent for the user's edits and not for setText, so update() can set the
        // text without reporting it as an edit.
        QObject::connect(line.get(), &QLineEdit::textEdited, line.get(),
            [this](const QString& text) { Handler<void(std::string)>(values().edited)(text.toStdString()); });
        // With this policy the widget sends a signal instead of opening its menu itself; the
        // standard entries then come up through popUpMenu in the element's colour scheme.
        line->setContextMenuPolicy(Qt::CustomContextMenu);
        QObject::connect(line.get(), &QWidget::customContextMenuRequested, [this, line = line.get()](QPoint point) {
            popUpMenu(line->createStandardContextMenu(), line->mapToGlobal(point), environment().colorScheme);
        });
        return line;
    }
    void update(const Recipe*) override
    {
        prepareField();
        auto& line = static_cast<QLineEdit&>(field());
        const QString text = toQt(values().text);
        // After each typed letter the same text comes back from the binding. Setting it again
        // would move the cursor to the end and drop the selection and the undo history.
        if (line.text() != text)
            line.setText(text);
        line.setPlaceholderText(toQt(values().prompt));
        line.setAccessibleName(toQt(values().label));
        repaint();
    }
    void fieldFocused(bool hasFocus) override { Handler<void(bool)>(values().focused)(hasFocus); }
};

/// The frame around a field, which tells whether it has the focus.
Element framed(Element inside, bool isFocused)
{
    const Environment& around = environment();
    const Shape shape = Shape::roundedRectangle(6);
    // Padding and least height come before background and border, so both enclose the widened area
    // and not just the text.
    return std::move(inside) | padding({.horizontal = 7}) |
           frame({.minHeight = around.controlSize == ControlSize::small ? 20.0 : 24.0}) |
           background(Color::textBackground, shape) |
           border(isFocused ? around.tint : Color::primary.opacity(0.17), shape, isFocused ? 2 : 1);
}

struct TextFieldView {
    std::string label;
    Binding<std::string> text;
    std::string prompt;
    bool isSearch;

    Element body() const
    {
        // A handle to state that outlives this call: the handler below holds a copy, and assigning
        // to the copy changes the view's state.
        auto focused = state(false);
        const std::string words = text.get();
        const Element line = makeElement<LineNode>(
            {label, words, prompt, [text = text](std::string edited) { text.set(std::move(edited)); },
                [=](bool hasFocus) { focused = hasFocus; }});
        if (!isSearch)
            return framed(line, focused);
        // Tells whether there was anything to clear. Escape is thereby used up by a field with
        // text, while in an empty one it stays free for whoever handles it further out.
        const Handler<bool()> clear = [text = text] {
            const bool hadText = !text.get().empty();
            text.set({});
            return hadText;
        };
        return framed(HStack({.spacing = 5},
                          {
                              Symbol("magnifyingglass") | font(12) | foreground(Color::secondary) | unspoken(),
                              line,
                              when(!words.empty(),
                                  [&] {
                                      return Button(Symbol("xmark") | font(9, Weight::semibold) | frame(14, 14),
                                                 [clear] { clear(); }) |
                                             borderlessButtons() | tint(Color::secondary) | unspoken();
                                  }),
                          }),
                   focused) |
               onKey(Key::escape, clear);
    }
};

struct DateValues {
    std::string label;
    Time day;
    std::optional<Time> latest;
    Handler<void(Time)> chosen;
    Handler<void(bool)> focused;
};

/// The locale's short date, with the whole year.
QString dateFormat(const QLocale& locale)
{
    QString format = locale.dateFormat(QLocale::ShortFormat);
    // Turns "dd.MM.yy" into "dd.MM.yyyy". A format that already has four is returned as it is,
    // since the replacement would double it to eight.
    return format.contains(QLatin1String("yyyy")) ? format : format.replace(QLatin1String("yy"), QLatin1String("yyyy"));
}

// The day in the local time zone. Rounding down matters before 1970: -0.5 seconds becomes -1 and
// stays on the earlier day, where cutting off the fraction would give 0.
QDate dateOf(Time time) { return QDateTime::fromSecsSinceEpoch(time.floorSeconds()).date(); }

class DateNode final : public NodeWith<DateNode, NativeNode, DateValues> {
public:
    SpeechItems speech() override
    {
        // Speech reads and sets the day as ISO text such as 2024-03-09. Text that is no such date
        // parses to an invalid QDate, which choose() drops.
        return fieldSpeech(values().label, dateOf(values().day).toString(Qt::ISODate).toStdString(),
            [this](const std::string& text) { choose(QDate::fromString(toQt(text), Qt::ISODate)); });
    }

protected:
    std::unique_ptr<QWidget> makeField() override
    {
        auto edit = std::make_unique<QDateEdit>();
        edit->setCalendarPopup(true);
        edit->setFrame(false);
        edit->setDisplayFormat(dateFormat(edit->locale()));
        // Unlike textEdited above, dateChanged is also sent when the program sets the date.
        QObject::connect(edit.get(), &QDateEdit::dateChanged, edit.get(), [this](QDate date) { choose(date); });
        return edit;
    }
    void update(const Recipe*) override
    {
        prepareField();
        auto& edit = static_cast<QDateEdit&>(field());
        // Keeps dates set below from coming back through dateChanged as if the user had chosen
        // them.
        const QSignalBlocker quiet(edit);
        // Whatever is set, the toolkit writes the text anew, and what the user was typing is lost.
        if (const QLocale locale(toQt(environment().locale)); edit.locale() != locale) {
            // The display format is not taken from the new locale as it stands, so the one with
            // the whole year has to be set again.
            edit.setLocale(locale);
            edit.setDisplayFormat(dateFormat(locale));
        }
        // The limit goes before the date: the widget clamps dates to its maximum, so a new day
        // beyond the old limit would otherwise be cut back.
        if (values().latest && edit.maximumDate() != dateOf(*values().latest))
            edit.setMaximumDate(dateOf(*values().latest));
        if (edit.date() != dateOf(values().day))
            edit.setDate(dateOf(values().day));
        // styledFor_ is empty at first and so differs from either scheme; the first update
        // therefore sets the style, and later ones do so when the scheme changes.
        if (const ColorScheme scheme = environment().colorScheme; std::exchange(styledFor_, scheme) != scheme)
            styleDateField(edit, scheme);
        edit.setAccessibleName(toQt(values().label));
        repaint();
    }
    Measured measureFor(const Proposal& proposal) override
    {
        Measured measured = NativeNode::measureFor(proposal);
        constexpr int cursorRoom = 8; // the toolkit leaves it out for fields without a frame
        // The width is the widget's own, whatever was proposed; the height stays as NativeNode
        // measured it.
        measured.size.width = field().sizeHint().width() + cursorRoom;
        return measured;
    }
    void fieldFocused(bool hasFocus) override { Handler<void(bool)>(values().focused)(hasFocus); }

private:
    void choose(QDate date)
    {
        // Drops invalid dates, dates after the latest day and the day already set. Without the
        // last test, choosing the same day again would turn a time of 15:30 into the start of that
        // day. Whole days are compared, so the latest day itself can be chosen even if its time is
        // noon.
        if (!date.isValid() || date == dateOf(values().day) || (values().latest && date > dateOf(*values().latest)))
            return;
        // The start of the day is local time as in dateOf(), so the chosen day reads back as the
        // same date.
        Handler<void(Time)>(values().chosen)(Time{static_cast<double>(date.startOfDay().toSecsSinceEpoch())});
    }

    std::optional<ColorScheme> styledFor_;
};

struct DateFieldView {
    std::string label;
    Binding<Time> day;
    std::optional<Time> latest;

    Element body() const
    {
        auto focused = state(false);
        const Element date = makeElement<DateNode>({label, day.get(), latest,
            [day = day](Time chosen) { day.set(chosen); }, [=](bool hasFocus) { focused = hasFocus; }});
        // Placed behind the date as a background at the trailing edge, so the arrow is not a
        // neighbour that adds to the field's width.
        const Element arrow = Symbol("chevron.down") | font(9, Weight::semibold) | foreground(Color::secondary);
        return framed(date | background(arrow | unspoken(), Alignment::trailing), focused);
    }
};

struct PickerView {
    std::string label;
    std::vector<std::string> titles;
    Binding<std::size_t> index;

    Element body() const
    {
        const std::size_t chosen = index.get();
        // An index past the end, as with an empty list, gives an empty title, and no entry is
        // marked.
        const std::string title = chosen < titles.size() ? titles[chosen] : "";
        return Menu(HStack({.spacing = 8},
                        {
                            Text(title) | lineLimit(1),
                            Symbol("chevron.down") | font(9, Weight::semibold) | foreground(Color::secondary),
                        }),
                   [this, chosen] {
                       // The entries are made when the menu asks for them. Each action holds its
                       // own copy of the binding and its place, so it does not depend on the loop.
                       MenuItems items;
                       for (std::size_t place = 0; place < titles.size(); ++place)
                           items.push_back({.title = titles[place],
                               .action = [binding = index, place] { binding.set(place); },
                               .isOn = place == chosen});
                       return items;
                   }) |
               speech({.label = label, .value = title});
    }
};

} // namespace

// The false makes it a plain field: no magnifier, no clear button, and Escape is not handled here.
TextField::TextField(std::string label, Binding<std::string> text, std::string prompt)
    : Element(TextFieldView{std::move(label), std::move(text), std::move(prompt), false})
{}

SearchField::SearchField(std::string label, Binding<std::string> text, std::string prompt)
    : Element(TextFieldView{std::move(label), std::move(text), std::move(prompt), true})
{}

// Without a latest day the node sets no upper limit.
DateField::DateField(std::string label, Binding<Time> day, std::optional<Time> latest)
    : Element(DateFieldView{std::move(label), std::move(day), latest})
{}

// The binding holds a place in titles counted from 0, so reordering the titles changes what a
// stored index means.
Picker::Picker(std::string label, std::vector<std::string> titles, Binding<std::size_t> index)
    : Element(PickerView{std::move(label), std::move(titles), std::move(index)})
{}

} // namespace platform::ui
