#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "core/base/TextId.h"

namespace mailer {

class SettingsPage;
class TDataContainer;
class TUser;

// A page that a feature contributes to a settings dialog.
struct FeaturePage {
    enum class Dialog { Preferences, AccountProperties };

    Dialog dialog;
    TextId title;
    TextId parentTitle = {}; // the page that it is listed under; none for the top level
    // Called when the page is first shown. The dialog takes ownership, and fills and stores the page.
    std::function<SettingsPage*()> make;
    // For account pages with controls that no row binds. Called once, after the page was filled. `draft` is
    // the copy of the account's settings that OK stores; it outlives the page.
    std::function<void(SettingsPage&, TUser& account, TDataContainer& draft)> setUpForAccount = {};
};

// A part of the program that starts and stops as a unit. Its constructor takes `Services&` and starts it; its
// destructor frees it. app/Features.cpp lists all features in start order, and they stop in reverse order.
// All functions are called on the main thread.
class Feature {
public:
    Feature() = default;
    Feature(const Feature&) = delete;
    Feature& operator=(const Feature&) = delete;
    virtual ~Feature() = default;

    // Called once the main window is open and an account exists. Timers and background work start here.
    virtual void Begin() {}

    // Runs one command-line parameter, from this start or a later one. Returns false if it is not one of this
    // feature's switches.
    virtual bool RunSwitch(std::string_view) { return false; }

    virtual std::vector<FeaturePage> SettingsPages() { return {}; }

    // Called before the program exits, while everything still works, to save unfinished work. If `mayAsk` is
    // set, the feature may ask the user, and returning false keeps the program running.
    virtual bool PrepareExit(bool /*mayAsk*/) { return true; }

    // Stops and joins the feature's own threads. Every feature gets this call before any is destroyed. The
    // main queue is already closed; network jobs and actions are stopped afterwards.
    virtual void StopThreads() {}
};

}
