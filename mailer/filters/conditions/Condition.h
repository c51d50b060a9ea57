#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "filters/conditions/ImapCriteria.h"
#include "filters/conditions/MsgSource.h"

// The conditions of rules, quick filters, searches and virtual folders:
//
//     const auto condition = TMsgComplexFilter::Parse(storedText);
//     TMsgMsgSource source(context);
//     source.SetMessage(folder, message);
//     if (condition.Match(source)) ...
//
// Conditions are values. Copies are cheap, and any number of threads may test one at the same time.
namespace mailer::filters {

// The numbers are stored.
enum class ConditionType {
    Sender = 0,
    Recipient = 1,
    Subject = 2,
    Comment = 3,
    Body = 4,
    Header = 5,
    EntireMessage = 6,
    HeaderField = 7,
    Memo = 8,
    File = 9,
    Size = 10,
    AddressBook = 11,
    AddressGroup = 12,
    Age = 13,
    Priority = 14,
    Colour = 15,
    Attributes = 16,
    SourceFolder = 17,
    TargetFolder = 18,
    ScreenSaver = 19,
    TimeOfDay = 20,
    AnyMessage = 21,
    Date = 24,
    UserParam = 27,
    AddressBookEx = 28,
    TimeInterval = 29,
    Signature = 30,
    Tags = 31,
};

// How a member of a group joins those before it. The numbers are stored.
enum class Connective { And, Or, AndNot, OrNot };

// The bits of GetFlags(): what a test needs.
namespace ConditionFlag {
inline constexpr unsigned NotOnServer = 0x01; // has no exact IMAP search form
inline constexpr unsigned AttachmentNames = 0x02;
inline constexpr unsigned Content = 0x04;
inline constexpr unsigned HeaderBlock = 0x08;
}

struct ConditionKind;
struct ConditionValues;

// One plain condition. ConditionKinds.h lists the fields of each type.
class TBasicMsgFilter {
public:
    // `fields` are in the order of the kind's field names. Missing ones and numbers that do not parse take
    // their defaults. `extraLines` extend the list of a text condition in a list mode and are not stored.
    TBasicMsgFilter(ConditionType type, std::vector<std::string> fields = {},
                    std::span<const std::string> extraLines = {});
    // Reads a condition line after its connective and type. Returns nothing for a mode or choice that this
    // version does not know.
    static std::optional<TBasicMsgFilter> ReadFields(const ConditionKind& kind, std::string_view line);
    std::string WriteFields() const;

    const ConditionKind& Kind() const { return *kind_; }
    const std::vector<std::string>& Fields() const;

    bool Match(TMsgSource& source) const;
    unsigned GetFlags() const;
    SearchTerm GetSearchTerm(std::chrono::sys_seconds now) const;

private:
    const ConditionKind* kind_;
    std::shared_ptr<const ConditionValues> values_;
};

// A group of conditions. AND binds more tightly than OR, and an empty group matches every message.
class TMsgComplexFilter {
public:
    // Groups nested more deeply are kept as unread lines.
    static constexpr int kMaxDepth = 64;

    // Condition text that could not be understood. It is written back as it was read.
    struct UnreadLine {
        std::string text;
    };
    using Group = std::shared_ptr<const TMsgComplexFilter>;
    struct Member {
        Connective connective;
        std::variant<TBasicMsgFilter, Group, UnreadLine> test;
    };

    // Never fails; see GetUnreadLine().
    static TMsgComplexFilter Parse(std::string_view text);
    std::string GetText() const;

    void AddFilter(Connective connective, TBasicMsgFilter condition);
    void AddFilter(Connective connective, TMsgComplexFilter group);
    void Add(Member member);
    const std::vector<Member>& Members() const { return members_; }
    // Returns a copy in which every plain condition, at any depth, is replaced by the function's result.
    TMsgComplexFilter Transform(const std::function<TBasicMsgFilter(const TBasicMsgFilter&)>& change) const;

    // The first line at any depth that could not be understood. A group with such a line matches nothing.
    const std::optional<std::string>& GetUnreadLine() const { return unreadLine_; }

    // Tests index fields before it loads the header, and the header before it loads the body.
    bool Match(TMsgSource& source) const;
    // The union of the members' ConditionFlag bits.
    unsigned GetFlags() const { return flags_; }
    // Members without a search form widen the criteria; the result then is not `exact`.
    ImapCriteria GetSearchText(std::chrono::sys_seconds now) const {
        return GetSearchTerm(now).GetCriteria();
    }

private:
    void ReadMembers(std::string_view& text, int depth);
    void ReadCondition(std::string_view line);
    void Write(std::string& text, Connective connective) const;
    bool MatchRun(std::size_t first, std::size_t end, TMsgSource& source) const;
    SearchTerm GetSearchTerm(std::chrono::sys_seconds now) const;

    std::vector<Member> members_;
    Connective ownConnective_ = Connective::And; // Stored for the top group, where it has no effect.
    std::optional<std::string> unreadLine_;
    unsigned flags_ = 0;
};

}
