#pragma once

#include <cstddef>
#include <cstring>
#include <string_view>

namespace mailer {

constexpr bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }

// Finds the lines of bytes from their front on. CR LF, LF and CR end one; so does CR CR LF, which careless
// programs write. Takes linear time, whichever of them is used.
class LineFinder {
public:
    struct Line {
        std::size_t end;  // of its text
        std::size_t next; // where the next line begins
    };

    explicit LineFinder(std::string_view bytes) : bytes_(bytes) {}

    // The line that begins at `from`, which never goes back.
    Line At(std::size_t from) {
        const std::size_t lf = Next(lf_, '\n', from), cr = Next(cr_, '\r', from);
        if (lf < cr) return {lf, lf + 1};
        if (cr == bytes_.size()) return {cr, cr};
        std::size_t next = cr + 1;
        while (next < bytes_.size() && bytes_[next] == '\r') ++next;
        return {cr, next < bytes_.size() && bytes_[next] == '\n' ? next + 1 : cr + 1};
    }

private:
    std::size_t Next(std::size_t& known, char wanted, std::size_t from) {
        if (known == kUnknown || known < from) {
            const void* found = from < bytes_.size()
                                    ? std::memchr(bytes_.data() + from, wanted, bytes_.size() - from)
                                    : nullptr;
            known = found ? static_cast<std::size_t>(static_cast<const char*>(found) - bytes_.data())
                          : bytes_.size();
        }
        return known;
    }

    static constexpr std::size_t kUnknown = static_cast<std::size_t>(-1);

    std::string_view bytes_;
    std::size_t lf_ = kUnknown, cr_ = kUnknown;
};

}
