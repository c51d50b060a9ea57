#pragma once

#include <deque>

#include "imap/session/CmdTask.h"

namespace mailer::imap {

// The waiting tasks of a session: higher priorities first, equal ones in the order of arrival, except for
// tasks that let others pass. Not thread-safe.
class TaskQueue {
public:
    // The task is not queued if a waiting one of at least its priority covers it.
    void AddTask(const Task& task);
    // Puts back a task whose connection broke, ahead of the others of its priority. With `letsOthersPass`,
    // all but those in the background are ahead of it.
    void Retry(const Task& task, bool letsOthersPass = false);
    // Removes and returns the first task that `accept` accepts; null if there is none.
    Task Take(const std::function<bool(const TImapCmdTask&)>& accept);
    std::vector<Task> TakeAll(TImapCmdTask::Urgency from = TImapCmdTask::Urgency::Needed);
    const std::deque<Task>& Tasks() const { return tasks_; }

private:
    std::deque<Task> tasks_;
};

}
