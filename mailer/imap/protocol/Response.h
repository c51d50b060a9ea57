#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"

namespace mailer::imap {

class Response;

// A view of one item of a response, valid until the response is reused. Access never fails: a missing item
// reads as NIL.
class TImapAnswerToken {
public:
    enum class Kind : std::uint8_t { Nil, Atom, String, List, File };

    TImapAnswerToken() = default;
    // False for a missing item, true for a NIL that the server sent.
    explicit operator bool() const { return response_ != nullptr; }
    Kind GetKind() const;
    bool IsList() const { return GetKind() == Kind::List; }
    // Empty for NIL, lists and files.
    std::string_view GetText() const;
    // Returns 0 if the text is not a number.
    std::uint64_t GetNumber() const;
    // The bytes of a message section; null for NIL and for a section that was skipped.
    std::shared_ptr<const ByteFile> GetFile() const;
    TImapAnswerToken GetItem(std::size_t index) const;
    // The following item of the same list.
    TImapAnswerToken Next() const;

private:
    friend class Response;
    TImapAnswerToken(const Response* response, std::uint32_t index, std::uint32_t limit)
        : response_(index < limit ? response : nullptr), index_(index), limit_(limit) {}

    const Response* response_ = nullptr;
    std::uint32_t index_ = 0, limit_ = 0;
};

// The parts of a status response such as "OK [UIDNEXT 5] Done".
struct Reply {
    std::string name;              // In upper case: "OK", "NO", "BAD", or the name of a data response.
    std::vector<std::string> code; // The words in the brackets; the first is in upper case.
    std::string text;

    bool Ok() const { return name == "OK"; }
    bool HasCode(std::string_view word, std::size_t arguments = 0) const {
        return code.size() > arguments && code.front() == word;
    }
};

// One response of the server, with all its literals.
class Response : public Reply {
public:
    std::string tag;                    // "*" if untagged, "+" for a continuation request.
    std::uint32_t number = 0;           // As in "* 12 EXISTS".
    std::vector<std::uint32_t> numbers; // Of a SEARCH response.
    std::optional<Error> fileError;     // Why a message section could not be saved.

    // The items that follow the name of a data response.
    TImapAnswerToken GetItem(std::size_t index) const;

private:
    friend class ResponseReader;
    friend class TImapAnswerToken;
    struct Node {
        TImapAnswerToken::Kind kind;
        std::uint32_t begin; // In `texts_`, or the index in `files_`.
        std::uint32_t size;
        std::uint32_t end; // The index of the node after this one and its items.
    };

    std::vector<Node> nodes_;
    std::string texts_;
    std::vector<std::shared_ptr<const ByteFile>> files_;
};

// The bytes that a ResponseReader reads.
class ResponseSource {
public:
    // Returns at least one byte, or an error.
    virtual Result<std::string_view> Peek() = 0;
    virtual void Take(std::size_t count) = 0;
    // Called with each line, for the protocol log.
    virtual void OnLine(std::string_view) {}

protected:
    ~ResponseSource() = default;
};

// Where the message sections of FETCH responses go. Without `create` they are skipped.
struct SectionTarget {
    std::function<Result<std::shared_ptr<ByteFile>>(std::uint64_t size)> create = {};
    // Called as the bytes arrive. An error ends the reading.
    std::function<Status(std::uint64_t done, std::uint64_t total)> progress = {};
};

// Reads responses. After an error the position in the stream is unknown and the connection must be closed, so
// that message text is never taken for a response. Malformed and excessive input is ErrorKind::Invalid.
//
// Anybody can send a mail whose summary has a million addresses or is nested without end. Items beyond the
// limits are therefore left out, and the rest of the response stays usable.
class ResponseReader {
public:
    static constexpr std::size_t kMaxBytes = 32 << 20; // Of one response, without its message sections.
    static constexpr std::size_t kMaxItems = 1'000'000;
    static constexpr std::size_t kMaxDepth = 200; // The contents of deeper lists are left out.
    static constexpr std::size_t kMaxSections = 500;

    explicit ResponseReader(ResponseSource& source) : source_(source) {}

    // After an error, the tag is empty if not even the first line of the response has arrived.
    Status Read(Response& response, const SectionTarget& target = {});

private:
    Result<std::string_view> ReadLine();
    Status ReadItems(std::string_view line, Response& response, const SectionTarget& target);
    Status ReadLiteral(std::uint32_t size, bool isSection, Response& response, const SectionTarget& target);

    ResponseSource& source_;
    std::string line_;
    std::size_t bytes_ = 0; // Read so far for the current response.
    std::vector<std::uint32_t> open_;
};

}
