#include "message/maker/MessageMaker.h"

#include <algorithm>
#include <array>

#include "core/Texts.h"
#include "core/platform/File.h"
#include "message/maker/TextNames.h"
#include "message/rfc822/LocalFiles.h"
#include "store/folders/MailFolder.h"

namespace mailer {

using namespace std::literals;

namespace {

// Written by the maker or for this program alone.
constexpr std::array kOwnFields = {"MIME-Version"sv, "Date"sv,        "Message-ID"sv,
                                   "X-Mailer"sv,     "X-Jox-Delay"sv, "X-Jox-Delay-Event"sv};
constexpr std::array kAddressFields = {
    "From"sv,        "Reply-To"sv,         "Sender"sv,        "To"sv,       "Cc"sv, "Bcc"sv,
    "Return-Path"sv, "Mail-Followup-To"sv, "Mail-Reply-To"sv, "Errors-To"sv};
// TMsgHeaderMaker writes these.
constexpr std::array kUsualFields = {"From"sv,     "Reply-To"sv,  "Return-Path"sv, "Organization"sv,
                                     "To"sv,       "Cc"sv,        "Bcc"sv,         "Subject"sv,
                                     "Comments"sv, "References"sv};

template <std::size_t N>
bool Contains(const std::array<std::string_view, N>& names, std::string_view name) {
    return std::any_of(names.begin(), names.end(),
                       [&](std::string_view one) { return EqualNoCase(one, name); });
}

bool MaySet(std::string_view name) {
    return !name.empty() && !Contains(kOwnFields, name) && !StartsWithNoCase(name, "Content-") &&
           !IsLocalField(name) &&
           std::all_of(name.begin(), name.end(), [](char c) { return c > ' ' && c < 127 && c != ':'; });
}

std::string Either(const TUser& account, const Property<std::string>& first,
                   const Property<std::string>& second) {
    const std::string text = account.Get(first);
    return text.empty() ? account.Get(second) : text;
}

}

using namespace AccountProperty;

std::string SenderOf(const TUser& account) {
    return FullAddress(Either(account, FromName, ReplyName), Either(account, FromAddress, ReplyAddress));
}

std::string ReplyAddressOf(const TUser& account) {
    return FullAddress(Either(account, ReplyName, FromName), Either(account, ReplyAddress, FromAddress));
}

TMessageMaker::TMessageMaker(Ref<TUser> account, const MakerHelp& help)
    : account_(std::move(account)), help_(help) {
    const std::string from = SenderOf(*account_);
    const std::string replyTo = ReplyAddressOf(*account_);
    SetHeader("From", from);
    if (replyTo != from) SetHeader("Reply-To", replyTo);
    SetHeader("Organization", account_->Get(Organization));
}

void TMessageMaker::SetHeader(std::string_view name, std::string_view text) {
    name = Trim(name);
    if (MaySet(name))
        fields_.insert_or_assign(std::string(name),
                                 Field{std::string(Trim(text)), Contains(kAddressFields, name)});
}

void TMessageMaker::SetAddressHeader(std::string_view name, std::string_view addresses) {
    name = Trim(name);
    if (MaySet(name)) fields_.insert_or_assign(std::string(name), Field{std::string(Trim(addresses)), true});
}

std::string TMessageMaker::GetHeader(std::string_view name) const {
    const auto field = fields_.find(Trim(name));
    return field == fields_.end() ? "" : field->second.text;
}

std::vector<std::string> TMessageMaker::HeaderNames() const {
    std::vector<std::string> names;
    for (const auto& [name, field] : fields_) names.push_back(name);
    return names;
}

PartStyle TMessageMaker::Style() const {
    PartStyle style = PartStyle::Of(*account_);
    if (charset_) style.charset = charset_;
    return style;
}

Status TMessageMaker::Write(OutputStream& output) {
    if (!isFilled_)
        if (Status status = FillIn(); !status) return status;
    isFilled_ = true;
    if (!options.sign && !options.encrypt) return WritePlain(output);

    MessageProtector* protector = FindProtector();
    if (!protector) return Error(ErrorKind::Refused, GetLng(NamedText::CannotProtectMessage));
    Result<std::unique_ptr<platform::File>> opened = platform::File::Temporary();
    Result<std::unique_ptr<platform::File>> target = platform::File::Temporary();
    if (!opened) return opened.error();
    if (!target) return target.error();
    const std::shared_ptr<platform::File> plain = std::move(*opened), ready = std::move(*target);
    FileOutput toPlain(*plain), toReady(*ready);
    Status status = WritePlain(toPlain);
    if (status) status = toPlain.Finish();
    if (status) status = protector->Protect(plain, *account_, options.sign, options.encrypt, toReady);
    if (status) status = toReady.Finish();
    if (!status) return status;
    FileInput input(ready);
    const Result<std::uint64_t> copied = CopyStream(input, output);
    return copied ? Status() : Status(copied.error());
}

Result<std::shared_ptr<ByteFile>> TMessageMaker::MakeFile() {
    Result<std::unique_ptr<platform::File>> file = platform::File::Temporary();
    if (!file) return file.error();
    FileOutput output(**file);
    Status status = Write(output);
    if (status) status = output.Finish();
    if (!status) return status.error();
    return std::shared_ptr<ByteFile>(std::move(*file));
}

MessageProtector* TMessageMaker::FindProtector() const {
    if (options.useSmime && help_.smime) return help_.smime;
    return options.useOpenPgp ? help_.openPgp : nullptr;
}

Status TMessageMaker::WritePlain(OutputStream& output) {
    Status status = parts_.Prepare(Style());
    if (status) status = output.Write(MakeHeader() + "\r\n");
    return status ? parts_.WriteBody(output) : status;
}

std::string TMessageMaker::MakeHeader() {
    const auto text = [&](std::string_view name) -> std::string_view {
        const auto field = fields_.find(name);
        return field == fields_.end() ? std::string_view() : field->second.text;
    };
    TMsgHeaderMaker header(*account_, help_.clock, charset_);
    header.AddOriginator({.from = text("From"),
                          .replyTo = text("Reply-To"),
                          .returnPath = text("Return-Path"),
                          .organization = text("Organization"),
                          .priority = options.priority,
                          .nameProgram = help_.settings && help_.settings->Get<"UseXMailerNew">()});
    messageId_ = header.AddMessageID();
    header.AddRecipients({.to = text("To"),
                          .cc = text("Cc"),
                          .bcc = text("Bcc"),
                          .subject = text("Subject"),
                          .comments = text("Comments"),
                          .references = text("References")});
    std::string_view asker = text("Return-Path");
    for (std::string_view name : {"Reply-To"sv, "From"sv})
        if (asker.empty()) asker = text(name);
    header.AddConfirmationRequests(asker, options.askReceipt, options.askReadingConfirmation);
    if (options.automatic != MakerOptions::Automatic::No)
        header.AddText("Auto-Submitted", options.automatic == MakerOptions::Automatic::Replied
                                             ? "auto-replied"
                                             : "auto-generated");
    if (!options.postponedUntil.empty()) {
        header.AddText("X-Jox-Delay", options.postponedUntil);
        const std::int32_t event =
            help_.schedule ? help_.schedule->Add(*account_, messageId_, options.postponedUntil,
                                                 FormatText(Text::PostponedSendingOfMessage, text("Subject")))
                           : 0;
        if (event) header.AddText("X-Jox-Delay-Event", std::to_string(event));
    }
    for (const auto& [name, field] : fields_) {
        if (Contains(kUsualFields, name)) continue;
        // What the message answers is known from its references.
        if (EqualNoCase(name, "In-Reply-To") && !text("References").empty()) continue;
        if (field.isAddresses)
            header.AddAddresses(name, field.text);
        else
            header.AddText(name, field.text);
    }
    return header.Take() + "MIME-Version: 1.0\r\n" + parts_.GetHeaders();
}

}
