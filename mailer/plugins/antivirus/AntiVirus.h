#pragma once

#include <functional>
#include <mutex>

#include "core/AccountEvents.h"
#include "core/DataFiles.h"
#include "plugins/antivirus/MessageCheck.h"
#include "plugins/library/LoadGate.h"
#include "templates/makers/JoinParts.h"

namespace mailer {
class ArrivalHooks;
}

namespace mailer::plugins {

struct TAVSettings {
    using Action = templates::JoinedMessageScanner::Action;

    bool checkOpenAttach = false, checkSaveAttach = false, checkOutgoing = false, checkMail = false;
    bool sendNotify = false; // The sender of a virus is usually forged.
    std::string notifyTemplate;
    Action action = Action::Quarantine;

    bool operator==(const TAVSettings&) const = default;
};

// The virus checkers with their settings, and every place where the program uses them. Any thread may call.
class AntiVirus final : public templates::JoinedMessageScanner {
public:
    static constexpr DataFile kSettingsFile{"AVConfig.INI", "AVConfig.ENI"};

    // Reads the settings, but loads no checker. `help` needs its store and must outlive this object.
    explicit AntiVirus(const templates::TemplateHelp& help);

    // Loads the listed checkers. One that fails is reported to the user and stays listed; its checks fail.
    // With `removeAll`, the file is backed up and the list emptied instead. It opens the gate.
    void LoadAVSettings(bool removeAll = false);
    LoadGate gate;

    TAVSettings GetSettings() const;
    Checkers GetCheckers() const;
    // Puts both into effect and writes the file.
    Status SaveAVSettings(TAVSettings settings, Checkers checkers);

    // Each of these passes while its setting is off or there is no checker, and fails for what is infected or
    // could not be checked. The error of an infected message is of kind Refused.
    Status CheckOutgoing(DataRef message, const TUser& account) const;
    Status CheckAttachment(const std::filesystem::path& file, bool isOpening, const TUser& account) const;

    // Has fetched mail checked before it is stored. This object must outlive all sessions.
    void RegisterStoreHook(ArrivalHooks& hooks) const;

    std::optional<Infection> Check(const TRFCMessage& message) override;
    Status Cure(const TRFCMessage& message, Action action, OutputStream& output) override;

    // Called when a virus is found. May be unset.
    std::function<void(std::string_view event)> playSound;

    // Waits for the checkers to be loaded.
    Verdict CheckMessage(const TRFCMessage& message, const CheckOptions& options = {}) const;
    // Writes the verdict to the account's log. `examined` names what was checked; `finding` describes a
    // virus.
    Status HandleVirusCheckResult(const TUser& account, const Verdict& verdict, const std::string& examined,
                                  const std::string& finding) const;
    void Log(const TUser& account, LogLevel level, std::string text) const;
    const templates::TemplateHelp& Help() const { return help_; }

private:
    std::filesystem::path File() const;

    const templates::TemplateHelp& help_;
    mutable std::mutex mutex_; // Guards everything below.
    TAVSettings settings_;
    Checkers checkers_;
};

}
