/*
 * Checks fetched mail for viruses on its way to the store and carries out the action that the
 * settings name. RegisterStoreHook supplies a hook only while mail checking is on. BeforeStore
 * parses and checks a message, then leaves the result to HandleVirusCheckResult, notes a failed
 * check in the memo, or passes an infected message on to Handle. Handle works by changing the
 * IncomingMessage: its content, its folder or its flags. What was done is returned as text for the
 * log.
 */
#include "core/Texts.h"
#include "plugins/antivirus/AntiVirus.h"
#include "plugins/antivirus/TextNames.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/ArrivalHook.h"
#include "templates/makers/AutoMaker.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::plugins {

namespace {

// Checks fetched mail before it is stored. What cannot be checked is stored with a memo that says so.
class TAVPOPStoreHook final : public ArrivalHook {
public:
    TAVPOPStoreHook(const AntiVirus& antiVirus, TUser& account, std::stop_token stop)
        : antiVirus_(antiVirus),
          help_(antiVirus.Help()),
          settings_(antiVirus.GetSettings()),
          account_(&account),
          stop_(stop) {}

    // A cancelled session still stores what it has fetched, so checks ignore the stop.
    void BeforeStore(IncomingMessage& incoming) override {
        // If parsing fails, an empty message stands in, so the fields for the log text can still
        // be read, and the verdict is a failure with the parser's error.
        const Result<TRFCMessage> parsed = ParseRFCMessage(incoming.message.raw);
        const TRFCMessage message = parsed ? *parsed : TRFCMessage();
        const Verdict verdict =
            parsed ? antiVirus_.CheckMessage(message) : Verdict::Failed(parsed.error().text);
        const HeaderFields fields = message.Headers();
        const std::string examined =
            FormatText(NamedText::CheckingIncoming, fields.Text("From"), fields.Subject());
        const std::string finding = verdict.IsInfected() ? DescribeInfection(message, verdict) : "";
        if (antiVirus_.HandleVirusCheckResult(*account_, verdict, examined, finding)) return;
        if (verdict.HasFailed()) {
            incoming.message.memo = DescribeFailure(verdict);
            return;
        }
        // The notice comes before Handle, which can end in an exception that would skip whatever
        // follows it.
        if (settings_.sendNotify) Notify(message);
        antiVirus_.Log(*account_, LogLevel::Warning, Handle(incoming, message, finding));
    }

private:
    using Action = TAVSettings::Action;

    void Notify(const TRFCMessage& message) const {
        templates::TAutoReplyMaker notice(help_, std::make_shared<TMessageMakerSource>(account_, message));
        notice.templateText = settings_.notifyTemplate;
        notice.storeMode = templates::StoreMode::Queue;
        // A notice that cannot be queued is only logged, so it does not keep the infected message
        // from being handled. Unlike the check, this step does heed the stop.
        if (const auto queued = notice.Run(stop_); !queued)
            antiVirus_.Log(*account_, LogLevel::Warning, queued.error().text);
    }

    // Returns what was done.
    std::string Handle(IncomingMessage& incoming, const TRFCMessage& message,
                       const std::string& finding) const {
        std::string done;
        if (settings_.action == Action::Delete) {
            incoming.handled = true;
            const std::string id = GetIdOnServer(incoming.message.serverId);
            // Without a server id there is nothing to note. If noting fails, that is logged and
            // the message still counts as deleted here.
            if (const Status noted =
                    id.empty() ? Status() : account_->DeleteFromServer().Add(std::vector{id});
                !noted)
                antiVirus_.Log(*account_, LogLevel::Warning, noted.error().text);
            return GetLng(Text::MessageDeleted);
        }
        // Either way control goes on to the folders below, with the new message on success or with
        // the original and the error text on failure.
        if (settings_.action == Action::ForwardToSelf) {
            const auto forward = MakeForward(message, finding);
            if (forward) incoming.message.raw = *forward;
            done = forward ? GetLng(Text::ForwardedToSelf) + ". " : forward.error().text + " ";
        } else if (settings_.action != Action::Quarantine) {
            // The remaining actions try a cure, and DeleteParts rules out repair. Success returns
            // at once, so the folder and the rules stay as they were; a failed cure goes on to the
            // folders with the untouched message.
            const auto cured = AVCureMessageStream(antiVirus_.GetCheckers(), message,
                                                   settings_.action == Action::DeleteParts);
            if (cured) {
                incoming.message.raw = cured->file;
                return cured->Describe();
            }
            done = cured.error().text + " ";
        }
        // Trash is used only if there is no Quarantine folder. Skipping the rules keeps them from
        // choosing another place for the message.
        for (const StandardFolder kind : {StandardFolder::Quarantine, StandardFolder::Trash})
            if (const Ref<FolderHandle> folder = templates::FindStandardFolder(help_, account_, kind, {})) {
                incoming.folder = folder;
                incoming.skipRules = true;
                return done + FormatText(Text::StoredIntoTheFolder, folder->DisplayName());
            }
        throw std::runtime_error(finding); // It stays on the server, rather than reaching the Inbox.
    }

    Result<std::shared_ptr<ByteFile>> MakeForward(const TRFCMessage& message,
                                                  const std::string& finding) const {
        templates::TMsgForwardMaker forward(account_, help_,
                                            std::make_shared<TMessageMakerSource>(account_, message));
        // The finding holds the sender's text, so it is passed as a value.
        forward.templateText = "%EVENT";
        forward.event = FormatText(Text::ThisMessageHasBeenForwarded, finding);
        forward.SetHeader("To", SenderOf(*account_));
        // The infected original travels whole as an attachment, so nothing of it is lost when the
        // forward takes its place.
        forward.originalParts.attachMessage = true;
        return forward.MakeFile();
    }

    const AntiVirus& antiVirus_;
    const templates::TemplateHelp& help_;
    // A copy, so a change of the settings while this hook exists does not switch the action
    // between two messages.
    const TAVSettings settings_;
    const Ref<TUser> account_;
    const std::stop_token stop_;
};

}

// The function keeps `this`, so the object must outlive the registration. The settings are read
// anew at each call, so turning checks on or off needs no new registration.
void AntiVirus::RegisterStoreHook(ArrivalHooks& hooks) const {
    hooks.Register(ArrivalStage::AntiVirus, [this](TUser& account, std::stop_token stop) {
        return GetSettings().checkMail ? std::make_unique<TAVPOPStoreHook>(*this, account, stop) : nullptr;
    });
}

}
