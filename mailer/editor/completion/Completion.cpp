#include "editor/completion/Completion.h"

#include "addrbook/AddressBooks.h"
#include "editor/completion/Handlers.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

TWAGHandlerBase::TWAGHandlerBase(Services& services, TXTHeaderEditorItems& grid, TUser& account)
    : services_(services),
      grid_(grid),
      account_(&account),
      plain_(std::make_unique<TWAGBaseHandler>(*this)),
      identities_(std::make_unique<TWAGFromHandler>(*this)),
      tags_(std::make_unique<TWAGTagHandler>(*this)),
      addresses_(std::make_unique<TWAGAddrListHandler>(*this)) {
    grid.onGetHandler = [this](const TXHeaderField& field) { return &HandlerForField(field); };
}

TWAGHandlerBase::~TWAGHandlerBase() = default;

TWAGBaseHandler& TWAGHandlerBase::HandlerForField(const TXHeaderField& field) {
    const std::string name = field.name.toLower().toStdString();
    if (name == "from" || name == "reply-to") return *identities_;
    if (name == "message-tags" || name == "x-message-tags") return *tags_;
    return field.isAddrList ? *addresses_ : *plain_;
}

void TWAGHandlerBase::RememberHeaderHistory() {
    const std::shared_ptr<TInputHistory> history = services_.store.History(*account_);
    for (const TXHeaderField& field : grid_.Fields()) {
        const std::string name = HandlerForField(field).GetHistoryName(field);
        if (name.empty()) continue;
        history->SetLimit(name, account_->Get(AccountProperty::HistoryLength));
        history->AddEntry(name, field.text.trimmed().toStdString());
    }
}

void TWAGHandlerBase::PickRecipients() {
    const TXHeaderField* field = grid_.FocusedField();
    const bool isCopy = field && (field->name.toUpper() == u"CC" || field->name.toUpper() == u"BCC");
    addresses_->OpenPicker(isCopy ? field->name : QStringLiteral("To"));
}

QStringList TWAGHandlerBase::Favourites() const {
    QStringList addresses;
    if (auto* books = services_.interfaces.Find<addrbook::AddressBooks>())
        for (const addrbook::Contact& contact : books->Favourites())
            addresses.append(QString::fromStdString(contact->GetQuotedNameAndAddress()));
    return addresses;
}

void TWAGHandlerBase::AppendFavourite(qsizetype position) {
    TXTRichTextEditor* edit = grid_.Editor();
    const QString address = Favourites().value(position);
    if (!edit || address.isEmpty()) return;
    const QString text = edit->Text().trimmed();
    edit->ReplaceText(text.isEmpty() ? address : text + QStringLiteral(", ") + address);
}

}
