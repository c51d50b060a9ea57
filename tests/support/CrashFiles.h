#pragma once

// Enciphered files for tests. Their writes fail from a given moment on, as if the program or the computer had
// crashed then.

#include <algorithm>
#include <memory>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "core/StoredFiles.h"
#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"
#include "crypto/MasterKey.h"

namespace mailer {

class CrashFiles final : public StoredFiles {
public:
    static constexpr std::uint64_t kSector = 512;

    // Writes fail after this number of bytes, counted in whole sectors.
    CrashFiles(std::shared_ptr<const crypto::MasterKey> key, std::uint64_t bytes)
        : key_(std::move(key)), left_(bytes) {}

    bool Enciphered() const override { return true; }
    // The kind of error that failing writes return.
    ErrorKind kind = ErrorKind::Other;
    // Makes space, as on a full disk after a file was shortened.
    void GiveRoom(std::uint64_t bytes) {
        const std::lock_guard lock(mutex_);
        left_ = bytes;
    }

    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override {
        const bool isNew = mode == platform::OpenMode::CreateNew;
        auto state = std::make_shared<State>();
        {
            const std::lock_guard lock(mutex_);
            if (mode != platform::OpenMode::Read && left_ == 0) return Gone();
            auto file = platform::File::Open(path, mode);
            if (!file) return file.error();
            state->file = std::move(*file);
            states_.push_back(state);
        }
        auto guarded = std::make_unique<Guarded>(*this, state);
        auto opened = isNew ? crypto::EncipheredFile::Create(std::move(guarded), *key_)
                            : crypto::EncipheredFile::Open(std::move(guarded), *key_);
        if (!opened) return opened.error();
        return std::unique_ptr<ByteFile>(std::move(*opened));
    }

    // Simulates a power cut: some of the sectors that were written since the last sync get their old content
    // back.
    void CutPower(std::mt19937& random) {
        const std::lock_guard lock(mutex_);
        left_ = 0;
        for (const auto& state : states_) {
            std::set<std::uint64_t> settled; // sectors that stay as this write left them
            for (std::size_t i = state->unsynced.size(); i-- > 0;) {
                const Old& old = state->unsynced[i];
                if (settled.contains(old.offset / kSector)) continue;
                if (random() % 2 == 0)
                    settled.insert(old.offset / kSector);
                else if (auto written = state->file->WriteAt(old.offset, old.bytes); !written)
                    std::abort();
            }
            state->unsynced.clear();
        }
    }

private:
    struct Old {
        std::uint64_t offset;
        std::string bytes;
    };
    struct State {
        std::unique_ptr<platform::File> file;
        std::vector<Old> unsynced; // the old content of sectors written since the last sync
    };

    class Guarded final : public ByteFile {
    public:
        Guarded(CrashFiles& owner, std::shared_ptr<State> state) : owner_(owner), state_(std::move(state)) {}

        Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
            return state_->file->ReadAt(offset, data, size);
        }
        Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
            const std::lock_guard lock(owner_.mutex_);
            while (!bytes.empty()) {
                if (owner_.left_ == 0) return owner_.Gone();
                const std::size_t part = std::min<std::size_t>(bytes.size(), kSector - offset % kSector);
                std::string old(part, '\0'); // zeros where the file was shorter
                if (auto got = state_->file->ReadAt(offset, old.data(), part); !got) return got.error();
                state_->unsynced.push_back({offset, std::move(old)});
                if (auto written = state_->file->WriteAt(offset, bytes.substr(0, part)); !written)
                    return written;
                owner_.left_ -= std::min<std::uint64_t>(owner_.left_, kSector);
                offset += part;
                bytes.remove_prefix(part);
            }
            return {};
        }
        Result<std::uint64_t> Size() const override { return state_->file->Size(); }
        Status Resize(std::uint64_t size) override {
            const std::lock_guard lock(owner_.mutex_);
            if (owner_.left_ == 0 && owner_.kind != ErrorKind::NoSpace) return owner_.Gone();
            state_->unsynced.clear(); // a change of size counts as synced
            return state_->file->Resize(size);
        }
        Status Sync() override {
            const std::lock_guard lock(owner_.mutex_);
            if (owner_.left_ == 0) return owner_.Gone();
            state_->unsynced.clear();
            return {};
        }

    private:
        CrashFiles& owner_;
        std::shared_ptr<State> state_;
    };

    Error Gone() const { return Error(kind, "The end"); }

    std::shared_ptr<const crypto::MasterKey> key_;
    std::mutex mutex_; // guards what follows, and the lists of unsynced sectors
    std::uint64_t left_;
    std::vector<std::shared_ptr<State>> states_;
};

}
