#include "msglist/setup/ListSetupFeature.h"

#include "filters/ui/conditions/ConditionFrame.h"
#include "msglist/setup/TabSetup.h"
#include "msglist/setup/ViewModeSetup.h"
#include "store/config/ConfigDB.h"

namespace mailer::msglist {

bool ListSetupFeature::EditDisplayCondition(std::string& conditionText, QWidget* owner) {
    const auto edited = filters::EditDisplayFilter(services_, owner, conditionText);
    if (edited) conditionText = *edited;
    return edited.has_value();
}

bool ListSetupFeature::EditViewMode(TDataContainer& mode, QWidget* owner) {
    return msglist::EditViewMode(services_, owner, mode);
}

bool ListSetupFeature::EditTab(TMessageListTab& tab, QWidget* owner) {
    return EditMessageListTab(services_, owner, tab, services_.config.Tabs());
}

}
