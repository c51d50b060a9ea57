#include "ui/controls/CommandTable.h"

#include "core/Log.h"

namespace mailer {

void ReportCommandFailure(const std::string& command, const std::exception& exception) {
    LogError("Commands", command, &exception);
    if (*exception.what()) ShowError(ActiveOwner(), Error(exception.what()));
}

}
