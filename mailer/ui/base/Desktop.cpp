#include "ui/base/Desktop.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusReply>
#include <QDBusServiceWatcher>
#include <QDBusVariant>
#include <QSystemTrayIcon>
#include <QTimer>
#include <QWidget>
#include <algorithm>
#include <charconv>
#include <optional>
#include <string>
#include <utility>

#include "core/Ascii.h"
#include "ui/base/XAtom.h"

namespace mailer {
namespace {

constexpr int kTimeoutMs = 300;

// The service through which desktops report the chosen look.
constexpr char kPortal[] = "org.freedesktop.portal.Desktop",
               kPortalPath[] = "/org/freedesktop/portal/desktop",
               kPortalSettings[] = "org.freedesktop.portal.Settings",
               kAppearance[] = "org.freedesktop.appearance", kColorScheme[] = "color-scheme";

// Returns null unless the program runs on X11.
xcb_connection_t* XConnection() {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

// Returns whether the tray's service has a panel that shows icons; nothing if it does not answer.
std::optional<bool> AskTrayService() {
    const QString watcher = QStringLiteral("org.kde.StatusNotifierWatcher");
    QDBusMessage question = QDBusMessage::createMethodCall(watcher, QStringLiteral("/StatusNotifierWatcher"),
                                                           QStringLiteral("org.freedesktop.DBus.Properties"),
                                                           QStringLiteral("Get"));
    question << watcher << QStringLiteral("IsStatusNotifierHostRegistered");
    question.setAutoStartService(false);
    const QDBusReply<QDBusVariant> answer =
        QDBusConnection::sessionBus().call(question, QDBus::Block, kTimeoutMs);
    if (answer.error().type() == QDBusError::NoReply) return std::nullopt;
    return answer.isValid() && answer.value().variant().toBool();
}

}

Tray FindTray() {
    static bool mayAskQt = false;
    const std::optional<bool> hasPanel = AskTrayService();
    if (!hasPanel) return Tray::Hangs;
    mayAskQt = mayAskQt || WindowsMayChoosePlace() || *hasPanel;
    return mayAskQt && QSystemTrayIcon::isSystemTrayAvailable() ? Tray::Shown : Tray::Missing;
}

bool WatchDarkPreference(std::function<void(bool isDark)> changed) {
    const auto isDark = [](const QDBusReply<QDBusVariant>& answer) {
        constexpr unsigned kDark = 1;
        // The value is a variant within a variant.
        return answer.value().variant().value<QDBusVariant>().variant().toUInt() == kDark;
    };
    QDBusConnection bus = QDBusConnection::sessionBus();
    QDBusMessage question = QDBusMessage::createMethodCall(kPortal, kPortalPath, kPortalSettings, "Read");
    question << kAppearance << kColorScheme;

    auto* timer = new QTimer(qApp);
    timer->setSingleShot(true);
    timer->callOnTimeout([=, changed = std::move(changed)]() mutable {
        // GNOME starts the service only when a program needs it.
        question.setAutoStartService(qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME"));
        auto* call = new QDBusPendingCallWatcher(bus.asyncCall(question), timer);
        QObject::connect(call, &QDBusPendingCallWatcher::finished, timer, [=] {
            call->deleteLater();
            // The choice is still the same if the service has crashed or hangs.
            if (const QDBusReply<QDBusVariant> answer = *call; answer.isValid()) changed(isDark(answer));
        });
    });
    const auto* watcher =
        new QDBusServiceWatcher(kPortal, bus, QDBusServiceWatcher::WatchForRegistration, timer);
    QObject::connect(watcher, &QDBusServiceWatcher::serviceRegistered, timer, qOverload<>(&QTimer::start));
    bus.connect(kPortal, kPortalPath, kPortalSettings, "SettingChanged", {kAppearance, kColorScheme}, {},
                timer, SLOT(start()));

    question.setAutoStartService(false);
    const QDBusReply<QDBusVariant> answer = bus.call(question, QDBus::Block, kTimeoutMs);
    if (answer.isValid()) return isDark(answer);
    timer->start();
    return false;
}

// Qt adds its own states to those that a hidden window has. It offers the focus to each window, also to one
// that does not accept it. If Metacity chooses that one when another closes, no window gets the keys.
void KeepOutOfTaskBar(QWidget& window) {
    xcb_connection_t* connection = XConnection();
    if (!connection) return;
    const xcb_atom_t states[] = {GetXAtom(connection, "_NET_WM_STATE_SKIP_TASKBAR"),
                                 GetXAtom(connection, "_NET_WM_STATE_SKIP_PAGER")};
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, static_cast<xcb_window_t>(window.winId()),
                        GetXAtom(connection, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, std::size(states), states);
    if (!(window.windowFlags() & Qt::WindowDoesNotAcceptFocus)) return;
    const xcb_atom_t protocols[] = {GetXAtom(connection, "WM_DELETE_WINDOW"),
                                    GetXAtom(connection, "_NET_WM_PING")};
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, static_cast<xcb_window_t>(window.winId()),
                        GetXAtom(connection, "WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, std::size(protocols),
                        protocols);
}

void EndStartupNotice(QWidget* window, std::string_view id) {
    xcb_connection_t* connection = XConnection();
    if (!connection || id.empty()) return;
    if (window)
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, static_cast<xcb_window_t>(window->winId()),
                            GetXAtom(connection, "_NET_STARTUP_ID"), GetXAtom(connection, "UTF8_STRING"), 8,
                            static_cast<std::uint32_t>(id.size()), id.data());
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    const xcb_window_t sender = xcb_generate_id(connection);
    xcb_create_window(connection, XCB_COPY_FROM_PARENT, sender, root, -1, -1, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);

    std::string text = "remove: ID=\"" + ReplaceAll(ReplaceAll(std::string(id), "\\", "\\\\"), "\"", "\\\"");
    text += "\"";
    text += '\0';
    xcb_client_message_event_t part{};
    part.response_type = XCB_CLIENT_MESSAGE;
    part.format = 8;
    part.window = sender;
    part.type = GetXAtom(connection, "_NET_STARTUP_INFO_BEGIN");
    const xcb_atom_t next = GetXAtom(connection, "_NET_STARTUP_INFO");
    for (std::size_t at = 0; at < text.size(); at += sizeof part.data.data8) {
        std::ranges::fill(part.data.data8, std::uint8_t(0));
        std::ranges::copy(text.substr(at, sizeof part.data.data8), part.data.data8);
        xcb_send_event(connection, false, root, XCB_EVENT_MASK_PROPERTY_CHANGE,
                       reinterpret_cast<const char*>(&part));
        part.type = next;
    }
    xcb_destroy_window(connection, sender);
    xcb_flush(connection);
}

void ActivateForStart(QWidget& window, std::string_view id) {
    constexpr std::string_view kTime = "_TIME";
    xcb_connection_t* connection = XConnection();
    const std::size_t place = id.rfind(kTime);
    if (!connection || place == std::string_view::npos) return;
    std::uint32_t time = 0;
    const std::string_view digits = id.substr(place + kTime.size());
    std::from_chars(digits.data(), digits.data() + digits.size(), time);
    if (time == 0) return;
    constexpr std::uint32_t kProgram = 1; // not a task bar
    const auto target = static_cast<xcb_window_t>(window.winId());
    xcb_client_message_event_t request{};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = target;
    request.type = GetXAtom(connection, "_NET_ACTIVE_WINDOW");
    request.data.data32[0] = kProgram;
    request.data.data32[1] = time;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    xcb_send_event(connection, false, root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&request));
    xcb_flush(connection);
}

}
