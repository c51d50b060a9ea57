#include "templates/ui/PreviewTemplate.h"

#include "core/Texts.h"
#include "message/text/CodePoints.h"
#include "store/folders/MailStore.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::templates {

TPreviewTemplate::TPreviewTemplate(const TemplateHelp& help, Ref<TUser> account,
                                   const Ref<TMsgContent>& original, Mode mode)
    : TAccountTemplate(help) {
    SetPreview(true);
    state.options.priority = kNoPriority;
    state.keepRichText = true;
    SetContext(std::move(account), original ? original->folder : nullptr);
    if (!original) return;
    SetOriginal(original, true);
    if (mode == Mode::NewMessage) return;

    const std::string subject = GetOriginalHeader("Subject");
    SetHeader("Subject", mode == Mode::Forward ? "Fwd: " + subject
                                               : FormatRePrefix(1).append(ParseRePrefix(subject).rest));
    SetHeader("References", GetOriginalHeader("References"));
    if (mode == Mode::Reply)
        SetHeader("To", GetReplyRecipients(*original, Account() ? *Account() : help.store->Root()));
}

TemplateText TPreviewTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (name == "MSGID" || name == "MODIFYONCE" || name == "TRACKINGNUMBER" || name == "CURSOR" ||
        name == "LANGUAGE" || (keepsAccount && (name == "ACCOUNT" || name == "FOLDER")))
        return {};
    if (const auto mode = FindPgpMimeMacro(name)) {
        pgpMime = mode;
        return {};
    }
    if (IsHtml() && (name == "TEXT" || (name == "QUOTES" && params.Count() == 0)))
        if (const std::string source = GetOriginalHtml(); !source.empty()) {
            TTemplateRichTextExtenderHtmlRtf extender(true);
            return {*(name == "TEXT" ? extender.TextHook(source) : extender.QuoteHook(source)),
                    TextOrigin::Markup};
        }
    TemplateText value = TAccountTemplate::ExpandMacro(name, params);
    if (name == "ACCOUNT" || name == "FOLDER") chosenAccount = Account();
    for (std::size_t i = 0; name == "ATTACH" && i < params.Count(); ++i)
        if (value.Text().find(FormatText(Text::CannotFindFile, params.Get(i))) != std::string::npos)
            missingFiles.push_back(params.Get(i));
    return value;
}

std::string JoinMacros(const std::vector<std::string>& macros) {
    constexpr std::size_t kLineLength = 60;
    std::string text;
    std::size_t column = 0;
    for (const std::string& macro : macros) {
        const std::size_t length = CountCodePoints(macro);
        if (column > 0 && column + length > kLineLength) {
            text += "%-\r\n";
            column = 0;
        }
        text += macro;
        column += length;
    }
    return text;
}

std::string QuoteParameter(std::string_view text) {
    return '"' + ReplaceAll(ReplaceAll(std::string(text), "\"", "\"\""), "%", "%%") + '"';
}

}
