#include "app/desktop/HotKeyList.h"

#include <X11/XF86keysym.h>
#include <X11/keysym.h>
#include <xcb/xcb.h>

#include <QApplication>
#include <QKeySequence>
#include <QTimer>

#include "app/desktop/TextNames.h"
#include "app/desktop/TokenWatch.h"
#include "app/desktop/TrayFeature.h"
#include "core/Texts.h"
#include "store/config/Settings.h"
#include "ui/shell/MainWindow.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer {
namespace {

template <class T>
using Reply = std::unique_ptr<T, decltype([](void* reply) { std::free(reply); })>;

// A grab is for exact modifiers, so each state of Caps Lock and Num Lock needs its own.
constexpr std::uint16_t kLockStates[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2,
                                         XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};
constexpr std::uint16_t kModifiers = XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1;

constexpr std::pair<Qt::Key, xcb_keysym_t> kNamedKeys[] = {{Qt::Key_Backspace, XK_BackSpace},
                                                           {Qt::Key_Tab, XK_Tab},
                                                           {Qt::Key_Return, XK_Return},
                                                           {Qt::Key_Pause, XK_Pause},
                                                           {Qt::Key_Escape, XK_Escape},
                                                           {Qt::Key_PageUp, XK_Prior},
                                                           {Qt::Key_PageDown, XK_Next},
                                                           {Qt::Key_End, XK_End},
                                                           {Qt::Key_Home, XK_Home},
                                                           {Qt::Key_Left, XK_Left},
                                                           {Qt::Key_Up, XK_Up},
                                                           {Qt::Key_Right, XK_Right},
                                                           {Qt::Key_Down, XK_Down},
                                                           {Qt::Key_Insert, XK_Insert},
                                                           {Qt::Key_Delete, XK_Delete},
                                                           {Qt::Key_VolumeMute, XF86XK_AudioMute},
                                                           {Qt::Key_VolumeDown, XF86XK_AudioLowerVolume},
                                                           {Qt::Key_VolumeUp, XF86XK_AudioRaiseVolume},
                                                           {Qt::Key_MediaNext, XF86XK_AudioNext},
                                                           {Qt::Key_MediaPrevious, XF86XK_AudioPrev},
                                                           {Qt::Key_MediaStop, XF86XK_AudioStop},
                                                           {Qt::Key_MediaPlay, XF86XK_AudioPlay},
                                                           {Qt::Key_LaunchMail, XF86XK_Mail}};

xcb_keysym_t SymbolOf(Qt::Key key) {
    if (key >= Qt::Key_F1 && key <= Qt::Key_F35) return XK_F1 + (key - Qt::Key_F1);
    for (const auto& [named, symbol] : kNamedKeys)
        if (named == key) return symbol;
    return QChar::toLower(char32_t(key)); // Latin-1 characters are their own symbols.
}

xcb_keycode_t FindKeyCode(xcb_connection_t* connection, xcb_keysym_t symbol) {
    const xcb_setup_t& setup = *xcb_get_setup(connection);
    const auto request =
        xcb_get_keyboard_mapping(connection, setup.min_keycode, setup.max_keycode - setup.min_keycode + 1);
    const Reply<xcb_get_keyboard_mapping_reply_t> map(
        xcb_get_keyboard_mapping_reply(connection, request, nullptr));
    for (int i = 0; map && i < xcb_get_keyboard_mapping_keysyms_length(map.get()); ++i)
        if (xcb_get_keyboard_mapping_keysyms(map.get())[i] == symbol)
            return setup.min_keycode + i / map->keysyms_per_keycode;
    return 0;
}

xcb_window_t RootOf(xcb_connection_t* connection) {
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

std::function<void()> Firing(TPropertyCollection& commands, NameId id) {
    return [&commands, id] {
        if (TProperty* command = commands.FindProperty(id);
            command && command->IsVisible() && command->IsEnabled())
            command->Fire();
    };
}

}

THotKeyList::THotKeyList(Services& services)
    : services_(services), offer_(services.interfaces.Provide<GlobalHotKeys>(*this)) {
    if (auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>())
        connection_ = x11->connection();
}

THotKeyList::~THotKeyList() {
    for (auto& [command, record] : records_) Release(record);
}

void THotKeyList::Begin() {
    using enum HotKeyCommand;
    TPropertyCollection &main = services_.window.Commands(), &list = services_.window.ListCommands();
    SetHandler(SendAll, Firing(main, "AccountSendAllQueued"_id));
    SetHandler(CheckAll, Firing(main, "AccountFetchAll"_id));
    SetHandler(SendCurrent, Firing(main, "AccountSendMailCurrent"_id));
    SetHandler(CheckCurrent, Firing(main, "AccountFetchMailCurrent"_id));
    SetHandler(NewMessage, Firing(list, "CreateMessage"_id));
    SetHandler(AddressBook, [show = Firing(list, "AddrBook"_id)] {
        QWidget* active = QApplication::activeWindow();
        active && active->objectName() == QLatin1String("AddrWindow") ? void(active->close()) : show();
    });
    SetHandler(MainWindow, [this] { services_.interfaces.Get<TrayFeature>().ToggleWindow(); });
    settingsWatcher_ = services_.settingsChanged.Watch([this] { FollowSettings(); });
    if (connection_) qApp->installNativeEventFilter(this);
}

void THotKeyList::SetHandler(HotKeyCommand command, std::function<void()> handler) {
    Release(records_[command]);
    records_[command] = {std::move(handler)};
    FollowSettings();
}

std::string THotKeyList::GetProblem(HotKeyCommand command) const {
    if (!connection_) return GetLng(NamedText::HotKeysUnavailable);
    const auto found = records_.find(command);
    const bool isRefused =
        found != records_.end() && found->second.shortcut > 0 && found->second.keyCode == 0;
    return isRefused ? GetLng(NamedText::HotKeyRefused) : "";
}

void THotKeyList::FollowSettings() {
    for (auto& [command, record] : records_) {
        const int shortcut =
            record.handler ? services_.settings.Get<"Hotkeys/%d">(static_cast<int>(command)) : 0;
        if (std::exchange(record.shortcut, shortcut) == shortcut) continue;
        Release(record);
        if (connection_ && shortcut > 0) Grab(record);
    }
}

void THotKeyList::Grab(THotKeyRecord& record) {
    const QKeySequence keys = KeyOfCode(record.shortcut);
    if (keys.isEmpty()) return;
    const Qt::KeyboardModifiers held = keys[0].keyboardModifiers();
    record.modifiers = (held & Qt::ShiftModifier ? XCB_MOD_MASK_SHIFT : 0) |
                       (held & Qt::ControlModifier ? XCB_MOD_MASK_CONTROL : 0) |
                       (held & Qt::AltModifier ? XCB_MOD_MASK_1 : 0);
    record.keyCode = FindKeyCode(connection_, SymbolOf(keys[0].key()));
    for (const std::uint16_t locks : kLockStates) {
        if (record.keyCode == 0) return; // To X11, 0 means every key.
        const auto request =
            xcb_grab_key_checked(connection_, false, RootOf(connection_), record.modifiers | locks,
                                 record.keyCode, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        if (Reply<xcb_generic_error_t>(xcb_request_check(connection_, request))) Release(record);
    }
}

void THotKeyList::Release(THotKeyRecord& record) {
    if (record.keyCode == 0) return;
    for (const std::uint16_t locks : kLockStates)
        xcb_ungrab_key(connection_, record.keyCode, RootOf(connection_), record.modifiers | locks);
    xcb_flush(connection_);
    record.keyCode = 0;
}

bool THotKeyList::nativeEventFilter(const QByteArray& type, void* message, qintptr*) {
    constexpr std::uint8_t kSentFlag = 0x80;
    const auto* press = static_cast<const xcb_key_press_event_t*>(message);
    if (type != "xcb_generic_event_t" || (press->response_type & ~kSentFlag) != XCB_KEY_PRESS) return false;
    for (const auto& [command, record] : records_) {
        if (record.keyCode != press->detail || record.modifiers != (press->state & kModifiers)) continue;
        if (!QApplication::activeModalWidget() && !TokenWatch::IsTokenAway(services_))
            QTimer::singleShot(0, static_cast<QObject*>(this), record.handler);
        return true;
    }
    return false;
}

}
