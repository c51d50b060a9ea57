#include "imap/session/TaskQueue.h"

#include <algorithm>

namespace mailer::imap {

namespace {

auto HasPriorityBelow(int limit) {
    return [limit](const Task& task) { return task->GetTraits().priority < limit; };
}

}

void TaskQueue::AddTask(const Task& task) {
    const auto place = std::ranges::find_if(tasks_, HasPriorityBelow(task->GetTraits().priority));
    for (auto each = tasks_.begin(); each != place; ++each)
        if ((*each)->GetTraits().urgency <= task->GetTraits().urgency && (*each)->Covers(*task) &&
            (*each)->Absorb(task))
            return;
    tasks_.insert(place, task);
}

void TaskQueue::Retry(const Task& task, bool letsOthersPass) {
    auto place = std::ranges::find_if(tasks_, HasPriorityBelow(task->GetTraits().priority + 1));
    if (letsOthersPass)
        place = std::find_if(tasks_.rbegin(), tasks_.rend(), [](const Task& other) {
                    return other->GetTraits().urgency != TImapCmdTask::Urgency::Background;
                }).base();
    tasks_.insert(place, task);
}

Task TaskQueue::Take(const std::function<bool(const TImapCmdTask&)>& accept) {
    const auto found = std::ranges::find_if(tasks_, [&](const Task& task) { return accept(*task); });
    if (found == tasks_.end()) return nullptr;
    Task task = std::move(*found);
    tasks_.erase(found);
    return task;
}

std::vector<Task> TaskQueue::TakeAll(TImapCmdTask::Urgency from) {
    const auto taken = std::ranges::stable_partition(
        tasks_, [&](const Task& task) { return task->GetTraits().urgency < from; });
    std::vector<Task> tasks(taken.begin(), taken.end());
    tasks_.erase(taken.begin(), taken.end());
    return tasks;
}

}
