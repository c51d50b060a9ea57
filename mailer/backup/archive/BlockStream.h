#pragma once

#include <deque>
#include <future>
#include <string>

#include "core/base/Streams.h"

// The compressed form of an archived file: blocks of {raw length, packed length, check value, data}, followed
// by a header of zeros.
namespace mailer::backup {

inline constexpr std::size_t kBlockSize = 102'400;

// Compresses several blocks at a time on other threads. Finish() writes the end mark and leaves `target`
// open.
class BlockWriter final : public OutputStream {
public:
    explicit BlockWriter(OutputStream& target) : target_(target) {}

    Status Write(std::string_view bytes) override;
    Status Finish() override;

private:
    // Writes finished blocks until no more than `left` are in progress.
    Status Drain(std::size_t left);

    OutputStream& target_;
    std::string raw_;
    std::deque<std::future<std::string>> packing_;
};

// Unpacks a block stream. Fails with Damaged for a wrong check value or a missing end mark; errors of the two
// streams are passed on. Does not call Finish().
Status ReadBlocks(InputStream& source, OutputStream& target);

// Returns the error for bytes that do not follow the format.
Error ArchiveDamaged();

}
