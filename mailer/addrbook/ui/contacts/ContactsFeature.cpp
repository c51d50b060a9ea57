#include "addrbook/ui/contacts/ContactsFeature.h"

#include <QApplication>
#include <QFileInfo>
#include <map>

#include "addrbook/VCardFile.h"
#include "addrbook/formats/VCard.h"
#include "addrbook/ui/contacts/AddrWindow.h"
#include "addrbook/ui/contacts/AddressSelector.h"
#include "addrbook/ui/contacts/AddressViewer.h"
#include "addrbook/ui/contacts/Birthdays.h"
#include "addrbook/ui/contacts/BookFiles.h"
#include "addrbook/ui/contacts/CertificateTools.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/MassAdder.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/MessageAddresses.h"
#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "message/text/Url.h"
#include "store/config/BackupSources.h"
#include "store/folders/MailStore.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormSections.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

using enum AddressListKind;

// The address book commands of one message list.
class ContactsFeature::ListCommands {
public:
    ListCommands(ContactsFeature& feature, QWidget& window, Selection& selection,
                 TPropertyCollection& commands)
        : feature_(feature), window_(window), selection_(selection), runner_(*this, commands, kCommands) {
        watcher_ = selection.messagesChanged.Watch([this] {
            runner_.UpdateEnabled();
            feature_.FollowMessage(selection_.FocusedMessage());
        });
        commands.SetBool("ViewAddrAuto"_id, feature.IsViewerShown(), &runner_);
        runner_.UpdateEnabled();
    }

private:
    bool HasMessages(NameId) const { return selection_.MessageCount() > 0; }
    void Add(TProperty& recipients) {
        feature_.AddAddresses(&window_, selection_.AwaitMessages(), recipients.GetInt() != 0);
    }
    void Delete(TProperty& recipients) {
        feature_.DeleteAddresses(&window_, selection_.AwaitMessages(), recipients.GetInt() != 0);
    }
    void OpenWindow(TProperty&) { feature_.ShowWindow(); }
    void WriteToFavourite(TProperty& choice) {
        const std::string recipient = feature_.FavouriteRecipient(choice.GetInt());
        feature_.context_.WriteTo({recipient}, recipient.ends_with(" <list>"));
    }
    void ShowViewer(TProperty& isShown) {
        if (isShown.GetBool() == feature_.IsViewerShown()) return;
        feature_.ShowViewer(isShown.GetBool());
        feature_.FollowMessage(selection_.FocusedMessage());
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"AddAddrBook"_id, &ListCommands::Add, &ListCommands::HasMessages},
        {"AddrBook"_id, &ListCommands::OpenWindow},
        {"DelAddrBook"_id, &ListCommands::Delete, &ListCommands::HasMessages},
        {"GetFavourite"_id, &ListCommands::WriteToFavourite},
        {"ViewAddrAuto"_id, &ListCommands::ShowViewer},
    };

    ContactsFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
    EventWatcher watcher_;
};

ContactsFeature::ContactsFeature(Services& services)
    : services_(services),
      context_(services),
      favourites_(context_),
      offers_{services.interfaces.Provide(context_), services.interfaces.Provide<AddressPicker>(*this),
              services.interfaces.Provide<ContactWindows>(*this)} {
    mainCommands_ = std::make_unique<ListCommands>(*this, services.window.Widget(), services.selection,
                                                   services.window.ListCommands());
    static constexpr std::string_view kEntry = "ABCOLUMNS";
    if (auto* sources = services.interfaces.Find<BackupSources>())
        offers_.push_back(
            sources->Add({.save =
                              [] {
                                  return std::vector{BackupEntry{std::string(kEntry),
                                                                 ExportFormSection(TAddrWindow::kSection)}};
                              },
                          .accepts = [](std::string_view name) { return EqualNoCase(name, kEntry); },
                          .restore =
                              [](const BackupEntry& entry) {
                                  return ImportFormSection(TAddrWindow::kSection, entry.bytes);
                              }}));
}

ContactsFeature::~ContactsFeature() = default;

void ContactsFeature::Begin() {
    birthdays_ = std::make_unique<BirthdayCheck>(context_);
    if (auto* lists = services_.interfaces.Find<ListWindows>())
        listWatcher_ = lists->opening.Watch([this](ListWindow& window) {
            window.attached.push_back(
                std::make_shared<ListCommands>(*this, window.widget, window.selection, window.listCommands));
        });
}

bool ContactsFeature::PrepareExit(bool mayAsk) {
    std::vector<QPointer<TAddressEditor>> editors; // Others may close while one of them asks.
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* editor = dynamic_cast<TAddressEditor*>(window)) editors.emplace_back(editor);
    return std::ranges::all_of(editors, [mayAsk](TAddressEditor* editor) {
        if (!editor || !editor->isVisible()) return true;
        if (mayAsk) return editor->QuerySave();
        if (const Status saved = editor->SaveSilently(); !saved)
            TellUser(FormatText(NamedText::AbNotSaved, saved.error().text));
        return true; // The others are saved too.
    });
}

void ContactsFeature::StopThreads() {
    birthdays_.reset();
    refreshers_.Stop();
}

bool ContactsFeature::RunSwitch(std::string_view line) {
    // Without UTF-8, LDIF would use the system's code page, and that is UTF-8 too.
    if (StartsWithNoCase(line, "/LDIFNOUTF")) return true;
    if (!StartsWithNoCase(line, "/REFRESHAB")) return RunLdifSwitch(context_, line);
    RefreshBooks();
    return true;
}

void ContactsFeature::RefreshBooks() {
    refreshers_.Start("Address books", [&books = context_.books](std::stop_token) { books.Refresh(); });
}

void ContactsFeature::ShowWindow() {
    if (!window_) window_ = std::make_unique<TAddrWindow>(context_);
    window_->setWindowState(window_->windowState() & ~Qt::WindowMinimized);
    window_->show();
    window_->raise();
    window_->activateWindow();
    PassKeysTo(*window_);
    RefreshBooks();
}

bool ContactsFeature::IsViewerShown() const { return viewer_ && viewer_->isVisible(); }

void ContactsFeature::ShowViewer(bool isShown) {
    if (!viewer_) {
        viewer_ = std::make_unique<TAddressViewer>(context_, &services_.window.Widget());
        viewer_->onClosed = [this] { ShowViewer(false); };
    }
    viewer_->setVisible(isShown);
    for (TPropertyCollection* commands : services_.controller.Manager().InstancesOf("MsgCtl"_id))
        commands->SetBool("ViewAddrAuto"_id, isShown);
}

void ContactsFeature::FollowMessage(MessageId message) {
    if (!IsViewerShown()) return;
    std::vector<std::string> texts;
    for (const NameAndAddress& entry : AddressesOf(services_.store, message, {From, To, Cc, Bcc}))
        texts.push_back(RecipientText(entry));
    viewer_->ShowAddresses(texts);
}

bool ContactsFeature::SelectAddresses(QWidget* owner, const TUser* account, std::span<std::string> lists,
                                      std::size_t current) {
    TAddressSelector selector(context_, owner, account, lists, current);
    if (!selector.Run()) return false;
    for (std::size_t i = 0; i < lists.size(); ++i) lists[i] = selector.ListText(i);
    return true;
}

std::string ContactsFeature::SelectAddressLinks(QWidget* owner) {
    TAddressSelector selector(context_, owner, nullptr, {}, 0);
    return selector.Run() ? Join(selector.SelectedLinks(), "\r\n") : "";
}

BookPtr ContactsFeature::BookOf(const std::vector<MessageId>& messages) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(messages.front().folder);
    return context_.BookFor(folder ? &folder->Account() : nullptr);
}

void ContactsFeature::Add(QWidget* owner, const std::vector<NameAndAddress>& addresses, const BookPtr& book) {
    if (addresses.empty())
        ShowMessage(owner, Lng(NamedText::AbNoAddressToAdd));
    else if (addresses.size() == 1)
        EditOrAddContact(context_, owner, RecipientText(addresses[0]), book);
    else
        context_.Show(new TABMassAdder(context_, owner, addresses, book));
}

void ContactsFeature::AddAddresses(QWidget* owner, const TUser* account, std::string_view addressList) {
    Add(owner, DistinctAddresses(addressList), context_.BookFor(account));
}

void ContactsFeature::AddAddresses(QWidget* owner, const std::vector<MessageId>& messages, bool recipients) {
    if (messages.empty()) return;
    const auto found =
        CollectAddresses(owner, services_.store, messages,
                         recipients ? std::vector{To, Cc, Bcc} : std::vector{From, ReplyTo, Sender});
    if (!Succeeded(owner, StatusOf(found))) return;
    Add(owner, *found, BookOf(messages));
    auto* tools = services_.interfaces.Find<CertificateTools>();
    if (tools && !recipients && messages.size() == 1 && found->size() == 1)
        if (const Contact contact = context_.books.FindItemByAddress(found->front().address))
            tools->OfferFromMessage(owner, messages.front(), contact);
}

void ContactsFeature::DeleteAddresses(QWidget* owner, const std::vector<MessageId>& messages,
                                      bool recipients) {
    if (messages.empty()) return;
    const auto found = CollectAddresses(owner, services_.store, messages,
                                        recipients ? std::vector{To, Cc, Bcc} : std::vector{From});
    if (!Succeeded(owner, StatusOf(found))) return;
    const Ref<FolderHandle> folder = services_.store.FindHandle(messages.front().folder);
    constexpr std::size_t kMaxListed = 15;
    std::vector<Contact> contacts;
    std::string listed;
    for (const BookPtr& book : context_.BooksToSearch(folder ? &folder->Account() : nullptr)) {
        std::map<EntryId, ContactPtr> matches;
        for (const NameAndAddress& entry : *found)
            for (const ContactPtr& contact : book->Contents()->FindByAddress(entry.address))
                matches.emplace(contact->id, contact);
        for (const auto& [id, contact] : matches) {
            contacts.push_back({book, contact});
            if (contacts.size() <= kMaxListed)
                listed += OnOneLine(contact->DisplayName()) + " (" + OnOneLine(book->Name()) + ")\n";
        }
    }
    if (contacts.size() > kMaxListed) listed += "...";
    if (contacts.empty())
        ShowMessage(owner, Lng(Text::ThereAreNoAddressBook), PromptIcon::Error);
    else if (Confirm(owner, GetLng(Text::OKToDeleteTheRelated), Buttons::OkCancel, listed) &&
             context_.Discard(owner, contacts))
        ShowMessage(owner, Lng(Text::EntriesHasBeenDeleted, FormatCount(contacts.size())));
}

void ContactsFeature::ShowVCards(QWidget* owner, const std::string& fileName, std::string bytes) {
    const std::string text = WithoutUtf16(std::move(bytes));
    std::vector<TAddressItem> contacts;
    ParseVCards(text, [&](TvCard&& card) {
        if (card.valid) contacts.push_back(card.ToItem(services_.clock.NowSeconds()));
        return true;
    });
    if (contacts.empty()) return ShowMessage(owner, Lng(Text::CouldNotReadVcardFile), PromptIcon::Error);
    TAddressEditor editor(context_, owner);
    editor.SetBaseCaption(Lng(Text::VcardFile, fileName));
    editor.FillAddList(std::move(contacts), context_.CurrentBook());
    editor.Run();
}

std::string ContactsFeature::EditLinkedContact(QWidget* owner, const std::string& link) {
    const auto url = ParseURL(link);
    const auto* entry = dynamic_cast<const TURLAddrBook*>(url.get());
    if (!entry || !entry->group.empty()) return {};
    const Contact contact = context_.books.FindItemByURL(link);
    if (!contact) {
        ShowVCards(owner, entry->name, entry->GetVCard());
        return {};
    }
    TAddressEditor editor(context_, owner);
    editor.LoadEntry(*contact.item, contact.book);
    return editor.Run() && editor.Stored() ? editor.Stored().GetEntryUrl() : "";
}

bool ContactsFeature::EditVCardFile(QWidget* owner, const std::string& path, const std::string& name,
                                    const std::string& address) {
    PlainFiles files;
    auto file = VCardFile::Open(files, path, services_.clock);
    if (!Succeeded(owner, StatusOf(file))) return false;
    const TAddressItem fresh(name, address);
    TAddressEditor editor(context_, owner);
    editor.SetBaseCaption(Lng(Text::VcardFile, QFileInfo(ToQt(path)).fileName()));
    editor.LoadDetached(file->Contacts().empty() ? fresh : file->Contacts()[0],
                        [&](const TAddressItem& edited, bool mayAsk) -> Status {
                            file->Set(0, edited);
                            const Status saved = file->Save();
                            if (saved || file->IsComplete() || !mayAsk) return saved;
                            ShowError(&editor, saved.error());
                            TSaveDialog dialog;
                            dialog.filter = Lng(NamedText::AbVCardFilter);
                            return dialog.Execute(&editor) ? file->SaveAs(dialog.fileName.toStdString())
                                                           : Error(ErrorKind::Cancelled, {});
                        });
    return editor.Run() && file->IsComplete();
}

void ContactsFeature::EditAccountCard(QWidget* owner, TUser& account, const std::string& name,
                                      const std::string& address, const std::string& organization,
                                      bool startsWithCertificates) {
    auto file = VCardFile::Open(services_.files, account.GetFile(DataFiles::AccountCard), services_.clock);
    if (!Succeeded(owner, StatusOf(file))) return;
    TAddressItem fresh(name, address);
    fresh.SetField(Field::Company, organization);
    TAddressEditor editor(context_, owner);
    editor.SetBaseCaption(Lng(Text::VcardFile, account.GetName()));
    editor.LoadDetached(file->Contacts().empty() ? fresh : file->Contacts()[0],
                        [&](const TAddressItem& edited, bool) {
                            file->Set(0, edited);
                            return file->Save();
                        });
    editor.ShowOwnCertificates(account, startsWithCertificates);
    editor.Run();
}

}
