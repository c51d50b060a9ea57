#include "editor/SecondaryRecipients.h"

#include <algorithm>
#include <utility>

#include "addrbook/AddressBooks.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "editor/MsgEditor.h"
#include "message/rfc822/AddressList.h"
#include "templates/HeaderValues.h"
#include "ui/headergrid/HeaderEditorItems.h"

namespace mailer::editor {

namespace {

// Returns an empty text unless `recipient` is exactly one address.
std::string KeyOf(std::string_view recipient) {
    const TRFCAddressList list(recipient);
    return std::ranges::distance(list) == 1 ? AddressKey(list.begin()->GetAddress()) : "";
}

}

SecondaryRecipients::SecondaryRecipients(TMsgEditor& editor, bool isStoredMessage)
    : QObject(&editor), editor_(editor) {
    if (isStoredMessage)
        known_ = Wanted();
    else
        Update();
    connect(&editor.Header(), &TXTHeaderEditorItems::FieldStored, this, &SecondaryRecipients::Update);
    connect(&editor, &TMsgEditor::DraftChanged, this, &SecondaryRecipients::Update);
    connect(&editor, &TMsgEditor::Finished, this, [this] { editor_.Header().disconnect(this); });
}

SecondaryRecipients::Addresses SecondaryRecipients::Wanted() const {
    auto* books = editor_.GetServices().interfaces.Find<addrbook::AddressBooks>();
    if (!books) return {};
    const Draft draft = editor_.GetDraft();
    std::set<std::string> recipients;
    for (const char* field : {"To", "CC"})
        for (const TRFCAddressItem& item : TRFCAddressList(draft.Get(field)))
            recipients.insert(AddressKey(item.GetAddress()));

    Addresses wanted;
    for (const std::string& recipient : recipients) {
        const addrbook::Contact contact = books->FindItemByAddress(recipient, &editor_.Account());
        if (!contact || contact->HasFlag(addrbook::ContactFlag::Option)) continue;
        for (int i = 0; i < contact->GetAddressCount(); ++i) {
            // A contact may come from a received card, so it must not name a local file or a group.
            const std::string text = templates::CleanAddressList(contact->GetQuotedNameAndAddress(i));
            const std::string key = KeyOf(text);
            if (i != contact->GetDefaultIndex() && !key.empty() && !recipients.contains(key))
                wanted.emplace(key, text);
        }
    }
    return wanted;
}

void SecondaryRecipients::Update() {
    const Addresses before = std::exchange(known_, Wanted());
    if (before == known_) return;
    const QString field = QStringLiteral("BCC");
    TXTHeaderEditorItems& header = editor_.Header();
    std::vector<std::string> copies = SplitAddressList(header.GetHeaderFieldText(field).toStdString());
    std::erase_if(copies, [&](const std::string& copy) {
        const std::string key = KeyOf(copy);
        return before.contains(key) && !known_.contains(key) && !typed_.contains(key);
    });
    for (const auto& [key, text] : known_) {
        if (before.contains(key)) continue;
        if (std::ranges::count(copies, key, KeyOf) > 0) {
            typed_.insert(key);
        } else {
            typed_.erase(key);
            copies.push_back(text);
        }
    }
    header.SetHeaderFieldText(field, QString::fromStdString(Join(copies, ", ")));
    if (!copies.empty()) header.ShowField(field, true);
}

}
