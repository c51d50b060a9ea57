#pragma once

#include <map>

#include "core/UserPrompts.h"
#include "core/base/TextId.h"
#include "core/platform/Thread.h"
#include "net/dialup/DialUpSettings.h"
#include "net/jobs/ConnectionCentre.h"
#include "store/accounts/AccountList.h"

namespace mailer::dialup {

// Holds back the jobs that need a dial-up entry until it is up, dials it with retries, and hangs up what it
// has dialled when the jobs are done. It starts no process unless an account uses dial-up. Main thread only.
class Dialler {
public:
    struct State {
        std::string entry, device, status, error;
        bool disconnectsAutomatically = false;
    };
    struct Credentials {
        TRasLoginData login;
        bool isSaved = false;
    };

    // All arguments must outlive this object.
    Dialler(ConnectionCentre& centre, const AccountList& accounts, Settings& settings, UserPrompts& prompts,
            NetworkManager system = NetworkManager());
    ~Dialler();

    // Asks the user for a login, and returns nothing after Cancel. If unset, nothing is dialled without one.
    std::function<std::optional<Credentials>(const std::string& entry, const TRasLoginData& known)>
        askDialCredentials;
    std::function<void()> stateChanged;

    // Call it whenever the centre's jobs have changed.
    void JobsChanged();
    // Calls `run`, now or soon, if the account needs no dial-up entry or that is up. Otherwise nothing
    // happens.
    void IfOnline(const TUser& account, std::function<void()> run);
    // The same for periodic checks, which may dial unless the account forbids it.
    void IfCanCheckAutomatically(const TUser& account, std::function<void()> run);

    bool IsDialUpInUse() const;
    const State& GetState() const { return state_; }
    void SetAutoDisconnect(bool isOn);
    // Ends the pause before the next attempt, and renews the attempts of the jobs that wait. Call it when the
    // user asks for mail.
    void RetryNow();
    // Hangs up after the jobs that were just added, whatever the settings say.
    void DisconnectWhenFinished();

    // Ends all work, and waits for the hang-up if automatic disconnection is on.
    void Shutdown();

private:
    enum class Activity { None, Listing, Dialling, Pausing, Asking, HangingUp };
    struct Need {
        ConnectionCentre::Job job;
        DialUpSettings settings;
        int attemptsLeft;
        bool isMet = false;
    };
    using Entries = std::optional<std::vector<Entry>>;

    DialUpSettings SettingsOf(const TUser* account) const;
    bool MayStart(TMailConnectionCentreTask& job);
    std::vector<Need*> Unmet(const std::string& entry = {});
    bool IsAutoDisconnect() const;
    bool IsIdle() const;

    // Runs `work` on the worker, and then the function that it returns on the main thread.
    void Start(Activity activity, std::function<std::function<void()>(std::stop_token)> work);
    void Post(std::function<void()> request);
    void Step();
    void Listed(const Entries& entries);
    void Dial(const Entry& entry, const Need& need);
    void Dialled(const Entry& entry, const Status& outcome);
    bool AskDialCredentials(const std::string& entry);
    void DialFailed(const std::string& entry, const Error& error);
    void HangUp();
    void Drop(const std::vector<Need*>& needs, const std::string& reason);
    void Show(TextId status, std::string error = {});

    ConnectionCentre& centre_;
    const AccountList& accounts_;
    Settings& settings_;
    UserPrompts& prompts_;
    const NetworkManager system_;

    std::map<std::uint32_t, Need> needs_; // By job number, which is the order of arrival.
    std::vector<std::pair<DialUpSettings, std::function<void()>>> probes_;
    std::vector<Entry> dialled_; // What this program has brought up, or is bringing up.
    State state_;
    Activity activity_ = Activity::None;
    bool disconnectsOnce_ = false;
    std::shared_ptr<Dialler*> self_ = std::make_shared<Dialler*>(this); // Posted requests hold it weakly.
    platform::Thread worker_;
};

}
