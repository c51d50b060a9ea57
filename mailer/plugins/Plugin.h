#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "plugins/library/Library.h"

namespace mailer::plugins {

// One plug-in. Its library is unloaded with the object, so keep a reference while calling it. Any thread may
// call. A plug-in that is not loaded answers as if it exported nothing.
class TJoxPlugin {
public:
    enum Capability : std::uint16_t {
        ScoresSpam = 0x0001,
        HasMacros = 0x0002,
        Learns = 0x0200,
        TakesBridge = 0x0400
    };

    explicit TJoxPlugin(std::filesystem::path path) : path_(std::move(path)) {}

    // Call these before other threads know the object. `configuration` is what was stored for it, and is
    // nothing for a new plug-in. Load passes on the plug-in's exceptions.
    Status Load(std::optional<std::string> configuration);
    void LeaveOut(std::string problem, std::string configuration);

    const std::filesystem::path& GetPath() const { return path_; }
    // Returns why it cannot be loaded, or an empty string.
    const std::string& GetProblem() const { return problem_; }
    bool Has(Capability capability) const { return capabilities_ & capability; }
    bool HasMacro(std::string_view upperCaseName) const;

    std::string GetName() const;
    std::string GetVersion() const { return ReadText("KVX_GetVersion"); }
    std::string GetInfo() const;
    bool GetStatus() const { return Call("KVX_GetStatus", 1) == 0; }
    bool NeedConfig() const { return Call("KVX_NeedConfig", 0) != 0; }
    bool NeedResave() const { return NeedConfig() && Call("KVX_NeedResave", 0) != 0; }
    bool Setup() const { return Call("KVX_Setup", 1) == 0; }
    void MainWindowLoaded() const;
    // Returns false if the plug-in threw an exception.
    bool SetBridge(kvx::IKVXCoreBridge* bridge) const;

    // Returns what is to be stored for it. That stays as it was if the plug-in cannot be asked.
    std::string GetConfigData() const;

    Int GetSpamScore(Int message, kvx::DataCallback read) const;
    void FeedSpam(Int message, bool isSpam, kvx::DataCallback read) const;
    Int ExecMacro(const std::string& name, kvx::IKVXMacroStrings* data,
                  kvx::IKVXMacroStrings* parameters) const;

private:
    Int Call(const char* function, Int missing) const;
    std::string ReadText(const char* function) const;

    const std::filesystem::path path_;
    std::shared_ptr<Library> library_;
    std::uint16_t capabilities_ = 0;
    std::vector<std::string> macros_;
    std::string problem_, stored_;
};

using Plugins = std::vector<std::shared_ptr<TJoxPlugin>>;

}
