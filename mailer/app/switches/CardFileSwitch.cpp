#include <condition_variable>
#include <mutex>

#include "app/switches/Switches.h"
#include "cardfile/ui/Submitter.h"
#include "core/Ascii.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

// Hands the outcome of a submission to the command line's thread.
class Completion {
public:
    void Set(const Status& outcome) {
        const std::lock_guard lock(mutex_);
        outcome_ = outcome;
        isSet_.notify_all();
    }

    Status Wait(std::stop_token stop) {
        std::unique_lock lock(mutex_);
        isSet_.wait(lock, stop, [this] { return outcome_.has_value(); });
        return outcome_.value_or(Error(ErrorKind::Cancelled, {}));
    }

private:
    std::mutex mutex_; // Guards outcome_.
    std::optional<Status> outcome_;
    std::condition_variable_any isSet_;
};

}

Status RunCardFileSwitch(Services& services, CommandLine& line, const SwitchItems& items) {
    cardfile::TSubmitCardFileCommand command{.formName = items.Get({"NAME"}),
                                             .submitsAtOnce = items.Has({"AUTOSUBMIT"}),
                                             .deletesDataFile = items.Has({"DELDATAFILE"})};
    if (!items.Get({"DATA"}).empty()) command.dataFile = items.Path({"DATA"});
    if (items.Has({"USER", "U"})) {
        const SwitchTarget target = FindTarget(services.store, items);
        if (!target.account)
            return Error(ErrorKind::NotFound, Join(DescribeMissingTarget(items, target), "\n\n"));
        if (const Status unlocked = UnlockWithItems(*target.account, items); !unlocked) return unlocked;
        command.account = target.account;
    }
    if (command.submitsAtOnce) {
        const auto completion = std::make_shared<Completion>();
        command.done = [completion](const Status& outcome) { completion->Set(outcome); };
        line.Continue([completion](std::stop_token stop) { return completion->Wait(std::move(stop)); });
    }
    services.interfaces.Get<cardfile::FormSubmissions>().QueueCardFileSubmission(std::move(command));
    return {};
}

}
