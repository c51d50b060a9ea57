#include "secure/ui/SecureMailFeature.h"

#include "addrbook/AddressBooks.h"
#include "core/Texts.h"
#include "editor/EditorFeature.h"
#include "net/ui/MailService.h"
#include "net/ui/ServerQuestions.h"
#include "pgp/KeyBackup.h"
#include "pgp/ui/InlineCommands.h"
#include "pgp/ui/KeyManager.h"
#include "pgp/ui/PgpSettings.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "viewer/ViewFrame.h"

namespace mailer::secure {

namespace {

// A search through many encrypted messages must not ask again for each after the user has declined, and never
// for the PIN of a token.
class SearchDecoder final : public SecurePartDecoder {
public:
    SearchDecoder(std::shared_ptr<SecurePartDecoder> decoder, const SecureQuestions& questions)
        : decoder_(std::move(decoder)), questions_(questions) {}

    std::optional<Answer> Open(const Request& request) override {
        const tokens::NoTokenQuestions quiet;
        return decoder_->Open({request.message, request.part, request.account,
                               request.mayDecrypt && !questions_.WasJustDeclined()});
    }
    void ScanInline(TMsgContent& content, bool mayDecrypt) override {
        decoder_->ScanInline(content, mayDecrypt && !questions_.WasJustDeclined());
    }

private:
    const std::shared_ptr<SecurePartDecoder> decoder_;
    const SecureQuestions& questions_;
};

}

const Command<SecureMailFeature> SecureMailFeature::kCommands[] = {
    {"FindCertByEmail"_id, &SecureMailFeature::FindCertificates, &SecureMailFeature::HasAccount},
};

SecureMailFeature::SecureMailFeature(Services& services)
    : services_(services),
      questions_(services.mainQueue, services.clock),
      tokenQuestions_(services.mainQueue,
                      [&settings = services.settings] {
                          return settings.Get<"S/MIME/Cache Token PINs">()
                                     ? std::optional<int>(settings.Get<"S/MIME/Cache Minutes">())
                                     : std::nullopt;
                      }),
      mail_(
          {services.settings, services.clock, services.interfaces.Get<addrbook::AddressBooks>(), questions_},
          services.store.Accounts()),
      rules_(mail_, questions_),
      certificates_(services, mail_),
      runner_(*this, services.window.Commands(), kCommands),
      offers_{services.interfaces.Provide(mail_), services.interfaces.Provide(mail_.Smime()),
              services.interfaces.Provide(engines_), services.interfaces.Provide<AccountKeys>(*this),
              services.interfaces.Provide<addrbook::CertificateTools>(certificates_)} {
    pgp::LoadPgpProgram(services);
    if (const auto* network = services.interfaces.Find<NetworkAccess>())
        mail_.Smime().SetNetwork(*network, services.connections);
    if (auto* sources = services.interfaces.Find<BackupSources>())
        offers_.push_back(sources->Add(
            {.accepts = pgp::IsKeyEntry,
             .saveSlowly =
                 [this](bool hasPassword, std::stop_token stop) {
                     return pgp::SaveKeys(mail_.Gpg(), hasPassword, stop);
                 },
             .restoreSlowly =
                 [this](const BackupEntry& entry) { return pgp::RestoreKeys(mail_.Gpg(), entry); }}));
    ServeEngines();
    ServeSending();
    ServeWindows();
}

SecureMailFeature::~SecureMailFeature() {
    for (const QPointer<QObject>& commands : attached_) delete commands;
}

Status SecureMailFeature::PassOn(const TUser& account, MayAsk mayAsk) {
    smime::CertificateSources& sources = mail_.Smime().Sources();
    const auto own = sources.ReadOwn(account, mayAsk == MayAsk::Yes);
    if (!own) return own.error();
    if (own->keys.empty()) return {};
    Status passed = Error(GetLng(NamedText::SecNoAccountForKeys));
    for (const Ref<TUser>& heir : services_.store.Accounts().All()) {
        if (heir.get() == &account || !heir->IsAccessible()) continue;
        // Without permission to ask, a file that has a passphrase stays as it is.
        if (mayAsk == MayAsk::No && !sources.ReadOwn(*heir, false)) continue;
        passed = sources.ChangeOwn(*heir, [&](addrbook::CertificateStore& store) { store.Merge(*own); });
        if (passed) break;
    }
    return passed;
}

void SecureMailFeature::ServeEngines() {
    const Interfaces& interfaces = services_.interfaces;
    auto& templates = interfaces.Get<templates::TemplateHelp>();
    templates.maker.smime = &mail_.Smime();
    templates.maker.openPgp = &mail_.PgpMime();
    templates.exportPgpKey = [this](std::string_view userId) {
        return pgp::ExportKeyForTemplate(mail_.Gpg(), userId);
    };
    auto& editor = interfaces.Get<editor::EditorHooks>();
    editor.inlineOpenPgp = &mail_.PgpInline();
    editor.decrypt = [this](const TRFCMessage& message,
                            std::stop_token stop) -> Result<std::shared_ptr<const ByteFile>> {
        const auto decrypted = mail_.DecryptContent(TMsgContent(message), std::move(stop));
        if (!decrypted) return decrypted.error();
        return decrypted->message;
    };

    auto& rules = interfaces.Get<filters::RuleServices>();
    rules.secureMail = &rules_;
    rules.conditions.security = std::make_shared<SearchDecoder>(mail_.Decoder(), questions_);
}

// The Outbox demands of a queued message what the editor would have done for its recipients.
void SecureMailFeature::ServeSending() {
    MailService& service = services_.interfaces.Get<MailService>();
    service.Context().getSecurityDemands =
        [&hooks = services_.interfaces.Get<editor::EditorHooks>()](std::string_view address) {
            return hooks.getRecipientSecurity ? hooks.getRecipientSecurity(address) : 0u;
        };
    service.Context().needsProtection = [&services = services_](std::uint32_t folder, MessageNumber number) {
        // The editor shows why the message was not sent. A box would bring the main window in front of it.
        services.mainQueue.Post([&services, message = MessageId{folder, number}] {
            services.interfaces.Get<MessageEditors>().Respond(MessageEditors::Response::Edit, {message}, {});
        });
    };
    service.Questions().rootsForMail = [this] { return mail_.Smime().Sources().RootAuthorities(); };
    service.Questions().addToAddressBook = [this](const std::string& certificate) {
        return mail_.Smime().Sources().AddToAddressBook(certificate, services_.selection.Account().get());
    };
}

void SecureMailFeature::ServeWindows() {
    engines_.decoder = mail_.Decoder();
    engines_.addMenuItems = [](const Ref<TMailSecurityObject>& each, viewer::TMsgViewFrame& frame,
                               QMenu& menu) {
        const Ref<SecurityObject> object = AsSecurityObject(each);
        for (QObject* child : frame.children())
            if (auto* commands = dynamic_cast<FrameCommands*>(child); commands && object)
                commands->FillMenu(object, menu);
    };

    auto& viewers = services_.interfaces.Get<viewer::ViewerEnvironment>();
    const auto serveFrame = [this](viewer::TMsgViewFrame& frame) {
        Attach(new FrameCommands(frame, mail_, certificates_));
    };
    for (viewer::TMsgViewFrame* frame : viewers.frames) serveFrame(*frame);
    watchers_.push_back(viewers.frameCreated.Watch(serveFrame));
    watchers_.push_back(services_.interfaces.Get<editor::EditorFeature>().editorOpened.Watch(
        [this](editor::TMsgEditor& editor) {
            Attach(new pgp::InlineCommands(editor, mail_.Gpg(), mail_.PgpInline()));
        }));
    watchers_.push_back(services_.selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); }));
    runner_.UpdateEnabled();
}

void SecureMailFeature::Attach(QObject* commands) {
    std::erase(attached_, nullptr);
    attached_.emplace_back(commands);
}

bool SecureMailFeature::HasAccount(NameId) const { return bool(services_.selection.Account()); }

void SecureMailFeature::FindCertificates(TProperty&) {
    if (const Ref<TUser> account = services_.selection.Account())
        certificates_.FindCertificatesByEmail(ActiveOwner(), *account);
}

}
