#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/State.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace platform::ui {

// Fields have a label for screen readers; it isn't drawn.

/// A single-line text field. The prompt is its placeholder.
class TextField : public Element {
public:
    TextField(std::string label, Binding<std::string> text, std::string prompt = {});
};

/// A text field with a magnifying glass and a clear button; Escape clears it too.
class SearchField : public Element {
public:
    SearchField(std::string label, Binding<std::string> text, std::string prompt = {});
};

/// A day to choose, none after `latest`.
class DateField : public Element {
public:
    DateField(std::string label, Binding<Time> day, std::optional<Time> latest = {});
};

/// One of several values, chosen from a menu that opens over the button.
class Picker : public Element {
public:
    template <class Value>
    Picker(std::string label, Binding<Value> choice, const std::vector<std::pair<Value, std::string>>& values)
        : Picker(std::move(label), titlesOf(values), indexIn(values, std::move(choice)))
    {}
    Picker(std::string label, std::vector<std::string> titles, Binding<std::size_t> index);

private:
    template <class Value>
    static std::vector<std::string> titlesOf(const std::vector<std::pair<Value, std::string>>& values)
    {
        std::vector<std::string> titles;
        for (const auto& value : values)
            titles.push_back(value.second);
        return titles;
    }
    template <class Value>
    static Binding<std::size_t> indexIn(std::vector<std::pair<Value, std::string>> values, Binding<Value> choice)
    {
        return {[values, choice] {
                    const Value chosen = choice.get();
                    std::size_t index = 0;
                    while (index < values.size() && !(values[index].first == chosen))
                        ++index;
                    return index;
                },
            [values, choice](std::size_t index) { choice.set(values.at(index).first); }};
    }
};

} // namespace platform::ui
