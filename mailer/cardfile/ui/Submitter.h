#pragma once

#include <QPointer>
#include <QWidget>
#include <filesystem>
#include <functional>

#include "core/base/Result.h"
#include "store/accounts/Account.h"
#include "ui/shell/MessageId.h"

namespace mailer {
struct Services;
}

namespace mailer::cardfile {

// A request to fill in and submit a configured form.
struct TSubmitCardFileCommand {
    std::string formName;       // Compared without regard to case.
    std::uint32_t link = 0;     // The link's id. If set, it takes the place of the name.
    Ref<TUser> account = {};    // Null for the current one.
    bool submitsAtOnce = false; // The window appears only if the user is needed.
    std::filesystem::path dataFile = {};
    bool deletesDataFile = false;
    MessageId context = {};
    QPointer<QWidget> owner = {};
    // Receives the outcome, of the kind Cancelled if the user closed the form. If unset, errors are shown.
    std::function<void(const Status&)> done = {};
};

// Runs the window "Submit form", and returns when it has closed.
Status ShowCardFileSubmitter(Services& services, QWidget* owner, const TSubmitCardFileCommand& command);

// Provided by CardFileFeature. Requests are served one at a time, in order. Main thread only.
class FormSubmissions {
public:
    virtual void QueueCardFileSubmission(TSubmitCardFileCommand command) = 0;

protected:
    ~FormSubmissions() = default;
};

}
