#include "templates/FilterTemplate.h"

#include <algorithm>

#include "templates/Macros.h"

namespace mailer::templates {
namespace {

constexpr auto kMacros = MakeNameTable<MacroOf<RuleValues>>({
    {"FILTERNAME", [](RuleValues& rule, Params&) { return rule.GetRuleName(); }},
    {"FILTERTAG", [](RuleValues& rule, Params&) { return rule.GetRuleTag(); }},
    {"USERPARAMS",
     [](RuleValues& rule, Params& a) {
         std::string values;
         for (std::size_t i = 0; i < a.Count(); ++i) values += rule.GetUserParameter(a.Get(i));
         return values;
     }},
    {"FILTERRESULTS",
     [](RuleValues& rule, Params& a) {
         std::string results;
         for (std::size_t i = 0; i < std::max<std::size_t>(1, a.Count()); ++i)
             results += rule.GetMatchResult(i);
         return results;
     }},
});

}

bool IsRuleMacro(std::string_view name) {
    return kMacros.Find(name) || name == "HEADERFIELD" || name == "SETUSERPARAM";
}

TFilterTemplate::TFilterTemplate(const TemplateHelp& help, Ref<TMsgContent> message, RuleValues& values,
                                 std::stop_token stop)
    : TAccountTemplate(help, std::move(stop)), values_(values) {
    SetContent(*message);
    SetOriginal(std::move(message), true);
    for (const std::string_view name : {"From", "To", "Subject"}) SetHeader(name, GetOriginalHeader(name));
}

TemplateText TFilterTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (const auto macro = kMacros.Find(name)) return OutsideText((*macro)(values_, params));
    if (name == "HEADERFIELD") return OutsideText(GetOriginalHeader(params.Get(0)));
    if (name != "SETUSERPARAM") return TAccountTemplate::ExpandMacro(name, params);
    if (MayHaveEffect(name)) values_.SetUserParameter(params.Get(0), params.Get(1));
    return {};
}

}
