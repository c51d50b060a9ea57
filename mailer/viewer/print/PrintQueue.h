#pragma once

#include <QObject>
#include <QPointer>
#include <deque>

#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"
#include "viewer/print/Printout.h"

class QPrinter;

namespace mailer {
class TProgressForm;
class TTaskUpdater;
}

namespace mailer::viewer {

// The jobs of one print command.
struct PrintBatch {
    std::shared_ptr<QPrinter> printer;
    std::vector<TPrintMsgData> jobs;
    bool isAutomatic = false; // started by a rule
};

// Prints the jobs on the calling thread, and returns one line for each that was not printed. A printer gets a
// document for each job; a file gets them all in one. `progress` may be null.
std::vector<std::string> PrintAll(const PrintBatch& batch, const PrintContext& context, std::stop_token stop,
                                  TTaskUpdater* progress = nullptr);

// Prints batches one after another on a worker thread, and tells the user what was not printed. Main thread
// only.
class PrintQueue final : public QObject {
public:
    PrintQueue(const PrintContext& context, platform::RequestQueue& mainQueue, QWidget& mainWindow)
        : context_(context), mainQueue_(mainQueue), mainWindow_(mainWindow) {}
    ~PrintQueue() override;

    void Enqueue(PrintBatch batch);
    // Adds the job to an automatic batch that is still waiting. Returns false if there is none.
    bool JoinAutomaticBatch(const TPrintMsgData& job);

    bool IsBusy() const { return isRunning_; }
    // Keeps the windows painted until everything is printed, the user has cancelled it or the program is told
    // to end.
    void WaitUntilIdle();
    void StopThreads();

private:
    void PrintNext();
    void Finished(const std::vector<std::string>& failures);
    void ReportFailures();

    const PrintContext& context_;
    platform::RequestQueue& mainQueue_;
    QWidget& mainWindow_;
    std::deque<PrintBatch> waiting_;
    std::vector<std::string> failures_;
    bool isRunning_ = false;
    std::stop_source stop_;
    QPointer<TProgressForm> progress_;
    platform::ThreadGroup threads_;
};

}
