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

// A queued message may refer to local files instead of containing them: X-JOX-FILES lists files,
// X-JOX-MESSAGES lists messages, and X-Content-File names the body of a part. A received message could use
// these fields to make the program send any file, so they are renamed before such a message is stored.
namespace mailer {

// Whether this is the name of such a field.
bool IsLocalField(std::string_view name);
// True when a field of the message, or of anything in it, names local files.
bool NamesLocalFiles(const TRFCMessage& message);
// Written for a message that would otherwise have no fields. Leading empty lines are skipped on parsing, so
// its text would become its header.
inline constexpr std::string_view kPlaceholderField = "MIME-Version: 1.0\r\n";
// Copies the message with those fields renamed ("N-JOX-FILES") and nothing else changed. Removing them
// instead could turn unchecked lines after them into fields.
Status CopyWithoutLocalFiles(const TRFCMessage& message, OutputStream& output);

// Whether this is an entry such as `Friends <LIST>` or `"/home/ann/people.txt" <FILE>`. In a message written
// by this program, MakeSendableMessage replaces it with the addresses in that list or file.
bool IsLocalRecipient(const TRFCAddressItem& item);
// Turns such an entry into an ordinary address by quoting its local part. Other entries are unchanged.
void MakeOrdinaryRecipient(TRFCAddressItem& item);

// Resolves the file names in stored messages.
class LocalFileFinder {
public:
    virtual ~LocalFileFinder() = default;
    // Returns the file, or nothing if it is missing or not allowed. `isOurs` means that this program wrote
    // the message; otherwise only files in the attachment folders may be returned.
    virtual std::optional<std::filesystem::path> Find(std::string_view storedName, bool isOurs) const = 0;
    // Returns the content type registered for the file, or an empty string.
    virtual std::string ContentTypeOf(const std::filesystem::path&) const { return {}; }
};

// Splits the value of X-JOX-FILES or X-JOX-MESSAGES. Adjacent pieces are rejoined if only together they name
// a file, because older versions did not quote names with separators.
std::vector<std::string> SplitFileNames(std::string_view value, const LocalFileFinder& finder, bool isOurs);

// Maps stored file names to the names under which they are sent: "shown name"@"stored name", ...
class TSubstList {
public:
    void Parse(std::string_view headerValue);
    // Returns an empty string if the key is missing. Keys are case-insensitive.
    std::string Lookup(std::string_view key) const;

private:
    // Replaces the value if the key exists.
    void Add(std::string_view value, std::string_view key);
    std::vector<std::pair<std::string, std::string>> pairs_; // key, value
};

}
