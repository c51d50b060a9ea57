#include "app/commandline/CommandLineQueue.h"

#include <QUrl>
#include <algorithm>
#include <utility>

#include "app/commandline/TextNames.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kBatchSwitch = "/BATCH", kByteOrderMark = "\xEF\xBB\xBF";

template <class Step>
Status Guarded(Step step) {
    try {
        return step();
    } catch (const std::exception& exception) {
        LogError("CmdLine", "CommandLineQueue", &exception);
        return Error(exception.what());
    }
}

}

std::string_view Unquote(std::string_view text) {
    while (text.size() > 1 && text.front() == '"' && text.back() == '"')
        text = text.substr(1, text.size() - 2);
    return text;
}

void CommandLineQueue::Add(const std::vector<std::string>& parameters, const fs::path& workingFolder,
                           Origin origin, const std::shared_ptr<Caller>& caller) {
    Entry files{{}, workingFolder, origin, caller};
    for (const std::string& parameter : parameters) {
        std::error_code ignored;
        const fs::path path = workingFolder / parameter;
        if (fs::is_regular_file(path, ignored))
            files.files.push_back(path);
        else if (!parameter.empty() && fs::is_directory(path, ignored))
            waiting_.push_back({"/OPEN:" + path.string(), workingFolder, origin, caller});
        else
            waiting_.push_back({parameter, workingFolder, origin, caller});
    }
    if (!files.files.empty()) waiting_.push_back(std::move(files));
    Schedule();
}

void CommandLineQueue::Start(Handlers handlers) {
    handlers_ = std::move(handlers);
    Schedule();
}

void CommandLineQueue::Schedule() {
    mainQueue_.Post([this] { RunNext(); });
}

void CommandLineQueue::RunNext() {
    if (!handlers_ || current_ || waiting_.empty()) return;
    current_ = std::move(waiting_.front());
    waiting_.pop_front();
    const Status done = Guarded([this]() -> Status {
        if (current_->caller && !current_->caller->Begin()) return Error(ErrorKind::Cancelled, {});
        const std::string_view line = current_->line;
        if (StartsWithNoCase(line, kBatchSwitch)) return InsertBatch(line.substr(kBatchSwitch.size()));
        current_->files.empty() ? handlers_->runSwitch(line) : handlers_->takeFiles(current_->files);
        return {};
    });
    if (!done) Fail(done.error());
    if (!continuation_) return FinishEntry();

    worker_ =
        platform::Thread("switch", [this, work = std::exchange(continuation_, {})](std::stop_token stop) {
            const Status done = Guarded([&] { return work(stop); });
            if (!done && current_->caller) current_->caller->Fail(); // At the exit, the task may not run.
            mainQueue_.Post([this, result = done] {
                if (!result) Fail(result.error());
                FinishEntry();
            });
        });
}

void CommandLineQueue::FinishEntry() {
    Wipe(current_->line);
    current_.reset();
    if (!waiting_.empty()) return Schedule();
    if (handlers_) handlers_->emptied();
}

Status CommandLineQueue::InsertBatch(std::string_view name) {
    if (name.starts_with(':')) name.remove_prefix(1);
    std::error_code ignored;
    const fs::path file = ResolvePath(name);
    std::vector<fs::path> batches = current_->batches;
    if (std::ranges::any_of(batches,
                            [&](const fs::path& each) { return fs::equivalent(each, file, ignored); }))
        return Error(FormatText(NamedText::BatchFileRunsItself, file.string()));
    if (batches.size() >= kMaxBatchDepth)
        return Error(FormatText(NamedText::BatchFilesTooDeep, file.string(), kMaxBatchDepth));
    batches.push_back(file);

    auto bytes = PlainFiles().Read(file);
    if (!bytes) return bytes.error();
    std::string_view text = *bytes;
    if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
    std::vector<Entry> entries;
    for (const std::string_view line : SplitLines(text))
        if (!Trim(line).empty())
            entries.push_back({std::string(Trim(line)),
                               current_->workingFolder,
                               current_->origin,
                               current_->caller,
                               {},
                               batches});
    waiting_.insert(waiting_.begin(), std::move_iterator(entries.begin()), std::move_iterator(entries.end()));
    Wipe(*bytes);
    return {};
}

void CommandLineQueue::Abort() {
    worker_.RequestStop();
    for (const Entry& each : waiting_)
        if (each.caller) each.caller->Fail();
    const std::size_t dropped = std::exchange(waiting_, {}).size();
    // The running parameter may still succeed, so this is no failure of it.
    if (handlers_ && dropped > 0) handlers_->failed(Error(FormatText(NamedText::SwitchesNotRun, dropped)));
}

void CommandLineQueue::StopThreads() {
    handlers_.reset();
    Abort();
    worker_.Join();
}

fs::path CommandLineQueue::ResolvePath(std::string_view name) const {
    name = Unquote(Trim(name));
    if (StartsWithNoCase(name, "file:"))
        return QUrl(QString::fromUtf8(name.data(), std::ssize(name))).toLocalFile().toStdString();
    return current_ && !name.empty() ? current_->workingFolder / name : fs::path(name);
}

void CommandLineQueue::Fail(const Error& error) {
    if (current_ && current_->caller) current_->caller->Fail();
    if (handlers_ && error.kind != ErrorKind::Cancelled) handlers_->failed(error);
}

void CommandLineQueue::Continue(std::function<Status(std::stop_token)> work) {
    continuation_ = std::move(work);
}

}
