#pragma once

#include "templates/AccountTemplate.h"

namespace mailer::templates {

// What the macros of a sorting-office rule read. All of it is data and is never parsed for macros.
class RuleValues {
public:
    virtual ~RuleValues() = default;
    virtual std::string GetRuleName() const = 0;
    virtual std::string GetRuleTag() const = 0;
    virtual std::string GetUserParameter(std::string_view name) const = 0;
    virtual void SetUserParameter(std::string_view name, std::string_view value) = 0;
    // Returns the text that the rule's conditions matched, counted from 0; empty if there is none.
    virtual std::string GetMatchResult(std::size_t index) const = 0;
};

// Expands the texts of a rule for one message.
class TFilterTemplate final : public TAccountTemplate {
public:
    // The message is the original, and its From, To and Subject are also the current ones. The context is its
    // account and folder. `values` must outlive this object.
    TFilterTemplate(const TemplateHelp& help, Ref<TMsgContent> message, RuleValues& values,
                    std::stop_token stop = {});

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;

private:
    RuleValues& values_;
};

}
