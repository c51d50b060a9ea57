#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "core/base/Result.h"
#include "core/platform/Clock.h"

namespace mailer {
class SecurePartDecoder;
}

namespace mailer::filters {

// The texts of a message that conditions search.
enum class TextKind {
    Senders = 0,    // From, Reply-To, Return-Path, Sender, X-Sender and Resent-From, one per line
    Recipients = 1, // To, Cc, Bcc and Apparently-To
    Subject = 2,
    Header = 3,
    Body = 4,
    Entire = 5,
    Memo = 6,
    Comments = 7,
    AttachmentNames = 8, // one per line
    Tags = 9,
};

// The numbers of the next three enumerations are stored in rule text.
enum class MessageState { Read, Flagged, WithAttachments, Signed, Replied, Parked, Forwarded };
enum class Priority { Normal, High, Low };
enum class AddressChoice { Sender, FirstRecipient, AllRecipients, SenderAndFirst, SenderAndAll };

struct SignatureStatus {
    bool exists = false;
    bool isValid = false;
};

// What conditions ask of the rest of the program. The functions are called on any thread. One that is not
// set means: no such contact, screen saver inactive, only the default colour group.
struct SourceContext {
    const platform::Clock* clock = &platform::SystemClock();
    std::filesystem::path dataFolder;

    // Returns the display name of a contact with this address. `groups` are names joined by "+". Empty
    // `groups` or `book` mean any. Fails if there is no such book, or it cannot be read,
    // and with NotFound if there is no such group.
    std::function<Result<std::optional<std::string>>(std::string_view address, std::string_view groups,
                                                     std::string_view book)>
        findContact;
    std::function<bool()> isScreenSaverActive;
    // Returns the caption of the colour group with this key; nothing for the default group and unknown keys.
    std::function<std::optional<std::string>(std::int32_t key)> findColourGroup;
    // Opens signed and encrypted parts.
    std::shared_ptr<SecurePartDecoder> security;

    std::string GetColourGroupCaption(std::int32_t key) const;
};

// A text together with the forms in which it is searched, each computed on first use.
class SearchableText {
public:
    explicit SearchableText(std::string text) : text_(std::move(text)) {}

    const std::string& Text() const { return text_; }
    const std::string& Folded() const;
    // Returns the text folded by FoldForFinding.
    const std::string& FoldedForFinding() const;
    // The text with LF line ends, for regular expressions.
    const std::string& WithLineFeeds() const;

private:
    std::string text_;
    mutable std::optional<std::string> folded_, foldedForFinding_, withLineFeeds_;
};

// Answers the questions that conditions ask about one message. Each text is fetched once, when it is first
// asked for. A source is used by one thread at a time; the implementations are in filters/sources.
class TMsgSource {
public:
    // The context must outlive the source.
    explicit TMsgSource(const SourceContext& context) : context_(context) {}
    virtual ~TMsgSource() = default;
    TMsgSource(const TMsgSource&) = delete;
    TMsgSource& operator=(const TMsgSource&) = delete;

    const SourceContext& Context() const { return context_; }

    // The results of these five stay valid until ResetFieldCache().
    const SearchableText& GetSearchable(TextKind kind);
    const std::string& GetText(TextKind kind) { return GetSearchable(kind).Text(); }
    // For Senders and Recipients: the whole text and, unless it is a list, also the address and the name.
    std::span<const SearchableText> GetAddressValues(TextKind kind);
    // The address and the name of each author or recipient, also of those in a list.
    std::span<const SearchableText> GetPeople(TextKind kind);
    // Every occurrence of a header field, decoded.
    std::span<const SearchableText> GetHeaderValues(std::string_view name);
    void ResetFieldCache();

    // True when every chosen address is in the address book. `name` receives the last contact found. Returns
    // nothing if that cannot be told.
    std::optional<bool> InAddressBook(AddressChoice choice, std::string_view groups, std::string_view book,
                                      std::string& name);
    // A negated condition names mail that must be spared. Where its words leave a doubt, it is to hold.
    bool IsNegated() const { return isNegated_; }
    void Negate() { isNegated_ = !isNegated_; }
    // Notes that a condition could not be answered for this message.
    void SetUnanswered(Error why) { unanswered_ = std::move(why); }
    // Returns why the result of the last test must have no consequences, and forgets it. What is merely not
    // found, such as a group that has no members yet, matters only if the test has matched.
    std::optional<Error> TakeUnanswered(bool matched);
    bool MatchAttachmentName(std::string_view masks);
    // `foldedTags` are case-folded tag names. An empty list matches.
    bool TestTags(std::span<const std::string> foldedTags, bool all);
    // Whole days since the message date; negative for a date in the future.
    std::int64_t GetAgeDays();

    virtual std::uint64_t GetSize() = 0;
    virtual std::chrono::sys_seconds GetDate() = 0;
    virtual std::chrono::sys_seconds GetReceivedDate() = 0;
    virtual std::int32_t GetColourGroup() = 0;
    virtual Priority GetPriority() = 0;
    virtual bool TestState(MessageState state) = 0;
    virtual SignatureStatus GetSignature() { return {}; }
    // The account-qualified path of the message's folder. Empty when the source does not know it.
    virtual std::string_view GetFolderPath() { return {}; }

    // The user parameters of this run. Names are case-sensitive; an unknown one reads as empty. The values
    // are data and must never be expanded as templates.
    void SetParam(std::string_view name, std::string_view value);
    std::string_view GetParam(std::string_view name) const;
    // The match texts that conditions leave for templates: the parameters "Result0", "Result1" and so on.
    void SetResult(std::size_t n, std::string_view text);

protected:
    virtual std::vector<std::string> LoadHeaderValues(std::string_view name) = 0;
    // The base builds Senders, Recipients, Subject and Comments from header values; other kinds are empty.
    virtual std::string LoadText(TextKind kind);
    // Bare addresses.
    virtual std::string GetSenderAddress() = 0;
    virtual std::vector<std::string> GetRecipientAddresses() = 0;

    void ClearParams() { params_.clear(); }
    // Drops one cached text after the message has changed.
    void ForgetText(TextKind kind) { texts_[static_cast<std::size_t>(kind)].reset(); }

private:
    std::string JoinHeaderValues(std::initializer_list<std::string_view> names);

    const SourceContext& context_;
    std::array<std::optional<SearchableText>, 10> texts_;
    std::array<std::vector<SearchableText>, 2> addressValues_, people_;
    std::map<std::string, std::vector<SearchableText>, LessNoCase> headerValues_;
    std::map<std::string, std::string, std::less<>> params_;
    std::optional<Error> unanswered_;
    bool isNegated_ = false;
};

}
