#include "templates/Macros.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "crypto/Hash.h"
#include "message/content/ContentServices.h"

namespace mailer::templates {
namespace {

// clang-format off
constexpr auto kSynonyms = MakeNameTable<std::string_view>({
    {"TOLIST", "TO"}, {"CCLIST", "CC"}, {"BCCLIST", "BCC"},
    {"OTOLIST", "OTO"}, {"OCCLIST", "OCC"}, {"OBCCLIST", "OBCC"},
    {"ORG", "ORGANIZATION"}, {"ORGANISATION", "ORGANIZATION"}, {"OORGANISATION", "OORGANIZATION"},
    {"COMMENT", "COMMENTS"},
    {"SUBJ", "SUBJECT"}, {"FULLSUBJ", "FULLSUBJECT"}, {"OSUBJ", "OSUBJECT"}, {"OFULLSUBJ", "OFULLSUBJECT"},
    {"OTEXTSIZE", "TEXTSIZE"}, {"OTEXT", "FULLTEXT"}, {"OMEMO", "MEMO"},
    {"QCLIPBOARD", "QUOTECLIPBOARD"}, {"GETCLIPBOARD", "CLIPBOARD"},
    {"UCFIRST", "CAPITALFIRST"}, {"SINGLELINE", "ONELINE"}, {"CALCULATE", "CALC"},
    {"COOKIES", "COOKIE"}, {"COOKIEF", "COOKIE"},
    {"RECOUNT", "REPLYCOUNTER"}, {"ORECOUNT", "OREPLYCOUNTER"},
    {"RCR", "READCONFIRM"}, {"NORCR", "NOREADCONFIRM"}, {"RRQ", "RCPTCONFIRM"}, {"NORRQ", "NORCPTCONFIRM"},
    {"NOORIGINALATTACH", "NOOATTACH"}, {"NOORIGINALATTACHMENTS", "NOOATTACH"}, {"NOOATTACHMENTS", "NOOATTACH"},
    {"ATTACHORIGINALHEADER", "ATTACHOHEADER"}, {"NOATTACHORIGINALHEADER", "NOATTACHOHEADER"},
    {"ATTACHORIGINALFILES", "ATTACHOFILES"}, {"ATTACHFILE", "ATTACH"},
    {"SETEDITOR", "EDITOR"}, {"POSTPONE", "DELAY"},
    {"VELORANAMETITLE", "SOFTWARENAMETITLE"}, {"VELORAVERSION", "SOFTWAREVERSION"},
    {"ACCOUNTID", "ACCOUNTNAME"}, {"FOLDERORGANISATION", "FOLDERORGANIZATION"}, {"QINCLUDE", "QT"},
    {"CLEARSIGN", "NOPGPMIME"}, {"DONTATTACHVCARD", "DETACHVCARD"},
});
// clang-format on

}

std::string_view ResolveSynonym(std::string_view name) { return kSynonyms.FindOr(name, name); }

TemplateText OutsideText(std::string text, TextOrigin origin) {
    // A sender must not be able to place the caret or the rich text.
    if (text.find(kCursorMark) != text.npos) std::erase(text, kCursorMark);
    if (text.find(kRichTextMark) != text.npos) std::erase(text, kRichTextMark);
    return {std::move(text), origin};
}

TemplateText OwnText(std::string text, const Params& params) {
    return {std::move(text), params.HasOutsideText() ? TextOrigin::Outside : TextOrigin::Own};
}

std::string Problem(Processor& processor, std::string text) {
    if (processor.state.problem.empty()) processor.state.problem = Trim(text);
    return text;
}

bool IsContextMacro(std::string_view name) {
    constexpr std::string_view kOfSubmissionForms[] = {"RFCDATA", "XMLDATA", "PARAMETER"};
    return IsAccountMacro(name) || IsEditorMacro(name) || IsRuleMacro(name) || IsListMacro(name) ||
           std::ranges::count(kOfSubmissionForms, name) > 0;
}

std::uint32_t RandomBelow(std::uint64_t limit) {
    const std::string bytes = crypto::RandomBytes(8);
    return static_cast<std::uint32_t>(ByteReader(bytes).U64() % limit);
}

std::string GetMessageUrl(Processor& processor, const TMsgContent& content) {
    const MailStore* store = processor.Help().store;
    if (!store) return {};
    // The main thread gets a copy, because a content is used by one thread at a time.
    const Ref<TMsgContent> copy = MakeRef<TMsgContent>(content.message);
    copy->folder = content.folder;
    copy->record = content.record;
    copy->SetDefaultCharset(content.GetCharset());
    return processor.OnMainThread([store, copy] { return MakeMessageLink(*copy, *store).GetURL(); });
}

}
