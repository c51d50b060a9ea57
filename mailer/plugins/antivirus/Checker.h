#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "core/base/Streams.h"
#include "plugins/antivirus/Verdict.h"

namespace mailer::plugins {

using DataRef = std::shared_ptr<const ByteFile>;

// One virus checker. Checks and cures may run on several threads at once; Setup and SetCfgData belong to the
// thread that loads it, and later to the main thread.
class TAVChecker {
public:
    virtual ~TAVChecker() = default;

    // The name of its kind in the settings file.
    virtual std::string_view GetClassName() const = 0;
    virtual std::string GetName() const = 0;
    virtual std::string GetVersion() const = 0;
    virtual std::filesystem::path GetPath() const { return {}; }
    // Returns why it cannot be loaded, or an empty string.
    virtual std::string GetProblem() const { return {}; }
    virtual bool GetStatus() const { return true; }

    virtual bool ConfigNeeded() const { return false; }
    // Runs the checker's own dialog. Returns true if the user completed it.
    virtual bool Setup() { return true; }
    virtual void SetCfgData(std::string data) { configuration_ = std::move(data); }
    const std::string& GetCfgData() const { return configuration_; }

    // `name` is untrusted. These never return "no checker ran".
    virtual Verdict CheckDataStream(const DataRef& data, const std::string& name) const = 0;
    virtual Verdict CheckFile(const std::filesystem::path& file, const std::string& name) const;
    // Sets `cured` if the checker produced new data, which may still be infected.
    virtual Verdict CureDataStream(const DataRef& data, const std::string& name, DataRef& cured) const = 0;

private:
    std::string configuration_;
};

using Checkers = std::vector<std::shared_ptr<TAVChecker>>;

// For testing the host. It cures "abracadabra", and cannot cure "abracracadabra" and "abraquakazyabra".
class TSampleAVChecker final : public TAVChecker {
public:
    static constexpr std::string_view kClassName = "TSampleAVChecker";

    std::string_view GetClassName() const override { return kClassName; }
    std::string GetName() const override;
    std::string GetVersion() const override { return "1.0"; }
    Verdict CheckDataStream(const DataRef& data, const std::string& name) const override;
    Verdict CureDataStream(const DataRef& data, const std::string& name, DataRef& cured) const override;
};

}
