/*
 * Gives plug-ins access to the values of a running template through numeric ids. Reading tries the
 * header tables first, then the plain fields, then the numbered ranges of variables and headers,
 * and last the single values in the switch. Writing reaches only the current headers, the plain
 * fields and the original text, and refuses other ids. The overloads of Of and Assign convert
 * between typed members and the text that plug-ins exchange, so the type of a member decides its
 * format.
 */
#include "plugins/TemplateValues.h"

#include <map>
#include <variant>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "message/charsets/HeaderText.h"
#include "message/content/MsgContent.h"
#include "message/rfc822/MessageRecords.h"
#include "store/accounts/Account.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::plugins {

namespace {

using templates::TemplateState;

template <class T>
using ById = std::map<std::int32_t, T>;

// Plug-ins pass these numbers, so an entry must keep its id. These headers can be read and
// written. Id 222 is left out because it is derived from the subject.
const ById<std::string_view> kHeaders = {{215, "From"},         {216, "Reply-To"},  {217, "Return-Path"},
                                         {218, "To"},           {219, "CC"},        {220, "BCC"},
                                         {221, "Organization"}, {223, "Subject"},   {224, "Comments"},
                                         {234, "Message-ID"},   {265, "References"}};
// Headers of the original message, which can only be read: WriteTemplateValue does not look here.
// Id 237 is left out because the received date comes from the message record and not from a
// header.
const ById<std::string_view> kOriginalHeaders = {
    {225, "To"},   {226, "From"},        {227, "Reply-To"},     {228, "CC"},
    {229, "BCC"},  {230, "Subject"},     {231, "Comments"},     {235, "Message-ID"},
    {236, "Date"}, {238, "Return-Path"}, {239, "Organization"}, {266, "References"}};

// For an optional switch, 1 is on, -1 is off, and 0 leaves the choice to the account.
using Field = std::variant<std::string*, bool*, int*, std::optional<bool>*>;

// Returns the part of the state that a plug-in can both read and change under this id.
std::optional<Field> FieldOf(TemplateState& state, std::int32_t id) {
    // The table is built on each call and points into the given state, so a result must not
    // outlive that state. An id used here must not occur in the header tables or the switch, since
    // the first place that knows an id answers for it. The pointer type picks the conversion, so a
    // new member of one of the four types needs only a row.
    const std::pair<std::int32_t, Field> fields[] = {{201, &state.justify},
                                                     {202, &state.clearEditor},
                                                     {203, &state.isSignature},
                                                     {204, &state.options.sign},
                                                     {205, &state.options.encrypt},
                                                     {206, &state.options.useSmime},
                                                     {207, &state.options.useOpenPgp},
                                                     {208, &state.options.askReadingConfirmation},
                                                     {209, &state.options.askReceipt},
                                                     {210, &state.options.split},
                                                     {211, &state.charset},
                                                     {212, &state.options.priority},
                                                     {213, &state.options.attachVCard},
                                                     {248, &state.trackingNumber},
                                                     {249, &state.quoteStyle},
                                                     {262, &state.totalPages},
                                                     {263, &state.pageNumber},
                                                     {264, &state.quoteEmptyLines},
                                                     {268, &state.preferHtmlPart},
                                                     {270, &state.keepRichText},
                                                     {276, &state.editorKind},
                                                     {277, &state.originalParts.attachMessage},
                                                     {279, &state.originalParts.fileMasks},
                                                     {280, &state.originalParts.attachHeader},
                                                     {281, &state.event},
                                                     {286, &state.memo},
                                                     {288, &state.usesAttachmentList},
                                                     {289, &state.quoteSignature},
                                                     {290, &state.options.delay},
                                                     {291, &state.rawRichText},
                                                     {292, &state.hint.width},
                                                     {293, &state.hint.leftClick},
                                                     {294, &state.hint.rightClick},
                                                     {295, &state.hint.addX},
                                                     {296, &state.hint.addY},
                                                     {297, &state.hint.nearMouse},
                                                     {298, &state.hint.isSmall},
                                                     {299, &state.hint.checkInternalVariable}};
    for (const auto& [number, field] : fields)
        if (number == id) return field;
    return std::nullopt;
}

// Ids below 400'000 stand for single values. The others begin a range, in which the id is the
// start plus an index from 0: the third header has its name at 400'002 and its value at 500'002.
// Each range of names has room for 100'000 entries before it meets the values.
enum : std::int32_t {
    kQuotePrefix = 200,
    kAccount = 214,
    kBareSubject = 222,
    kReceivedDate = 237,
    kOriginalText = 241,
    kOriginalHeaderLines = 243,
    kAttachmentNames = 244,
    kOriginalAttachmentNames = 245,
    kOriginalCharset = 247,
    kPattern = 251,
    kPatternSubject = 252,
    kHeaderCount = 253,
    kFullText = 254,
    kOriginalHeaderCount = 255,
    kVariableCount = 256,
    kHasFullText = 259,
    kSelectedText = 274,
    kHeaderNames = 400'000,
    kHeaderValues = 500'000,
    kOriginalHeaderNames = 1'400'000,
    kOriginalHeaderValues = 1'500'000,
    kVariableNames = 2'400'000,
    kVariableValues = 2'500'000,
};

// Empty text is reported as None, so a plug-in cannot tell an empty value from an absent one. Pass
// a std::string here: a bare string literal would pick the bool overload, because a pointer
// converts to bool more readily than to a class.
TemplateValue Of(std::string text) {
    return {text.empty() ? PropertyKind::None : PropertyKind::Text, std::move(text)};
}
TemplateValue Of(int number) { return {PropertyKind::Integer, std::to_string(number)}; }
TemplateValue Of(bool on) { return {PropertyKind::Boolean, on ? "1" : "0"}; }
// On becomes 1, off becomes -1 and no choice becomes 0, which the matching Assign turns back into
// the same three states.
TemplateValue Of(std::optional<bool> choice) { return Of(!choice ? 0 : *choice ? 1 : -1); }

// Text that is not a number counts as 0. Writing "yes" to a switch therefore turns it off, and to
// an optional switch it removes the choice.
int NumberOf(const std::string& text) { return ParseInteger<int>(Trim(text)).value_or(0); }
void Assign(std::string& value, const std::string& text) { value = text; }
void Assign(int& value, const std::string& text) { value = NumberOf(text); }
void Assign(bool& value, const std::string& text) { value = NumberOf(text) != 0; }
void Assign(std::optional<bool>& value, const std::string& text) {
    // Only the sign matters: 5 means on, -5 means off and 0 leaves it open.
    value = NumberOf(text) ? std::optional(NumberOf(text) > 0) : std::nullopt;
}

}

TemplateValue ReadTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id) {
    const TemplateState& state = processor.state;
    if (kHeaders.contains(id)) return Of(processor.GetHeader(kHeaders.at(id)));
    if (kOriginalHeaders.contains(id)) return Of(processor.GetOriginalHeader(kOriginalHeaders.at(id)));
    // FieldOf needs the state that can be changed, although this function only reads through the
    // pointer.
    if (const std::optional<Field> field = FieldOf(processor.state, id))
        return std::visit([](const auto* value) { return Of(*value); }, *field);
    // The lower bound is tested before the subtraction. Id 2'500'003 gives index 100'003 in the
    // names, which is too large for a usual list, and then index 3 in the values.
    for (const std::int32_t first : {kVariableNames, kVariableValues})
        if (id >= first && id - first < std::ssize(state.variables)) {
            // The index follows the order of the container, so adding or removing a variable can
            // shift the ids of others. A plug-in should read the count and the entries without
            // changes in between.
            const auto& [name, value] = *std::next(state.variables.begin(), id - first);
            return Of(first == kVariableNames ? name : value.Text());
        }
    const Ref<TMsgContent>& original = state.original;
    // Current headers are returned as they are held in the state, whereas the original ones below
    // are decoded first.
    for (const std::int32_t first : {kHeaderNames, kHeaderValues})
        if (id >= first && id - first < std::ssize(state.headers)) {
            const auto& [name, value] = *std::next(state.headers.begin(), id - first);
            return Of(first == kHeaderNames ? name : value);
        }
    // Without an original message the list is empty, so the loop below finds nothing and does not
    // touch the null pointer.
    const HeaderFields fields = original ? original->Headers() : HeaderFields();
    // An id below the start gives a negative difference, which becomes a huge unsigned index. One
    // comparison thus covers both ends: id 241 lies 1'399'759 below the first range and fails it.
    for (const std::int32_t first : {kOriginalHeaderNames, kOriginalHeaderValues})
        if (const auto index = std::size_t(std::int64_t{id} - first); index < fields.Count())
            return Of(first == kOriginalHeaderNames
                          ? std::string(fields.Name(index))
                          : DecodeHeaderText(fields.RawValue(index), original->GetCharset()));
    std::vector<std::string> names;
    switch (id) {
        case kQuotePrefix:
            return Of(processor.GetQuoteOptions().initials);
        case kAccount:
            return Of(processor.GetUser() ? processor.GetUser()->GetName() : "");
        case kReceivedDate:
            // Without an original, or without a received time in its record, the value is None and
            // not a made-up date.
            return Of(original && original->record.received ? FormatRFCDate(TimeOf(original->record.received))
                                                            : "");
        case kBareSubject:
            // Taken from the subject of the message being written, so it follows a change made
            // through id 223.
            return Of(std::string(StripReplyPrefixes(processor.GetHeader("Subject"))));
        case kOriginalText:
            return Of(processor.GetOriginalText());
        case kFullText:
            // When a full text is present, GetOriginalText gives just the selected part. Otherwise
            // both ids return the same text.
            return Of(state.fullText ? *state.fullText : processor.GetOriginalText());
        case kOriginalHeaderLines:
            return Of(original ? original->GetHeaderLines(TMsgContent::HeaderLines::All) : "");
        case kOriginalAttachmentNames:
            return Of(original ? Join(AttachmentNames(original->message), ", ") : "");
        case kOriginalCharset:
            return Of(original ? original->message.Root().Charset() : "");
        case kPattern:
            return Of(state.pattern ? *state.pattern : "");
        case kPatternSubject:
            return Of(state.patternSubject ? *state.patternSubject : "");
        case kHeaderCount:
            // The cast is needed, because an unsigned size would fit the int and bool overloads
            // equally well. The count is also the first index that has no entry.
            return Of(int(state.headers.size()));
        case kOriginalHeaderCount:
            return Of(int(fields.Count()));
        case kVariableCount:
            return Of(int(state.variables.size()));
        case kHasFullText:
            return Of(state.fullText.has_value());
        case kSelectedText:
            // Without a separate full text nothing was selected, and the value is None instead of
            // the whole text.
            return Of(state.fullText ? processor.GetOriginalText() : "");
        case kAttachmentNames:
            for (const templates::TemplateAttachment& attachment : state.attachments)
                names.push_back(attachment.name);
            return Of(Join(names, ", "));
    }
    // Unknown ids end here, and so do indexes past the end of a range.
    return {};
}

bool WriteTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id, const std::string& text) {
    TemplateState& state = processor.state;
    // Headers go through the processor and not straight into the state, and the text is marked as
    // coming from outside.
    if (kHeaders.contains(id))
        processor.ChangeHeader(kHeaders.at(id), {text, templates::TextOrigin::Outside}, false);
    else if (const std::optional<Field> field = FieldOf(state, id))
        std::visit([&](auto* value) { Assign(*value, text); }, *field);
    else if (id == kOriginalText)
        state.originalText = text;
    else
        return false;
    // Success means that the id can be written, not that the text made sense: "abc" for a number
    // stores 0 and still returns true.
    return true;
}

}
