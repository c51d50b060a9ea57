/*
 * Loads a fingerprint reader library at run time, lists its readers and captures a record from
 * one. LoadBioApi keeps the library in one binding shared by the whole process, and the other
 * functions call it first and look up entry points through Find. Captures exclude each other with
 * a lock of their own.
 */
#include "net/biometrics/BioApi.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/Process.h"
#include "net/biometrics/TextNames.h"

namespace mailer::net {

namespace {

// A library that lacks any of these is rejected as a whole, so callers of Find need no null check.
constexpr const char* kEntryPoints[] = {
    "BioEnumReaders", "BioInitReader",    "BioCloseReader", "BioVerifyBIR",   "BioGetBIR",
    "BioGetBIR_GUI",  "BioVerifyBIR_GUI", "BioCaptureBIR",  "BioCompareBIRS", "BioCaptureBIR_GUI"};
constexpr int kMaxReaders = 256;
constexpr std::uint32_t kMaxRecordBytes = 1 << 20;

struct Binding {
    std::mutex mutex; // Guards the two fields.
    // Makes the first result stick, including a failure, until UnloadBioApi resets it. Later calls
    // of LoadBioApi ignore their file.
    bool wasTried = false;
    std::optional<platform::DynamicLibrary> library;
};

Binding& TheBinding() {
    static Binding binding;
    return binding;
}

// LoadBioApi must have succeeded.
template <class Function>
Function* Find(const char* name) {
    // The mutex is not recursive, so do not call this while holding it.
    const std::lock_guard lock(TheBinding().mutex);
    return TheBinding().library->Find<Function>(name);
}

}

bool LoadBioApi(const std::filesystem::path& file) {
    Binding& binding = TheBinding();
    const std::lock_guard lock(binding.mutex);
    if (std::exchange(binding.wasTried, true)) return binding.library.has_value();
    Result<platform::DynamicLibrary> loaded = platform::DynamicLibrary::Load(file);
    if (loaded && std::ranges::all_of(
                      kEntryPoints, [&](const char* name) { return loaded->Find<void()>(name) != nullptr; }))
        binding.library = std::move(*loaded);
    return binding.library.has_value();
}

void UnloadBioApi() {
    const std::lock_guard lock(TheBinding().mutex);
    TheBinding().wasTried = false;
    TheBinding().library.reset();
}

std::vector<std::string> GetBioReaders() {
    std::vector<std::string> names;
    // The limit ends the loop even if the library never returns an empty name.
    for (int index = 0; LoadBioApi() && index < kMaxReaders; ++index) {
        const char* name = Find<const char*(int)>("BioEnumReaders")(index);
        if (!name || !*name) break;
        names.push_back(TextOfBytes(name));
    }
    return names;
}

Result<std::string> CaptureBioRecord(const std::string& reader) {
    const Error failed(ErrorKind::Refused, GetLng(NamedText::BioFailed));
    static std::mutex busy; // Guards the readers.
    // A second caller fails at once instead of waiting for someone to finish at the reader.
    const std::unique_lock lock(busy, std::try_to_lock);
    if (!lock || !LoadBioApi()) return failed;

    GetBioReaders(); // The library expects its readers to be enumerated first.
    void* const handle = Find<void*(const char*)>("BioInitReader")(reader.c_str());
    std::uint32_t size = 0;
    const auto capture = [&](char* buffer) {
        // Without a handle, the library's own dialog does the capture.
        const int done = handle
                             ? Find<int(void*, char*, std::uint32_t*)>("BioCaptureBIR")(handle, buffer, &size)
                             : Find<int(void*, void*, char*, std::uint32_t*)>("BioCaptureBIR_GUI")(
                                   nullptr, nullptr, buffer, &size);
        return done != 0 && size > 0 && size <= kMaxRecordBytes;
    };
    // The first call passes no buffer and only learns the size; the second fills the record.
    std::string record(capture(nullptr) ? size : 0, '\0');
    // The second call may change the size. If 2000 bytes were announced and 1800 arrive, the
    // record is shortened below; a size above 2000 is a failure.
    const bool isCaptured = !record.empty() && capture(record.data()) && size <= record.size();
    if (handle) Find<void(void*)>("BioCloseReader")(handle);
    if (!isCaptured) return failed;
    record.resize(size);
    return record;
}

}
