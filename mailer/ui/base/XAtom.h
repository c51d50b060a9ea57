#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <string_view>

namespace mailer {

// Returns the X server's number for a name, or XCB_ATOM_NONE. Waits for the server's answer.
inline xcb_atom_t GetXAtom(xcb_connection_t* connection, std::string_view name) {
    const auto request =
        xcb_intern_atom(connection, false, static_cast<std::uint16_t>(name.size()), name.data());
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(connection, request, nullptr);
    const xcb_atom_t atom = reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
    std::free(reply);
    return atom;
}

}
