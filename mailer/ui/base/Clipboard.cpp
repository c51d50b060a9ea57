#include "ui/base/Clipboard.h"

#include <poll.h>

#include <QGuiApplication>
#include <QMimeData>
#include <chrono>
#include <memory>

#include "ui/base/XAtom.h"

namespace mailer {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kLimit{1000};
// A paste may read several formats. It waits only once.
constexpr std::chrono::seconds kRemembered{2};

template <class T>
using Reply = std::unique_ptr<T, decltype([](void* reply) { std::free(reply); })>;

// Asks the owner of a selection for its list of formats, over a connection that Qt does not use.
bool IsAnswering(xcb_connection_t* x11, xcb_atom_t selection) {
    const Reply<xcb_get_selection_owner_reply_t> owner(
        xcb_get_selection_owner_reply(x11, xcb_get_selection_owner(x11, selection), nullptr));
    if (!owner || owner->owner == XCB_NONE) return true;
    const xcb_window_t window = xcb_generate_id(x11);
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x11)).data->root;
    xcb_create_window(x11, XCB_COPY_FROM_PARENT, window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    const xcb_atom_t targets = GetXAtom(x11, "TARGETS");
    xcb_convert_selection(x11, window, selection, targets, targets, XCB_CURRENT_TIME);
    xcb_flush(x11);
    const auto end = Clock::now() + kLimit;
    for (;;) {
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x11)})
            if ((event->response_type & 0x7f) == XCB_SELECTION_NOTIFY) return true;
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        if (left <= 0 || xcb_connection_has_error(x11)) return false;
        pollfd wait{xcb_get_file_descriptor(x11), POLLIN, 0};
        ::poll(&wait, 1, static_cast<int>(left));
    }
}

}

// Always true on Wayland, where Qt itself waits for a second at most.
bool IsClipboardAnswering(QClipboard::Mode mode) {
    const QClipboard& clipboard = *QGuiApplication::clipboard();
    const bool isOurs = mode == QClipboard::Clipboard ? clipboard.ownsClipboard() : clipboard.ownsSelection();
    if (isOurs || !qGuiApp->nativeInterface<QNativeInterface::QX11Application>()) return true;
    static Clock::time_point failed;
    if (failed != Clock::time_point() && Clock::now() - failed < kRemembered) return false;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> x11(xcb_connect(nullptr, nullptr),
                                                                           &xcb_disconnect);
    if (xcb_connection_has_error(x11.get())) return true;
    const xcb_atom_t selection =
        mode == QClipboard::Clipboard ? GetXAtom(x11.get(), "CLIPBOARD") : xcb_atom_t{XCB_ATOM_PRIMARY};
    const bool answers = IsAnswering(x11.get(), selection);
    failed = answers ? Clock::time_point() : Clock::now();
    return answers;
}

const QMimeData* ReadClipboard(QClipboard::Mode mode) {
    const QClipboard& clipboard = *QGuiApplication::clipboard();
    if (mode == QClipboard::Selection && !clipboard.supportsSelection()) return nullptr;
    if (!IsClipboardAnswering(mode)) return nullptr;
    const QMimeData* data = clipboard.mimeData(mode);
    return data && !data->formats().isEmpty() ? data : nullptr;
}

QString ReadClipboardText() {
    const QMimeData* data = ReadClipboard();
    return data ? data->text() : QString();
}

}
