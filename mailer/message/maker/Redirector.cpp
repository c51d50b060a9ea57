/*
 * Writes a message again with a new block of Resent- fields above its old header. The block and
 * the filtered header are put together in memory and written first, then the body is streamed from
 * the copy. Missing recipients and a failed copy are reported before any output.
 */
#include "message/maker/Redirector.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/maker/HeaderMaker.h"
#include "message/maker/MessageMaker.h"
#include "message/maker/TextNames.h"

namespace mailer {

namespace {

// These fields describe the first delivery, or are private to this program.
bool IsLeftOut(std::string_view name) {
    constexpr std::array<std::string_view, 4> names = {"Return-Path", "Apparently-To", "X-Jox-Delay",
                                                       "X-Jox-Delay-Event"};
    return std::any_of(names.begin(), names.end(),
                       [&](std::string_view one) { return EqualNoCase(one, name); });
}

}

// An empty messageId gets a new id at each call, which is not stored; a caller that needs to know
// the id must set it.
Status TMessageRedirector::Write(const TRFCMessage& message, OutputStream& output) const {
    // One of the three lists is enough, and a list of blanks counts as empty.
    if (Trim(to).empty() && Trim(cc).empty() && Trim(bcc).empty())
        return Error(ErrorKind::Invalid, GetLng(NamedText::RedirectNeedsRecipient));
    const Result<MessageCopy> copy = MessageCopy::Make(message, message.Root(), attachments);
    if (!copy) return copy.error();

    // Unencoded 8-bit names will be read in the charset of the original.
    const bool isUnencoded =
        static_cast<HeaderEncoding>(account_.Get(AccountProperty::HeaderEncoding)) == HeaderEncoding::Plain;
    const Charset* original = FindCharset(message.Root().Charset());
    // The charset is null unless names are written unencoded. Then it is the original's, or UTF-8
    // if FindCharset does not find that one.
    TMsgHeaderMaker header(account_, clock_, !isUnencoded ? nullptr : original ? original : &Utf8Charset());
    if (recipientsEnteredByUser)
        for (const std::string& list : {to, cc, bcc}) header.AllowLocalRecipients(list);
    header.AddText("Resent-Date", FormatRFCDate(clock_.NowSeconds()));
    header.AddAddresses("Resent-From", from.empty() ? SenderOf(account_) : from);
    header.AddAddresses("Resent-To", to);
    header.AddAddresses("Resent-Cc", cc);
    header.AddAddresses("Resent-Bcc", bcc);
    // The last one, because it ends the block.
    header.AddText("Resent-Message-ID", messageId.empty() ? MakeMessageID(&account_, clock_) : messageId);
    // Resent- fields from an earlier redirection are not filtered out, so they stay below the new
    // block.
    const std::string fields =
        header.Take() + copy->GetHeader([](std::string_view name) { return !IsLeftOut(name); });
    // The empty line ends the header. If this write fails, the body is not attempted.
    const Status status = output.Write(fields + "\r\n");
    return status ? copy->WriteBody(output) : status;
}

}
