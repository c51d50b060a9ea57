#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

#include "filters/rules/FilterList.h"
#include "store/folders/FolderHandle.h"
#include "store/sounds/Sounds.h"

namespace mailer {
class ActionRegistry;
class TMsgContent;
class TTagManager;
}
namespace mailer::addrbook {
struct Contact;
}
namespace mailer::templates {
struct TemplateHelp;
}

// What rules use of other features. Every function is called on the thread that filters the message. An
// action whose interface is missing fails, which is written to the account's log.
namespace mailer::filters {

// The bits of a run's mode. Plug-ins know them by these numbers.
namespace RunMode {
inline constexpr unsigned Manual = 0x20;   // manual rules run too
inline constexpr unsigned Hotkey = 0x40;   // the rule was started by its hot key
inline constexpr unsigned TestOnly = 0x80; // conditions are tested, but no action runs
inline constexpr unsigned OnlyManual = 0x200;
}

class RulePrinter {
public:
    // Queues the message for printing. An empty template means that of the global print settings.
    virtual Status Print(const TMsgContent& message, const std::string& templateText) = 0;

protected:
    ~RulePrinter() = default;
};

class RuleScheduler {
public:
    struct Message {
        std::string link; // "msgid:..."
        std::string sender, recipients, subject;
        // Expands the macros of a stored text for this message.
        std::function<std::string(std::string_view)> expand;
    };
    virtual Status RemindLater(const ReminderSettings& settings, const Message& message) = 0;
    virtual Status CreateEvent(const EventSettings& settings, const Message& message) = 0;
    virtual std::string GetReminderCaption(std::int32_t index) = 0;

protected:
    ~RuleScheduler() = default;
};

class RuleSecureMail {
public:
    struct Decrypted {
        std::shared_ptr<const ByteFile> message; // complete, with the header of the encrypted one
        SignatureStatus signature;               // inside or outside the encryption
    };
    // Returns a message only if all of it was decrypted. The error is of kind NotFound if nothing in it is
    // encrypted, and Cancelled after a stop.
    virtual Result<Decrypted> Decrypt(const TMsgContent& message, bool verify, std::stop_token stop) = 0;
    virtual Result<std::string> GetSignatureData(const TMsgContent& message,
                                                 SignatureSettings::Format format) = 0;
    // Offers the certificates in a message to its sender's contact. Only valid certificates that name the
    // address may be stored, and the user must be asked before one joins or replaces a known one.
    virtual void OfferCertificates(const TMsgContent& message, const addrbook::Contact& sender,
                                   const std::string& address) = 0;

protected:
    ~RuleSecureMail() = default;
};

class RulePlugins {
public:
    struct Event {
        Ref<FolderHandle> folder;
        MessageNumber number = 0;
        std::span<const RuleSetKind> kinds;
        unsigned mode = 0;
        bool skipped = false, stopped = false, deleted = false; // set for AfterFiltering
    };
    // While this is false, the two events are not sent.
    virtual bool HasListeners() = 0;
    // Returns false to skip the rules.
    virtual bool BeforeFiltering(const Event& event) = 0;
    virtual void AfterFiltering(const Event& event) = 0;
    virtual Status RunPlugin(const PluginSettings& settings, const TMsgContent& message) = 0;

protected:
    ~RulePlugins() = default;
};

// Features fill in their members at start-up. Afterwards it is only read, and it outlives every run.
struct RuleServices {
    const ActionRegistry& actions;
    TTagManager& tags;
    const templates::TemplateHelp& templates; // also has the address books
    SourceContext conditions;

    // These return at once.
    std::function<void(const std::filesystem::path&)> playSound = {};
    std::function<void(SystemSound)> playSystemSound = {};
    std::function<void()> beep = {};
    // Shows the user that a rule is waiting for a program, until the result is destroyed. The user can end
    // the wait through `stop`.
    std::function<std::shared_ptr<void>(const TUser& account, const std::string& text, std::stop_source stop)>
        showWaiting = {};

    // Creates the missing folders of a path that leads to a server, and waits. Returns the path under which
    // the folder can be found. Other paths are left alone.
    std::function<Result<std::string>(const TUser& account, const std::string& path, std::stop_token)>
        makeServerFolder = {};

    RulePrinter* printer = nullptr;
    RuleScheduler* scheduler = nullptr;
    RuleSecureMail* secureMail = nullptr;
    RulePlugins* plugins = nullptr;
};

// Writes a line to the account's log.
void LogForRules(const TUser& account, LogLevel level, std::string text);
// Returns the text that tells the user why a rule with an unread condition line does not run.
std::string DescribeUnreadLine(const TMessageFilter& rule);

}
