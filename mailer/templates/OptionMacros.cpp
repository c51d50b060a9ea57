// The macros that set options of the message, the quotation or a hint page, and those that read such values.

#include <algorithm>

#include "templates/HeaderValues.h"
#include "templates/Macros.h"

namespace mailer::templates {
namespace {

// Each of these has an opposite whose name starts with "NO".
constexpr auto kSwitches = MakeNameTable<std::optional<bool> MessageOptions::*>({
    {"SIGNCOMPLETE", &MessageOptions::sign},
    {"ENCRYPTCOMPLETE", &MessageOptions::encrypt},
    {"USESMIME", &MessageOptions::useSmime},
    {"USEPGP", &MessageOptions::useOpenPgp},
    {"READCONFIRM", &MessageOptions::askReadingConfirmation},
    {"RCPTCONFIRM", &MessageOptions::askReceipt},
    {"SPLIT", &MessageOptions::split},
});

int IntegerOf(Params& a, int other = 0) { return ParseInteger<int>(Trim(a.Get(0))).value_or(other); }

void SetUnlessEmpty(std::string& value, const std::string& text) {
    if (!text.empty()) value = text;
}

constexpr auto kSetters = MakeNameTable<Setter>({
    {"CLEAR", [](Processor& p, Params&) { p.state.clearEditor = true; }},
    {"ISSIGNATURE", [](Processor& p, Params&) { p.state.isSignature = true; }},
    {"EDITOR", [](Processor& p, Params& a) { p.state.editorKind = IntegerOf(a); }},
    {"DELAY", [](Processor& p, Params& a) { p.state.options.delay = FoldLineBreaks(a.Get(0)); }},
    {"PRIORITY",
     [](Processor& p, Params& a) {
         const char first = ToUpperAscii(a.Get(0)[0]);
         p.state.options.priority = first == '0' || first == 'L'   ? -10
                                    : first == '2' || first == 'H' ? 10
                                                                   : 0;
     }},

    {"ATTACHORIGINAL", [](Processor& p, Params&) { p.state.originalParts.attachMessage = true; }},
    {"NOATTACHORIGINAL", [](Processor& p, Params&) { p.state.originalParts.attachMessage = false; }},
    {"ATTACHOHEADER", [](Processor& p, Params&) { p.state.originalParts.attachHeader = true; }},
    {"NOATTACHOHEADER", [](Processor& p, Params&) { p.state.originalParts.attachHeader = false; }},
    {"NOOATTACH", [](Processor& p, Params&) { p.state.originalParts.stripAttachments = true; }},
    {"ATTACHOFILES",
     [](Processor& p, Params& a) {
         const std::string& more = a.Get(0);
         std::string& masks = p.state.originalParts.fileMasks;
         masks.append(masks.empty() ? "" : ",").append(more);
     }},

    {"QUOTESTYLE", [](Processor& p, Params& a) { p.state.quoteStyle = FoldLineBreaks(a.Get(0)); }},
    {"QUOTEEMPTYLINES", [](Processor& p, Params&) { p.state.quoteEmptyLines = true; }},
    {"QUOTESIGNATURE", [](Processor& p, Params&) { p.state.quoteSignature = true; }},
    {"WRAPJUSTIFY", [](Processor& p, Params&) { p.state.justify = true; }},
    {"NOWRAPJUSTIFY", [](Processor& p, Params&) { p.state.justify = false; }},

    {"ONMOUSELEFTDOWN", [](Processor& p, Params& a) { SetUnlessEmpty(p.state.hint.leftClick, a.Get(0)); }},
    {"ONMOUSERIGHTDOWN", [](Processor& p, Params& a) { SetUnlessEmpty(p.state.hint.rightClick, a.Get(0)); }},
    {"HTMLHINTADDPOSX", [](Processor& p, Params& a) { p.state.hint.addX = IntegerOf(a); }},
    {"HTMLHINTADDPOSY", [](Processor& p, Params& a) { p.state.hint.addY = IntegerOf(a); }},
    {"DELTASIZEHTML", [](Processor& p, Params& a) { p.state.hint.width = IntegerOf(a, -1); }},
    {"HTMLHINTNEARMOUSE", [](Processor& p, Params& a) { p.state.hint.nearMouse = a.Get(0) == "1"; }},
    {"HTMLHINTSMALLHINT", [](Processor& p, Params& a) { p.state.hint.isSmall = a.Get(0) == "1"; }},
    {"HTMLHINTCHECKINTERTALVAR",
     [](Processor& p, Params& a) { p.state.hint.checkInternalVariable = a.Get(0) == "1"; }},
});

TemplateHelp::ImageDownloads ImageDownloadsOf(const Processor& p) {
    return p.Help().getImageDownloads ? p.Help().getImageDownloads() : TemplateHelp::ImageDownloads();
}

constexpr auto kReaders = MakeNameTable<Macro>({
    {"CHARSET",
     [](Processor& p, Params& a) {
         if (a.Count() == 0) return p.state.charset;
         p.state.charset = FoldLineBreaks(a.Get(0));
         return std::string();
     }},
    {"MESSAGEPARKED",
     [](Processor& p, Params&) {
         return OneIf(p.state.content && p.state.content->record.Is(MessageFlag::Parked));
     }},
    {"MSGURLID",
     [](Processor& p, Params&) { return p.state.content ? GetMessageUrl(p, *p.state.content) : ""; }},
    {"MEMO", [](Processor& p, Params&) { return p.GetMemo(); }},
    {"EVENT", [](Processor& p, Params&) { return p.state.event; }},
    {"PAGENUMBER", [](Processor& p, Params&) { return p.state.pageNumber; }},
    {"TOTALPAGES", [](Processor& p, Params&) { return p.state.totalPages; }},
    {"IMGDOWNLOADMANAGERRULE",
     [](Processor& p, Params&) {
         const int rule = ImageDownloadsOf(p).rule;
         return rule ? std::to_string(rule) : "";
     }},
    {"UNKNOWIMAGESCOUNT",
     [](Processor& p, Params&) { return std::to_string(ImageDownloadsOf(p).undecidedImages); }},
    {"DOWNLOADIMGDIR", [](Processor& p, Params&) { return ImageDownloadsOf(p).folder; }},
});

}

std::optional<TemplateText> ExpandOptionMacro(Processor& processor, std::string_view name, Params& params) {
    if (const auto read = kReaders.Find(name)) return OutsideText((*read)(processor, params));
    const bool isOff = name.starts_with("NO");
    if (const auto option = kSwitches.Find(name.substr(isOff ? 2 : 0)))
        processor.state.options.** option = !isOff;
    else if (const auto set = kSetters.Find(name))
        (*set)(processor, params);
    else
        return std::nullopt;
    return TemplateText();
}

}
