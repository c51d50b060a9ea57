/*
 * Fills a maker with a multipart/report in three parts: a text for people, fields for programs and
 * the header of the original. All checks, and the step that can fail on the original, come before
 * the first change, so after an error the maker is as it was. The order of the Add calls is the
 * order that the report format prescribes.
 */
#include "message/maker/ReadingConfirmation.h"

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "message/maker/AutomaticMail.h"
#include "message/maker/OriginalParts.h"
#include "message/maker/TextNames.h"
#include "message/rfc822/HeaderWriter.h"

namespace mailer {

namespace {

// The two flags are independent. If a rule acted but the user agreed to send, the result is
// "automatic-action/MDN-sent-manually; displayed".
std::string DispositionField(const ReadingConfirmation& confirmation) {
    return std::string(confirmation.actedAutomatically ? "automatic-action/" : "manual-action/") +
           (confirmation.sentAutomatically ? "MDN-sent-automatically; " : "MDN-sent-manually; ") +
           "displayed";
}

// The part for programs.
std::string ReportFields(const HeaderFields& original, const ReadingConfirmation& confirmation,
                         const std::string& reader) {
    HeaderWriter fields;
    const std::string address = WithAsciiDomain(reader);
    const std::string version(kProductVersion);
    fields.Raw("Reporting-UA",
               address.substr(address.find('@') + 1) + "; " + std::string(kProductName) + " " + version);
    // Copied from the original only if it is there, whereas Final-Recipient is always written.
    if (const std::string recipient = original.Value("Original-Recipient"); !recipient.empty())
        fields.Raw("Original-Recipient", recipient);
    fields.Raw("Final-Recipient", "rfc822;" + address);
    if (const std::string id = original.MessageId(); !id.empty()) fields.Raw("Original-Message-ID", id);
    fields.Raw("Disposition", DispositionField(confirmation));
    return fields.Take();
}

}

Status FillReadingConfirmation(TMessageMaker& maker, const TRFCMessage& message,
                               const ReadingConfirmation& confirmation, std::string_view text) {
    const std::optional<ReadingRequest> request = FindReadingRequest(message);
    if (!request) return Error(ErrorKind::Refused, GetLng(NamedText::NoConfirmationRequested));
    // Only the way of sending counts: a rule may act on such a request if the user confirms the
    // sending.
    if (request->needsConsent && confirmation.sentAutomatically)
        return Error(ErrorKind::Refused, GetLng(NamedText::ConfirmationNeedsConsent));
    Result<std::unique_ptr<TMsgMakerPart>> header = MakeOriginalHeaderPart(message);
    if (!header) return header.error();

    const std::string reader = ExtractAddress(SenderOf(maker.Account()));
    maker.options.automatic = MakerOptions::Automatic::Replied;
    maker.SetHeader("To", request->recipients.ToText());
    maker.SetHeader("Subject", GetLng(NamedText::ReadingConfirmationSubject));
    // The original's own id ends the chain: references <a> <b> and the id <c> give "<a> <b> <c>".
    maker.SetHeader("References",
                    Join(message.Headers().References(), " ") + " " + message.Headers().MessageId());
    // The subtype carries its parameter with it, which tells programs what kind of report this is.
    maker.Parts().SetSubtype("report; report-type=disposition-notification");
    maker.Add(std::make_unique<TMsgMakerTextPart>(text));
    maker.Add(std::make_unique<TMsgMakerReadyPart>("Content-Type: message/disposition-notification\r\n",
                                                   ReportFields(message.Headers(), confirmation, reader)));
    maker.Add(std::move(*header));
    return {};
}

}
