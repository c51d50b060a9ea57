#include "plugins/ui/MapiDialogs.h"

#include <QListWidget>
#include <QPointer>
#include <QPushButton>
#include <condition_variable>

#include "addrbook/ui/contacts/EntryEditor.h"
#include "core/OneLine.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "net/ui/MailService.h"
#include "plugins/ui/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/AccountSelector.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::plugins {

namespace {

// Whether an editor kept its message. The first answer counts.
class EditorOutcome {
public:
    void Set(bool isKept) {
        const std::lock_guard lock(mutex_);
        if (!isKept_) isKept_ = isKept;
        changed_.notify_all();
    }
    bool Wait(std::stop_token stop) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, stop, std::chrono::hours(48), [this] { return isKept_.has_value(); });
        return isKept_.value_or(false);
    }

private:
    std::mutex mutex_; // Guards isKept_.
    std::condition_variable_any changed_;
    std::optional<bool> isKept_;
};

std::optional<std::size_t> ChooseName(QWidget* owner, const QStringList& names) {
    const QPointer dialog = new OkCancelDialog(owner, "ResolveAddress", Lng(NamedText::MapiResolve));
    auto* list = new QListWidget;
    list->setObjectName("lbAddresses");
    list->setAccessibleName(dialog->windowTitle());
    list->addItems(names);
    list->setCurrentRow(0);
    QObject::connect(list, &QListWidget::itemDoubleClicked, dialog, &QDialog::accept);
    dialog->Add(list, 1);
    const auto chosen =
        dialog->exec() && dialog ? std::optional<std::size_t>(list->currentRow()) : std::nullopt;
    delete dialog;
    return chosen;
}

void OpenEditor(Services& services, const Ref<TUser>& account, const mapi::NewMail& mail,
                const std::shared_ptr<EditorOutcome>& outcome) {
    ComposeRequest request{
        .account = account ? account->Number() : 0, .body = mail.text, .isForProgram = true};
    request.fields = {{"To", mail.addresses[mapi::Recipient::To]},
                      {"CC", mail.addresses[mapi::Recipient::Cc]},
                      {"BCC", mail.addresses[mapi::Recipient::Bcc]},
                      {"Subject", mail.subject}};
    QPointer<editor::TMsgEditor> window;
    const EventWatcher opened = services.interfaces.Get<editor::EditorFeature>().editorOpened.Watch(
        [&](editor::TMsgEditor& editor) { window = &editor; });
    services.interfaces.Get<MessageEditors>().Compose(request);
    if (!window) return outcome->Set(false);
    window->ChangeDraft([&](editor::Draft& draft) {
        for (const Ref<TAttach>& attachment : mail.attachments) draft.Attach({attachment});
    });
    QObject::connect(window, &editor::TMsgEditor::Finished,
                     [window, outcome] { outcome->Set(window->Storing().KeepsMessage()); });
    QObject::connect(window, &QObject::destroyed, [outcome] { outcome->Set(false); });
}

}

template <class Ask>
auto MapiDialogs::Show(Ask ask, std::stop_token stop) {
    const auto show = [&services = services_, ask]() mutable {
        services.window.Activate();
        QWidget* owner = ActiveOwner();
        return ask(services, owner ? owner : &services.window.Widget());
    };
    auto answer = services_.mainQueue.Call(show, stop);
    return answer ? *answer : typename decltype(answer)::value_type();
}

bool MapiDialogs::Allow(const std::string& program, mapi::Permission permission, std::stop_token stop) {
    const TextId text =
        permission == mapi::Permission::Send ? NamedText::MapiAllowSending : NamedText::MapiAllowReading;
    const Prompt question{.text = FormatText(text, OnOneLine(program)),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::No};
    return Show(
        [question](Services&, QWidget* owner) { return ShowConfirmation(owner, question) == Answer::Yes; },
        stop);
}

Ref<TUser> MapiDialogs::ChooseAccount(std::stop_token stop) {
    return Show(
        [](Services& services, QWidget* owner) { return SelectUser(owner, services.store, nullptr, false); },
        stop);
}

std::optional<std::size_t> MapiDialogs::ChooseContact(const std::vector<addrbook::Contact>& contacts,
                                                      std::stop_token stop) {
    QStringList names;
    for (const addrbook::Contact& contact : contacts)
        names.append(QString::fromStdString(contact->GetNameAndAddress()));
    return Show([names](Services&, QWidget* owner) { return ChooseName(owner, names); }, stop);
}

void MapiDialogs::ShowContact(const addrbook::Contact& contact, bool isReadOnly, std::stop_token stop) {
    Show(
        [contact, isReadOnly](Services& services, QWidget* owner) {
            const QPointer dialog =
                new addrbook::TAddressEditor(services.interfaces.Get<addrbook::BookContext>(), owner);
            dialog->LoadEntry(*contact.item, contact.book);
            dialog->OkButton().setEnabled(!isReadOnly);
            dialog->OkButton().setVisible(!isReadOnly);
            dialog->exec();
            delete dialog;
            return true;
        },
        stop);
}

std::optional<mapi::AddressLists> MapiDialogs::EditAddresses(const mapi::AddressLists& given,
                                                             std::stop_token stop) {
    return Show(
        [lists = given](Services& services, QWidget* owner) mutable {
            const bool isChosen = services.interfaces.Get<AddressPicker>().SelectAddresses(
                owner, services.selection.Account().get(), std::span(lists).subspan(mapi::Recipient::To));
            return isChosen ? std::optional(lists) : std::nullopt;
        },
        stop);
}

bool MapiDialogs::Compose(const Ref<TUser>& account, const mapi::NewMail& mail, std::stop_token stop) {
    const auto outcome = std::make_shared<EditorOutcome>();
    return services_.mainQueue.Call(
               [=, &services = services_] { OpenEditor(services, account, mail, outcome); }, stop) &&
           outcome->Wait(stop);
}

void MapiDialogs::SendQueued(const Ref<TUser>& account, MessageNumber number) {
    services_.mainQueue.Post([&services = services_, account, number] {
        if (services.store.Accounts().FindByNumber(account->Number()))
            services.interfaces.Get<MailService>().Transfer().Send(*account, {number});
    });
}

}
