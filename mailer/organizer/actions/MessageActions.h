#pragma once

#include "core/Texts.h"
#include "message/content/Attachment.h"
#include "organizer/actions/ActionServices.h"

namespace mailer::templates {
class TMsgAutoMaker;
}

namespace mailer::organizer {

// The settings of the actions that make a message.
namespace MessageProperty {
inline constexpr Property<bool> UseAddr{5, "UseAddr"}; // instead of the linked persons
inline constexpr Property<std::string> To{6, "To"};
inline constexpr Property<std::int32_t> Source{7, "Source"}; // 0 for its own template, 1 for a quick one
inline constexpr Property<std::string> Template{8, "Template"}, TemplateW{16, "TemplateW"};
inline constexpr Property<std::string> QTName{9, "QTName"};   // the quick template's handle
inline constexpr Property<std::int32_t> Action{10, "Action"}; // 0 send, 1 queue, 2 edit, 3 keep as draft
inline constexpr Property<std::string> User{11, "User"};
inline constexpr Property<bool> Separate{12, "Separate"}, ClearDraft{13, "ClearDraft"};
inline constexpr Property<bool> AttachLinks{14, "AttachLinks"}, AttachOriginal{15, "AttachOriginal"};
}

class MessageMakingAction : public ServedAction {
public:
    using ServedAction::ServedAction;

    std::string GetOwnTemplate() const { return GetEither(WideTemplate(), MessageProperty::Template); }
    void SetOwnTemplate(const std::string& text);

protected:
    // Returns the template and what happens to the message, for lists.
    std::string DescribeMessage() const;
    virtual Property<std::string> WideTemplate() const { return MessageProperty::TemplateW; }
    // Sets the maker's template, which may be empty, and the other settings that all these actions have.
    Status Prepare(templates::TMsgAutoMaker& maker, const TUser& account, const ActionRun& run) const;
};

class TNewMsgAction : public MessageMakingAction {
public:
    using MessageMakingAction::MessageMakingAction;
    ActionKind GetKind() const override { return ActionKind::NewMsg; }
    TextId GetCaption() const override { return Text::CreateSendMessage; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    bool FollowPath(std::string_view oldPath, std::string_view newPath) override;
    Status Execute(ActionRun& run) override;

protected:
    // Returns the recipients of each message. There is at least one entry.
    std::vector<std::string> GetRecipientLists() const;
    // Returns when the message is stored.
    Status MakeMessage(const templates::TemplateHelp& help, const std::string& recipients,
                       std::vector<Ref<TAttach>> attachments, const ActionRun& run) const;
};

// Replies to the first linked message that exists.
class TReplyMsgAction final : public MessageMakingAction {
public:
    using MessageMakingAction::MessageMakingAction;
    ActionKind GetKind() const override { return ActionKind::ReplyMsg; }
    TextId GetCaption() const override { return Text::AutomaticReply; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override { return DescribeMessage(); }
    Status Execute(ActionRun& run) override;
};

// Returns the addresses of address-book and mailto links, separated by commas. With `books`, a link to a
// group yields its members.
std::string BuildRecipientList(std::string_view links, addrbook::AddressBooks* books);

}
