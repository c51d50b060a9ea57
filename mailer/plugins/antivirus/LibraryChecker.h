#pragma once

#include "plugins/antivirus/Checker.h"

namespace mailer::plugins {

class Library;

// A checker in a shared library. Data goes to it in a form that it offers: as a stream, in memory, or as a
// file in a private folder. If it is not loaded, every check fails.
class TAVDLLPlugin final : public TAVChecker {
public:
    static constexpr std::string_view kClassName = "TAVDLLPlugin";

    explicit TAVDLLPlugin(std::filesystem::path path) : path_(std::move(path)) {}

    // Call these before other threads know the object.
    Status Load();
    void LeaveOut(std::string problem);

    std::string_view GetClassName() const override { return kClassName; }
    std::string GetName() const override;
    std::string GetVersion() const override;
    std::filesystem::path GetPath() const override { return path_; }
    std::string GetProblem() const override { return problem_; }
    bool GetStatus() const override { return Affirms("JAV_GetStatus"); }
    bool ConfigNeeded() const override { return Affirms("JAV_ConfigNeeded"); }
    bool Setup() override;
    void SetCfgData(std::string data) override;

    Verdict CheckDataStream(const DataRef& data, const std::string& name) const override;
    Verdict CheckFile(const std::filesystem::path& file, const std::string& name) const override;
    Verdict CureDataStream(const DataRef& data, const std::string& name, DataRef& cured) const override;

private:
    bool Affirms(const char* question) const;
    std::string ReadText(const char* function) const;

    const std::filesystem::path path_;
    std::shared_ptr<Library> library_;
    std::string problem_;
};

}
