#include "templates/MessagePages.h"

#include <algorithm>

#include "core/Unicode.h"
#include "templates/AccountTemplate.h"

namespace mailer::templates {
namespace {

struct ColumnHint {
    int column;
    std::string_view name;
};
constexpr ColumnHint kColumnHints[] = {
    {1, "Flags"},   {2, "From"},      {3, "To"},      {4, "Subj"}, {5, "Date"},
    {6, "RcvDate"}, {7, "Parked"},    {8, "Attach"},  {9, "Size"}, {12, "Priority"},
    {14, "Flag"},   {20, "FromAddr"}, {21, "ToAddr"},
};

std::string GetSaveTemplate(TAccountTemplate& processor) {
    std::string text = processor.ReadFolder(processor.Folder(), &TMailFolder::GetSaveTemplate);
    if (text.empty() && processor.Account())
        text = processor.Account()->GetTemplate(AccountProperty::SaveTemplate);
    return text;
}

std::string Utf16WithMark(std::string_view text) {
    std::string bytes = "\xFF\xFE";
    for (const char16_t unit : Utf16Of(text)) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

}

void BindMessage(TAccountTemplate& processor, const Ref<TMsgContent>& content) {
    processor.state.headers.clear();
    processor.SetOriginal(content, false);
    processor.SetOriginal(content, true);
}

Status RenderWithSaveTemplate(const Ref<TMsgContent>& content, OutputStream& output,
                              const SaveOptions& options, const TemplateHelp& help) {
    TAccountTemplate processor(help, options.stop);
    processor.SetContext(options.account ? options.account : content->account,
                         options.folder ? options.folder : content->folder);
    BindMessage(processor, content);
    const std::string text =
        options.heading +
        processor.Process(options.templateText.empty() ? GetSaveTemplate(processor) : options.templateText);
    if (!processor.GetStatus() || text.empty()) return processor.GetStatus();

    // Callers may add line breaks to the file, so a template can only choose a charset that keeps ASCII.
    const Charset* charset = FindCharset(processor.state.charset);
    if (!charset || !charset->IsAvailable() || !charset->IsAsciiCompatible())
        charset = options.charset.empty() || options.charset == "*" ? nullptr : FindCharset(options.charset);
    const bool isUtf16 = !charset || !charset->IsAvailable() || charset == FindCharset("UNICODE");
    return output.Write(isUtf16 ? Utf16WithMark(text) : charset->EncodeLossy(text));
}

std::string GetHintPageName(std::optional<int> column) {
    if (!column) return "MsgHint.html";
    const auto hint = std::ranges::find(kColumnHints, *column, &ColumnHint::column);
    return hint == std::end(kColumnHints) ? "" : "MsgHint" + std::string(hint->name) + ".html";
}

}
