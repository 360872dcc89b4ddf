/*
 * Asks the X server questions and sends it requests over the connection that Qt already holds.
 * Without that connection hasCompositor() answers true, and the window functions do no more than
 * Qt itself can. Each atom is looked up by name with a round trip to the server.
 */
#include "Platform/Interface/Nodes/WindowSystem.h"

#include <QGuiApplication>
#include <QWidget>

#include <cstdlib>
#include <memory>
#include <string_view>
#include <xcb/xcb.h>

namespace platform::ui::windowSystem {
namespace {

/// Null if the toolkit doesn't run on X11.
xcb_connection_t* x11Connection()
{
    if (QGuiApplication::platformName() != QLatin1String("xcb"))
        return nullptr;
    return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection();
}

template <class Reply>
auto ownedReply(Reply* reply)
{
    // xcb allocates replies with malloc, so they are released with free. A failed request gives
    // null, which the pointer accepts.
    return std::unique_ptr<Reply, decltype(&std::free)>(reply, &std::free);
}

xcb_atom_t atomNamed(xcb_connection_t* x11, std::string_view name)
{
    // The 0 lets the server create an atom that doesn't exist yet, so XCB_ATOM_NONE means that the
    // request failed.
    const auto request = ::xcb_intern_atom(x11, 0, static_cast<std::uint16_t>(name.size()), name.data());
    const auto reply = ownedReply(::xcb_intern_atom_reply(x11, request, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

} // namespace

bool hasCompositor()
{
    xcb_connection_t* const x11 = x11Connection();
    if (!x11)
        return true;
    // A compositing manager owns this selection for screen 0 while it runs, so no owner means no
    // blending.
    const auto request = ::xcb_get_selection_owner(x11, atomNamed(x11, "_NET_WM_CM_S0"));
    const auto reply = ownedReply(::xcb_get_selection_owner_reply(x11, request, nullptr));
    return reply && reply->owner != XCB_WINDOW_NONE;
}

bool isWayland()
{
    return QGuiApplication::platformName().startsWith(QLatin1String("wayland")) ||
           (x11Connection() && qEnvironmentVariableIsSet("WAYLAND_DISPLAY"));
}

// Compares whole entries, with their case: "ubuntu:GNOME" matches "GNOME" but not "gnome" or
// "GNO".
bool isDesktop(const char* name) { return qgetenv("XDG_CURRENT_DESKTOP").split(':').contains(name); }

void makePartOfDesktop(QWidget& window)
{
    xcb_connection_t* const x11 = x11Connection();
    if (!x11)
        return;
    // winId() creates the native window if there is none yet, so the properties can be set before
    // the window is shown.
    const auto id = static_cast<xcb_window_t>(window.winId());
    // The list replaces the whole property, so states that were set on the window before are
    // dropped.
    const xcb_atom_t states[] = {
        atomNamed(x11, "_NET_WM_STATE_SKIP_TASKBAR"), atomNamed(x11, "_NET_WM_STATE_SKIP_PAGER")};
    ::xcb_change_property(
        x11, XCB_PROP_MODE_REPLACE, id, atomNamed(x11, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 2, states);
    const std::uint32_t allWorkspaces = 0xFFFFFFFF;
    ::xcb_change_property(
        x11, XCB_PROP_MODE_REPLACE, id, atomNamed(x11, "_NET_WM_DESKTOP"), XCB_ATOM_CARDINAL, 32, 1, &allWorkspaces);
}

void makeDock(QWidget& window)
{
    xcb_connection_t* const x11 = x11Connection();
    if (!x11)
        return;
    makePartOfDesktop(window);
    const xcb_atom_t dock = atomNamed(x11, "_NET_WM_WINDOW_TYPE_DOCK");
    ::xcb_change_property(x11, XCB_PROP_MODE_REPLACE, static_cast<xcb_window_t>(window.winId()),
        atomNamed(x11, "_NET_WM_WINDOW_TYPE"), XCB_ATOM_ATOM, 32, 1, &dock);
}

void activateForUser(QWidget& window)
{
    window.raise();
    window.activateWindow();
    xcb_connection_t* const x11 = x11Connection();
    if (!x11)
        return;
    constexpr std::uint32_t directUserAction = 2; // the source indication that pagers use
    // The message names the window but goes to the root window, where the window manager listens
    // for such requests.
    const xcb_client_message_event_t message{.response_type = XCB_CLIENT_MESSAGE,
        .format = 32,
        .window = static_cast<xcb_window_t>(window.winId()),
        .type = atomNamed(x11, "_NET_ACTIVE_WINDOW"),
        .data = {.data32 = {directUserAction, XCB_CURRENT_TIME}}};
    ::xcb_send_event(x11, 0, ::xcb_setup_roots_iterator(::xcb_get_setup(x11)).data->root,
        XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
        reinterpret_cast<const char*>(&message));
    ::xcb_flush(x11);
}

} // namespace platform::ui::windowSystem
