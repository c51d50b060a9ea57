#pragma once

#include <optional>
#include <string>
#include <vector>

#include "templates/EditorTemplate.h"

namespace mailer::templates {

// Expands a template for the preview. Its macros have no effect outside this object.
class TPreviewTemplate final : public TAccountTemplate {
public:
    enum class Mode { Reply, NewMessage, Forward };
    static constexpr int kNoPriority = 0x7FFFFFFF;

    // The account and the test message may be null.
    TPreviewTemplate(const TemplateHelp& help, Ref<TUser> account, const Ref<TMsgContent>& original,
                     Mode mode);

    // The macros ACCOUNT and FOLDER choose no other account.
    bool keepsAccount = false;
    // What the template has asked for, besides the values in `state`.
    std::optional<TemplateEditor::PgpMime> pgpMime;
    std::vector<std::string> missingFiles;
    Ref<TUser> chosenAccount;

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;
};

// Joins macros into lines of at most 60 characters, with line breaks that a template does not show.
std::string JoinMacros(const std::vector<std::string>& macros);

// Returns the text as a macro's parameter in double quotes.
std::string QuoteParameter(std::string_view text);

}
