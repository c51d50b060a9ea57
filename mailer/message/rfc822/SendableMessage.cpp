#include "message/rfc822/SendableMessage.h"

#include <unordered_set>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/NameTable.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/TextNames.h"

namespace mailer {

namespace {

enum class Field { Other, To, Cc, Bcc, Date, Private, MimeVersion, TransferEncoding };

constexpr auto kFields = MakeNameTable<Field>({
    {"To", Field::To},
    {"Cc", Field::Cc},
    {"Bcc", Field::Bcc},
    {"Date", Field::Date},
    {"X-Jox-Delay", Field::Private},
    {"X-Jox-Delay-Event", Field::Private},
    {"X-Jox-Referred-Message", Field::Private},
    {"X-Jox-Further-Messages", Field::Private},
    {"X-Content-File", Field::Private},
    {"X-JOX-FILES", Field::Private},
    {"X-JOX-MESSAGES", Field::Private},
    {"X-JOX-FILES-SUBST", Field::Private},
    {"MIME-Version", Field::MimeVersion},
    {"Content-Transfer-Encoding", Field::TransferEncoding},
});

constexpr std::size_t kMaxAddressFile = 16 * 1024 * 1024;

struct NamedFile {
    std::string storedName;
    std::filesystem::path path;
};

std::string_view FileNamePart(std::string_view storedName) {
    return storedName.substr(storedName.find_last_of("/\\") + 1); // npos + 1 is 0
}

// Files added to such a message would be neither signed nor encrypted.
bool IsProtectedType(std::string_view type) {
    return type == "multipart/signed" || type == "multipart/encrypted" || type == "application/pkcs7-mime" ||
           type == "application/x-pkcs7-mime";
}

class SendableWriter {
public:
    SendableWriter(const TRFCMessage& message, const SendingHelp& help, OutputStream& output,
                   const SendableOptions& options)
        : message_(message),
          root_(message.Root()),
          help_(help),
          output_(output),
          options_(options),
          resentFields_(options.isOurs || options.isOutgoing ? CountResentFields(root_.Headers()) : 0),
          trustsFiles_(options.isOurs && resentFields_ == 0),
          charset_(CharsetOf(root_.Charset())),
          isSigned_(root_.IsSigned()),
          replacesBody_(!root_.Headers().Raw("X-Content-File").empty() || NeedsBase64(root_)) {}

    Result<Envelope> Run() {
        for (const auto step :
             {&SendableWriter::FindFiles, &SendableWriter::WriteHeader, &SendableWriter::WriteBody})
            if (Status status = (this->*step)(); !status) return status.error();
        envelope_.sender = Sender();
        return std::move(envelope_);
    }

private:
    // A redirected message goes to the people in the block that was put in front of its header, and that ends
    // with its id. The fields of earlier redirections may follow at once.
    static std::size_t CountResentFields(const HeaderFields& fields) {
        std::size_t count = 0;
        while (count < fields.Count() && StartsWithNoCase(fields.Name(count), "Resent-"))
            if (EqualNoCase(fields.Name(count++), "Resent-Message-ID")) break;
        return count;
    }

    // ---- what the message names

    Status FindFiles() {
        const HeaderFields fields = root_.Headers();
        for (std::string_view field : {"X-JOX-FILES", "X-JOX-MESSAGES"})
            for (std::size_t i = 0; i < fields.Count(); ++i) {
                if (!EqualNoCase(fields.Name(i), field)) continue;
                const std::string value = DecodeHeaderText(fields.RawValue(i));
                for (const std::string& name : SplitFileNames(value, help_, trustsFiles_))
                    if (Status status = AddFile(name); !status) return status;
            }
        if (!files_.empty() && IsProtectedType(root_.MediaType()))
            return Error(ErrorKind::Invalid, GetLng(NamedText::ProtectedMessageNamesFiles));
        substitutes_.Parse(DecodeHeaderText(fields.Raw("X-JOX-FILES-SUBST")));
        wraps_ = !files_.empty() && !(root_.IsMultipart() && root_.MediaType() == "multipart/mixed");
        if (!files_.empty()) boundary_ = wraps_ ? MakeMimeBoundary() : root_.ContentType()["boundary"];
        return {};
    }

    Status AddFile(const std::string& storedName) {
        // "?Q " and the like in front chose an encoding; that is now found out from the file.
        std::string name = storedName.size() > 3 && storedName[0] == '?' ? storedName.substr(3) : storedName;
        if (const auto path = help_.Find(name, trustsFiles_))
            files_.push_back({std::move(name), *path});
        else if (!options_.skipMissingFiles)
            return Error(ErrorKind::NotFound, FormatText(NamedText::AttachedFileMissing, name));
        return {};
    }

    std::string Sender() const {
        const HeaderFields fields = root_.Headers();
        for (std::string_view name : {"Resent-Sender", "Resent-From"})
            for (std::size_t i = 0; i < resentFields_; ++i)
                if (EqualNoCase(fields.Name(i), name)) return ExtractAddress(fields.RawValue(i));
        // A report must not be answered by another one.
        if (options_.isOurs && root_.MediaType() == "multipart/report") return {};
        const auto firstOf = [&](AddressField field) {
            for (const TRFCAddressItem& item : fields.Addresses(field))
                if (!item.localPart.empty()) return item.GetAddress();
            return std::string();
        };
        std::string sender = firstOf(AddressField::Sender);
        if (sender.empty()) sender = ExtractAddress(fields.Raw("Return-Path"));
        if (sender.empty()) sender = firstOf(AddressField::From);
        return sender.empty() ? firstOf(AddressField::ReplyTo) : sender;
    }

    // ---- header

    Status WriteHeader() {
        const HeaderFields fields = root_.Headers();
        const bool isLate = options_.isLate && resentFields_ == 0;
        const bool waited =
            (fields.Has("X-Jox-Delay") || fields.Has("X-Jox-Delay-Event") || isLate) && !MayNameItsTime();
        HeaderWriter writer(charset_, options_.headerEncoding);
        std::string header;
        bool written[3] = {};
        const auto writeRecipients = [&](std::size_t index, std::string_view name, AddressField field,
                                         bool& done, bool visible) {
            if (std::exchange(done, true)) return Status();
            const Result<TRFCAddressList> list = Expand(fields.Addresses(field));
            if (!list) return Status(list.error());
            if (!visible) return Status();
            writer.Addresses(name, *list);
            // A group without members, such as "undisclosed-recipients:;", has no entries.
            const bool isEmptyGroup = fields.Addresses(field).empty() && !fields.RawValue(index).empty();
            header += isEmptyGroup ? Unchanged(fields, index) : writer.Take();
            return Status();
        };
        for (std::size_t i = 0; i < resentFields_; ++i) {
            const std::string_view name = fields.Name(i);
            const bool isBlind = EqualNoCase(name, "Resent-Bcc");
            if (!isBlind && !EqualNoCase(name, "Resent-To") && !EqualNoCase(name, "Resent-Cc")) {
                header += Unchanged(fields, i);
                continue;
            }
            const Result<TRFCAddressList> list = Expand(TRFCAddressList(UnfoldHeader(fields.RawValue(i))));
            if (!list) return list.error();
            if (!isBlind || options_.writeBcc) writer.Addresses(name, *list);
            header += writer.Take();
        }
        for (std::size_t i = resentFields_; i < fields.Count(); ++i) {
            Status status;
            Field field = kFields.FindOr(fields.Name(i), Field::Other);
            if (resentFields_ > 0 && (field == Field::To || field == Field::Cc)) field = Field::Other;
            if (resentFields_ > 0 && field == Field::Bcc) field = Field::Private;
            switch (field) {
                case Field::To:
                    status = writeRecipients(i, "To", AddressField::To, written[0], true);
                    break;
                case Field::Cc:
                    status = writeRecipients(i, "CC", AddressField::Cc, written[1], true);
                    break;
                case Field::Bcc:
                    status = writeRecipients(i, "BCC", AddressField::Bcc, written[2], options_.writeBcc);
                    break;
                case Field::Date:
                    header += waited && options_.now ? "Date: " + FormatRFCDate(*options_.now) + "\r\n"
                                                     : Unchanged(fields, i);
                    break;
                case Field::Private:
                    break;
                case Field::MimeVersion:
                    if (!wraps_) header += Unchanged(fields, i);
                    break;
                case Field::TransferEncoding:
                    if (replacesBody_) break; // It depends on the new body.
                    [[fallthrough]];
                case Field::Other:
                    (wraps_ && StartsWithNoCase(fields.Name(i), "Content-") ? innerHeader_ : header) +=
                        Unchanged(fields, i);
                    break;
            }
            if (!status) return status;
        }
        if (wraps_)
            header +=
                "MIME-Version: 1.0\r\nContent-Type: multipart/mixed;\r\n boundary=\"" + boundary_ + "\"\r\n";
        return output_.Write(header);
    }

    // A signature contains its time, and an encrypted text may contain a signature. Some programs call it
    // invalid if the message has another date.
    bool MayNameItsTime() const {
        constexpr std::string_view kArmour = "-----BEGIN PGP ";
        char start[kArmour.size()];
        const TRFCMessagePart first = root_.GetPart(0);
        const auto size = (first ? first : root_).Body()->Read(start, kArmour.size());
        return isSigned_ || IsProtectedType(root_.MediaType()) ||
               (size && std::string_view(start, *size) == kArmour);
    }

    static std::string Unchanged(const HeaderFields& fields, std::size_t index) {
        return CopyHeaderField(fields.RawField(index));
    }

    // The list with everything put in for LIST and FILE; each address goes into the envelope.
    Result<TRFCAddressList> Expand(const TRFCAddressList& list) {
        TRFCAddressList expanded;
        for (const TRFCAddressItem& item : list) {
            if (!options_.isOurs || !IsLocalRecipient(item)) {
                expanded.Add(item);
                continue;
            }
            const std::string name = item.GetDisplayName(&charset_);
            std::vector<std::string> entries;
            if (EqualNoCase(item.localPart, "LIST")) {
                entries = help_.EntriesOfList(name);
            } else {
                const Result<std::vector<std::string>> lines = ReadAddressFile(name);
                if (!lines) return lines.error();
                entries = *lines;
            }
            const std::size_t known = expanded.size();
            for (const std::string& entry : entries)
                for (const TRFCAddressItem& found : TRFCAddressList(entry))
                    if (!IsLocalRecipient(found) && !found.localPart.empty()) expanded.Add(found);
            // Sending to the other recipients alone would look like success.
            if (expanded.size() == known && EqualNoCase(item.localPart, "LIST"))
                return Error(ErrorKind::NotFound, FormatText(NamedText::RecipientListEmpty, name));
        }
        for (const TRFCAddressItem& item : expanded)
            if (!item.localPart.empty() && known_.insert(AddressKey(item.GetAddress())).second) {
                envelope_.recipients.push_back(item.GetAddress());
                envelope_.names[item.GetAddress()] = item.GetDisplayName(&charset_);
            }
        return expanded;
    }

    Result<std::vector<std::string>> ReadAddressFile(const std::string& name) const {
        const auto path = help_.Find(name, options_.isOurs);
        if (!path) return Error(ErrorKind::NotFound, FormatText(NamedText::AddressFileMissing, name));
        const auto file = platform::File::Open(*path, platform::OpenMode::Read);
        if (!file) return file.error();
        const Result<std::string> text = (*file)->ReadWhole(kMaxAddressFile);
        if (!text) return text.error();
        std::vector<std::string> entries;
        for (std::string_view line : SplitLines(*text)) entries.emplace_back(line);
        return entries;
    }

    // ---- body

    Status WriteBody() {
        Status status = output_.Write(wraps_ ? "\r\n--" + boundary_ + "\r\n" + innerHeader_ : "");
        if (status && !replacesBody_) status = output_.Write("\r\n");
        // If the files are added to an existing multipart, they follow its last part.
        TRFCMessagePart last;
        for (TRFCMessagePart part = root_.GetPart(0); part; part = part.NextPart()) last = part;
        const std::uint64_t end = files_.empty() || wraps_ ? message_.Size() : last.Offset() + last.Size();
        std::uint64_t copied = root_.BodyOffset();
        for (std::size_t i = 0; status && i < message_.GetPartCount(); ++i) {
            const TRFCMessagePart part = message_.GetPart(i);
            const std::string name = DecodeHeaderText(part.Headers().Raw("X-Content-File"));
            const bool isFile = !name.empty() && !IsInsideMessage(part);
            if (!isFile && !NeedsBase64(part)) continue;
            if (part.BodyOffset() < copied) continue; // It is inside a part that was replaced.
            if (i > 0) status = CopyRange(copied, part.Offset());
            if (status)
                status =
                    isFile ? EmbedFile(part, name)
                           : WriteEncoded(*part.Body(), HeaderOfReplaced(part), TransferEncoding::Base64, {});
            copied = part.BodyOffset() + part.BodySize();
        }
        if (status) status = CopyRange(copied, end);
        for (const NamedFile& file : files_)
            if (status) status = AttachFile(file);
        if (status && !files_.empty()) status = output_.Write("\r\n--" + boundary_ + "--\r\n");
        return status;
    }

    // Normalising the line ends of a binary body would corrupt it.
    bool NeedsBase64(const TRFCMessagePart& part) const {
        return !isSigned_ && part.Encoding() == TransferEncoding::Binary && part.GetPartCount() == 0;
    }

    static bool IsInsideMessage(TRFCMessagePart part) {
        while ((part = part.Parent()))
            if (part.IsMessage()) return true;
        return false;
    }

    Status CopyRange(std::uint64_t from, std::uint64_t to) {
        if (to <= from) return {};
        const Result<std::uint64_t> copied = CopyStream(*message_.Raw(from, to - from), output_);
        return copied ? Status() : Status(copied.error());
    }

    // Returns the fields that a part keeps when its body is replaced. Those of the root are already written.
    static std::string HeaderOfReplaced(const TRFCMessagePart& part) {
        const bool isRoot = part.Index() == 0;
        const HeaderFields fields = part.Headers();
        std::string header;
        for (std::size_t i = 0; !isRoot && i < fields.Count(); ++i)
            if (const Field field = kFields.FindOr(fields.Name(i), Field::Other);
                field != Field::Private && field != Field::TransferEncoding)
                header += Unchanged(fields, i);
        return header;
    }

    // Writes a part whose body is stored in a file.
    Status EmbedFile(const TRFCMessagePart& part, const std::string& storedName) {
        const std::string header = HeaderOfReplaced(part);
        const auto path = help_.Find(storedName, trustsFiles_);
        if (!path) {
            if (!options_.skipMissingFiles)
                return Error(ErrorKind::NotFound, FormatText(NamedText::AttachedFileMissing, storedName));
            return output_.Write(header + "\r\n");
        }
        return WriteFile(*path, header, part.MediaType(), part.FileName());
    }

    Status AttachFile(const NamedFile& file) {
        std::string name = substitutes_.Lookup(file.storedName);
        if (name.empty()) name = FileNamePart(file.storedName);
        std::string type = help_.ContentTypeOf(file.path);
        if (type.empty()) type = "application/octet-stream";
        HeaderWriter header;
        header.Content("Content-Type", type, {{{"name", name}}});
        header.Content("Content-Disposition", "attachment", {{{"filename", name}}});
        if (Status status = output_.Write("\r\n--" + boundary_ + "\r\n"); !status) return status;
        return WriteFile(file.path, header.Take(), type, name);
    }

    Status WriteFile(const std::filesystem::path& path, std::string header, std::string_view type,
                     const std::string& name) {
        Result<std::unique_ptr<platform::File>> opened = platform::File::Open(path, platform::OpenMode::Read);
        if (!opened) return opened.error();
        const std::shared_ptr<const ByteFile> file = std::move(*opened);
        FileInput first(file);
        const Result<BodyScan> scan = ScanBody(first);
        if (!scan) return scan.error();
        // Servers may change the line ends of files that look like text. Without a name it is a message text.
        TransferEncoding encoding =
            name.empty() ? scan->Suggested(options_.allowEightBit) : TransferEncoding::Base64;
        const bool isEncoded =
            encoding == TransferEncoding::Base64 || encoding == TransferEncoding::QuotedPrintable;
        if (type == "message/rfc822") // An attached message must not be encoded.
            encoding = scan->Detected() == TransferEncoding::SevenBit ? TransferEncoding::SevenBit
                                                                      : TransferEncoding::EightBit;
        else if (isEncoded && options_.uuencodeFiles)
            encoding = TransferEncoding::Uuencode;
        FileInput second(file);
        return WriteEncoded(second, std::move(header), encoding, name.empty() ? "file" : name);
    }

    Status WriteEncoded(InputStream& body, std::string header, TransferEncoding encoding,
                        const std::string& name) {
        header += "Content-Transfer-Encoding: " + std::string(NameOf(encoding)) + "\r\n\r\n";
        if (Status status = output_.Write(header); !status) return status;
        const std::unique_ptr<OutputStream> encoder =
            MakeTransferEncoder(encoding, output_, {.finalLineEnd = false, .fileName = name});
        const Result<std::uint64_t> copied = CopyStream(body, *encoder);
        return copied ? encoder->Finish() : Status(copied.error());
    }

    const TRFCMessage& message_;
    const TRFCMessagePart root_;
    const SendingHelp& help_;
    LineEndWriter output_;
    const SendableOptions& options_;

    Envelope envelope_;
    std::unordered_set<std::string> known_; // addresses in the envelope
    std::vector<NamedFile> files_;
    TSubstList substitutes_;
    const std::size_t resentFields_;
    const bool trustsFiles_; // a redirected message may have been written by another program
    const Charset& charset_;
    const bool isSigned_;
    const bool replacesBody_; // The root's body comes from a file or is encoded.
    bool wraps_ = false;      // the message becomes the first part of a new multipart
    std::string boundary_, innerHeader_;
};

}

Result<Envelope> MakeSendableMessage(const TRFCMessage& message, const SendingHelp& help,
                                     OutputStream& output, const SendableOptions& options) {
    return SendableWriter(message, help, output, options).Run();
}

}
