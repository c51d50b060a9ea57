#pragma once

#include <cstddef>
#include <cstring>
#include <string_view>

namespace mailer {

constexpr bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }

// Finds consecutive lines in linear time. A line ends in CR LF, LF, CR, or the malformed CR CR LF.
class LineFinder {
public:
    struct Line {
        std::size_t end;  // The end of the line's text.
        std::size_t next; // The start of the next line.
    };

    explicit LineFinder(std::string_view bytes) : bytes_(bytes) {}

    // Returns the line that starts at `from`, which must not decrease between calls.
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
