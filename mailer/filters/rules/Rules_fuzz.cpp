#include <cstdlib>

#include "filters/conditions/WebSearch.h"
#include "filters/rules/LegacyRule.h"
#include "filters/rules/RuleText.h"

using namespace mailer;
using namespace mailer::filters;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    static const RuleTextContext context{PathMacros("/data")};

    TMessageFilter rule;
    std::string_view rest = input;
    ReadRuleText(rule, rest, context);
    GetRuleText(rule, context);

    // What was understood is understood in the same way after it has been written.
    const auto condition = TMsgComplexFilter::Parse(input);
    condition.GetSearchText({});
    if (!condition.GetUnreadLine() &&
        TMsgComplexFilter::Parse(condition.GetText()).GetText() != condition.GetText())
        std::abort();

    TAdvWebLikeParams::FromStored(input, true).GetImapSearch();
    const LegacyRuleFile file = ReadLegacyRules(input);
    for (std::size_t list = 0; list < file.lists.size(); ++list)
        for (const TMsgFilter& old : file.lists[list]) ConvertLegacyRule(old, list, {});
    return 0;
}
