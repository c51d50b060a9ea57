/*
 * Appends the states of messages to a file in words of fixed size and reads them back in Open(),
 * which must succeed before anything is noted. What Left() returns stays as Open() has read it,
 * whatever is noted later.
 */
#include "net/transfer/SendingJournal.h"

#include "core/ByteReader.h"
#include "core/KeywordHash.h"

namespace mailer {

namespace {

// Each word takes 16 bytes, which the disk writes whole or not at all: number, state, checksum of both,
// zeros.
constexpr std::size_t kWord = 16;

std::string WordOf(MessageNumber number, SendingJournal::State state) {
    std::string word;
    ByteWriter out(word);
    out.I32(number);
    out.U32(static_cast<std::uint32_t>(state));
    out.U32(BufCrc32(word));
    out.Zeros(kWord - word.size());
    return word;
}

}

Status SendingJournal::Open() {
    auto file = files_.Open(path_, platform::OpenMode::Create);
    if (!file && file.error().kind == ErrorKind::Damaged) {
        if (auto aside = platform::SetAside(path_); !aside) return aside.error();
        file = files_.Open(path_, platform::OpenMode::Create);
    }
    if (!file) return file.error();
    file_ = std::move(*file);
    const auto bytes = file_->ReadWhole();
    if (!bytes) return bytes.error();
    // A last word that was cut off is overwritten by the next entry: 40 bytes give an end of 32.
    end_ = bytes->size() / kWord * kWord;
    for (std::size_t at = 0; at < end_; at += kWord) {
        ByteReader in(std::string_view(*bytes).substr(at, kWord));
        const MessageNumber number = in.I32();
        const auto state = static_cast<State>(in.U32());
        // A word that does not come out the same is skipped, and a later one for the same message
        // replaces the earlier.
        if (WordOf(number, state) == std::string_view(*bytes).substr(at, kWord)) left_[number] = state;
    }
    return {};
}

Status SendingJournal::Note(MessageNumber number, State state) {
    // The end moves on only after a successful write, so the next entry overwrites one that
    // failed.
    if (auto written = file_->WriteAt(end_, WordOf(number, state)); !written) return written;
    end_ += kWord;
    return {};
}

Status SendingJournal::Clear() {
    if (end_ == 0) return {};
    end_ = 0;
    return file_->Resize(0);
}

}
