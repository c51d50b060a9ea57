#include "store/config/AccountLog.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

// Formatting a date costs far more than the rest of a line, so the text is reused throughout a day.
const std::string& DateText(std::chrono::sys_seconds time) {
    thread_local std::chrono::year_month_day day{};
    thread_local std::string text;
    if (const auto today = ToLocal(time).date; today != day) {
        day = today;
        text = FormatLocalTime(time, DateStyle::Short, DateStyle::None);
    }
    return text;
}

LogLine LineOf(const TLogEvent& event) {
    const auto clock = ToLocal(event.time).sinceMidnight.count();
    std::string text = FormatPattern("%s %2.2d:%2.2d:%2.2d: %s%s",
                                     {DateText(event.time), clock / 3600, clock / 60 % 60, clock % 60,
                                      CategoryPrefix(event.category), CleanUtf8(event.text)});
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return {event.level == LogLevel::Error ? LogMark::Error : event.mark, std::move(text)};
}

// The end of a log that has become too long, from the beginning of a line on.
Result<std::string> TailOf(const ByteFile& file, std::uint64_t size, std::uint64_t limit) {
    const std::uint64_t start = size - limit + 512;
    if (start >= size) return std::string();
    auto tail = file.ReadExactly(start, size - start);
    if (tail) tail->erase(0, std::min(tail->find('\n'), tail->size() - 1) + 1);
    return tail;
}

Status AppendToLog(StoredFiles& files, const std::filesystem::path& path, std::uint64_t limit,
                   std::string_view lines) {
    std::string tail;
    {
        auto file = files.Open(path, platform::OpenMode::Create);
        if (!file) return file.error();
        const auto size = (*file)->Size();
        if (!size) return size.error();
        if (auto written = (*file)->WriteAt(*size, lines); !written) return written;
        const std::uint64_t newSize = *size + lines.size();
        if (newSize <= limit) return {};
        auto kept = TailOf(**file, newSize, limit);
        if (!kept) return kept.error();
        tail = std::move(*kept);
    }
    return files.Replace(path, tail, platform::Previous::Drop);
}

std::uint64_t BytesOf(std::int32_t kilobytes) {
    return static_cast<std::uint64_t>(std::max(kilobytes, 1)) * 1024;
}

}

struct TLogThread::State {
    struct Account {
        std::filesystem::path file;
        std::uint64_t limit = 0;
        std::deque<LogLine> recent;
    };

    StoredFiles& files;
    const Listener listener;

    std::mutex writing;       // held while files are written; taken before `mutex`
    mutable std::mutex mutex; // guards everything below
    std::condition_variable_any changed;
    std::map<std::uint32_t, Account> accounts;
    std::vector<TLogEvent> waiting;
    bool busy = false;

    State(StoredFiles& storedFiles, Listener newsListener)
        : files(storedFiles), listener(std::move(newsListener)) {}

    void Post(const TLogEvent& event) {
        const std::lock_guard lock(mutex);
        if (!accounts.contains(event.account)) return;
        waiting.push_back(event);
        changed.notify_all();
    }

    void Run(std::stop_token stop) {
        for (;;) {
            {
                std::unique_lock lock(mutex);
                busy = false;
                changed.notify_all();
                changed.wait(lock, stop, [&] { return !waiting.empty(); });
                if (waiting.empty()) return;
                busy = true;
            }
            WriteWaiting();
        }
    }

    void WriteWaiting() {
        struct Batch {
            std::filesystem::path file;
            std::uint64_t limit = 0;
            std::string lines;
            bool errors = false;
        };
        std::map<std::uint32_t, Batch> batches;
        {
            const std::lock_guard writingLock(writing);
            {
                const std::lock_guard lock(mutex);
                for (const TLogEvent& event : std::exchange(waiting, {})) {
                    const auto account = accounts.find(event.account);
                    if (account == accounts.end()) continue;
                    LogLine line = LineOf(event);
                    Batch& batch = batches[event.account];
                    batch.file = account->second.file;
                    batch.limit = account->second.limit;
                    batch.errors |= line.mark == LogMark::Error;
                    batch.lines += static_cast<char>(line.mark) + line.text + "\r\n";
                    std::deque<LogLine>& recent = account->second.recent;
                    recent.push_back(std::move(line));
                    if (recent.size() > kMostLines) recent.erase(recent.begin(), recent.end() - kFewestLines);
                }
            }
            for (const auto& [account, batch] : batches)
                if (auto written = AppendToLog(files, batch.file, batch.limit, batch.lines); !written)
                    LogError("AccountLog", written.error().text);
        }
        if (listener)
            for (const auto& [account, batch] : batches) listener(account, batch.errors);
    }
};

TLogThread::TLogThread(StoredFiles& files, Listener listener)
    : state_(std::make_shared<State>(files, std::move(listener))),
      watcher_(WatchEvents({}, [state = state_](const TLogEvent& event) { state->Post(event); })),
      thread_("account log", [state = state_](std::stop_token stop) { state->Run(stop); }) {}

TLogThread::~TLogThread() {
    watcher_ = {};
    thread_.RequestStop(); // it ends when nothing waits any more
}

void TLogThread::AddAccount(std::uint32_t account, const std::filesystem::path& folder,
                            std::int32_t kilobytes) {
    const std::lock_guard lock(state_->mutex);
    State::Account& log = state_->accounts[account];
    log.file = folder / DataFiles::AccountLog.Name(state_->files.Enciphered());
    log.limit = BytesOf(kilobytes);
}

void TLogThread::SetLimit(std::uint32_t account, std::int32_t kilobytes) {
    const std::lock_guard lock(state_->mutex);
    if (const auto found = state_->accounts.find(account); found != state_->accounts.end())
        found->second.limit = BytesOf(kilobytes);
}

void TLogThread::RemoveAccount(std::uint32_t account) {
    const std::lock_guard writingLock(state_->writing);
    const std::lock_guard lock(state_->mutex);
    state_->accounts.erase(account);
}

std::vector<LogLine> TLogThread::RecentLines(std::uint32_t account) const {
    const std::lock_guard lock(state_->mutex);
    const auto found = state_->accounts.find(account);
    if (found == state_->accounts.end()) return {};
    return {found->second.recent.begin(), found->second.recent.end()};
}

void TLogThread::Flush() {
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return state_->waiting.empty() && !state_->busy; });
}

}
