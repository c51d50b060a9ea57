#pragma once

#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "message/maker/MakerSource.h"
#include "message/maker/MessageMaker.h"
#include "message/maker/ReadingConfirmation.h"
#include "store/folders/AccountChoice.h"
#include "templates/AccountTemplate.h"

namespace mailer::templates {

// Makes a message whose text comes from a template. The template runs once, when the message is first
// written. It sees the header fields and options that were set, and may change them and the account.
class TMessageMakerTpl : public TMessageMaker {
public:
    TMessageMakerTpl(Ref<TUser> account, const TemplateHelp& help,
                     std::shared_ptr<TMessageMakerSource> source = {}, std::stop_token stop = {});

    std::string templateText;
    std::string event; // what the macro EVENT yields
    MessageOptions messageOptions;
    OriginalPartOptions originalParts;
    // The new message may take the place of the original. One whose text the template cannot read is then
    // attached whole, and if that is not wanted, nothing is made.
    bool passesOn = false;
    // Attached after the text and before the files that the template chooses.
    std::vector<Ref<TAttach>> attachments;

    // The message has a recipient, who should not read why the template could not choose the account.
    bool omitsLackOfAccount = false;

    // The first error of the template, and whether it could not choose the account; see TemplateState.
    const std::string& TemplateProblem() const { return templateProblem_; }
    bool LacksAccount() const { return lacksAccount_; }

    // Runs the template now, if it has not run yet.
    Status FillIn() final;

protected:
    // Sets the header fields that depend on the original, before the template runs.
    virtual void PrepareHeaders(const TMsgContent&) {}
    virtual std::unique_ptr<TAccountTemplate> CreateProcessor();
    virtual Status BuildBody(std::string text, const TAccountTemplate& processor);

    const std::shared_ptr<TMessageMakerSource> source_;

private:
    Status RunTemplate();
    void GiveTo(TAccountTemplate& processor, const Ref<TMsgContent>& original) const;
    void TakeFrom(TAccountTemplate& processor);
    Status AddOriginalParts();

    const TemplateHelp& help_;
    const std::stop_token stop_;
    std::optional<Status> outcome_;
    std::string templateProblem_;
    bool lacksAccount_ = false;
};

class TMsgReplyMaker : public TMessageMakerTpl {
public:
    using TMessageMakerTpl::TMessageMakerTpl;

protected:
    void PrepareHeaders(const TMsgContent& original) override;
    virtual std::string MakeSubject(std::string_view originalSubject) const;
    virtual std::string GetRecipients(const TMsgContent& original) const;
};

// The recipients are those that were set with SetHeader.
class TMsgForwardMaker final : public TMsgReplyMaker {
public:
    using TMsgReplyMaker::TMsgReplyMaker;

protected:
    std::string MakeSubject(std::string_view originalSubject) const override;
    std::string GetRecipients(const TMsgContent&) const override { return GetHeader("To"); }
};

// Makes a reading confirmation; see FillReadingConfirmation.
class TMsgReportMaker final : public TMsgReplyMaker {
public:
    using TMsgReplyMaker::TMsgReplyMaker;
    ReadingConfirmation confirmation;

protected:
    std::string MakeSubject(std::string_view) const override;
    std::string GetRecipients(const TMsgContent& original) const override;
    Status BuildBody(std::string text, const TAccountTemplate& processor) override;
};

// Returns a standard folder of an account, which is created if necessary. Any thread may call. Returns null
// if that fails, the account is gone or a stop is requested.
Ref<FolderHandle> FindStandardFolder(const TemplateHelp& help, const Ref<TUser>& account, StandardFolder kind,
                                     std::stop_token stop);

// The name and type under which an account's own contact data is sent.
inline constexpr std::string_view kOwnCardName = "vCard.VCF", kOwnCardType = "text/x-vcard";
// Returns the account's own contact data as an attachment; null if it has none.
Result<Ref<TAttach>> MakeOwnCard(StoredFiles& files, const TUser& account);

// Returns whom a reply goes to: Reply-To, or else From, Return-Path or Sender. A Reply-To without a name gets
// that of From, unless the account forbids it. No entry names a local file or group.
std::string GetReplyRecipients(const TMsgContent& original, const TUser& account);

// Returns the account that the message belongs to or, in a common folder, seems to be meant for. Any thread.
GuessedAccount FindAccountOf(const AccountList& accounts, const TMsgContent& original);

// Returns whether the message came through a mailing list that has this address.
bool IsListAddress(const TMsgContent& original, std::string_view address);

// Returns who wrote the message. Some mailing lists put their own address into From and the author's into
// Reply-To, and some hide it: then the text is empty.
std::string GetAuthor(const TMsgContent& original);

}
