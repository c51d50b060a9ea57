#pragma once

#include <functional>

#include "backup/mapi/Mapi.h"
#include "core/AccountEvents.h"
#include "core/base/Streams.h"
#include "net/jobs/ConnectionCentre.h"
#include "store/accounts/Account.h"

namespace mailer::exchange {

// Returns the names of the provider's profiles; none if that fails.
std::vector<std::string> GetMapiProfileNames(mapi::TMapiInterface& provider);

// Returns a path or name in double quotes, as logs show it.
inline std::string Quoted(const std::string& text) { return '"' + text + '"'; }

// A logon to an account's default message store, with its error reports and trace file. It logs off when it
// is destroyed. It belongs to the job's thread.
class MapiSession {
public:
    using Logger = std::function<void(LogLevel, const std::string&)>;

    MapiSession(mapi::TMapiInterface& provider, const TUser& account, TMailConnectionCentreTask& job,
                Logger log);
    ~MapiSession();

    // Logs on, creating the profile if the account names none. Failures have been reported.
    bool Open();

    // Reports a failed call under the name of its step, and returns whether it succeeded.
    template <class T>
    bool Check(const Result<T>& result, const std::string& step) {
        if (!result) Report(Describe(step, result.error()));
        return bool(result);
    }
    std::string Describe(const std::string& step, const Error& error);
    // Logs an error. The job goes on, but finally counts as failed.
    void Report(const std::string& text);
    void Log(const std::string& text) const { log_(LogLevel::Information, text); }
    // Writes a line to "account_exchange.log", if the account asks for that.
    void Trace(const std::string& line);
    bool IsTracing() const { return traceFile_ != nullptr; }
    void SetStatusText(const std::string& text) const;
    // Returns true if a call has failed because the server could not be reached.
    bool IsServerAway() const { return isServerAway_; }

    // These are valid after a successful Open.
    mapi::Session& Logon() const { return *session_; }
    mapi::Store& Store() const { return *store_; }
    // The support mask and the ids of the special folders. Prop::EntryId is that of the Inbox.
    const mapi::Props& Special() const { return special_; }
    // Returns null after reporting the failure.
    std::shared_ptr<mapi::Folder> OpenFolder(const mapi::EntryId& id,
                                             const std::string& step = "MsgStore.OpenEntry as Folder #a");
    // An empty id equals no other.
    bool IsSameEntry(const mapi::EntryId& a, const mapi::EntryId& b);

private:
    bool EnsureProfile(const std::string& name);
    bool ConfigureProfile(mapi::ProfileAdmin& admin, const std::string& name, const std::string& prefix);
    bool OpenStore();
    void FindInbox();

    mapi::TMapiInterface& provider_;
    TMailConnectionCentreTask& job_;
    const Logger log_;
    const std::string server_, user_, profile_;
    bool isInitialized_ = false, hasNamedProvider_ = false, isServerAway_ = false;
    std::shared_ptr<mapi::Session> session_;
    std::shared_ptr<mapi::Store> store_;
    mapi::Props special_;
    std::unique_ptr<ByteFile> traceFile_;
};

}
