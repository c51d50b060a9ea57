/*
 * Loads libraries, ties foreign objects to the library that implements them, and records risky
 * calls in marker files. Load enters each library in a shared list, where Keep looks up the one
 * whose file holds an object's code. When a library goes, its destructor releases those objects
 * while the code is still loaded. A marker is created before a risky call and removed after it, so
 * one that is left over from a dead process makes LoadWatched refuse the library.
 */
#include "plugins/library/Library.h"

#include <dlfcn.h>

#include <algorithm>
#include <map>

#include "core/KeywordHash.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "plugins/library/EntryPoints.h"
#include "plugins/library/TextNames.h"

namespace mailer::plugins {

namespace fs = std::filesystem;

namespace {

std::mutex librariesMutex; // Guards libraries, and the objects of each.
std::vector<std::weak_ptr<Library>> libraries;

// Returns the file that holds the code of an object's first method.
fs::path FileOf(kvx::IUnknown* object) {
    // An object with virtual methods begins with a pointer to its method table here, and the
    // address in the first slot lies in the file that implements it. The path is empty if dladdr
    // cannot place that address.
    void* const* methods = nullptr;
    std::memcpy(&methods, static_cast<const void*>(object), sizeof methods);
    Dl_info info{};
    return ::dladdr(methods[0], &info) && info.dli_fname ? info.dli_fname : "";
}

// The markers of the libraries that LoadWatched has loaded.
struct Marker {
    fs::path file;
    // The number of WatchedCall objects that are alive for this library.
    int calls = 0;
    // True only if a WatchedCall created the file, which is then its to remove.
    bool exists = false;
};
std::mutex markersMutex; // Guards markers.
std::map<fs::path, Marker> markers;

// The name depends only on the folder and the library's path, so a later run finds the same marker
// again.
fs::path MarkerOf(const fs::path& dataFolder, const fs::path& library) {
    return dataFolder / FormatPattern("loading-%8.8x.lock", {BufCrc32(library.string())});
}

}

// ---- Libraries

Result<std::shared_ptr<Library>> Library::Load(const fs::path& path, const char* initializer,
                                               const char* finalizer) {
    auto loaded = platform::DynamicLibrary::Load(path);
    if (!loaded) return loaded.error();
    const std::shared_ptr<Library> library(new Library(std::move(*loaded), path));
    {
        // The library is listed before any of its code is called, so that Keep can match objects
        // that it hands over during initialisation.
        const std::lock_guard lock(librariesMutex);
        std::erase_if(libraries, [](const auto& each) { return each.expired(); });
        libraries.push_back(library);
    }
    if (const auto pass = MAILER_EXPORT_OF(*library, KVX_SetLibEntryPoints))
        Guard([&] { return pass(LibEntryPoints().data(), Int(LibEntryPoints().size())); });
    const auto initialize = library->Find<Int()>(initializer);
    // The initialiser's own answer is ignored; only an exception counts as failure. The finaliser
    // is looked up after this point, so a library that failed here is unloaded without that call.
    if (initialize && Guard([&] { return initialize(), kvx::kOk; }) != kvx::kOk)
        return Error(GetLng(Text::CannotInitialiseThePlugIn));
    library->finalize_ = library->Find<Int()>(finalizer);
    return library;
}

Library::~Library() {
    {
        const WatchedCall watched(path_);
        if (finalize_) Guard(finalize_);
    }
    // Drop calls into the library, which is still loaded because members are destroyed after this
    // body. Keep can no longer reach this list, since its weak reference to the library has
    // expired.
    for (const auto& each : objects_)
        if (const auto object = each.lock()) object->Drop();
}

std::shared_ptr<ForeignObject> ForeignObject::Keep(kvx::IUnknown* object) {
    if (!object) return nullptr;
    const std::shared_ptr<ForeignObject> kept(new ForeignObject);
    object->AddRef();
    kept->object_ = object;
    const fs::path file = FileOf(object);
    std::vector<std::shared_ptr<Library>> living; // One of them may be unloaded with this list, unlocked.
    const std::lock_guard lock(librariesMutex);
    for (const auto& each : libraries) {
        const std::shared_ptr<Library>& library = living.emplace_back(each.lock());
        // Compares the files themselves, so different spellings of one path match, and an error
        // counts as no match. An object that matches no library keeps hasLibrary_ false, and With
        // then calls it without holding a library.
        if (std::error_code ignored; !library || !fs::equivalent(library->path_, file, ignored)) continue;
        kept->library_ = library;
        kept->hasLibrary_ = true;
        std::erase_if(library->objects_, [](const auto& other) { return other.expired(); });
        library->objects_.push_back(kept);
        break;
    }
    return kept;
}

void ForeignObject::Drop() {
    // Keeps the library loaded until Release has returned. It is null when the library's
    // destructor calls, which keeps the code loaded itself. The exchange lets only one of several
    // callers release the object.
    const std::shared_ptr<Library> library = library_.lock();
    if (kvx::IUnknown* object = object_.exchange(nullptr)) Guard([&] { return Int(object->Release()); });
}

// ---- Listeners

Code TKVXEventNotificatorList::Add(kvx::IKVXEventListener* listener) {
    return Guard([&] {
        // Keep calls the listener's AddRef, so it runs before the lock is taken. A listener that
        // is added twice is listed twice, and Remove takes out one entry at a time.
        auto kept = ForeignObject::Keep(listener);
        if (!kept) return kvx::kInvalidArgument;
        const std::lock_guard lock(mutex_);
        listeners_.push_back(std::move(kept));
        return kvx::kOk;
    });
}

Code TKVXEventNotificatorList::Remove(kvx::IKVXEventListener* listener) {
    std::shared_ptr<ForeignObject> removed; // It is released without the lock.
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(listeners_, [&](const auto& each) { return each->Is(listener); });
    if (!listener || found == listeners_.end()) return kvx::kInvalidArgument;
    removed = std::move(*found);
    listeners_.erase(found);
    return kvx::kOk;
}

void TKVXEventNotificatorList::Clear() {
    // Declared before the lock and so destroyed after it: the foreign Release calls run unlocked
    // and may use this list again.
    std::vector<std::shared_ptr<ForeignObject>> removed;
    const std::lock_guard lock(mutex_);
    removed.swap(listeners_);
}

// The copy lets Notify call listeners without the lock, so they may add or remove entries
// meanwhile. One that is removed during a notification may still receive that event.
std::vector<std::shared_ptr<ForeignObject>> TKVXEventNotificatorList::Listeners() const {
    const std::lock_guard lock(mutex_);
    return listeners_;
}

bool TKVXEventNotificatorList::HasListeners() const {
    return !std::ranges::all_of(Listeners(), &ForeignObject::IsGone);
}

bool TKVXEventNotificatorList::Notify(Int kind, kvx::IKVXDataProvider* object) const {
    bool isVetoed = false;
    for (const auto& each : Listeners()) {
        // Declared outside the condition so that the marker lasts until the listener has returned.
        // Only kinds up to kMainWindowShown are watched.
        std::optional<WatchedCall> watched;
        if (const auto library = each->library_.lock(); library && kind <= kvx::kMainWindowShown)
            watched.emplace(library->path_);
        // The |= does not stop early, so later listeners are called even after a veto.
        isVetoed |= each->With<kvx::IKVXEventListener>(
                        [&](auto* listener) { return listener->OnEvent(kind, object, 0); }) == 1;
    }
    return !isVetoed;
}

// ---- Files

Status LoadWatched(const fs::path& dataFolder, const fs::path& library, const std::function<Status()>& load) {
    const auto marker = platform::File::Open(MarkerOf(dataFolder, library), platform::OpenMode::CreateNew);
    // Only an existing marker blocks the load. If the file cannot be created for another reason,
    // the library is loaded without this protection.
    if (!marker && marker.error().kind == ErrorKind::Exists) return Error(GetLng(NamedText::PluginCrashed));
    {
        const std::lock_guard lock(markersMutex);
        // WatchedCall ignores libraries without an entry here, so this comes before the load.
        markers[library].file = MarkerOf(dataFolder, library);
    }
    // This error remains if `load` throws, because Guard catches the exception before the
    // assignment. The marker is thus removed after success, error and exception alike.
    Status status = Error(GetLng(Text::CannotInitialiseThePlugIn));
    Guard([&] { return status = load(), kvx::kOk; });
    ForgetCrash(dataFolder, library);
    return status;
}

void ForgetCrash(const fs::path& dataFolder, const fs::path& library) {
    std::error_code ignored;
    fs::remove(MarkerOf(dataFolder, library), ignored);
}

WatchedCall::WatchedCall(const fs::path& library) : library_(library) {
    const std::lock_guard lock(markersMutex);
    const auto found = markers.find(library_);
    // Only the first of overlapping calls creates the file. With two of them the count goes 0, 1,
    // 2 and back, and the file is removed when it returns to 0.
    if (found == markers.end() || found->second.calls++ > 0) return;
    // While the library is being loaded, the marker belongs to LoadWatched.
    found->second.exists = bool(platform::File::Open(found->second.file, platform::OpenMode::CreateNew));
}

WatchedCall::~WatchedCall() {
    const std::lock_guard lock(markersMutex);
    const auto found = markers.find(library_);
    // A count of 0 means that the library was entered after this object was constructed, so there
    // is nothing to take back.
    if (found == markers.end() || found->second.calls == 0 || --found->second.calls > 0) return;
    std::error_code ignored;
    if (std::exchange(found->second.exists, false)) fs::remove(found->second.file, ignored);
}

Result<fs::path> MoveFileToBackupName(const fs::path& file) {
    std::error_code ignored;
    if (!fs::exists(file, ignored)) return Error(ErrorKind::NotFound, {});
    for (int number = 0; number < 100; ++number) {
        const std::string extension =
            number == 0 ? ".bak" : (number < 10 ? ".bk" : ".b") + std::to_string(number);
        const fs::path backup = fs::path(file).replace_extension(extension);
        if (fs::exists(backup, ignored)) continue;
        // A failed rename ends the search, since only a name that is taken leads on to the next
        // number.
        if (const Status moved = platform::RenameReplacing(file, backup); !moved) return moved.error();
        fs::remove(platform::PreviousName(file), ignored); // It would be restored in place of the file.
        return backup;
    }
    // Reached only when all hundred names are taken.
    return platform::SetAside(file);
}

}
