#pragma once

#include <cstddef>

#include "core/tasks/SmallTask.h"

namespace mailer {

// The base of all message and folder actions. It is always held by std::shared_ptr: the requester keeps it
// while it needs the results, and the executor until it has ended.
class TAbstractMailAction : public TSmallTask {
public:
    TAbstractMailAction();
    ~TAbstractMailAction() override;
};

// Logs the classes of the actions that are still alive and returns their number. Called late in the shutdown.
std::size_t ReportLeftActions();

}
