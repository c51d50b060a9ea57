#include "editor/completion/Completion.h"

#include <algorithm>

#include "core/Ascii.h"
#include "editor/completion/Handlers.h"
#include "message/rfc822/AddressList.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/AddressWindows.h"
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

void TWAGHandlerBase::RememberHeaderHistory(const std::string& misnamed) {
    const std::shared_ptr<TInputHistory> history = services_.store.History(*account_);
    for (const TXHeaderField& field : grid_.Fields()) {
        const std::string name = HandlerForField(field).GetHistoryName(field);
        if (name.empty()) continue;
        history->SetLimit(name, account_->Get(AccountProperty::HistoryLength));
        std::string text = field.text.trimmed().toStdString();
        std::vector<std::string> entries = SplitAddressList(misnamed.empty() ? "" : text);
        if (const auto found = std::ranges::find(entries, misnamed); found != entries.end()) {
            history->RemoveEntry(name, text); // Earlier versions have kept it so.
            *found = ExtractAddress(misnamed);
            text = Join(entries, ", ");
        }
        history->AddEntry(name, text);
    }
}

void TWAGHandlerBase::PickRecipients() {
    const TXHeaderField* field = grid_.FocusedField();
    const bool isCopy = field && (field->name.toUpper() == u"CC" || field->name.toUpper() == u"BCC");
    addresses_->OpenPicker(isCopy ? field->name : QStringLiteral("To"));
}

void TWAGHandlerBase::AppendFavourite(std::int64_t value) {
    TXTRichTextEditor* edit = grid_.Editor();
    auto* contacts = services_.interfaces.Find<ContactWindows>();
    const QString address = QString::fromStdString(contacts ? contacts->FavouriteRecipient(value) : "");
    if (!edit || address.isEmpty()) return;
    QString text = edit->Text().trimmed();
    if (text.endsWith(u',') || text.endsWith(u';')) text.chop(1);
    edit->ReplaceText(text.isEmpty() ? address : text + QStringLiteral(", ") + address);
}

}
