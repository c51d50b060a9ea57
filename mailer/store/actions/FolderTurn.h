#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <vector>

namespace mailer {

// A place in the queues of one or more folders. It makes work on a folder run in the order in which it was
// requested, whichever threads do the work.
//
// A turn waits only for turns that were taken before it, so turns cannot deadlock as long as each thread
// waits for its own turns in the order in which they were taken.
class FolderTurn {
public:
    FolderTurn() = default;
    // Joins the end of the queues. Folders are named by FolderHandle::FolderNumber.
    explicit FolderTurn(std::vector<std::uint32_t> folders);
    FolderTurn(FolderTurn&& other) noexcept;
    FolderTurn& operator=(FolderTurn&& other) noexcept;
    ~FolderTurn() { Release(); }

    bool IsTaken() const { return ticket_ != 0; }
    // Waits until all earlier turns on its folders are released. Returns false if `stop` is requested or
    // `mustStop` returns true first. An empty turn does not wait.
    bool Wait(std::stop_token stop, const std::function<bool()>& mustStop) const;
    void Release();

    // Marks the calling thread as working within a turn. Actions that it runs meanwhile are part of that work
    // and do not queue, because they would wait for their own caller.
    class Inside {
    public:
        Inside();
        ~Inside();
        Inside(const Inside&) = delete;
        Inside& operator=(const Inside&) = delete;
    };
    static bool ThreadIsInside();

private:
    std::uint64_t ticket_ = 0;
    std::vector<std::uint32_t> folders_;
};

}
