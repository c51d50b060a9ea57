#pragma once

#include <QAbstractNativeEventFilter>
#include <QObject>
#include <map>

#include "ui/shell/Feature.h"
#include "ui/shell/GlobalHotKeys.h"
#include "ui/shell/Services.h"

struct xcb_connection_t;

namespace mailer {

// Grabs the desktop-wide keys on X11 and runs their commands. Other window systems allow no grabs.
class THotKeyList final : public Feature,
                          public GlobalHotKeys,
                          private QObject,
                          private QAbstractNativeEventFilter {
public:
    explicit THotKeyList(Services& services);
    ~THotKeyList() override;

    void Begin() override;
    void SetHandler(HotKeyCommand command, std::function<void()> handler) override;
    bool IsAvailable() const override { return connection_; }
    std::string GetProblem(HotKeyCommand command) const override;

private:
    struct THotKeyRecord {
        std::function<void()> handler;
        int shortcut = 0;         // As in the settings.
        std::uint8_t keyCode = 0; // 0 while nothing is grabbed.
        std::uint16_t modifiers = 0;
    };

    bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override;
    void FollowSettings();
    void Grab(THotKeyRecord& record);
    void Release(THotKeyRecord& record);

    Services& services_;
    xcb_connection_t* connection_ = nullptr;
    std::map<HotKeyCommand, THotKeyRecord> records_;
    EventWatcher settingsWatcher_;
    Interfaces::Offer offer_;
};

}
