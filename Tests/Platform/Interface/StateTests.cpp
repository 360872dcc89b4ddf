/*
 * Runs small views in a window and checks when their bodies are built again, what state they keep,
 * and when their handlers and tasks run. Most views write to something outside themselves, a
 * counter or a log, since the window shows only the result and not how often or in which order it
 * came about. The expected counts and logs therefore depend on the exact order of the calls in
 * each test, and on where texts() or wait() lets pending work happen.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Platform/Threads/Callback.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace platform::ui;
using testing::ElementsAre;

/// Counts how often it is asked for its body.
struct Counter {
    std::string name;
    // Points outside the view, because body() is const and the count has to survive the view being
    // replaced.
    int* builds;

    Element body() const
    {
        ++*builds;
        auto count = state(0);
        return Button(name + " " + std::to_string(count), [=] { count = count + 1; });
    }
    // Two counters with the same name and the same builds pointer are equal, which is what lets
    // the second and third show() below leave bodies alone.
    bool operator==(const Counter&) const = default;
};

TEST(State, BelongsToIdentityNotToPosition)
{
    int builds = 0;
    const auto rows = [&](const std::vector<std::string>& names) {
        return VStack({each(
            names, [](const std::string& name) { return name; },
            [&](const std::string& name) {
                return Counter{name, &builds};
            })});
    };
    Shown shown(rows({"a", "b", "c"}));
    shown.press("b 0");
    shown.press("b 1");
    EXPECT_THAT(shown.texts(), ElementsAre("a 0", "b 2", "c 0"));
    shown.show(rows({"c", "b"}));
    EXPECT_THAT(shown.texts(), ElementsAre("c 0", "b 2"));
    shown.show(rows({"b", "a"})); // "a" was gone in between
    EXPECT_THAT(shown.texts(), ElementsAre("b 2", "a 0"));
    // Three bodies for the first rows, two for the presses on "b", and one for "a", which came
    // back with a new state of 0. The "b" and "c" that stayed add nothing.
    EXPECT_EQ(builds, 3 + 2 + 1) << "equal views aren't asked again";
}

struct Model {
    platform::Observed<std::string> title{"one"};
    platform::Observed<bool> showsDetail{false};
    platform::Observed<int> unread{0};
};

struct Title {
    std::shared_ptr<Model> model;
    int* builds;

    Element body() const
    {
        ++*builds;
        // Reading title and showsDetail here is what ties the view to them; unread isn't read, so
        // changing it must not lead to a new body.
        return VStack({Text(model->title), when(model->showsDetail, [&] { return Text("detail"); })});
    }
};

TEST(State, ViewsFollowWhatTheyRead)
{
    const auto model = std::make_shared<Model>();
    int builds = 0;
    Shown shown(Title{model, &builds});
    model->title = "two";
    model->title = "three";
    EXPECT_THAT(shown.texts(), ElementsAre("three"));
    // One body from the start and one for both changes together, built no later than when texts()
    // looked.
    EXPECT_EQ(builds, 2) << "two changes, one new body";
    model->title = "three";
    model->unread = 5;
    shown.texts();
    EXPECT_EQ(builds, 2) << "an equal value and one that wasn't read";
    model->showsDetail = true;
    EXPECT_THAT(shown.texts(), ElementsAre("three", "detail"));
}

TEST(State, BindingsShowAndChangeTheirValue)
{
    const auto model = std::make_shared<Model>();
    Shown shown(Toggle("Detail", Binding<bool>(model, &Model::showsDetail)));
    EXPECT_EQ(shown.spoken(), "switch \"Detail\", value \"off\"\n");
    shown.press("Detail");
    EXPECT_TRUE(model->showsDetail);
    EXPECT_EQ(shown.spoken(), "switch \"Detail\", value \"on\"\n");
    model->showsDetail = false;
    EXPECT_EQ(shown.spoken(), "switch \"Detail\", value \"off\"\n");
}

inline const EnvironmentKey<std::string> greeting{"hello"};

struct Greeting {
    Element body() const { return Text(environment()[greeting] + ", " + environment().locale); }
    bool operator==(const Greeting&) const = default;
};

TEST(State, EnvironmentReachesEqualViews)
{
    // Only the second view has a greeting of its own; the first falls back to the key's default,
    // "hello".
    Shown shown(VStack({Greeting{}, Greeting{} | environment(greeting, "hallo")}));
    EXPECT_THAT(shown.texts(), ElementsAre("hello, en", "hallo, en"));
    Environment german;
    german.locale = "de";
    // Both views are equal to what they were, yet they must be built again because the locale they
    // read has changed. The "hallo" set further in survives the new outer environment.
    shown.setEnvironment(german);
    EXPECT_THAT(shown.texts(), ElementsAre("hello, de", "hallo, de"));
}

/// Its handler uses the view after the view has been replaced.
struct Replaced {
    std::string name;
    std::shared_ptr<std::string> log;
    Handler<> replace;

    Element body() const
    {
        return Button("go", [this] {
            // This shows another view in place of this one while the handler is still running. The
            // name is read through this afterwards, so the view must live until the handler
            // returns.
            replace();
            *log += name;
        });
    }
};

TEST(State, HandlersKeepTheirView)
{
    const auto log = std::make_shared<std::string>();
    // Starts empty because the handler of the first view needs the window to exist before it can
    // be made.
    Shown shown{Element()};
    const auto second = [&] { shown.show(Replaced{"a name too long to be kept in place: second", log, nullptr}); };
    // A short string may be stored inside the view itself; a long one has memory of its own, so
    // reading it from a destroyed view would be more likely to show.
    shown.show(Replaced{"a name too long to be kept in place: first", log, second});
    shown.press("go");
    EXPECT_EQ(*log, "a name too long to be kept in place: first");
}

/// Says when it starts and when it is let go.
platform::Task<> work(std::vector<std::string>* log, int value)
{
    log->push_back("start " + std::to_string(value));
    // A shared_ptr calls its deleter even for a null pointer, so "stop" is logged when the
    // coroutine's locals are destroyed, whether it ends by itself or is dropped while it sleeps.
    const std::shared_ptr<void> end(nullptr, [=](void*) { log->push_back("stop " + std::to_string(value)); });
    while (co_await platform::sleepFor(60)) {
    }
}

TEST(Lifecycle, AppearingChangingAndTasks)
{
    // Declared outside the block below, so it still exists when closing the window writes the last
    // entries.
    std::vector<std::string> log;
    const auto note = [&](std::string words) { return [&log, words] { log.push_back(words); }; };
    // The task depends on value / 10 and onChange on the value itself. Going from 1 to 2 keeps the
    // task, as both give 0, while 12 gives 1 and replaces it.
    const auto element = [&](int value) {
        const auto changed = [&](int now) { log.push_back("now " + std::to_string(now)); };
        return Text("x") | onAppear(note("appear")) | onDisappear(note("disappear")) |
               onChange(value, changed, First::included) |
               task(value / 10, [&log, value] { return work(&log, value); });
    };
    const auto logged = [&](std::size_t count) { return [&log, count] { return log.size() >= count; }; };
    {
        Shown shown(element(1));
        EXPECT_TRUE(shown.wait(logged(3)));
        EXPECT_THAT(log, ElementsAre("appear", "now 1", "start 1"));
        log.clear();
        shown.show(element(2));
        // The same value a second time must add nothing to the log.
        shown.show(element(2));
        EXPECT_THAT(log, ElementsAre("now 2"));
        log.clear();
        shown.show(element(12));
        EXPECT_TRUE(shown.wait(logged(3)));
        EXPECT_THAT(log, ElementsAre("stop 1", "now 12", "start 12"));
        log.clear();
        shown.show(Element());
        EXPECT_THAT(log, testing::UnorderedElementsAre("disappear", "stop 12"));
        shown.show(element(3));
        // Waits for five entries in all: "disappear" and "stop 12" from before, then the
        // appearing, "now 3" and "start 3".
        EXPECT_TRUE(shown.wait(logged(5)));
        log.clear();
    }
    EXPECT_THAT(log, testing::UnorderedElementsAre("disappear", "stop 3")) << "the window closed";
}

TEST(Lifecycle, ASizeMayDecideWhatIsShown)
{
    struct Wide {
        Element body() const
        {
            // The first body sees 0 and says "narrow"; the size reported by the layout, 200, then
            // changes the state and leads to a second body that says "wide".
            auto width = state(0.0);
            return Text(width > 100 ? "wide" : "narrow") | fillWidth() | onSize([=](Size size) { width = size.width; });
        }
    };
    Shown shown(Wide{}, {.width = 200});
    EXPECT_TRUE(shown.hasText("wide"));
    shown.resize({.width = 50});
    EXPECT_TRUE(shown.hasText("narrow"));
}

} // namespace
