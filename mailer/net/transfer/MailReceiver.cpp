#include "net/transfer/MailReceiver.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "message/rfc822/MessageFile.h"
#include "net/TextNames.h"
#include "net/transfer/DeletionDigest.h"
#include "net/transfer/LargeMessage.h"
#include "net/transfer/MessageFile.h"
#include "net/transfer/ReusedIds.h"
#include "net/transfer/TextNames.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"

namespace mailer {

using net::TPopMsgRecord;

namespace {

// The sender and the subject are looked for in this many bytes.
constexpr std::size_t kHeadSize = 8192;

// Fails unless three times `needed` bytes are free in the folder.
Status CheckFreeSpace(const std::filesystem::path& folder, std::uint64_t needed) {
    std::error_code failure;
    const auto space = std::filesystem::space(folder, failure);
    if (failure == std::errc::function_not_supported || failure == std::errc::not_supported) return {};
    if (failure) return Error(FormatText(NamedText::LogFreeSpaceUnknown, failure.message()));
    if (space.available / 3 < needed) return Error(ErrorKind::NoSpace, GetLng(NamedText::LogLowDiskSpace));
    return {};
}

std::string DescribeInDetail(const HeaderFields& fields, const std::string& sender, std::uint64_t size) {
    std::vector<std::string> recipients;
    for (const AddressField field : {AddressField::To, AddressField::Cc})
        for (const TRFCAddressItem& item : fields.Addresses(field)) recipients.push_back(item.GetAddress());
    const std::string type = ToLowerAscii(fields.Value("Content-Type"));
    const bool encrypted =
        type.starts_with("multipart/encrypted") || type.find("pkcs7-mime") != std::string::npos;
    const auto date = fields.Date();
    return FormatText(
        NamedText::LogReceivedMessage, sender, Join(recipients, ", "),
        GetLng(encrypted ? Text::Yes : Text::No), size,
        date ? FormatLocalTime(date->time, DateStyle::Short, DateStyle::Short) : std::string("?"),
        fields.Subject());
}

}

MailReceiver::MailReceiver(Job job, Facts facts, net::TPopSession& session)
    : job_(std::move(job)),
      facts_(std::move(facts)),
      today_(GetToday(job_.clock)),
      home_(job_.account->GetHomeDir()),
      forgotten_(job_.inbox, facts_.list, facts_.searchedFolders),
      storer_(job_.actions, job_.account, job_.inbox,
              {[this](const MessageStorer::Arrived& arrived) { OnStored(arrived); },
               [this](const Error& error) {
                   job_.events.OnLogLine(LogLevel::Error,
                                         FormatText(NamedText::LogCouldNotStore, error.text));
               },
               [&session] { session.Wake(); }},
              job_.stop) {}

Result<OutputStream*> MailReceiver::Begin(const Request& request) {
    ++begun_;
    isShown_ = job_.progress.BeginMessage(request.size, request.size);
    if (isShown_) job_.events.OnStatus(FormatText(Text::ReceivingMessageOf, begun_, facts_.count));
    const std::uint64_t needed = request.lines ? std::min(request.size, facts_.sizeLimit) : request.size;
    if (needed > kMaxMessageInMemory) {
        std::error_code ignored; // An empty path fails in CheckFreeSpace.
        if (auto free = CheckFreeSpace(std::filesystem::temp_directory_path(ignored), needed); !free)
            return free.error();
    }
    auto file = MakeMessageFile(needed);
    if (!file) return Error(file.error().kind, GetLng(NamedText::LogNoOutputFile), file.error().text);
    file_ = std::move(*file);
    output_.emplace(*file_);
    limit_ = LargestPlausibleSize(request.size);
    head_.clear();
    author_.reset();
    return static_cast<OutputStream*>(this);
}

Status MailReceiver::Write(std::string_view bytes) {
    // An endless reply must not fill the memory or the disk.
    if (output_->Position() + bytes.size() > limit_)
        return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
    head_ += bytes.substr(0, kHeadSize - head_.size());
    if (!author_ && head_.size() == kHeadSize) ReadHead();
    job_.progress.Advance(bytes.size());
    return output_->Write(bytes);
}

void MailReceiver::ReadHead() {
    header_.Read(head_);
    const HeaderFields fields = header_.Fields();
    const TRFCAddressItem author = fields.Author();
    const std::string name = author.GetDisplayName(), address = author.GetAddress();
    author_ = name.empty() || name == address ? address : name + " <" + address + ">";
    subject_ = fields.Subject();
    latestArrival = std::max(latestArrival, FindArrivalTime(fields, job_.clock.NowSeconds()));
    if (isShown_ && !author_->empty() && job_.account->IsUnlocked())
        job_.events.OnStatus(FormatText(Text::ReceivingMessageFromSubject, *author_, subject_));
}

Status MailReceiver::Complete(const Request& request) {
    if (auto written = output_->Finish(); !written) return written;
    if (!author_) ReadHead();
    if (!author_->empty() || !subject_.empty())
        job_.events.LogLine(LogLevel::Information,
                            FormatText(NamedText::LogDownloaded, *author_, output_->Position(), subject_));
    if (auto free = CheckFreeSpace(home_, output_->Position()); !free) return free;
    const TPopMsgRecord& record = RecordOf(request.number);
    if (request.lines || record.Has(TPopMsgRecord::Delete) || facts_.unconfirmed.contains(record.uidl)) {
        const auto beginning = ReadBeginning();
        if (!beginning) return beginning.error();
        digests_[record.uidl] =
            request.lines ? DigestLargeMessage(*beginning) : DigestFetchedMessage(*beginning);
    }
    MessageStorer::Arrived arrived;
    arrived.number = request.number;
    arrived.uidl = record.uidl;
    arrived.isChosen = record.Has(TPopMsgRecord::InHistory);
    arrived.deleteThere = request.lines ? job_.account->Get(AccountProperty::DeleteLargeMessages)
                                        : record.Has(TPopMsgRecord::Delete);
    if (auto done = RecogniseMail(record, arrived); !done) return done;
    // Without a day in its line, a message that has not been received whole stays on the server until it is.
    arrived.historyLine = request.lines ? net::RetrievalHistory::LineOf({.uidl = record.uidl})
                                        : MakeHistoryLine(record, arrived.present != 0);
    auto note = MakeHeaderNote(record);
    if (!note) return note.error();
    arrived.headerNote = std::move(*note);
    arrived.message.raw = std::move(file_);
    arrived.message.serverId = record.uidl;
    arrived.message.received = job_.clock.NowSeconds();
    if (request.lines) {
        const auto beginning =
            arrived.message.raw->ReadExactly(0, static_cast<std::size_t>(output_->Position()));
        if (!beginning) return beginning.error();
        const LargeMessage large{request.number, record.uidl, arrived.deleteThere, *beginning};
        arrived.message.serverId += kNoticeSuffix;
        arrived.message.raw =
            std::make_shared<MemoryFile>(large.MakeNotice(*job_.account, arrived.message.received));
    }
    storer_.Add(std::move(arrived));
    job_.progress.EndMessage();
    lastHandled = request.number;
    return {};
}

Result<std::string> MailReceiver::ReadBeginning() const {
    return file_->ReadExactly(0, std::min<std::uint64_t>(output_->Position(), kMaxDigestedHeader));
}

Status MailReceiver::RecogniseMail(const TPopMsgRecord& record, MessageStorer::Arrived& arrived) {
    const auto unconfirmed = CompareWithDeletion(record.uidl);
    if (!unconfirmed) return unconfirmed.error();
    const bool isLinked = !record.uidl.empty() && facts_.urlUidl == record.uidl;
    FetchedMessage fetched{.isWantedAgain = arrived.isChosen || isLinked,
                           .unconfirmed = *unconfirmed,
                           .hasReusedId = !facts_.userChose && !IsLongId(record.uidl) &&
                                          job_.account->Get(AccountProperty::HasReusedIds)};
    // Another account may have got the same text for itself.
    const bool mayBeElsewhere =
        fetched.unconfirmed != FetchedMessage::Deletion::None ||
        job_.account->Get(AccountProperty::ExpectsRepeatedMail) ||
        (!facts_.receivedHeaders.empty() &&
         facts_.receivedHeaders.contains(net::DigestHeader(ReadBeginning().ValueOr({}))));
    arrived.outcome.isRequested = fetched.isWantedAgain;
    Recognition recognised;
    ForgottenMessages::Found found;
    do { // If a deleted copy does not count, there may be another one.
        using enum FetchedMessage::Copy;
        found = forgotten_.Take(record.uidl, *file_, mayBeElsewhere);
        fetched.copy = !found.folder ? None : found.isDeleted ? Deleted : Kept;
        recognised = Recognise(fetched);
    } while (found.isDeleted && recognised.kind == Recognition::Kind::New);
    arrived.present = found.number;
    arrived.presentIn = std::move(found.folder);
    arrived.isDeleted = recognised.kind == Recognition::Kind::Deleted;
    // Every check fetches a message without an id, so one that is here is no news.
    const bool isOld = record.uidl.empty() && arrived.present != 0;
    arrived.wasStored = recognised.repeatsDeletion || arrived.isDeleted || isOld;
    arrived.deleteThere |= recognised.repeatsDeletion && !facts_.userChose;
    return {};
}

Result<FetchedMessage::Deletion> MailReceiver::CompareWithDeletion(const std::string& uidl) const {
    using enum FetchedMessage::Deletion;
    const auto old = facts_.unconfirmed.find(uidl);
    if (old == facts_.unconfirmed.end()) return None;
    const auto beginning = ReadBeginning();
    if (!beginning) return beginning.error();
    if (old->second.empty()) return Unknown;
    // Without the time of a delivery, a new message may have the same header, and the id may be made of it.
    const bool isHeaderUnique = IsLongId(uidl) && header_.Fields().Has("Received");
    return IsDigestOf(old->second, digests_.at(uidl), *beginning, isHeaderUnique) ? OfThis : OfAnother;
}

std::string MailReceiver::MakeHistoryLine(const TPopMsgRecord& record, bool isHere) const {
    auto entry = record.HistoryEntry(today_);
    if (const auto again = facts_.wantedAgain.find(record.uidl); again != facts_.wantedAgain.end()) {
        entry.copies = std::max(1, again->second.copies - isHere);
        entry.isUndeleted = again->second.isUndeleted;
    }
    return net::RetrievalHistory::LineOf(entry);
}

Result<std::string> MailReceiver::MakeHeaderNote(const TPopMsgRecord& record) const {
    if (record.uidl.empty() || IsLongId(record.uidl)) return std::string();
    const auto beginning = ReadBeginning();
    if (!beginning) return beginning.error();
    std::string digest = net::DigestHeader(*beginning);
    // A header that differs between TOP and RETR cannot identify the message.
    if (const std::string shown = DigestShownHeader(record); !shown.empty() && shown != digest)
        digest.clear();
    return LineOf(HeaderNote{digest, record.uidl});
}

void MailReceiver::Refused(const Request& request, const std::string& reply) {
    ++begun_;
    job_.progress.BeginMessage(request.size, 0);
    const std::string text = FormatText(Text::ServerReportsErrorTheResponse, reply);
    job_.events.LogLine(LogLevel::Error, text);
    if (!refusal) refusal = Error(ErrorKind::Refused, text);
}

std::vector<int> MailReceiver::TakeDeletions() {
    std::vector<int> numbers = storer_.TakeDeletions();
    numbers.insert(numbers.end(), unfetched_.begin(), unfetched_.end());
    unfetched_.clear();
    return numbers;
}

void MailReceiver::Deleted(int number) {
    const TPopMsgRecord& record = RecordOf(number);
    deleted.insert(record.uidl);
    if (!IsLongId(record.uidl) && record.Has(TPopMsgRecord::HeaderPresent) && !record.isHeaderRefused)
        digests_.try_emplace(record.uidl, DigestUnfetchedMessage(record.header));
}

std::vector<std::string> MailReceiver::DescribeDeletions() const {
    std::vector<std::string> lines;
    for (const std::string& uidl : deleted) {
        const auto digest = digests_.find(uidl);
        // An old message whose id is unique stays known, so that it is not fetched again.
        if (digest == digests_.end() && IsLongId(uidl)) continue;
        if (!uidl.empty())
            lines.push_back(
                net::RetrievalHistory::UnconfirmedLine(uidl, digest == digests_.end() ? "" : digest->second));
    }
    return lines;
}

void MailReceiver::OnStored(const MessageStorer::Arrived& arrived) {
    if (const auto old = facts_.unconfirmed.find(arrived.uidl); old != facts_.unconfirmed.end())
        settled.insert(net::RetrievalHistory::UnconfirmedLine(old->first, old->second));
    if (arrived.wasStored) return;
    if (RecordOf(arrived.number).Has(TPopMsgRecord::OpenAfterStoring))
        toOpen.emplace_back(arrived.uidl, arrived.outcome);
    if (arrived.isKnown) return;
    if (const ArrivedMessage& outcome = arrived.outcome; outcome.folder && !outcome.deleted)
        ++newMail[outcome.movedTo ? outcome.movedTo : outcome.folder];
    const std::uint64_t size = arrived.message.raw->Size().ValueOr(0);
    storedHead_.resize(kHeadSize);
    const auto got = arrived.message.raw->ReadAt(0, storedHead_.data(), storedHead_.size());
    storedHeader_.Read(std::string_view(storedHead_).substr(0, got ? *got : 0));
    const HeaderFields fields = storedHeader_.Fields();
    const std::string sender = fields.Author().GetAddress();
    job_.logReceived(job_.account->Get(AccountProperty::VerboseLog)
                         ? DescribeInDetail(fields, sender, size)
                         : FormatText(NamedText::LogReceived, sender, size) + arrived.outcome.report);
}

}
