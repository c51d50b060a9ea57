#pragma once

#include <functional>
#include <string>

namespace mailer {

// The commands that can have a desktop-wide key. The numbers are the keys of the setting "Hotkeys/%d".
enum class HotKeyCommand {
    SendAll = 1000,
    CheckAll = 1001,
    SendCurrent = 1002,
    CheckCurrent = 1003,
    AddressBook = 1005,
    Ticker = 1006,
    NewMessage = 1007,
    MainWindow = 1008,
    Notepad = 1009,
};

// Get it from Services::interfaces. The keys follow the settings. Main thread only.
class GlobalHotKeys {
public:
    // A key is grabbed only while its command has a handler. An empty function removes the handler.
    virtual void SetHandler(HotKeyCommand command, std::function<void()> handler) = 0;
    // Returns false if the desktop has no global keys.
    virtual bool IsAvailable() const = 0;
    // Returns why the command's key does not work, to be shown beside it; empty if it works or none is set.
    virtual std::string GetProblem(HotKeyCommand command) const = 0;

protected:
    ~GlobalHotKeys() = default;
};

}
