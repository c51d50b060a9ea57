/*
 * Runs print batches one at a time on a worker thread and collects a line for each job that
 * failed. An idle queue starts a new batch at once; otherwise the batch waits in a deque. The
 * worker paints the whole batch through a BatchPrinter and posts the failures to the main queue,
 * where Finished starts the next batch or, once none is waiting, reports everything gathered so
 * far. The deque, the failures and the running flag therefore stay on the main thread and need no
 * lock.
 */
#include "viewer/print/PrintQueue.h"

#include <QFile>
#include <QFileInfo>
#include <QPrinter>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "html/view/CupsJob.h"
#include "html/view/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr std::size_t kMaxNamedFailures = 20;
constexpr std::chrono::seconds kProgressDelay{2};

// Holds the document that is open on one printer, possibly across several jobs. It has no
// destructor that ends the document, so the caller must finish with EndDocument.
class BatchPrinter {
public:
    BatchPrinter(QPrinter& printer, const PrintContext& context, std::stop_token stop)
        : printer_(printer), device_(printer), context_(context), stop_(std::move(stop)) {}

    void Print(const TPrintMsgData& job) {
        Status status;
        // An exception costs only this job: it becomes a failure like a returned error, and the
        // batch can go on.
        try {
            status = PrintPages(job);
        } catch (const std::exception& exception) {
            LogError("Msg2Prn", "5", &exception);
            status = Error(exception.what());
        }
        // A painted job is kept until its document ends, because ending can still fail and then
        // each job in it needs a line. A job that failed already has its line and is left out.
        status ? inDocument_.push_back(&job) : Fail(job, status.error());
        if (printer_.outputFileName().isEmpty()) EndDocument();
    }

    void EndDocument() {
        // No document is open if no job got as far as its first page. Clearing painter_ also makes
        // the next StartPage begin a new document.
        if (!std::exchange(painter_, nullptr)) return;
        // Read once, so that a stop arriving midway cannot discard the job without also removing
        // the file, or the reverse.
        const bool isCancelled = stop_.stop_requested();
        if (isCancelled) html::DiscardCupsJob(printer_);
        if (const Status ended = device_.EndDocument(); !ended)
            for (const TPrintMsgData* job : inDocument_) Fail(*job, ended.error());
        inDocument_.clear();
        // The part that was written would look like a whole document.
        if (isCancelled && QFileInfo(printer_.outputFileName()).isFile())
            QFile::remove(printer_.outputFileName());
    }

    std::vector<std::string> failures;

private:
    void Fail(const TPrintMsgData& job, const Error& error) {
        if (!stop_.stop_requested())
            failures.push_back(FormatText(NamedText::PrintFailureLine, job.getName(), error.text));
    }

    // Lays the job out before any document is opened, so a job without printable pages leaves no
    // empty document. An empty selection means the whole job; pages 5 to 6 of a job with 3 pages
    // give NothingToPrint.
    Status PrintPages(const TPrintMsgData& job) {
        const Result<html::PageGeometry> geometry = device_.GetPageGeometry(MarginsOf(job.settings));
        if (!geometry) return geometry.error();
        const Result<std::unique_ptr<Printout>> printout = Printout::Create(job, context_, stop_);
        if (!printout) return printout.error();
        const int count = (*printout)->Paginate(*geometry);
        std::vector<int> pages;
        for (int page = 1; page <= count; ++page)
            if (job.pages.isEmpty() || job.pages.contains(page)) pages.push_back(page);
        if (pages.empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::NothingToPrint));
        if (printer_.pageOrder() == QPrinter::LastPageFirst) std::ranges::reverse(pages);

        for (const int page : pages) {
            // A stop is not an error here: the job counts as painted, and EndDocument discards the
            // result.
            if (stop_.stop_requested()) break;
            if (const Status started = StartPage(**printout); !started) return started;
            (*printout)->PaintPage(*painter_, page);
        }
        return {};
    }

    Status StartPage(const Printout& printout) {
        // The first page opens the document under its own job's title; later jobs that share the
        // document do not change that title.
        if (painter_) return device_.NewPage();
        const Result<QPainter*> begun = device_.BeginDocument(printout.Title());
        if (!begun) return begun.error();
        painter_ = *begun;
        return {};
    }

    QPrinter& printer_;
    html::TPrinterInfoPrn device_;
    const PrintContext& context_;
    const std::stop_token stop_;
    QPainter* painter_ = nullptr; // set while a document is open
    std::vector<const TPrintMsgData*> inDocument_;
};

}

std::vector<std::string> PrintAll(const PrintBatch& batch, const PrintContext& context, std::stop_token stop,
                                  TTaskUpdater* progress) {
    BatchPrinter printer(*batch.printer, context, stop);
    for (const TPrintMsgData& job : batch.jobs) {
        if (stop.stop_requested()) break;
        printer.Print(job);
        if (progress) progress->Notify(Progress::Advance, 1);
    }
    printer.EndDocument();
    return std::move(printer.failures);
}

PrintQueue::~PrintQueue() {
    StopThreads();
    delete progress_;
}

void PrintQueue::StopThreads() {
    // The print function ignores the token that the thread group passes to it and watches stop_
    // instead, so this request is what ends the printing.
    stop_.request_stop();
    threads_.Stop();
}

void PrintQueue::Enqueue(PrintBatch batch) {
    waiting_.push_back(std::move(batch));
    if (!isRunning_) PrintNext();
}

bool PrintQueue::JoinAutomaticBatch(const TPrintMsgData& job) {
    // The running batch has already left the deque, so a job is not added to a list that the
    // worker is reading.
    if (waiting_.empty() || !waiting_.back().isAutomatic) return false;
    waiting_.back().jobs.push_back(job);
    return true;
}

void PrintQueue::PrintNext() {
    PrintBatch batch = std::move(waiting_.front());
    waiting_.pop_front();
    // A stop that was requested cannot be withdrawn, so each batch gets a new source.
    stop_ = {};
    progress_ = CreateProgressForm(
        &mainWindow_, Lng(NamedText::PrintingCaption), Lng(NamedText::PrintingStatus),
        batch.jobs.size() > 1 ? std::ssize(batch.jobs) : 0, TProgressForm::Cancel::Allowed);
    connect(progress_, &TProgressForm::Cancelled, this, [this] { stop_.request_stop(); });
    // The user may be typing again, and a key would press Cancel.
    progress_->setAttribute(Qt::WA_ShowWithoutActivating);
    if (!batch.isAutomatic) progress_->ShowLater(kProgressDelay);
    isRunning_ =
        threads_.Start("print", [this, batch = std::move(batch), stop = stop_.get_token(),
                                 updater = progress_->Updater(), alive = QPointer(this)](std::stop_token) {
            // PrintAll runs in the capture, so on the worker and before Post is called; only its
            // result travels to the main thread. The queue may be gone by then, hence the check of
            // alive.
            mainQueue_.Post([alive, failures = PrintAll(batch, context_, stop, updater.get())] {
                if (alive) alive->Finished(failures);
            });
        });
}

void PrintQueue::Finished(const std::vector<std::string>& failures) {
    failures_.insert(failures_.end(), failures.begin(), failures.end());
    isRunning_ = false;
    if (progress_) progress_->Finish();
    waiting_.empty() ? ReportFailures() : PrintNext();
}

void PrintQueue::ReportFailures() {
    std::vector<std::string> lines = std::exchange(failures_, {});
    if (lines.empty()) return;
    // With 23 failures the message names 20 and adds a line for the other 3, while the log gets
    // all 23.
    if (const std::size_t count = lines.size(); count > kMaxNamedFailures) {
        for (const std::string& line : lines) LogError("Msg2Prn", line);
        lines.resize(kMaxNamedFailures);
        lines.push_back(FormatText(NamedText::PrintMoreFailures, count - kMaxNamedFailures));
    }
    ShowError(ActiveOwner(), Error(FormatText(NamedText::NotPrinted, Join(lines, "\n"))));
}

void PrintQueue::WaitUntilIdle() {
    // A form that has not finished returns at once if it is open already, or if the program is told to end.
    // Drafts must then be saved without waiting for the printer.
    for (QPointer<TProgressForm> last; isRunning_ && progress_ && progress_ != last;) {
        // Each batch has a new form, so the loop goes on to the next batch but ends, rather than
        // spinning, when exec returns with the same form still current.
        last = progress_;
        last->exec();
    }
}

}
