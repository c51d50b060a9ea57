#include "secure/ui/FrameCommands.h"

#include <QMenu>
#include <algorithm>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "message/content/Secrecy.h"
#include "pgp/ui/KeyManager.h"
#include "pgp/ui/PgpSettings.h"
#include "secure/ui/TextNames.h"
#include "smime/ui/SmimeCommands.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Selection.h"
#include "viewer/ViewFrame.h"

namespace mailer::secure {

namespace {

using addrbook::ToQt;
using viewer::TMsgViewFrame;

std::vector<Ref<SecurityObject>> ObjectsOf(const TMsgContent& content) {
    std::vector<Ref<SecurityObject>> objects;
    for (const Ref<TMailSecurityObject>& each : SecurityObjectsOf(content))
        if (const Ref<SecurityObject> object = AsSecurityObject(each)) objects.push_back(object);
    return objects;
}

std::string DetailsOf(const SecurityObject& object) {
    std::string text = object.GetStatusText();
    const std::optional<SecurityObject::Judged> judged = object.Decisive();
    if (!judged) return text;
    const Signature& signature = judged->signature;
    if (signature.time)
        text += "\n" + FormatText(NamedText::SecSignedAt,
                                  FormatLocalTime(*signature.time, DateStyle::Medium, DateStyle::Short));
    if (const std::optional<TimeStamp>& stamp = signature.stamp)
        text += "\n" + FormatText(stamp->isTrusted ? NamedText::SecStampedAt : NamedText::SecStampUntrusted,
                                  FormatLocalTime(stamp->time, DateStyle::Medium, DateStyle::Short),
                                  CleanName(stamp->server));
    if (!signature.fingerprint.empty())
        text += "\n" + FormatText(NamedText::SecFingerprint, GroupDigits(signature.fingerprint));
    if (judged->verdict == Verdict::Uncertified)
        text += "\n" + GetLng(object.IsSMime() ? NamedText::SecHowToTrust : NamedText::SecHowToCertify);
    return text;
}

}

const Command<FrameCommands> FrameCommands::kCommands[] = {
    {"MessageSecurityVerify"_id, &FrameCommands::Verify, &FrameCommands::HasMessage},
    {"MessageSecurityDecrypt"_id, &FrameCommands::Decrypt, &FrameCommands::HasMessage},
    {"MessageSecurityDecryptToMsgBase"_id, &FrameCommands::DecryptToFolder, &FrameCommands::HasMessage},
    {"MessageSecurityImport"_id, &FrameCommands::Import, &FrameCommands::HasMessage},
    {"MessageSecurityFileDecryptOrVerify"_id, &FrameCommands::RunTool, &FrameCommands::HasAccount},
    {"MessageSecurityFileEncryptOrSign"_id, &FrameCommands::RunTool, &FrameCommands::HasAccount},
    {"OpenPGPKeyManager"_id, &FrameCommands::RunTool},
    {"OpenPGPPrefs"_id, &FrameCommands::RunTool},
    {"OpenPGPChooseVersion"_id, &FrameCommands::RunTool},
    {"ActionEditSMIME"_id, &FrameCommands::RunTool},
};

FrameCommands::FrameCommands(TMsgViewFrame& frame, SecureMail& mail, smime::CertificateWindows& certificates)
    : QObject(&frame),
      frame_(frame),
      services_(frame.Environment().services),
      mail_(mail),
      certificates_(certificates),
      runner_(*this, frame.ListCommands(), kCommands),
      partWatcher_(frame.partChanged.Watch([this] { runner_.UpdateEnabled(); })),
      selectionWatcher_(services_.selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
    runner_.UpdateEnabled();
}

bool FrameCommands::HasMessage(NameId) const {
    return frame_.Content() || (frame_.selectedMessage && frame_.selectedMessage());
}
bool FrameCommands::HasAccount(NameId) const { return bool(Account()); }

Ref<TUser> FrameCommands::Account() const {
    TUser* shown = frame_.Account();
    return shown && !shown->IsRoot() ? Ref(shown) : services_.selection.Account();
}

void FrameCommands::FillMenu(const Ref<SecurityObject>& object, QMenu& menu) {
    const auto add = [&](const char* name, TextId caption, std::function<void()> run) {
        const auto sameName = [&](const QAction* each) { return each->objectName() == QLatin1String(name); };
        if (std::ranges::any_of(menu.actions(), sameName)) return static_cast<QAction*>(nullptr);
        QAction* action = menu.addAction(Lng(caption), this, std::move(run));
        action->setObjectName(name);
        return action;
    };
    if (object->IsEncrypted() && !object->IsDecrypted()) {
        if (QAction* action = add("miDecrypt", NamedText::SecDecrypt,
                                  [this, object] { frame_.Decrypt(TMsgViewFrame::DecryptTo::View, object); }))
            menu.setDefaultAction(action);
    } else if (!object->IsKeyCarrier()) {
        add("miDetails", NamedText::SecDetails, [this] { ShowDetails(ObjectsOf(*frame_.Content())); });
    }
    if (object->IsEncrypted() && frame_.ShownMessage())
        add("miStore", NamedText::SecStoreCopy, [this] { SaveDecryptedCopy(); });

    const auto judged = object->Decisive();
    const bool hasCertificate = judged && !judged->signature.certificates.empty();
    if (hasCertificate)
        add("miCertificate", NamedText::SecViewCertificate, [this, chain = judged->signature.certificates] {
            if (certificates_.ViewChain(&frame_, chain)) Reload();
        });
    if (hasCertificate || object->IsKeyCarrier())
        add("miImport", object->IsSMime() ? NamedText::SecImportCertificates : NamedText::SecImportKeys,
            [this] { ImportFrom(ObjectsOf(*frame_.Content())); });
}

void FrameCommands::WithObjects(void (FrameCommands::*use)(const Objects&)) {
    frame_.WithContent([this, use](const TMsgContent& content) {
        if (&content == frame_.Content().get()) return (this->*use)(ObjectsOf(content));
        RunInBackground(
            services_.executor, this,
            [&mail = mail_, kept = Ref(&content)] { return ObjectsOf(*mail.Examine(*kept)); },
            [this, use](const Result<Objects>& objects) {
                objects ? (this->*use)(*objects) : ShowError(&frame_, objects.error());
            });
    });
}

void FrameCommands::Verify(TProperty&) { WithObjects(&FrameCommands::ShowDetails); }
void FrameCommands::Import(TProperty&) { WithObjects(&FrameCommands::ImportFrom); }

void FrameCommands::ShowDetails(const Objects& objects) {
    std::vector<std::string> texts;
    for (const Ref<SecurityObject>& object : objects)
        if (!object->IsKeyCarrier()) texts.push_back(DetailsOf(*object));
    const auto has = [&](auto test) { return std::ranges::any_of(objects, test); };
    if (!has(&SecurityObject::IsSigned))
        texts.push_back(
            GetLng(has([](const auto& each) { return each->IsEncrypted() && !each->IsDecrypted(); })
                       ? NamedText::SecDecryptFirst
                       : NamedText::SecNotSigned));
    const bool isDoubtful = has([](const auto& each) {
        return each->IsSigned() && each->GetSignatureState() != SignatureState::Valid;
    });
    ShowMessage(&frame_, ToQt(Join(texts, "\n\n")),
                isDoubtful ? PromptIcon::Warning : PromptIcon::Information);
}

void FrameCommands::ImportFrom(const Objects& objects) {
    const Ref<TUser> account = Account();
    bool hasAny = false, hasImported = false;
    for (const Ref<SecurityObject>& object : objects) {
        if (const std::vector<std::string> carried = CertificatesOf(*object); !carried.empty())
            hasImported |= certificates_.ImportFromMail(&frame_, carried, account.get());
        else if (object->IsKeyCarrier() && !object->IsSMime())
            hasImported |= pgp::ImportKeys(mail_.Gpg(), object->Data(), pgp::KeySource::Mail, &frame_);
        else
            continue;
        hasAny = true;
    }
    if (!hasAny) ShowMessage(&frame_, Lng(NamedText::SecNothingToImport));
    if (hasImported &&
        std::ranges::any_of(objects, [](const auto& each) { return each->IsSigned() && !each->IsSMime(); }))
        Reload();
}

void FrameCommands::Reload() {
    if (frame_.ShownMessage()) return frame_.LoadMessage(frame_.ShownMessage());
    if (!frame_.Content()) return;
    RunInBackground(
        services_.executor, this,
        [&mail = mail_, message = frame_.Content()->message] { return mail.Examine(TMsgContent(message)); },
        [this, shown = frame_.Content()](const Result<Ref<TMsgContent>>& content) {
            if (!content) return ShowError(&frame_, content.error());
            if (shown == frame_.Content()) frame_.LoadMessage(*content, frame_.Folder());
        });
}

void FrameCommands::Decrypt(TProperty&) {
    const MessageId selected = frame_.selectedMessage ? frame_.selectedMessage() : frame_.ShownMessage();
    if (!frame_.Content() || selected != frame_.ShownMessage()) {
        if (auto* navigator = services_.interfaces.Find<MessageNavigator>(); navigator && selected)
            navigator->OpenMessage(selected);
    } else if (FindUndecrypted(*frame_.Content())) {
        frame_.Decrypt(TMsgViewFrame::DecryptTo::View);
    } else if (!SecrecyOf(*frame_.Content()).isSecret) {
        ShowMessage(&frame_, Lng(Text::MessageIsNotEncrypted));
    }
}

void FrameCommands::SaveDecryptedCopy() {
    frame_.WithContent([this](const TMsgContent& shown) {
        const Ref<FolderHandle> folder = shown.folder;
        const std::shared_ptr<StoreAction> action =
            folder ? services_.actions.CreateStoreAction(folder) : nullptr;
        if (!action) return ShowMessage(&frame_, Lng(NamedText::SecNotInFolder));
        const TMsgContent content(shown.message);
        const std::chrono::sys_seconds received = TimeOf(shown.record.received);
        const std::string extra = NoteReceiver(shown.receiver);
        if (folder->IsServerFolder() &&
            !addrbook::Confirm(&frame_, GetLng(NamedText::SecAskCopyOnServer), Buttons::YesNo))
            return;
        action->askUser = [](const std::string&) { return true; };
        const auto store = [&](const addrbook::WorkControl& control) -> Status {
            const auto decrypted = mail_.DecryptContent(content, control.stop);
            if (!decrypted) return decrypted.error();
            NewMessage& copy = action->messages.emplace_back();
            copy.raw = decrypted->message;
            copy.flags = MessageFlag::Read;
            copy.received = received;
            copy.extra = extra;
            const ActionResult& result = action->ExecuteAndWait(control.stop);
            if (result.AllDone()) return {};
            return Error(ErrorKind::Other,
                         FormatText(Text::CouldNotStoreDecryptedMessage, folder->DisplayName()),
                         result.FirstProblem());
        };
        addrbook::Succeeded(&frame_, addrbook::RunWithProgress(&frame_, NamedText::SecDecrypting, store));
    });
}

void FrameCommands::RunTool(TProperty& command) {
    QWidget* const owner = frame_.window();
    const Ref<TUser> account = Account();
    switch (command.Id()) {
        case "OpenPGPKeyManager"_id:
            pgp::LaunchPgpKeyManager(services_, mail_.Gpg(), owner);
            if (frame_.Content() &&
                std::ranges::any_of(ObjectsOf(*frame_.Content()), &SecurityObject::IsSigned))
                Reload();
            return;
        case "OpenPGPPrefs"_id:
            return pgp::ConfigurePgpHost(services_, mail_.Gpg(), owner);
        case "OpenPGPChooseVersion"_id:
            return pgp::ChoosePgpProgram(services_, mail_.Gpg(), owner);
        case "ActionEditSMIME"_id:
            return smime::EditSmimeSettings(services_, mail_.Smime(), owner);
        case "MessageSecurityFileEncryptOrSign"_id:
            if (account) smime::EncryptOrSignFile(services_, mail_.Smime(), *account, owner);
            return;
        default:
            if (account) smime::DecryptOrVerifyFile(services_, mail_.Smime(), *account, owner);
    }
}

}
