#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>

#include "plugins/library/HostObject.h"
#include "store/folders/MailStore.h"
#include "templates/TemplateHelp.h"

namespace mailer::plugins {

// What the objects for plug-ins use of the program. It outlives all plug-ins. Any thread may use it.
class Environment {
public:
    // `itsHelp` needs its store, actions and books.
    explicit Environment(const templates::TemplateHelp& itsHelp)
        : help(itsHelp), store(*help.store), actions(*help.actions), books(*help.books) {}

    const templates::TemplateHelp& help;
    MailStore& store;
    MailActions& actions;
    addrbook::AddressBooks& books;

    // Runs work that may wait for the main thread. Called on that thread, it must keep serving requests.
    std::function<void(const std::function<void()>&)> runBlocking = [](const auto& work) { work(); };

    // Creates the missing folders of a path that leads to a server, waits, and returns the path under which
    // the folder can be found. Not for the main thread.
    std::function<Result<std::string>(const TUser& account, const std::string& path)> makeServerFolder = {};

    template <class Work>
    Code Blocking(Work work) const {
        Code code = kvx::kFail;
        runBlocking([&] { code = Guard(work); });
        return code;
    }

    // Returns an empty value during the shutdown.
    template <class Request>
    std::invoke_result_t<Request&> OnMainThread(Request request) const {
        auto answer = store.Context().mainQueue.Call(std::move(request));
        return answer ? std::move(*answer) : std::invoke_result_t<Request&>();
    }

    // Keeps an object, and what plug-ins have attached to it, for the rest of the run.
    void Keep(TKVXObject& object) {
        const std::lock_guard lock(mutex_);
        kept_.try_emplace(&object, &object);
    }

private:
    std::mutex mutex_; // Guards kept_.
    std::map<TKVXObject*, Held<TKVXObject>> kept_;
};

// An object that stands for something of one account.
class AccountBound {
public:
    // May return null.
    virtual Ref<TUser> Account() const = 0;

protected:
    ~AccountBound() = default;
};

// Returns null if the object is not the host's, or has no account.
Ref<TUser> AccountOf(kvx::IUnknown* context);

kvx::FileTime FileTimeOf(std::chrono::sys_seconds time);

}
