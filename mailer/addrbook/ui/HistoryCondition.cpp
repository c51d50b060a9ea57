#include "addrbook/ui/HistoryCondition.h"

#include "addrbook/history/MailHistory.h"
#include "filters/conditions/TextMatcher.h"

namespace mailer::addrbook {

using namespace filters;

Result<TMsgComplexFilter> HistoryCondition(std::string_view address) {
    if (auto usable = CheckHistoryAddress(address); !usable) return usable.error();
    std::string pattern = "\\b";
    for (char c : address) {
        if (std::string_view("*+.[\\]?^$|(){}#& ").find(c) != address.npos) pattern += '\\';
        pattern += c;
    }
    const std::vector<std::string> fields{std::to_string(int(TextMode::Matches)), pattern + "\\b"};
    TMsgComplexFilter condition;
    condition.AddFilter(Connective::And, TBasicMsgFilter(ConditionType::Sender, fields));
    condition.AddFilter(Connective::Or, TBasicMsgFilter(ConditionType::Recipient, fields));
    return condition;
}

}
