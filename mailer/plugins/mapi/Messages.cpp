/*
 * Converts between the records of a request and the program's messages. On the way in, ListsOf and
 * OpenAttachment turn recipients and files into the parts of a NewMail, from which BuildMessage
 * makes a message file. On the way out, EnvelopeOf fills a record from stored content and uses
 * RecipientsOf for its addresses. The position in an AddressLists is the recipient's kind in both
 * directions.
 */
#include "plugins/mapi/Messages.h"

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "message/rfc822/LocalFiles.h"
#include "message/text/ContentTypes.h"
#include "templates/HeaderValues.h"

namespace mailer::plugins::mapi {

// An address without a colon stays whole, because npos + 1 wraps to 0. If nothing is left behind
// the colon, the name is read as the address.
AddressLists ListsOf(const std::vector<Recipient>& recipients) {
    std::array<TRFCAddressList, 4> lists;
    for (const Recipient& recipient : recipients) {
        // A transport may precede the address, as in "SMTP:ann@example.org".
        const std::string_view address =
            Trim(std::string_view(recipient.address).substr(recipient.address.find(':') + 1));
        const TRFCAddressList parsed(templates::FoldLineBreaks(address.empty() ? recipient.name : address));
        // The kind comes from the request and is used as an index below, so values above 3 must be
        // dropped here.
        if (recipient.kind >= lists.size() || parsed.empty()) continue;
        // One recipient gives one entry. Further addresses in the same text are ignored.
        TRFCAddressItem item = parsed[0];
        if (!address.empty() && !recipient.name.empty() && recipient.name != address)
            item.SetDisplayName(templates::FoldLineBreaks(recipient.name));
        MakeOrdinaryRecipient(item);
        lists[recipient.kind].Add(std::move(item));
    }
    return {lists[0].ToText(), lists[1].ToText(), lists[2].ToText(), lists[3].ToText()};
}

// The entry id stays empty, as a list holds no link to an address book.
std::vector<Recipient> RecipientsOf(const AddressLists& lists) {
    std::vector<Recipient> recipients;
    for (std::uint32_t kind = 0; kind < lists.size(); ++kind)
        for (const TRFCAddressItem& item : TRFCAddressList(lists[kind]))
            recipients.push_back({kind, item.GetDisplayName(), item.GetAddress()});
    return recipients;
}

Ref<TAttach> OpenAttachment(const File& file) {
    const std::filesystem::path path = file.path;
    // A relative path would be looked for in this program's working folder, not in the caller's.
    if (std::error_code ignored; !path.is_absolute() || !std::filesystem::is_regular_file(path, ignored))
        return nullptr;
    auto opened = platform::File::Open(path, platform::OpenMode::Read);
    if (!opened) return nullptr;
    const auto attachment = MakeRef<TAttach>(BodyOfFile(std::move(*opened)), Origin::ChosenFile);
    // A file stored as "a1.tmp" with the name "report.pdf" is attached as "report.pdf". The
    // content type follows that name and not the path.
    attachment->fileName = CleanFileName(file.name.empty() ? file.path : file.name);
    attachment->contentType = ContentTypeOfFileName(attachment->fileName);
    return attachment;
}

Result<std::shared_ptr<ByteFile>> BuildMessage(const NewMail& mail, Ref<TUser> account, const MakerHelp& help,
                                               bool isOutgoing, std::stop_token stop) {
    using namespace AccountProperty;
    TMessageMaker maker(std::move(account), help, std::move(stop));
    const NoReadabilityQuestions quiet; // A permitted program may send many messages while the user is away.
    // Mail that is not outgoing keeps the maker's default options, and the account's signing and
    // encryption settings are not consulted.
    if (isOutgoing)
        maker.options = {.sign = maker.Account().Get(SignCompleted),
                         .encrypt = maker.Account().Get(EncryptCompleted),
                         .useSmime = !maker.Account().Get(NoSmime),
                         .useOpenPgp = !maker.Account().Get(NoOpenPgp)};
    maker.SetHeader("To", mail.addresses[Recipient::To]);
    maker.SetHeader("CC", mail.addresses[Recipient::Cc]);
    maker.SetHeader("BCC", mail.addresses[Recipient::Bcc]);
    maker.SetHeader("Subject", mail.subject);
    // Missing text gives an empty text part. It is added first, so the attachments follow it.
    maker.Add(std::make_unique<TMsgMakerTextPart>(mail.text.value_or("")));
    for (const Ref<TAttach>& attachment : mail.attachments)
        maker.Add(std::make_unique<TMsgMakerSinglePart>(attachment));
    return maker.MakeFile();
}

// The date falls back to the time of receipt if the record has none. Numbers are padded with
// zeros, so seven past nine in March has the month 03 and the time 09:07.
Message EnvelopeOf(const TMsgContent& content) {
    const HeaderFields fields = content.Headers();
    const LocalTime date =
        ToLocal(TimeOf(content.record.date ? content.record.date : content.record.received));
    const std::chrono::hh_mm_ss time(date.sinceMidnight);
    Message message{
        .subject = content.GetHeaderText("Subject"),
        .received = FormatPattern("%4.4d/%2.2d/%2.2d %2.2d:%2.2d",
                                  {int(date.date.year()), unsigned(date.date.month()),
                                   unsigned(date.date.day()), time.hours().count(), time.minutes().count()}),
        .flags = content.record.Unread() ? Message::kUnread : 0};
    // One of these headers is enough.
    for (const char* name : {"Disposition-Notification-To", "X-Confirm-Reading-To", "Return-Receipt-To"})
        if (fields.Has(name)) message.flags |= Message::kReceiptRequested;
    // Reply-To counts only if From yields no address. A list with one text fills position 0, so
    // the entry gets the originator's kind.
    for (const AddressField field : {AddressField::From, AddressField::ReplyTo})
        if (message.originator.empty()) message.originator = RecipientsOf({content.GetAddressText(field)});
    // Keeps the first originator. The minimum stops resize from adding a blank one to an empty
    // list.
    message.originator.resize(std::min<std::size_t>(message.originator.size(), 1));
    // The empty first text keeps To, CC and BCC at positions 1 to 3, and so gives them the right
    // kinds.
    message.recipients =
        RecipientsOf({"", content.GetAddressText(AddressField::To), content.GetAddressText(AddressField::Cc),
                      content.GetAddressText(AddressField::Bcc)});
    return message;
}

}
