#include "core/tasks/MailAction.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <set>
#include <typeinfo>

#include "core/Log.h"
#include "core/tasks/TaskExecutor.h"

namespace mailer {

namespace {

struct LiveActions {
    std::mutex mutex; // guards the set
    std::set<const TAbstractMailAction*> all;
};

LiveActions& Live() {
    static LiveActions* live = new LiveActions; // actions may end after the last static object
    return *live;
}

std::string ClassName(const TAbstractMailAction& action) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(action).name(), nullptr, nullptr, &status), &std::free);
    return status == 0 ? name.get() : typeid(action).name();
}

}

void TProtocolCmdTask::Absorb(std::shared_ptr<TProtocolCmdTask> command) {
    {
        const std::lock_guard lock(mutex_);
        if (!finished_) {
            absorbed_.push_back(std::move(command));
            return;
        }
    }
    command->ProtocolCmdTaskFinished();
}

std::vector<std::shared_ptr<TAbstractMailAction>> TProtocolCmdTask::Actions() const {
    std::vector<std::shared_ptr<TAbstractMailAction>> actions;
    std::vector<std::shared_ptr<TProtocolCmdTask>> absorbed;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& held : actions_)
            if (auto action = held.lock()) actions.push_back(std::move(action));
        absorbed = absorbed_;
    }
    for (const auto& command : absorbed)
        for (auto& action : command->Actions())
            if (std::find(actions.begin(), actions.end(), action) == actions.end())
                actions.push_back(std::move(action));
    return actions;
}

void TProtocolCmdTask::ProtocolCmdTaskFinished() {
    std::vector<std::shared_ptr<TProtocolCmdTask>> absorbed;
    {
        const std::lock_guard lock(mutex_);
        if (finished_) return;
        finished_ = true;
        absorbed = absorbed_;
    }
    for (const auto& command : absorbed) command->ProtocolCmdTaskFinished();
    TaskExecutor::SomethingEnded();
}

bool TProtocolCmdTask::Finished() const {
    const std::lock_guard lock(mutex_);
    return finished_;
}

void TProtocolCmdTask::Notify(Progress what, std::int64_t value) {
    for (const auto& action : Actions())
        if (const auto updater = action->GetUpdater()) updater->Notify(what, value);
}

void TProtocolCmdTask::NotifyText(Progress what, std::string_view text) {
    for (const auto& action : Actions())
        if (const auto updater = action->GetUpdater()) updater->NotifyText(what, text);
}

TAbstractMailAction::TAbstractMailAction() {
    const std::lock_guard lock(Live().mutex);
    Live().all.insert(this);
}

TAbstractMailAction::~TAbstractMailAction() {
    const std::lock_guard lock(Live().mutex);
    Live().all.erase(this);
}

void TAbstractMailAction::AddCmdTask(const std::shared_ptr<TProtocolCmdTask>& command) {
    {
        const std::lock_guard lock(mutex_);
        commands_.push_back(command);
    }
    const std::lock_guard lock(command->mutex_);
    command->actions_.push_back(weak_from_this());
}

bool TAbstractMailAction::IsFinished() const {
    const std::lock_guard lock(mutex_);
    return std::all_of(commands_.begin(), commands_.end(),
                       [](const auto& command) { return command->Finished(); });
}

std::size_t ReportLeftActions() {
    std::map<std::string, int> classes;
    std::size_t total = 0;
    {
        const std::lock_guard lock(Live().mutex);
        total = Live().all.size();
        for (const TAbstractMailAction* action : Live().all) ++classes[ClassName(*action)];
    }
    if (total == 0) return 0;
    std::string text =
        "Resource leak: " + std::to_string(total) + " instance(s) of TAbstractMailAction left:";
    for (const auto& [name, count] : classes) text += " " + name + ": " + std::to_string(count);
    LogError("MailTask", text);
    return total;
}

}
