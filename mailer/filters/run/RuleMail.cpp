#include "filters/run/RuleMail.h"

#include <algorithm>
#include <iterator>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "filters/run/TextNames.h"
#include "message/maker/AutomaticMail.h"
#include "message/rfc822/MessageFile.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::filters {

namespace {

using Type = ActionType;

// Later, an automatic answer would only puzzle the sender.
constexpr std::chrono::days kOldestAnswered(7);
// A provider may hold up new mail for so long.
constexpr std::chrono::days kLongestDelivery(7);

// A new message that goes to the sender of the original counts as an answer.
SentByRules::Kind KindOfMail(ActionType type, bool goesBack) {
    using Kind = SentByRules::Kind;
    return type == Type::ConfirmRead         ? Kind::Confirmation
           : type == Type::Forward           ? Kind::Forward
           : type == Type::Redirect          ? Kind::Redirection
           : type == Type::Reply || goesBack ? Kind::Answer
                                             : Kind::New;
}

// Some programs answer mail, or pass it on as a new message, and mark neither as automatic. If a rule passes
// that on, too, and to where it comes from, this would never end. Returns the senders of such a message.
// `addresses` are those that it would go to now.
std::set<std::string, LessAddress> ReturnersOf(const TMsgContent& original,
                                               const std::vector<std::string>& addresses) {
    // In the languages of common programs.
    constexpr std::string_view kPrefixes[] = {
        "Fwd:", "FW:", "WG:", "TR:", "RV:", "ENC:", "VS:", "VB:", "PD:"};
    const std::string subject = original.GetHeaderText("Subject");
    const bool wasPassedOn = std::ranges::any_of(kPrefixes, [&](std::string_view prefix) {
        const std::size_t at = FindNoCase(subject, prefix);
        return at != subject.npos && (at == 0 || !IsAsciiLetter(subject[at - 1])); // "UPD:" is another word.
    });
    // A program answers one address, and perhaps those that got the mail with it. In a conversation with
    // others, everybody may write many answers.
    const HeaderFields fields = original.Headers();
    const std::set<std::string, LessAddress> targets(addresses.begin(), addresses.end());
    std::size_t others = 0;
    for (const std::string_view name : {"To", "Cc"})
        for (const TRFCAddressItem& item : TRFCAddressList(fields.Value(name)))
            others += !targets.contains(item.GetAddress());
    const bool mayBeAnswer = (fields.Has("In-Reply-To") || fields.Has("References")) && others < 2;
    return wasPassedOn || mayBeAnswer ? SendersOf(fields) : std::set<std::string, LessAddress>();
}

// Returns whether the message may be a bounce without the original, whose X-Loop field would show a loop. The
// only other sign of one is that the bounce names the recipient.
bool MayHideLoop(const TRFCMessage& message) {
    if (!IsReport(message)) return false;
    for (std::size_t i = 1; i < message.GetPartCount(); ++i)
        if (message.GetPart(i).BeginsMessage()) return false;
    return true;
}

// Returns whether the text has this address, and not only a longer one that it is a part of.
bool HasAddress(std::string_view text, std::string_view address) {
    const auto isWord = [](char c) { return IsAsciiLetter(c) || IsDigit(c); };
    const auto isInAddress = [&](char c) {
        return isWord(c) || c == '.' || c == '-' || c == '_' || c == '+';
    };
    for (std::size_t at = 0; (at = FindNoCase(text, address, at)) != text.npos; ++at) {
        std::string_view rest = text.substr(at + address.size());
        // A full stop may end the sentence.
        if (rest.starts_with('.') || rest.starts_with('-')) rest.remove_prefix(1);
        if ((at == 0 || !isInAddress(text[at - 1])) && (rest.empty() || !isWord(rest.front()))) return true;
    }
    return false;
}

}

RuleMail::RuleMail(RunContext& context, TBaseMsgSource& message, const TMessageFilter& rule, RunCause cause)
    : context_(context), services_(context.services), message_(message), rule_(rule), cause_(cause) {}

// A POP3 server does not tell when a message arrived, so its record has the time when it was fetched.
std::chrono::sys_seconds RuleMail::ArrivalTime() const {
    const std::chrono::sys_seconds received = TimeOf(message_.Message().record.received);
    return std::min(received, FindArrivalTime(message_.Content()->Headers(), received));
}

// A provider that moves a POP3 mailbox may give all messages new ids, so that they are fetched again.
bool RuleMail::WasThereBefore() const {
    if (message_.IsRequested()) return false; // Its id is not new.
    const std::int64_t lastCheck = message_.Account().Get(AccountProperty::LastCompleteCheck);
    // If the clock was ahead at that check, its day is not known. One day may be due to another time zone.
    return lastCheck <= GetToday(*services_.conditions.clock) + 1 &&
           GetDay(ArrivalTime() + kLongestDelivery) < lastCheck;
}

// A server may present old mail as new, and stored mail may be filtered any number of times.
bool RuleMail::IsOldOrAnswered() const {
    const MessageRecord& record = message_.Message().record;
    const bool isRefiltered = cause_ == RunCause::Refiltering;
    // The user runs a manual rule on purpose.
    const bool mayBeOld = isRefiltered && rule_.isManual;
    return record.Is(MessageFlag::Replied) ||
           (!mayBeOld && ArrivalTime() + kOldestAnswered < services_.conditions.clock->NowSeconds()) ||
           (isRefiltered && (record.extendedFlags & ExtendedFlag::AnsweredByRule) != 0);
}

// Mail that arrives at two accounts is answered by both. But stored mail may have come from any account, and
// what comes back may have been filtered in a common folder.
SentByRules::Accounts RuleMail::FindOtherNotes() const {
    const MailStore* store = services_.templates.store;
    if (!store) return {};
    SentByRules::Accounts accounts;
    if (cause_ != RunCause::Arrival) accounts = store->Accounts().All();
    accounts.emplace_back(&store->Root());
    std::erase(accounts, Ref(&message_.Account()));
    return accounts;
}

Result<bool> RuleMail::ChooseRecipients(ActionType type, std::span<TRFCAddressList> recipients,
                                        const std::string& mailId) {
    const auto addressOf = [](const TRFCAddressItem& item) {
        return item.domain.empty() ? item.GetFullText() : item.GetAddress();
    };
    std::vector<std::string> addresses;
    for (const TRFCAddressList& list : recipients)
        for (const TRFCAddressItem& item : list) addresses.push_back(addressOf(item));

    using Kind = SentByRules::Kind;
    const auto senders = SendersOf(message_.Content()->message.Headers());
    const auto isSender = [&](const std::string& address) { return senders.contains(address); };
    const Kind kind = KindOfMail(type, std::ranges::any_of(addresses, isSender));
    const bool isAnswer = kind == Kind::Answer || kind == Kind::Confirmation;
    // Stored mail may be filtered any number of times, but the user runs a manual rule on purpose.
    const bool isRequested =
        cause_ == RunCause::Other || (cause_ == RunCause::Refiltering && rule_.isManual && !isAnswer);
    if (cause_ == RunCause::Arrival &&
        (WasThereBefore() ||
         IsRepeatedMail(message_.Account(), message_.Message().Get(MessageField::ServerId),
                        TimeOf(message_.Message().record.date)))) {
        Log(FormatText(NamedText::RuleMailRepeated, rule_.name));
        // Only mail that was still here is fetched again. So a rule that now deletes it is newer and has
        // never passed it on, unless it also copies what it deletes.
        if (!isAnswer || !std::ranges::all_of(addresses, isSender)) message_.KeepUnlessCopied();
        return false;
    }
    Result<const SentByRules::MailIds*> outgoing = nullptr;
    if (message_.IsRetry()) outgoing = context_.FindOutgoingMail();
    if (!outgoing) return outgoing.error();
    // A message without recipients is a draft. Only a run that is repeated must not make it again.
    const bool isDraft = addresses.empty();
    if (isDraft) addresses.emplace_back();
    std::set<std::string, LessAddress> returners;
    if (!isAnswer) returners = ReturnersOf(*message_.Content(), addresses);
    if (!isAnswer && !isDraft && MayHideLoop(message_.Content()->message))
        std::ranges::copy_if(addresses, std::inserter(returners, returners.end()), [&](const auto& address) {
            return HasAddress(message_.GetText(TextKind::Entire), address);
        });
    SentByRules& sent = message_.SentMail(*outgoing, FindOtherNotes());
    // A program that answers from a no-reply address gets its mail at another one.
    if (!isAnswer && !isDraft && IsFromNoReplyAddress(message_.Content()->message)) {
        const std::string answered = ExtractMessageID(message_.Content()->Headers().Value("In-Reply-To"));
        std::ranges::copy_if(addresses, std::inserter(returners, returners.end()),
                             [&](const auto& address) { return sent.WentTo(address, answered); });
    }
    const auto decisions = sent.Note(kind, addresses, isRequested || isDraft, mailId, returners);
    if (!decisions) return decisions.error();
    if (isDraft) return decisions->front() == SentByRules::Decision::Send;
    std::size_t next = 0, left = 0;
    for (TRFCAddressList& list : recipients) {
        TRFCAddressList kept;
        for (const TRFCAddressItem& item : list) {
            const SentByRules::Decision decision = (*decisions)[next++];
            if (decision == SentByRules::Decision::Send) {
                kept.Add(item);
                continue;
            }
            if (decision == SentByRules::Decision::SentBefore) {
                Log(FormatText(NamedText::RuleSentBefore, addressOf(item), rule_.name));
                continue;
            }
            const std::string refusal =
                FormatText(NamedText::RuleTooManyAnswers, addressOf(item), SentByRules::kMostAnswersADay);
            // A message that was not passed on must not be deleted. An answer may also go to others than the
            // sender.
            if (isAnswer && isSender(addressOf(item)))
                Log(refusal);
            else
                message_.Fail(refusal);
        }
        left += kept.size();
        list = std::move(kept);
    }
    return left > 0;
}

bool RuleMail::MayAnswer() const {
    if (!MayAnswerAutomatically(message_.Content()->message)) {
        Log(FormatText(NamedText::RuleNotAnswered, message_.Message().Get(MessageField::SenderAddress)));
        return false;
    }
    const bool mayBeRepeated = cause_ == RunCause::Arrival || cause_ == RunCause::Refiltering;
    if (mayBeRepeated && IsOldOrAnswered()) {
        Log(FormatText(NamedText::RuleOldNotAnswered, message_.Message().Get(MessageField::SenderAddress)));
        // Nobody has answered it, so a rule that answers and deletes all mail must not delete it. Later
        // rules may.
        const bool mayDelete =
            !rule_.isContinue || std::ranges::count(rule_.actions, Type::Delete, &TFilterAction::type) > 0;
        if (mayDelete && cause_ == RunCause::Arrival && !message_.Message().record.Is(MessageFlag::Replied) &&
            !WasThereBefore())
            message_.KeepUnlessCopied();
        return false;
    }
    return true;
}

std::shared_ptr<templates::TMsgAutoMaker> RuleMail::CreateMaker(
    ActionType type, const MailSettings& mail, std::shared_ptr<TMessageMakerSource> source) const {
    using namespace templates;
    const TemplateHelp& help = services_.templates;
    const bool keepsAttachments = !(mail.options & MailSettings::NoAttach);
    std::shared_ptr<TMsgAutoMaker> maker;
    if (type == Type::Reply) {
        maker = std::make_shared<TAutoReplyMaker>(help, source);
    } else if (type == Type::ConfirmRead) {
        const std::optional<ReadingRequest> request = FindReadingRequest(message_.Content()->message);
        if (!request || request->needsConsent) {
            Log(FormatText(
                request ? NamedText::RuleConfirmationNeedsConsent : NamedText::RuleConfirmationNotRequested,
                message_.Message().Get(MessageField::SenderAddress)));
            return nullptr;
        }
        auto confirming = std::make_shared<TAutoRCRMaker>(help, source);
        confirming->confirmation = {.actedAutomatically = true, .sentAutomatically = true};
        maker = confirming;
    } else if (type == Type::Forward) {
        auto forwarding = std::make_shared<TFwdMsgMaker>(help, source);
        forwarding->isRequestedByUser = false;
        maker = forwarding;
        maker->originalParts = {.attachMessage = (mail.options & MailSettings::Mime) != 0,
                                .attachHeader = (mail.options & MailSettings::WithHeaders) != 0,
                                .stripAttachments = !keepsAttachments,
                                .fileMasks = keepsAttachments ? "*" : ""};
    } else if (type == Type::Redirect) {
        auto redirecting = std::make_shared<TAutoRedirectMaker>(help, source);
        redirecting->isRequestedByUser = false;
        maker = redirecting;
        maker->originalParts.stripAttachments = !keepsAttachments;
    } else {
        maker = std::make_shared<TMsgAutoMaker>(help, source);
    }
    return maker;
}

Status RuleMail::Send(ActionType type, const MailSettings& mail, SendMode sendMode) {
    const bool isAnswer = type == Type::Reply || type == Type::ConfirmRead;
    if (isAnswer && !MayAnswer()) return {};
    const std::shared_ptr<TMessageMakerSource> source = message_.CreateMakerSource();
    if (!message_.IsDecrypted())
        if (const Status shown = message_.ShowChanges(*source); !shown) return shown;
    const std::shared_ptr<templates::TMsgAutoMaker> maker = CreateMaker(type, mail, source);
    if (!maker) return {};
    // The message may have been moved to a common folder or to another account.
    const Ref<TUser> account =
        message_.Account().IsRoot() ? context_.RuleAccount() : Ref(&message_.Account());
    if (account && !account->IsRoot()) maker->account = account;
    maker->templateText = mail.templateText;
    maker->recipientsEnteredByUser = true;
    using templates::StoreMode;
    maker->storeMode = sendMode == SendMode::ByAccount || type == Type::SendWireless ? StoreMode::AsAccount
                       : sendMode == SendMode::Now                                   ? StoreMode::SendNow
                                                                                     : StoreMode::Queue;
    if (type == Type::Redirect)
        maker->SetRequiredRecipients(mail.address, maker->storeMode);
    else if (!isAnswer)
        maker->to = mail.address;
    maker->keepsCancelled = !context_.repeatsCancelledRuns || message_.WasCommitted();
    std::optional<bool> isWanted; // set once the recipients are known
    maker->chooseRecipients = [&](std::span<TRFCAddressList> recipients,
                                  const std::string& mailId) -> Status {
        // The template may lack what the main thread did not answer.
        if (context_.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
        const Result<bool> hasRecipients = ChooseRecipients(type, recipients, mailId);
        if (!hasRecipients) return hasRecipients.error();
        isWanted = *hasRecipients;
        return *isWanted ? Status() : Error(ErrorKind::Refused, {});
    };
    const auto made = maker->Run(context_.stop);
    if (isWanted == false) return {};
    if (isWanted) {
        SentByRules& sent = message_.SentMail();
        if (const Status noted = made ? sent.OnStored() : sent.TakeBack(); !noted)
            message_.Fail(noted.error().text);
    }
    // The server that has the Outbox may be back later.
    const bool isServerAway =
        !made && (made.error().kind == ErrorKind::Closed || made.error().kind == ErrorKind::TimedOut);
    if (isServerAway && context_.repeatsCancelledRuns && !message_.WasCommitted())
        return Error(ErrorKind::Cancelled, {});
    if (made && isAnswer) message_.SetValues({.setExtendedFlags = ExtendedFlag::AnsweredByRule});
    return StatusOf(made);
}

}
