/*
 * Writes events to one log file per account on a thread of its own, and lets readers page back
 * through a log while new lines reach them. Post() queues an event; Run() takes all that wait,
 * appends them in one write per account, and then calls the followers and the listener. Of the two
 * locks, `writing` covers the files and `mutex` the lists. A method that needs both takes
 * `writing` first, or two threads could block each other.
 */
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
#include "store/config/TextNames.h"

namespace mailer {

namespace {

// Formatting a date costs far more than the rest of a line, so the text is reused throughout a day.
const std::string& DateText(std::chrono::sys_seconds time) {
    // Each thread has its own copy, so no lock is needed. The initial day is no valid date and
    // thus differs from the first one asked for.
    thread_local std::chrono::year_month_day day{};
    thread_local std::string text;
    if (const auto today = ToLocal(time).date; today != day) {
        day = today;
        text = FormatLocalTime(time, DateStyle::Short, DateStyle::None);
    }
    return text;
}

// For example, 37,805 seconds since midnight give 10:30:05. Line breaks within the text become
// spaces, because readers and TailOf() take a break as the end of a line. An event of level Error
// gets the error mark, whatever mark it brought.
LogLine LineOf(const TLogEvent& event) {
    const auto clock = ToLocal(event.time).sinceMidnight.count();
    std::string text = FormatPattern("%s %2.2d:%2.2d:%2.2d: %s%s",
                                     {DateText(event.time), clock / 3600, clock / 60 % 60, clock % 60,
                                      CategoryPrefix(event.category), CleanUtf8(event.text)});
    std::replace_if(text.begin(), text.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return {event.level == LogLevel::Error ? LogMark::Error : event.mark, std::move(text)};
}

// The end of a log that has become too long, from the beginning of a line on.
Result<std::string> TailOf(const ByteFile& file, std::uint64_t size, std::uint64_t limit) {
    // Cuts 512 bytes deeper than the limit asks, so that the next short append need not trim
    // again. With a limit of 1,024 and a size of 1,100, reading starts at 588 and takes 512 bytes,
    // of which the part up to the first line break is dropped. Without a break, nothing is kept.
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

// A limit of zero or below counts as 1 KB, which keeps it above the 512 bytes that TailOf() leaves
// free.
std::uint64_t BytesOf(std::int32_t kilobytes) {
    return static_cast<std::uint64_t>(std::max(kilobytes, 1)) * 1024;
}

}

struct TLogThread::State {
    using OnAppended = std::function<void(const std::string&)>;
    struct Account {
        std::filesystem::path file;
        std::uint64_t limit = 0;
        std::deque<LogLine> recent;
        std::vector<std::weak_ptr<const OnAppended>> followers;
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
        // Flush() waits on the same condition, so waking a single waiter might miss the thread.
        changed.notify_all();
    }

    void Run(std::stop_token stop) {
        for (;;) {
            {
                std::unique_lock lock(mutex);
                busy = false;
                changed.notify_all();
                changed.wait(lock, stop, [&] { return !waiting.empty(); });
                // A stop request alone does not end the loop: events that wait are written first.
                // `busy` is set under the lock that saw them, so Flush() cannot return when the
                // queue has been taken but is not yet written.
                if (waiting.empty()) return;
                busy = true;
            }
            WriteWaiting();
        }
    }

    std::vector<TLogEvent> TakeWaiting() {
        const std::lock_guard lock(mutex);
        return std::exchange(waiting, {});
    }

    void WriteWaiting() {
        struct Batch {
            std::filesystem::path file;
            std::uint64_t limit = 0;
            std::string lines;
            bool errors = false;
            std::vector<std::weak_ptr<const OnAppended>> followers;
        };
        std::map<std::uint32_t, Batch> batches;
        {
            // Held from taking the events until they are in the files, so that RemoveAccount() and
            // Clear() cannot come in between.
            const std::lock_guard writingLock(writing);
            std::vector<std::pair<std::uint32_t, LogLine>> lines;
            // Formatting the first date takes milliseconds, for which Post must not wait.
            for (const TLogEvent& event : TakeWaiting()) lines.emplace_back(event.account, LineOf(event));
            {
                const std::lock_guard lock(mutex);
                for (auto& [number, line] : lines) {
                    const auto account = accounts.find(number);
                    if (account == accounts.end()) continue;
                    Batch& batch = batches[number];
                    batch.file = account->second.file;
                    batch.limit = account->second.limit;
                    batch.followers = account->second.followers;
                    batch.errors |= line.mark == LogMark::Error;
                    batch.lines += static_cast<char>(line.mark) + line.text + "\r\n";
                    std::deque<LogLine>& recent = account->second.recent;
                    recent.push_back(std::move(line));
                    // Trims in bulk: beyond kMostLines, the oldest go until kFewestLines are left,
                    // so that not each new line costs an erasure.
                    if (recent.size() > kMostLines) recent.erase(recent.begin(), recent.end() - kFewestLines);
                }
            }
            for (const auto& [account, batch] : batches)
                if (auto written = AppendToLog(files, batch.file, batch.limit, batch.lines); !written)
                    LogError("AccountLog", written.error().text);
        }
        // Both locks are released by now, so the callbacks may call RecentLines(), Follow() or
        // Clear(). They must not call Flush(), which would wait for the very batch they belong to.
        for (const auto& [account, batch] : batches)
            for (const auto& follower : batch.followers)
                if (const auto onAppended = follower.lock()) (*onAppended)(batch.lines);
        if (listener)
            for (const auto& [account, batch] : batches) listener(account, batch.errors);
    }
};

// The open file keeps its content when the log is trimmed or cleared, because both replace the name only.
class TLogThread::FileReader final : public Reader {
public:
    // Returns the lines before those of the last call, possibly more than `bytes`. With
    // "ail\r\nB\r\n" read and more before it in the file, it returns "B\r\n" and keeps "ail\r\n"
    // until the next call reads its beginning. If no line is complete, it reads on by blocks, up
    // to about kLongestLine beyond `bytes`, and then hands out the piece as it is.
    Result<std::string> ReadEarlier(std::size_t bytes) override {
        if (auto read = Prepend(bytes - std::min(bytes, unread_.size())); !read) return read.error();
        // The first line is incomplete unless the file starts with it.
        while (position_ > 0 && unread_.find('\n') >= unread_.size() - 1 &&
               unread_.size() < bytes + kLongestLine)
            if (auto read = Prepend(kBlock); !read) return read.error();
        const std::size_t lineEnd = unread_.find('\n');
        const std::size_t start = position_ > 0 && lineEnd < unread_.size() - 1 ? lineEnd + 1 : 0;
        std::string lines = unread_.substr(start);
        unread_.resize(start);
        return lines;
    }
    bool IsAtStart() const override { return position_ == 0 && unread_.empty(); }

    // Reads the end at once, because the next append rewrites the last enciphered block.
    Status Open(StoredFiles& files, const std::filesystem::path& path) {
        auto file = files.Open(path, platform::OpenMode::Read);
        // A log that does not exist yet is no error: the reader has nothing unread and is at the
        // start at once.
        if (!file) return file.error().kind == ErrorKind::NotFound ? Status() : file.error();
        file_ = std::move(*file);
        const auto size = file_->Size();
        if (!size) return size.error();
        position_ = *size;
        return Prepend(kBlock);
    }

    // The state keeps only a weak pointer to this, so destroying the reader ends the calls. One
    // that is under way keeps the function alive until it returns.
    std::shared_ptr<const State::OnAppended> onAppended;

private:
    static constexpr std::size_t kBlock = 128 * 1024, kLongestLine = 1024 * 1024;

    // On failure nothing has changed, so the same read can be tried again.
    Status Prepend(std::size_t bytes) {
        const auto size = static_cast<std::size_t>(std::min<std::uint64_t>(bytes, position_));
        if (size == 0) return {};
        const auto block = file_->ReadExactly(position_ - size, size);
        if (!block) return block.error();
        unread_.insert(0, *block);
        position_ -= size;
        return {};
    }

    std::unique_ptr<ByteFile> file_;
    std::uint64_t position_ = 0; // Where `unread_` starts in the file.
    std::string unread_;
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
    // An account that is there already gets the new path and limit but keeps its recent lines and
    // followers.
    State::Account& log = state_->accounts[account];
    log.file = folder / DataFiles::AccountLog.Name(state_->files.Enciphered());
    log.limit = BytesOf(kilobytes);
}

// Applies from the next append on; a log that is too long now stays so until then.
void TLogThread::SetLimit(std::uint32_t account, std::int32_t kilobytes) {
    const std::lock_guard lock(state_->mutex);
    if (const auto found = state_->accounts.find(account); found != state_->accounts.end())
        found->second.limit = BytesOf(kilobytes);
}

// Waits for a batch that is being written. Afterwards the thread no longer touches the file, and
// events still queued for the account are dropped.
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

Result<std::shared_ptr<TLogThread::Reader>> TLogThread::Follow(
    std::uint32_t account, std::function<void(const std::string&)> onAppended) {
    const auto reader = std::make_shared<FileReader>();
    reader->onAppended = std::make_shared<State::OnAppended>(std::move(onAppended));
    // Nothing can be appended between registering the callback and reading the end of the file. A
    // line is thus either in the file or comes through the callback, not both.
    const std::lock_guard writingLock(state_->writing);
    std::filesystem::path path;
    {
        const std::lock_guard lock(state_->mutex);
        const auto found = state_->accounts.find(account);
        if (found == state_->accounts.end()) return std::shared_ptr<Reader>(reader);
        path = found->second.file;
        std::erase_if(found->second.followers, [](const auto& each) { return each.expired(); });
        found->second.followers.push_back(reader->onAppended);
    }
    if (auto opened = reader->Open(state_->files, path); !opened) return opened.error();
    return std::shared_ptr<Reader>(reader);
}

Status TLogThread::Clear(std::uint32_t account) {
    const std::lock_guard writingLock(state_->writing);
    const std::lock_guard lock(state_->mutex);
    const auto found = state_->accounts.find(account);
    if (found == state_->accounts.end()) return {};
    std::error_code failure;
    std::filesystem::remove(found->second.file, failure);
    // A log that does not exist is no failure here. The recent lines go only after the file has
    // gone, so the two still agree if it could not be removed.
    if (failure) return Error(FormatText(NamedText::LogNotCleared, failure.message()));
    found->second.recent.clear();
    return {};
}

// Returns once the last batch is written and its followers and the listener have been called.
void TLogThread::Flush() {
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return state_->waiting.empty() && !state_->busy; });
}

}
