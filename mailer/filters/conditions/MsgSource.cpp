#include "filters/conditions/MsgSource.h"

#include <algorithm>
#include <utility>

#include "core/FileNames.h"
#include "core/MailAddress.h"
#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "message/rfc822/AddressList.h"
#include "store/config/Tags.h"

namespace mailer::filters {

std::string SourceContext::GetColourGroupCaption(std::int32_t key) const {
    const auto caption = findColourGroup ? findColourGroup(key) : std::nullopt;
    return caption ? *caption : GetLng(Text::GenericGroup);
}

const std::string& SearchableText::Folded() const {
    if (!folded_) folded_ = FoldForSearch(text_);
    return *folded_;
}

const std::string& SearchableText::FoldedForFinding() const {
    if (!foldedForFinding_) foldedForFinding_ = FoldForFinding(text_);
    return *foldedForFinding_;
}

const std::string& SearchableText::WithLineFeeds() const {
    if (!withLineFeeds_) withLineFeeds_ = ReplaceAll(text_, "\r\n", "\n");
    return *withLineFeeds_;
}

const SearchableText& TMsgSource::GetSearchable(TextKind kind) {
    std::optional<SearchableText>& text = texts_[static_cast<std::size_t>(kind)];
    if (!text) text.emplace(LoadText(kind));
    return *text;
}

static void AddAddressValues(const std::string& whole, std::vector<SearchableText>& values) {
    values.emplace_back(whole);
    const std::vector<std::string_view> lines = SplitLines(whole);
    const auto isList = [](std::string_view line) {
        return line.find(',') != line.npos && TRFCAddressList(line).size() > 1;
    };
    if (lines.empty() || std::ranges::any_of(lines, isList)) return;
    NameAndAddress first = ExtractAddrInfo(lines.front());
    if (first.name != whole || first.address != whole) {
        values.emplace_back(std::move(first.address));
        values.emplace_back(std::move(first.name));
    }
}

std::span<const SearchableText> TMsgSource::GetAddressValues(TextKind kind) {
    std::vector<SearchableText>& values = addressValues_[kind == TextKind::Recipients];
    if (!values.empty()) return values;
    const std::string& whole = GetText(kind);
    AddAddressValues(whole, values);
    // A condition may name a domain in either of its forms.
    if (const std::string readable = WithReadableDomains(whole); readable != whole)
        AddAddressValues(readable, values);
    return values;
}

std::span<const SearchableText> TMsgSource::GetPeople(TextKind kind) {
    std::vector<SearchableText>& people = people_[kind == TextKind::Recipients];
    if (!people.empty()) return people;
    std::string text = GetText(kind);
    // Of the senders, only the first line names who has written the message.
    if (kind == TextKind::Senders) text.resize(std::min(text.find('\r'), text.size()));
    if (const std::string readable = WithReadableDomains(text); readable != text) text += "\r\n" + readable;
    for (const std::string_view line : SplitLines(text))
        for (const std::string& person : SplitAddressList(line)) {
            NameAndAddress found = ExtractAddrInfo(person);
            if (found.address.empty()) continue; // A group without members, such as undisclosed recipients.
            people.emplace_back(std::move(found.address));
            people.emplace_back(std::move(found.name));
        }
    return people;
}

std::span<const SearchableText> TMsgSource::GetHeaderValues(std::string_view name) {
    if (const auto known = headerValues_.find(name); known != headerValues_.end()) return known->second;
    std::vector<SearchableText> values;
    for (std::string& value : LoadHeaderValues(name)) values.emplace_back(std::move(value));
    return headerValues_.emplace(name, std::move(values)).first->second;
}

void TMsgSource::ResetFieldCache() {
    for (auto& text : texts_) text.reset();
    for (auto& values : addressValues_) values.clear();
    for (auto& people : people_) people.clear();
    headerValues_.clear();
}

std::string TMsgSource::JoinHeaderValues(std::initializer_list<std::string_view> names) {
    std::string joined;
    for (const std::string_view name : names)
        for (const std::string& value : LoadHeaderValues(name))
            if (const std::string_view text = Trim(value); !text.empty())
                joined.append(joined.empty() ? "" : "\r\n").append(text);
    return joined;
}

std::string TMsgSource::LoadText(TextKind kind) {
    switch (kind) {
        case TextKind::Senders:
            return JoinHeaderValues({"From", "Reply-To", "Return-Path", "Sender", "X-Sender", "Resent-From"});
        case TextKind::Recipients:
            return JoinHeaderValues({"To", "Cc", "Bcc", "Apparently-To"});
        case TextKind::Subject:
            return JoinHeaderValues({"Subject"});
        case TextKind::Comments:
            return JoinHeaderValues({"Comments"});
        default:
            return {};
    }
}

std::optional<bool> TMsgSource::InAddressBook(AddressChoice choice, std::string_view groups,
                                              std::string_view book, std::string& name) {
    using enum AddressChoice;
    std::vector<std::string> addresses;
    if (choice != Sender) addresses = GetRecipientAddresses();
    if ((choice == FirstRecipient || choice == SenderAndFirst) && addresses.size() > 1) addresses.resize(1);
    // A message without a sender is not from a known contact, so its empty address is looked up too.
    if (choice != FirstRecipient && choice != AllRecipients)
        addresses.insert(addresses.begin(), GetSenderAddress());
    for (const std::string& address : addresses) {
        if (address.empty() || !context_.findContact) return false;
        Result<std::optional<std::string>> found = context_.findContact(address, groups, book);
        if (!found) {
            SetUnanswered(found.error());
            return found.error().kind == ErrorKind::NotFound ? std::optional(false) : std::nullopt;
        }
        if (!*found) return false;
        name = std::move(**found);
    }
    return true;
}

std::optional<Error> TMsgSource::TakeUnanswered(bool matched) {
    std::optional<Error> why = std::exchange(unanswered_, std::nullopt);
    if (why && why->kind == ErrorKind::NotFound && !matched) why.reset();
    return why;
}

bool TMsgSource::MatchAttachmentName(std::string_view masks) {
    const std::string folded = FoldForSearch(masks);
    return std::ranges::any_of(SplitLines(GetSearchable(TextKind::AttachmentNames).Folded()),
                               [&](std::string_view name) { return MatchFileMasks(Trim(name), folded); });
}

bool TMsgSource::TestTags(std::span<const std::string> foldedTags, bool all) {
    if (foldedTags.empty()) return true;
    const std::vector<std::string> own = SplitTagNames(GetSearchable(TextKind::Tags).Folded());
    const auto has = [&](const std::string& tag) { return std::ranges::find(own, tag) != own.end(); };
    return all ? std::ranges::all_of(foldedTags, has) : std::ranges::any_of(foldedTags, has);
}

std::int64_t TMsgSource::GetAgeDays() {
    return std::chrono::duration_cast<std::chrono::days>(context_.clock->NowSeconds() - GetDate()).count();
}

void TMsgSource::SetParam(std::string_view name, std::string_view value) {
    params_.insert_or_assign(std::string(name), std::string(value));
}

std::string_view TMsgSource::GetParam(std::string_view name) const {
    const auto found = params_.find(name);
    return found == params_.end() ? std::string_view() : found->second;
}

void TMsgSource::SetResult(std::size_t n, std::string_view text) {
    SetParam("Result" + std::to_string(n), text);
}

}
