/*
 * Builds a complete message as one string: a new header addressed from and to the account itself,
 * a text about the size limit, a dashed line, and then the fetched beginning of the real message.
 * That beginning is also parsed, but just for its subject. `deletedThere` decides whether the text
 * carries a link to the message on the server.
 */
#include "net/transfer/LargeMessage.h"

#include "core/Ascii.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "message/rfc822/HeaderFields.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/text/Url.h"
#include "net/transfer/TextNames.h"

namespace mailer {

std::string LargeMessage::MakeNotice(const TUser& account, std::chrono::sys_seconds now) const {
    const std::string address = account.Get(AccountProperty::FromAddress);
    TRFCAddressList from("<" + address + ">"), to = from;
    HeaderBlock received;
    received.Read(beginning);
    HeaderWriter header;
    const auto write = [&](const char* field, TRFCAddressList& list, const std::string& name) {
        if (list.size() == 0) return;
        // The entry is copied before Clear() empties the list that holds it. An address that
        // yields no entry leaves the field out.
        TRFCAddressItem item = list[0];
        item.SetDisplayName(name);
        list.Clear();
        list.Add(std::move(item));
        header.Addresses(field, list);
    };
    write("From", from, std::string(kProductName) + " (v" + std::string(kProductVersion) + ")");
    write("To", to, account.Get(AccountProperty::FromName));
    header.Raw("Date", FormatRFCDate(now));
    header.Text("Subject", GetLng(Text::LARGEMessage) + " " + received.Fields().Subject() + " (" +
                               GetLng(Text::LargeMessageArrivedToYour) + ")");

    const int limit = account.Get(AccountProperty::SizeLimit);
    std::string text = "\n";
    if (deletedThere) {
        text += FormatText(NamedText::LargeMessageDeleted, limit) + "\n\n";
    } else {
        TURLPOPProtocol link;
        link.user = account.GetUserName();
        link.host = account.Get(AccountProperty::MailServer);
        link.message = uidl;
        text += FormatText(NamedText::LargeMessageLeft, limit, number);
        if (account.Get(AccountProperty::DeleteTrashFromServer))
            text += " " + GetLng(NamedText::LargeMessageGoesWithNotice);
        text += "\n\n" + GetLng(Text::ToOpenThisMessageIn) + "\n" + link.GetURL() + "\n\n";
    }
    text += ">" + std::string(70, '-') + "\n\n";
    // Line breaks are converted before the beginning is appended, so that a CRLF in it does not
    // become CR CR LF.
    return header.Take() + ReplaceAll(text, "\n", "\r\n") + std::string(beginning);
}

}
