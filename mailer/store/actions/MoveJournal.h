#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "store/folders/FolderHandle.h"

namespace mailer {

// A file that names the messages being moved or replaced. Both take two steps, so a crash in between leaves a
// message twice; the next start then undoes or finishes the change. Safe from any thread.
class MoveJournal {
public:
    MoveJournal(StoredFiles& files, std::filesystem::path path) : files_(files), path_(std::move(path)) {}

    struct Move {
        std::filesystem::path source, target; // The data files of the message bases.
        std::vector<MessageNumber> numbers;   // In the source.
        // The copies are among the target's later messages: those above this number, or for a folder on a
        // server, those from this UID on.
        std::uint32_t before = 0;
        std::uint32_t uidValidity = 0; // Of a folder on a server.
        std::uint32_t id = 0;          // Only of an interrupted move.
    };

    // Stands for one entry, which is removed when this object is destroyed.
    class Entry {
    public:
        Entry() = default;
        Entry(Entry&& other) noexcept { *this = std::move(other); }
        Entry& operator=(Entry&& other) noexcept {
            std::swap(journal_, other.journal_);
            std::swap(id_, other.id_);
            return *this;
        }
        ~Entry() {
            if (journal_) journal_->Remove(id_);
        }
        // Leaves the entry to the next start.
        void Keep() { journal_ = nullptr; }

    private:
        friend class MoveJournal;
        Entry(MoveJournal& journal, std::uint32_t id) : journal_(&journal), id_(id) {}
        MoveJournal* journal_ = nullptr;
        std::uint32_t id_ = 0;
    };
    // Call this before anything is copied. The entry is on the disk then, so it survives a power cut too.
    Entry Begin(const Move& move);
    // The same for a target whose messages are on this disk. If it is the source itself, the next message
    // that is stored there replaces these.
    Entry Begin(const FolderHandle& source, FolderHandle& target, std::span<const MessageNumber> numbers);

    // Returns the moves that an earlier run did not finish. Each stays noted until it is removed by its id.
    // Call this before the first Begin.
    Result<std::vector<Move>> ReadInterrupted();
    void Remove(std::uint32_t id);

private:
    Status Open();
    Status Append(std::uint32_t id, std::string_view content);

    StoredFiles& files_;
    const std::filesystem::path path_;
    std::mutex mutex_; // Guards everything below.
    std::unique_ptr<ByteFile> file_;
    std::uint64_t end_ = 0;
    std::uint32_t lastId_ = 0;
    int entries_ = 0;
};

// Deletes the copies that an interrupted move has left in a target on this disk, unless their originals are
// gone. A message that was being replaced is deleted if the newer one is there.
Status SettleMove(const MoveJournal::Move& move, FolderHandle& source, FolderHandle& target);

}
