/*
 * Decides from the kernel's routing tables and the interfaces' state files whether the network can
 * be used, and looks again at each notice from the kernel. The notices' content is ignored: they
 * only mean that something may have changed. The caller hears of it only if the answer differs
 * from the last one.
 */
#include "Platform/Services/NetworkPath.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <iterator>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <optional>
#include <sstream>

namespace platform {
namespace {

constexpr unsigned long isUp = 0x1; // flags of a route
constexpr unsigned long isRefused = 0x200;

struct Route {
    std::string connection;
    unsigned long flags = 0;
};

std::vector<std::string> words(const std::string& line)
{
    std::istringstream stream(line);
    return {std::istream_iterator<std::string>(stream), {}};
}

// Tells the two tables apart by their number of columns: 11 for IPv4, 10 for IPv6. A default route
// has an all-zero destination and also an all-zero mask or prefix length. The heading of the IPv4
// table has 11 words too, but fails the comparison with zeros.
std::optional<Route> defaultRoute(const std::string& line)
{
    const std::vector<std::string> fields = words(line);
    constexpr const char* everywhere = "00000000";
    if (fields.size() == 11 && fields[1] == everywhere && fields[7] == everywhere)
        return Route{fields[0], std::strtoul(fields[3].c_str(), nullptr, 16)};
    if (fields.size() == 10 && fields[1] == "00" && fields[0].find_first_not_of('0') == std::string::npos)
        return Route{fields[9], std::strtoul(fields[8].c_str(), nullptr, 16)};
    return std::nullopt;
}

std::string readOrNothing(const std::string& file)
{
    try {
        return files::read(file);
    } catch (const SystemError&) {
        return "";
    }
}

} // namespace

bool isNetworkAvailable(const std::string& system)
{
    const std::string routes = readOrNothing(paths::append(system, "proc/net/route")) +
                               readOrNothing(paths::append(system, "proc/net/ipv6_route"));
    if (routes.empty())
        return true;
    const std::vector<std::string> lines = split(routes, '\n');
    return std::any_of(lines.begin(), lines.end(), [&](const std::string& line) {
        const std::optional<Route> route = defaultRoute(line);
        // The first flag must be set and the second must not: 0x3 passes, 0x200 and 0x201 don't.
        if (!route || route->connection == "lo" || (route->flags & (isUp | isRefused)) != isUp)
            return false;
        const std::string state =
            trimmed(readOrNothing(paths::append(system, concat("sys/class/net/", route->connection, "/operstate"))));
        // Other states pass, such as "unknown", which some drivers report although they work, and
        // the empty text of an unreadable file.
        return state != "down" && state != "lowerlayerdown";
    });
}

NetworkPath::NetworkPath(std::function<void(bool)> changed)
    : notices_("network path", NETLINK_ROUTE, RTMGRP_LINK | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE,
          [changed = std::move(changed), last = std::optional<bool>()](std::string_view) mutable {
              const bool isAvailable = isNetworkAvailable();
              // An empty optional differs from both true and false, so the first look is always
              // reported.
              if (last != isAvailable)
                  changed(isAvailable);
              last = isAvailable;
          })
{}

} // namespace platform
