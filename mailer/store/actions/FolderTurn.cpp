#include "store/actions/FolderTurn.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "core/tasks/SmallTask.h"
#include "store/actions/RunningMoves.h"

namespace mailer {

namespace {

struct Queues {
    std::mutex mutex; // Guards tickets and lastTicket.
    std::condition_variable_any released;
    std::map<std::uint32_t, std::set<std::uint64_t>> tickets; // By folder number.
    std::uint64_t lastTicket = 0;
};

Queues& TheQueues() {
    static Queues* queues = new Queues; // Actions may outlive static objects.
    return *queues;
}

thread_local int insideDepth = 0;

}

FolderTurn::FolderTurn(std::vector<std::uint32_t> folders) : folders_(std::move(folders)) {
    std::ranges::sort(folders_);
    folders_.erase(std::unique(folders_.begin(), folders_.end()), folders_.end());
    Queues& queues = TheQueues();
    const std::lock_guard lock(queues.mutex);
    ticket_ = ++queues.lastTicket;
    for (const std::uint32_t folder : folders_) queues.tickets[folder].insert(ticket_);
}

FolderTurn::FolderTurn(FolderTurn&& other) noexcept
    : ticket_(std::exchange(other.ticket_, 0)), folders_(std::move(other.folders_)) {}

FolderTurn& FolderTurn::operator=(FolderTurn&& other) noexcept {
    Release();
    ticket_ = std::exchange(other.ticket_, 0);
    folders_ = std::move(other.folders_);
    return *this;
}

bool HasRunningMoves(const std::set<std::uint32_t>& folders) {
    Queues& queues = TheQueues();
    const std::lock_guard lock(queues.mutex);
    std::set<std::uint64_t> inside, outside;
    for (const auto& [folder, tickets] : queues.tickets)
        (folders.contains(folder) ? inside : outside).insert(tickets.begin(), tickets.end());
    return std::ranges::any_of(inside, [&](std::uint64_t ticket) { return outside.contains(ticket); });
}

bool FolderTurn::Wait(std::stop_token stop, const std::function<bool()>& mustStop) const {
    if (!IsTaken()) return true;
    Queues& queues = TheQueues();
    const auto isFirst = [&] {
        return std::ranges::all_of(
            folders_, [&](std::uint32_t folder) { return *queues.tickets.at(folder).begin() == ticket_; });
    };
    while (!stop.stop_requested() && !mustStop()) {
        std::unique_lock lock(queues.mutex);
        if (queues.released.wait_for(lock, stop, kStopCheckInterval, isFirst)) return true;
    }
    return false;
}

void FolderTurn::Release() {
    if (!IsTaken()) return;
    Queues& queues = TheQueues();
    {
        const std::lock_guard lock(queues.mutex);
        for (const std::uint32_t folder : folders_) {
            const auto queue = queues.tickets.find(folder);
            queue->second.erase(ticket_);
            if (queue->second.empty()) queues.tickets.erase(queue);
        }
    }
    ticket_ = 0;
    queues.released.notify_all();
}

FolderTurn::Inside::Inside() { ++insideDepth; }
FolderTurn::Inside::~Inside() { --insideDepth; }
bool FolderTurn::ThreadIsInside() { return insideDepth > 0; }

}
