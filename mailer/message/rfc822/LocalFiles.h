#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/Message.h"

// A message that waits to be sent may only name the files that it brings: in the header X-JOX-FILES, messages
// in X-JOX-MESSAGES, the body of a part in X-Content-File. Such names are honoured only in what this program
// wrote itself. From anybody else they could make it send any file of this machine, so the fields get another
// name in whatever comes from outside before it is stored.
namespace mailer {

// Whether this is the name of such a field.
bool IsLocalField(std::string_view name);
// True when a field of the message, or of anything in it, names local files.
bool NamesLocalFiles(const TRFCMessage& message);
// Where a message would be left without any field, this one stands: empty lines in front of a message don't
// count, so that its text would become its header.
inline constexpr std::string_view kHarmlessField = "MIME-Version: 1.0\r\n";
// The message with another name for those fields, "N-JOX-FILES", otherwise the same to the byte. Were they
// cut out, what stood behind them could become a header that nobody has looked at.
Status CopyWithoutLocalFiles(const TRFCMessage& message, OutputStream& output);

// How a stored name leads to a file.
class LocalFileFinder {
public:
    virtual ~LocalFileFinder() = default;
    // The file, or nothing when it is missing or must not be taken. With `isOurs` the record is marked as
    // written by this program; without, only files below the account's attachment folders may be given, which
    // older records without a mark name.
    virtual std::optional<std::filesystem::path> Find(std::string_view storedName, bool isOurs) const = 0;
    // The type registered for the file; empty when there is none.
    virtual std::string ContentTypeOf(const std::filesystem::path&) const { return {}; }
};

// The names of X-JOX-FILES and X-JOX-MESSAGES as one value; names that hold a comma or the like are quoted.
std::string JoinFileNames(const std::vector<std::string>& names);
// And back. Older values have no quotes: where a piece alone names no file, but together with the next ones
// does, those are one name.
std::vector<std::string> SplitFileNames(std::string_view value, const LocalFileFinder& finder, bool isOurs);

// The names under which files are sent: "shown name"@"stored name", ...
class TSubstList {
public:
    void Parse(std::string_view headerValue);
    // Replaces the value of a key that is there.
    void Add(std::string_view value, std::string_view key);
    // Empty when the key is not there; letter case does not count.
    std::string Lookup(std::string_view key) const;
    std::string ToHeaderText() const;

private:
    std::vector<std::pair<std::string, std::string>> pairs_; // key, value
};

}
