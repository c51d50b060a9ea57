#include <set>

#include "app/switches/Switches.h"
#include "app/switches/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "editor/dialogs/Questions.h"
#include "message/content/Attachment.h"
#include "store/folders/AccountChoice.h"
#include "templates/makers/AutoMaker.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

using templates::StoreMode;

class TCmdLineMailMaker final : public templates::TMsgAutoMaker {
public:
    using TMsgAutoMaker::TMsgAutoMaker;
    std::optional<TMailFolder::Identity> identity;

protected:
    Result<std::unique_ptr<templates::TMessageMakerTpl>> CreateMaker(std::stop_token stop) override {
        auto maker = TMsgAutoMaker::CreateMaker(std::move(stop));
        if (!maker || !identity) return maker;
        for (const auto& [name, value] : {std::pair("From", identity->from),
                                          {"Reply-To", identity->replyTo},
                                          {"Organization", identity->organization}})
            if (!value.empty()) (*maker)->SetHeader(name, value);
        return maker;
    }

    void OverrideTemplate(templates::TMessageMakerTpl& maker) const override {
        if (!subject.empty()) maker.SetHeader("Subject", subject);
    }
};

Status SetText(TCmdLineMailMaker& maker, const SwitchItems& items, const TMailFolder* folder) {
    const SwitchItems::Keys textKeys = {"TEXT", "C", "CONTENTS"}, templateKeys = {"TEMPLATE", "T"};
    if (const auto text = items.Find({"INLINETEMPLATE", "IT"})) {
        maker.templateText = *text;
    } else if (items.Has(templateKeys)) {
        const Result<std::string> read = items.FileText(templateKeys);
        if (!read) return read.error();
        maker.templateText = *read;
    } else if (!items.Has(textKeys)) {
        maker.templateText = FindTemplate(*maker.account, folder, TemplateUse::NewMessage);
    }
    if (!items.Has(textKeys)) return {};
    const Result<std::string> text = items.FileText(textKeys);
    if (!text) return text.error();
    // The text enters as the value of a macro, so it is never expanded itself.
    maker.event = *text;
    maker.templateText += "%EVENT";
    return {};
}

// Without a comma between two addresses, the first one would get nothing. Names without a domain are left to
// the server.
Status CheckRecipients(std::string_view recipients) {
    for (const std::string& entry : editor::FindIncompleteAddresses(recipients))
        if (entry.find('@') != entry.npos)
            return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchBadAddress, entry));
    return {};
}

// Every account has folders such as the Inbox. Without an account, such a name stands for the default
// account's folder.
Status ChooseFolder(MailStore& store, const SwitchItems& items, SwitchTarget& target) {
    if (target.account || !target.folder || target.folder->Account().IsRoot()) return {};
    const std::string path = items.Get({"FOLDER", "F"});
    std::set<TMailFolder*> found;
    for (const Ref<TUser>& account : store.Accounts().All())
        if (TMailFolder* folder = store.Folders(*account).FindFolder(path)) found.insert(folder);
    if (found.size() < 2) return {};
    const Ref<TUser> account = FindDefaultAccount(store.Accounts());
    target.folder = account ? store.Folders(*account).FindFolder(path) : nullptr;
    return target.folder ? Status()
                         : Error(ErrorKind::Invalid, FormatText(NamedText::SwitchFolderNotClear, path));
}

}

Status RunMailSwitch(Services& services, CommandLine& line, const SwitchItems& items) {
    SwitchTarget target = FindTarget(services.store, items);
    // A mistyped name must not make the message leave from another account.
    if (const auto missing = DescribeMissingTarget(items, target); !missing.empty())
        return Error(ErrorKind::NotFound, Join(missing, "\n\n"));
    if (const Status chosen = ChooseFolder(services.store, items, target); !chosen) return chosen;
    Ref<TUser> account = target.account;
    if (!account && target.folder) account = Ref(&target.folder->Account());
    if (!account || account->IsRoot()) account = FindDefaultAccount(services.store.Accounts());
    if (!account)
        return Error(ErrorKind::NotFound,
                     (target.folder ? FormatText(NamedText::SwitchCommonFolder, items.Get({"FOLDER", "F"}))
                                    : GetLng(NamedText::SwitchNoSender)) +
                         "\n\n" + GetLng(NamedText::SwitchNoDefaultAccount));
    if (const Status unlocked = UnlockWithItems(*account, items); !unlocked) return unlocked;

    const auto maker =
        std::make_shared<TCmdLineMailMaker>(services.interfaces.Get<templates::TemplateHelp>());
    maker->account = account;
    // A folder of the same name in another account must not supply the sender.
    const TMailFolder* folder = target.folder;
    if (folder && &folder->Account() != account.get() && !folder->Account().IsRoot()) folder = nullptr;
    if (folder) maker->identity = folder->GetIdentity();
    if (const Status set = SetText(*maker, items, folder); !set) return set;
    maker->to = items.Get({"TO"});
    maker->recipientsEnteredByUser = true;
    maker->subject = items.Get({"SUBJ*", "S"});
    for (const std::string& name : items.All({"ATTACH", "A", "FILE"})) {
        const std::filesystem::path file = line.ResolvePath(name);
        if (std::error_code ignored; !std::filesystem::is_regular_file(file, ignored))
            return Error(ErrorKind::NotFound, FormatText(NamedText::SwitchNoSuchFile, file.string()));
        maker->attachments.push_back(TAttach::FromFile(file));
    }
    if (items.Has({"SIGN"})) maker->options.sign = true;
    if (items.Has({"ENCRYPT"})) maker->options.encrypt = true;
    if (items.Has({"SMIME", "PGP"})) {
        maker->options.useSmime = items.Has({"SMIME"});
        maker->options.useOpenPgp = items.Has({"PGP"});
    }
    maker->storeMode = items.Has({"EDIT", "E"})   ? StoreMode::Edit
                       : items.Has({"SEND", "N"}) ? StoreMode::SendNow
                                                  : StoreMode::Queue;
    maker->needsRecipients = maker->storeMode == StoreMode::SendNow;
    if (maker->storeMode != StoreMode::Edit) // The editor asks.
        if (const Status checked = CheckRecipients(maker->to); !checked) return checked;
    line.Continue([maker](std::stop_token stop) -> Status {
        const auto stored = maker->Run(stop);
        if (stored) return {};
        // A script must not take a question that nobody has answered for success.
        const bool isUnanswered = stored.error().kind == ErrorKind::Cancelled && !stop.stop_requested();
        return isUnanswered ? Error(GetLng(NamedText::SwitchMailCancelled)) : stored.error();
    });
    return {};
}

}
