/*
 * Wraps one plug-in library so that callers can use it even when some exports are missing. Load
 * records the exports it finds as capability bits, and later calls test a bit before they use its
 * export. Simple questions go through Call and texts through ReadText, which look the export up by
 * name each time. Handing over configurations and running macros share one lock across all
 * plug-ins. After LeaveOut the object reaches no export, but it still knows its path, problem and
 * configuration.
 */
#include "plugins/Plugin.h"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "plugins/TextNames.h"

namespace mailer::plugins {

namespace {

// Negative, so that CombineScores skips it as no opinion.
constexpr Int kMissingExport = -3;

// Plug-ins rely on getting their configuration and macro calls one at a time. A macro may expand further
// macros. The wait has a limit, because the macro that runs may itself be waiting for the main thread.
std::unique_lock<std::recursive_timed_mutex> TakePluginLock() {
    // One mutex serves all plug-in objects. It is recursive so that a macro that expands another
    // on the same thread does not block itself. After five seconds the lock can come back without
    // owning the mutex, which its bool value tells.
    static std::recursive_timed_mutex mutex;
    return {mutex, std::chrono::seconds(5)};
}

// Asks for the size first, and then for the bytes.
std::string ReadSized(Int (*read)(char*, Int)) {
    constexpr Int kLargest = 64 << 20;
    const Int size = read ? read(nullptr, 0) : 0;
    // A null function, an answer below 1 and one above 64 MiB all give an empty string before any
    // memory is set aside.
    if (size < 1 || size > kLargest) return {};
    std::string bytes(std::size_t(size), '\0');
    // The second answer may differ from the first. With a size of 10, an answer of 7 keeps 7
    // bytes, 12 keeps 10 and -1 keeps none.
    bytes.resize(std::size_t(std::clamp(read(bytes.data(), size), 0, size)));
    return bytes;
}

}

Status TJoxPlugin::Load(std::optional<std::string> configuration) {
    auto loaded = Library::Load(path_, "KVX_Initialize", "KVX_Finalize");
    if (!loaded) return loaded.error();
    library_ = std::move(*loaded);
    if (MAILER_EXPORT_OF(*library_, KVX_SetCoreBridge)) capabilities_ |= TakesBridge;
    if (MAILER_EXPORT_OF(*library_, KVX_GetSpamScore)) capabilities_ |= ScoresSpam;
    if (MAILER_EXPORT_OF(*library_, KVX_FeedSpam)) capabilities_ |= Learns;
    if (MAILER_EXPORT_OF(*library_, KVX_ExecMacro)) {
        // The list ends at its first zero byte. It is put in upper case because HasMacro compares
        // exactly.
        const std::string names = UpperCase(ReadSized(MAILER_EXPORT_OF(*library_, KVX_GetMacroList)).c_str());
        for (const std::string_view line : SplitLines(names))
            if (!Trim(line).empty()) macros_.emplace_back(Trim(line));
        // An export that lists no macros does not count as a capability.
        if (!macros_.empty()) capabilities_ |= HasMacros;
    }
    stored_ = configuration.value_or("");
    const auto configure = MAILER_EXPORT_OF(*library_, KVX_SetConfigData);
    if (configuration && configure && NeedConfig()) {
        const auto lock = TakePluginLock();
        configure(stored_.data(), Int(stored_.size()));
    }
    return {};
}

void TJoxPlugin::LeaveOut(std::string problem, std::string configuration) {
    // Without a library, Call and ReadText give their fallbacks. Without capability bits, the
    // other methods stop before they would use the null pointer.
    library_.reset();
    capabilities_ = 0;
    macros_.clear();
    problem_ = std::move(problem);
    stored_ = std::move(configuration);
}

bool TJoxPlugin::HasMacro(std::string_view name) const { return std::ranges::count(macros_, name) > 0; }

// The caller picks `missing` so that silence means no: GetStatus passes 1 and tests for 0, while
// NeedConfig passes 0 and tests for anything else.
Int TJoxPlugin::Call(const char* function, Int missing) const {
    const auto call = library_ ? library_->Find<Int()>(function) : nullptr;
    return call ? Guard(call, missing) : missing;
}

std::string TJoxPlugin::ReadText(const char* function) const {
    std::string text;
    if (library_)
        Guard([&] {
            return text = TextOfBytes(ReadSized(library_->Find<Int(char*, Int)>(function)).c_str()), 0;
        });
    return text;
}

std::string TJoxPlugin::GetName() const {
    const std::string name = library_ ? ReadText("KVX_GetName") : path_.filename().string();
    return name.empty() ? GetLng(NamedText::GenericPlugin) : name;
}

std::string TJoxPlugin::GetInfo() const {
    std::string info = ReadText("KVX_GetInfo");
    if (!info.empty()) return info;
    // Each part brings its own line break in front, and an empty value drops its label too.
    const auto add = [&](std::string_view label, const std::string& value) {
        if (!value.empty()) info += "\r\n" + std::string(label) + value;
    };
    // The values begin in one column.
    const auto column = [](TextId label) {
        // A label of 7 UTF-16 units gets 1 + 3 spaces, so values start after 11 units. The min
        // keeps the unsigned subtraction from wrapping when a label is longer than 10.
        return FormatPattern("%s ", {GetLng(label)}) +
               std::string(10 - std::min<std::size_t>(10, Utf16Of(GetLng(label)).size()), ' ');
    };
    constexpr char kRule[] = "**************";
    add(column(NamedText::PluginInfoName), GetName());
    add(column(NamedText::PluginInfoVersion), GetVersion());
    add(column(NamedText::PluginInfoPath), path_.string() + "\r\n");
    add({}, problem_);
    if (Has(ScoresSpam)) {
        add({}, kRule);
        add({}, GetLng(NamedText::PluginInfoSpam));
        add({},
            GetLng(Has(Learns) ? NamedText::PluginInfoLearns : NamedText::PluginInfoDoesNotLearn) + "\r\n");
    }
    if (Has(HasMacros)) {
        add({}, kRule);
        add({}, GetLng(NamedText::PluginInfoMacros));
        for (const std::string& macro : macros_) add("   ", macro);
    }
    return info;
}

void TJoxPlugin::MainWindowLoaded() const {
    const WatchedCall watched(path_);
    Call("KVX_MainWindowLoaded", 0);
}

bool TJoxPlugin::SetBridge(kvx::IKVXCoreBridge* bridge) const {
    const WatchedCall watched(path_);
    // A plug-in that does not take the bridge counts as a success, so LoadPlugins keeps it.
    return !Has(TakesBridge) || Guard([&] {
                                    return MAILER_EXPORT_OF(*library_, KVX_SetCoreBridge)(bridge), kvx::kOk;
                                }) == kvx::kOk;
}

std::string TJoxPlugin::GetConfigData() const {
    std::string data = stored_;
    if (const auto lock = TakePluginLock(); lock && NeedConfig()) {
        const WatchedCall watched(path_);
        Guard([&] { return data = ReadSized(MAILER_EXPORT_OF(*library_, KVX_GetConfigData)), 0; });
    }
    return data;
}

Int TJoxPlugin::GetSpamScore(Int message, kvx::DataCallback read) const {
    if (!Has(ScoresSpam)) return kMissingExport;
    const WatchedCall watched(path_);
    return Guard([&] { return MAILER_EXPORT_OF(*library_, KVX_GetSpamScore)(message, read); });
}

void TJoxPlugin::FeedSpam(Int message, bool isSpam, kvx::DataCallback read) const {
    if (!Has(Learns)) return;
    const WatchedCall watched(path_);
    Guard([&] { return MAILER_EXPORT_OF(*library_, KVX_FeedSpam)(message, isSpam, read); });
}

Int TJoxPlugin::ExecMacro(const std::string& name, kvx::IKVXMacroStrings* data,
                          kvx::IKVXMacroStrings* parameters) const {
    // Held until the macro returns. A busy lock and a plug-in without macros give the same result,
    // and only the log tells them apart.
    const auto lock = TakePluginLock();
    if (!lock) LogError("AntiSpam", "The plug-in lock is busy");
    if (!lock || !Has(HasMacros)) return kMissingExport;
    const WatchedCall watched(path_);
    return Guard([&] {
        return MAILER_EXPORT_OF(*library_, KVX_ExecMacro)(name.c_str(), Int(name.size()), data, parameters);
    });
}

}
