#include "plugins/TemplateValues.h"

#include <map>

#include "core/Ascii.h"
#include "message/charsets/HeaderText.h"
#include "message/content/MsgContent.h"
#include "message/rfc822/MessageRecords.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::plugins {

namespace {

using templates::MessageOptions;
using templates::TemplateState;

template <class T>
using ById = std::map<std::int32_t, T>;

const ById<std::string_view> kHeaders = {{215, "From"},         {216, "Reply-To"},  {217, "Return-Path"},
                                         {218, "To"},           {219, "CC"},        {220, "BCC"},
                                         {221, "Organization"}, {223, "Subject"},   {224, "Comments"},
                                         {234, "Message-ID"},   {265, "References"}};
const ById<std::string_view> kOriginalHeaders = {
    {225, "To"},   {226, "From"},        {227, "Reply-To"},     {228, "CC"},
    {229, "BCC"},  {230, "Subject"},     {231, "Comments"},     {235, "Message-ID"},
    {236, "Date"}, {238, "Return-Path"}, {239, "Organization"}, {266, "References"}};
const ById<std::string TemplateState::*> kTexts = {
    {211, &TemplateState::charset},    {248, &TemplateState::trackingNumber},
    {249, &TemplateState::quoteStyle}, {262, &TemplateState::totalPages},
    {263, &TemplateState::pageNumber}, {286, &TemplateState::memo}};
const ById<bool TemplateState::*> kSwitches = {
    {201, &TemplateState::justify},        {202, &TemplateState::clearEditor},
    {203, &TemplateState::isSignature},    {264, &TemplateState::quoteEmptyLines},
    {268, &TemplateState::preferHtmlPart}, {270, &TemplateState::keepRichText}};
// 1 is on, -1 is off, and 0 leaves the choice to the account.
const ById<std::optional<bool> MessageOptions::*> kChoices = {{204, &MessageOptions::sign},
                                                              {205, &MessageOptions::encrypt},
                                                              {206, &MessageOptions::useSmime},
                                                              {207, &MessageOptions::useOpenPgp},
                                                              {208, &MessageOptions::askReadingConfirmation},
                                                              {209, &MessageOptions::askReceipt},
                                                              {210, &MessageOptions::split}};

enum : std::int32_t {
    kPriority = 212,
    kAttachesVCard = 213,
    kBareSubject = 222,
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
    kEditorKind = 276,
    kHeaderNames = 400'000,
    kHeaderValues = 500'000,
    kOriginalHeaderNames = 1'400'000,
    kOriginalHeaderValues = 1'500'000,
    kVariableNames = 2'400'000,
    kVariableValues = 2'500'000,
};

TemplateValue Of(std::string text) {
    return {text.empty() ? PropertyKind::None : PropertyKind::Text, std::move(text)};
}
TemplateValue Of(int number) { return {PropertyKind::Integer, std::to_string(number)}; }
TemplateValue Of(bool on) { return {PropertyKind::Boolean, on ? "1" : "0"}; }

}

TemplateValue ReadTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id) {
    const TemplateState& state = processor.state;
    if (kHeaders.contains(id)) return Of(processor.GetHeader(kHeaders.at(id)));
    if (kOriginalHeaders.contains(id)) return Of(processor.GetOriginalHeader(kOriginalHeaders.at(id)));
    if (kTexts.contains(id)) return Of(state.*kTexts.at(id));
    if (kSwitches.contains(id)) return Of(state.*kSwitches.at(id));
    if (kChoices.contains(id)) {
        const std::optional<bool> choice = state.options.*kChoices.at(id);
        return Of(!choice ? 0 : *choice ? 1 : -1);
    }
    for (const std::int32_t first : {kVariableNames, kVariableValues})
        if (id >= first && id - first < std::ssize(state.variables)) {
            const auto& [name, value] = *std::next(state.variables.begin(), id - first);
            return Of(first == kVariableNames ? name : value.Text());
        }
    const Ref<TMsgContent>& original = state.original;
    for (const std::int32_t first : {kHeaderNames, kHeaderValues})
        if (id >= first && id - first < std::ssize(state.headers)) {
            const auto& [name, value] = *std::next(state.headers.begin(), id - first);
            return Of(first == kHeaderNames ? name : value);
        }
    const HeaderFields fields = original ? original->Headers() : HeaderFields();
    for (const std::int32_t first : {kOriginalHeaderNames, kOriginalHeaderValues})
        if (const auto index = std::size_t(std::int64_t{id} - first); index < fields.Count())
            return Of(first == kOriginalHeaderNames
                          ? std::string(fields.Name(index))
                          : DecodeHeaderText(fields.RawValue(index), original->GetCharset()));
    std::vector<std::string> names;
    switch (id) {
        case kPriority:
            return Of(state.options.priority);
        case kAttachesVCard:
            return Of(state.options.attachVCard);
        case kBareSubject:
            return Of(std::string(StripReplyPrefixes(processor.GetHeader("Subject"))));
        case kOriginalText:
            return Of(processor.GetOriginalText());
        case kFullText:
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
            return Of(int(state.headers.size()));
        case kOriginalHeaderCount:
            return Of(int(fields.Count()));
        case kVariableCount:
            return Of(int(state.variables.size()));
        case kEditorKind:
            return Of(state.editorKind);
        case kAttachmentNames:
            for (const templates::TemplateAttachment& attachment : state.attachments)
                names.push_back(attachment.name);
            return Of(Join(names, ", "));
    }
    return {};
}

bool WriteTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id, const std::string& text) {
    TemplateState& state = processor.state;
    const int number = ParseInteger<int>(Trim(text)).value_or(0);
    if (kHeaders.contains(id))
        processor.ChangeHeader(kHeaders.at(id), {text, templates::TextOrigin::Outside}, false);
    else if (kTexts.contains(id))
        state.*kTexts.at(id) = text;
    else if (kSwitches.contains(id))
        state.*kSwitches.at(id) = number != 0;
    else if (kChoices.contains(id))
        state.options.*kChoices.at(id) = number ? std::optional(number > 0) : std::nullopt;
    else if (id == kPriority)
        state.options.priority = number;
    else if (id == kAttachesVCard)
        state.options.attachVCard = number != 0;
    else if (id == kOriginalText)
        state.originalText = text;
    else
        return false;
    return true;
}

}
