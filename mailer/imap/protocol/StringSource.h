#pragma once

#include "imap/protocol/Response.h"

namespace mailer::imap {

// Delivers a text in pieces of a fixed size, for tests and the fuzz target.
class StringSource final : public ResponseSource {
public:
    StringSource(std::string_view bytes, std::size_t pieceSize) : rest_(bytes), pieceSize_(pieceSize) {}

    Result<std::string_view> Peek() override {
        if (rest_.empty()) return Error(ErrorKind::Closed, "end of input");
        return rest_.substr(0, pieceSize_);
    }
    void Take(std::size_t count) override { rest_.remove_prefix(count); }

    static SectionTarget InMemory() {
        return {[](std::uint64_t) -> Result<std::shared_ptr<ByteFile>> {
            return std::make_shared<MemoryFile>();
        }};
    }

private:
    std::string_view rest_;
    const std::size_t pieceSize_;
};

}
