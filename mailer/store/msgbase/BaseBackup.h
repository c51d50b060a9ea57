#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/IndexFile.h"
#include "store/msgbase/MessageBase.h"

// Keeping a folder in a second message base, and bringing it back. Messages are matched by their identity
// keys (TMailMessage::GetIdentityKey). The state of each, its flags and memo, travels as a line of text:
// TMailMessage::GetFlagLine() and the key. A message with tags or a colour group has a second line for those,
// which older readers take for the key of an unknown message.
namespace mailer {

// Selects the messages for an image or a list. By default, all live ones.
struct ImageFilter {
    MessageNumber after = 0; // Only messages that were stored after this one.
    // If set, called for each of them with an identity that stays when it is moved. Valid for this run.
    std::function<bool(MessageNumber number, std::uint64_t identity)> accept = {};
    // If set, called with the identity of an accepted message that has left the base before it was stored.
    std::function<void(std::uint64_t identity)> missed = {};
};

// The messages of a base at one moment, as the two files of a new base. Their texts are read only when the
// data file is written, so nothing is copied beforehand.
class BaseImage {
public:
    // Leaves out deleted messages and those that `known`, the state lines of an earlier image, lists.
    // A message that was only partly stored then, and is complete now, is taken again.
    static Result<BaseImage> Take(TUnixMsgBase& base, const std::vector<std::string>& known = {},
                                  const ImageFilter& filter = {});

    std::size_t Count() const { return texts_.size(); }
    // Returns how many of those are only partly stored.
    std::size_t IncompleteCount() const { return incomplete_; }
    // Returns how many messages were left out because their texts cannot be found.
    std::size_t LostCount() const { return lost_; }
    // Returns the state lines of all messages, including those that were left out.
    const std::vector<std::string>& States() const { return states_; }

    std::uint64_t DataSize() const { return dataSize_; }
    // Texts that do not match their checksum are written as they are. Returns a number for each of them,
    // which is the same in every image until the text changes.
    Result<std::vector<std::uint64_t>> WriteData(OutputStream& output) const;
    const ByteFile& Index() const { return *indexFile_; }

private:
    struct Text {
        DataRecord record;
        StoredBody body; // Its file is null if the message has no text.
    };

    std::vector<Text> texts_;
    std::vector<std::string> states_;
    std::size_t incomplete_ = 0, lost_ = 0;
    std::uint64_t dataSize_ = 0;
    std::shared_ptr<IndexFile> index_;
    const ByteFile* indexFile_ = nullptr; // owned by index_
};

// Calls `visit` with the number and identity of each live message that is not damaged, and with the key that
// ends its state line. The identity does not depend on the recipients.
Status ForEachIdentity(
    TUnixMsgBase& base,
    const std::function<void(MessageNumber number, std::uint64_t identity, const std::string& key)>& visit);

// Returns the identity key that ends a state line.
std::string_view KeyOfState(std::string_view line);
// Returns an identity key without its recipients. Once a message has been sent, its index also names the
// members of address lists, which a copy that was stored from its text lacks.
std::string WithoutRecipients(std::string_view key);
// Compares two texts of MessageField::RecipientAddresses.
bool IncludesRecipients(std::string_view all, std::string_view some);

// Returns the state lines of all messages, sorted.
Result<std::vector<std::string>> StatesOf(TUnixMsgBase& base, const ImageFilter& filter = {});

// Tells by the identity that ForEachIdentity passes whether a message is in another folder, so that this one
// does not need it.
using IsElsewhere = std::function<bool(std::uint64_t identity)>;
// Returns the messages of `source` that the state lines do not list. Recipients that only one side knows do
// not count.
Result<std::vector<MessageNumber>> FindMissing(TUnixMsgBase& source, const std::vector<std::string>& known,
                                               bool onlyComplete = true, const IsElsewhere& isElsewhere = {});
// Returns the keys of the messages in the state lines that the base does not have.
Result<std::vector<std::string>> FindAbsent(TUnixMsgBase& base, const std::vector<std::string>& states);
// Copies messages in portions, so that a folder of gigabytes is never prepared at once.
Result<int> CopyAll(TUnixMsgBase& source, TUnixMsgBase& target, const std::vector<MessageNumber>& numbers);

// Returns the user's flags, tags and memo, and the options of a draft, for storing the message again. The
// text is not set, and the new message does not count as written by this program.
NewMessage ValuesForImport(const TMailMessage& message);

// What a folder held before a restore. When several archives are restored in order, a later one takes back
// what only an earlier one has brought.
struct MarksBefore {
    bool areKnown = false;
    MessageNumber last = 0; // the newest message
    // The messages that had a memo or were protected, by their identity keys.
    std::map<std::string, std::uint32_t, std::less<>> flags;
};

struct RestoreOptions {
    std::uint32_t keptFlags = 0; // These stay as they are on messages that are present.
    bool addsMessages = true;
    // If not set, the messages from before the restore stay as they are, unless their texts are damaged.
    bool changesPresent = true;
    IsElsewhere isElsewhere = {};  // Missing messages for which it returns true are not added.
    MarksBefore* before = nullptr; // Filled by the first archive; null if there is only one.
};
// Restores the message states in `states`, or those in the backup if that is empty. Copies missing messages
// back and replaces damaged or partial texts. An error of kind Busy leaves everything as it is.
Result<int> RestoreBackup(TUnixMsgBase& base, TUnixMsgBase* backup, const std::vector<std::string>& states,
                          const RestoreOptions& options = {});

}
