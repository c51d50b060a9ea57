/*
 * Strips the dot-stuffing from a reply as it streams in and stops right behind the line that ends
 * it. The reading loop lends each received block to the filter, which passes on runs of text and
 * keeps its place between blocks, so a CR LF or the final dot may be split anywhere. Bytes behind
 * the end stay in the connection, since they may belong to the next pipelined reply.
 */
#include "net/pop3/DotText.h"

#include "net/Wait.h"

namespace mailer::net {

// What has to be held back between two blocks is at most ".\r".
Result<std::size_t> DotFilter::Feed(std::string_view bytes) {
    std::size_t start = 0, at = 0;
    while (at < bytes.size() && !ended_) {
        const char c = bytes[at];
        if (place_ == Place::LineStart && c == '.') {
            if (const Status written = Write(bytes.substr(start, at - start)); !written)
                return written.error();
            start = ++at;
            place_ = Place::Dot;
        } else if (place_ == Place::Dot && c == '\r') {
            start = ++at;
            place_ = Place::DotReturn;
        } else if (place_ == Place::DotReturn && c == '\n') {
            start = ++at;
            ended_ = true;
        } else if (place_ == Place::DotReturn) { // a line that only began like the end
            // The CR after the dot was held back, so it goes out now. `start` stays at the current
            // byte, which joins the next run: from ".\rx" the target gets "\rx".
            if (const Status written = Write("\r"); !written) return written.error();
            place_ = c == '\r' ? Place::Return : Place::Line;
            ++at;
        } else {
            at = SkipLine(bytes, at);
        }
    }
    if (const Status written = Write(bytes.substr(start, at - start)); !written) return written.error();
    return at;
}

std::size_t DotFilter::SkipLine(std::string_view bytes, std::size_t at) {
    if (place_ == Place::Return && bytes[at] == '\n') {
        place_ = Place::LineStart;
        return at + 1;
    }
    const std::size_t feed = bytes.find('\n', at);
    if (feed == bytes.npos) {
        place_ = bytes.back() == '\r' ? Place::Return : Place::Line;
        return bytes.size();
    }
    // After a lone LF the place is still inside the line, so a dot that follows is ordinary text.
    place_ = feed > at && bytes[feed - 1] == '\r' ? Place::LineStart : Place::Line;
    return feed + 1;
}

Status DotFilter::Write(std::string_view bytes) {
    return target_ && !bytes.empty() ? target_->Write(bytes) : Status();
}

Status ReadDotText(Connection& connection, OutputStream* target) {
    DotFilter filter(target);
    while (!filter.Ended()) {
        const auto bytes = connection.Peek();
        if (!bytes) return bytes.error();
        if (bytes->empty()) return ClosedError();
        const auto used = filter.Feed(*bytes);
        if (!used) return used.error();
        if (connection.Log()) connection.Log()->Server(bytes->substr(0, *used));
        connection.Take(*used);
    }
    return {};
}

}
