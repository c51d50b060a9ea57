#include "message/maker/MessageMaker.h"

#include <algorithm>
#include <array>

#include "core/MailAddress.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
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
    "From"sv,        "Reply-To"sv,         "Sender"sv,        "To"sv,        "Cc"sv,           "Bcc"sv,
    "Return-Path"sv, "Mail-Followup-To"sv, "Mail-Reply-To"sv, "Errors-To"sv, "Apparently-To"sv};
// These have a fixed place before the MIME fields. All others follow the MIME fields in alphabetical order.
constexpr std::array kFixedFields = {"Return-Path"sv,  "From"sv,       "Sender"sv,  "Reply-To"sv,
                                     "Organization"sv, "To"sv,         "Cc"sv,      "Bcc"sv,
                                     "In-Reply-To"sv,  "References"sv, "Subject"sv, "Comments"sv,
                                     "Keywords"sv,     "X-Priority"sv};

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

std::string Capitalized(std::string_view name) {
    std::string spelling = ToLowerAscii(name);
    spelling[0] = ToUpperAscii(spelling[0]);
    return spelling;
}

std::string Either(const TUser& account, const Property<std::string>& first,
                   const Property<std::string>& second) {
    const std::string text = account.Get(first);
    return text.empty() ? account.Get(second) : text;
}

}

using namespace AccountProperty;

thread_local int NoReadabilityQuestions::count = 0;
thread_local PassphraseWatch* PassphraseWatch::newest = nullptr;

Status MessageProtector::EncryptForSender(std::shared_ptr<const ByteFile>, const TUser&, OutputStream&,
                                          std::stop_token) {
    return Error(ErrorKind::Refused, GetLng(NamedText::CannotProtectMessage));
}

MessageProtector* ChooseProtector(const MakerHelp& help, const TUser& account, bool useSmime,
                                  bool useOpenPgp) {
    MessageProtector* const openPgp = useOpenPgp ? help.openPgp : nullptr;
    return useSmime && help.smime && (!openPgp || help.smime->HasOwnKey(account)) ? help.smime : openPgp;
}

std::string SenderOf(const TUser& account) {
    return FullAddress(Either(account, FromName, ReplyName), Either(account, FromAddress, ReplyAddress));
}

std::string ReplyAddressOf(const TUser& account) {
    return FullAddress(Either(account, ReplyName, FromName), Either(account, ReplyAddress, FromAddress));
}

TMessageMaker::TMessageMaker(Ref<TUser> account, const MakerHelp& help, std::stop_token stop)
    : account_(std::move(account)), help_(help), stop_(std::move(stop)) {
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
    style.alwaysNamesCharset = options.isFromEditor && account_->Get(AccountProperty::DoNotForceAscii);
    style.encodesFromLines = options.isFromEditor;
    // A server that re-encodes a text would break its signature.
    if (options.sign && style.text == TransferEncoding::EightBit)
        style.text = TransferEncoding::QuotedPrintable;
    return style;
}

Status TMessageMaker::Write(OutputStream& output) {
    if (!isFilled_)
        if (Status status = FillIn(); !status) return status;
    isFilled_ = true;
    if (!options.sign && !options.encrypt) return WritePlain(output);

    MessageProtector* protector = ChooseProtector(help_, *account_, options.useSmime, options.useOpenPgp);
    if (!protector) return Error(ErrorKind::Refused, GetLng(NamedText::CannotProtectMessage));
    const auto plain = crypto::WriteTemporaryFile([&](OutputStream& file) { return WritePlain(file); });
    if (!plain) return plain.error();
    const auto ready = crypto::WriteTemporaryFile([&](OutputStream& file) {
        return protector->Protect(*plain, *account_, options.sign, options.encrypt, file, stop_);
    });
    if (!ready) return ready.error();
    FileInput input(*ready);
    const Result<std::uint64_t> copied = CopyStream(input, output);
    return copied ? Status() : Status(copied.error());
}

Result<std::shared_ptr<ByteFile>> TMessageMaker::MakeFile() {
    return crypto::WriteTemporaryFile([&](OutputStream& output) { return Write(output); });
}

Status TMessageMaker::WritePlain(OutputStream& output) {
    Status status = parts_.Prepare(Style());
    if (status) status = output.Write(MakeHeader() + "\r\n");
    return status ? parts_.WriteBody(output) : status;
}

std::string TMessageMaker::MakeHeader() {
    // Unencoded 8-bit text will be read in the charset that the body names.
    const mailer::Charset* charset = charset_;
    if (Style().labelsAscii) charset = parts_.GetCharset() ? parts_.GetCharset() : &Utf8Charset();
    TMsgHeaderMaker header(*account_, help_.clock, charset);
    for (const std::string& text : entered_) header.AllowLocalRecipients(text);
    WriteFixedFields(header);
    const std::string start = header.Take() + "MIME-Version: 1.0\r\n" + parts_.GetHeaders();
    for (const auto& [name, field] : CollectOtherFields()) {
        if (field.isAddresses)
            header.AddAddresses(name, field.text);
        else
            header.AddText(name, field.text);
    }
    return start + header.Take();
}

void TMessageMaker::WriteFixedFields(TMsgHeaderMaker& header) {
    const auto addAddresses = [&](std::string_view name) { header.AddAddresses(name, GetHeader(name)); };
    const auto addText = [&](std::string_view name) { header.AddText(name, GetHeader(name)); };
    header.AddRaw("Return-path", WithAsciiDomain(ExtractAddress(GetHeader("Return-path"))));
    header.AddRaw("Date", FormatRFCDate(help_.clock.NowSeconds()));
    for (const char* name : {"From", "Sender", "Reply-to"}) addAddresses(name);
    addText("Organization");
    for (const char* name : {"To", "CC", "BCC"}) addAddresses(name);
    if (help_.settings && help_.settings->Get<"UseXMailerNew">()) header.AddMailer();
    messageId_ = header.AddMessageID(options.messageId);
    const std::string references = GetHeader("References"), answered = ExtractMessageID(references);
    header.AddRaw("In-reply-to", answered.empty() ? GetHeader("In-reply-to") : answered);
    header.AddRaw("References", references);
    for (const char* name : {"Subject", "Comments", "Keywords"}) addText(name);
    // A priority that was set as text holds unless the option says more than "normal". That is never written:
    // spam filters count this field against a message.
    if (options.priority.value_or(TMsgHeaderMaker::Priority::Normal) != TMsgHeaderMaker::Priority::Normal)
        header.AddPriority(*options.priority);
    else
        addText("X-Priority");
}

// Returns the fields under the names with which they are written. Schedules a postponed message.
std::map<std::string, TMessageMaker::Field, LessNoCase> TMessageMaker::CollectOtherFields() const {
    std::map<std::string, Field, LessNoCase> fields;
    const auto set = [&](const std::string& name, std::string text, bool isAddresses = false) {
        fields.erase(name);
        fields.emplace(name, Field{std::move(text), isAddresses});
    };
    for (const auto& [name, field] : fields_) {
        if (field.text.empty() || Contains(kFixedFields, name)) continue;
        const std::optional<HeaderItem> item =
            help_.findHeaderItem ? help_.findHeaderItem(name, stop_) : std::nullopt;
        set(item && EqualNoCase(item->name, name) ? item->name : Capitalized(name), field.text,
            field.isAddresses || (item && item->isAddressList));
    }

    std::string asker;
    const std::string returnPath = options.isFromEditor ? "" : GetHeader("Return-Path");
    for (const std::string& text :
         {returnPath, GetHeader("Reply-To"), GetHeader("From"), SenderOf(*account_)})
        if (asker.empty()) asker = ExtractAddress(text);
    if (options.askReadingConfirmation) {
        set("X-Confirm-reading-to", asker, true);
        set("Disposition-notification-to", asker, true);
    }
    if (options.askReceipt) set("Return-receipt-to", asker, true);
    if (options.automatic != MakerOptions::Automatic::No)
        set("Auto-Submitted",
            options.automatic == MakerOptions::Automatic::Replied ? "auto-replied" : "auto-generated");
    if (!options.postponedUntil.empty()) {
        set("X-Jox-Delay", options.postponedUntil);
        const std::string caption = FormatText(Text::PostponedSendingOfMessage, GetHeader("Subject"));
        const std::int32_t event =
            help_.schedule ? help_.schedule->Add(*account_, messageId_, options.postponedUntil, caption) : 0;
        if (event) set("X-Jox-Delay-Event", std::to_string(event));
    }
    return fields;
}

}
