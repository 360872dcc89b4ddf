#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvane {

/// One of the application's pages, which the widget opens with a URL: "quillmere://open/health".
class WidgetLink {
public:
    enum Page { glance, health, notBackedUpYet, lastCopyAtRisk };

    constexpr WidgetLink(Page page = glance) : page_(page) {}
    constexpr operator Page() const { return page_; }

    /// Its name in URLs and files: "not-backed-up-yet".
    std::string_view name() const;
    static std::optional<WidgetLink> named(std::string_view name);

    static constexpr std::string_view urlScheme = "quillmere";
    std::string openURL() const;

    /// What a URL asks for: the application, at a page if it names one.
    struct Request {
        std::optional<Page> open;
        friend bool operator==(const Request&, const Request&) = default;
    };
    /// Nothing for a URL that is no link of the widget's.
    static std::optional<Request> parseRequest(std::string_view url);

private:
    Page page_;
};

} // namespace corvane
