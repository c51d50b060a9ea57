#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/platform/Process.h"
#include "plugins/library/HostObject.h"

// Looks up a function that plugins/sdk declares, with its type.
#define MAILER_EXPORT_OF(library, name) (library).Find<decltype(::name)>(#name)

namespace mailer::plugins {

class ForeignObject;

// A loaded plug-in or checker. Every call into it holds a reference, so it is unloaded after the last one
// has returned, on that thread.
class Library {
public:
    // Loads the file, passes it the entry points and calls its export `initializer`. The export `finalizer`
    // is called before unloading.
    static Result<std::shared_ptr<Library>> Load(const std::filesystem::path& path, const char* initializer,
                                                 const char* finalizer);
    ~Library();

    template <class Function>
    Function* Find(const char* name) const {
        return library_.Find<Function>(name);
    }

private:
    friend class ForeignObject;
    friend class TKVXEventNotificatorList;
    Library(platform::DynamicLibrary library, std::filesystem::path path)
        : library_(std::move(library)), path_(std::move(path)) {}

    platform::DynamicLibrary library_;
    const std::filesystem::path path_;
    Int (*finalize_)() = nullptr;
    std::vector<std::weak_ptr<ForeignObject>> objects_; // Guarded by the mutex of the list of libraries.
};

// A lasting reference to an object that a library may have implemented. It is released when that library is
// unloaded. Any thread may use it.
class ForeignObject {
public:
    // Returns null for null.
    static std::shared_ptr<ForeignObject> Keep(kvx::IUnknown* object);
    ~ForeignObject() { Drop(); }

    bool Is(const kvx::IUnknown* object) const { return object_ == object; }
    bool IsGone() const { return !object_; }

    // Calls `use` with the object, unless its library is gone. The library stays loaded meanwhile.
    template <class I, class Use>
    Int With(Use use, Int gone = kvx::kFail) const {
        const std::shared_ptr<Library> library = library_.lock();
        kvx::IUnknown* const object = object_;
        if (!object || (hasLibrary_ && !library)) return gone;
        return Guard([&] { return use(static_cast<I*>(object)); }, gone);
    }
    // Returns the object for handing back to a plug-in.
    template <class I>
    Held<I> Get() const {
        Held<I> held;
        With<I>([&](I* object) { return held = Held<I>(object), 0; });
        return held;
    }

private:
    friend class Library;
    friend class TKVXEventNotificatorList;
    ForeignObject() = default;
    void Drop();

    std::atomic<kvx::IUnknown*> object_ = nullptr;
    std::weak_ptr<Library> library_;
    bool hasLibrary_ = false;
};

// The listeners of one event. Any thread may use it, also from within a notification.
class TKVXEventNotificatorList {
public:
    Code Add(kvx::IKVXEventListener* listener);
    Code Remove(kvx::IKVXEventListener* listener);
    void Clear();
    bool HasListeners() const;
    // Calls every listener in order. Returns false if one of them answered 1.
    bool Notify(Int kind, kvx::IKVXDataProvider* object = nullptr) const;

private:
    std::vector<std::shared_ptr<ForeignObject>> Listeners() const;

    mutable std::mutex mutex_; // Guards listeners_.
    std::vector<std::shared_ptr<ForeignObject>> listeners_;
};

// Runs `load` for a library in the user's list, and returns its error or exception. If the program crashed or
// was killed during the last load or a WatchedCall, the library is not tried again until ForgetCrash.
Status LoadWatched(const std::filesystem::path& dataFolder, const std::filesystem::path& library,
                   const std::function<Status()>& load);
void ForgetCrash(const std::filesystem::path& dataFolder, const std::filesystem::path& library);

// Exists during a call that the program makes at every start or for every message. If the program does not
// survive that call, the next LoadWatched leaves the library out. Any thread may call.
class WatchedCall {
public:
    explicit WatchedCall(const std::filesystem::path& library);
    ~WatchedCall();
    WatchedCall(const WatchedCall&) = delete;
    WatchedCall& operator=(const WatchedCall&) = delete;

private:
    const std::filesystem::path library_;
};

// Renames a settings file to the first free of ".bak", ".bk1" to ".bk9" and ".b10" to ".b99". Returns the new
// path; the error is of kind NotFound if there is no such file.
Result<std::filesystem::path> MoveFileToBackupName(const std::filesystem::path& file);

}
