#include "message/content/Tnef.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

constexpr std::uint32_t kSignature = 0x223E9F78;
constexpr std::size_t kMaxText = 4096;

// Attributes: the low half is the number, the high half the type of the data.
enum Attribute : std::uint32_t {
    OemCodePage = 0x00069007,
    NewAttachment = 0x00069002,
    Title = 0x00018010,
    TransportName = 0x00069001,
    Created = 0x00038012,
    Modified = 0x00038013,
    Data = 0x0006800F,
    Properties = 0x00069005,
};

enum Property : std::uint32_t {
    DisplayName = 0x3001,
    CreationTime = 0x3007,
    ModificationTime = 0x3008,
    DataObject = 0x3701,
    ShortName = 0x3704,
    LongName = 0x3707,
    MimeType = 0x370E,
};

enum PropertyType : std::uint32_t { Object = 0x000D, String8 = 0x001E, String16 = 0x001F, Bytes = 0x0102 };

// Reads little-endian fields from a stream, inside of one attribute after the other. Reading past the end of
// the attribute or the stream fails for good.
class TnefInput {
public:
    explicit TnefInput(InputStream& input) : input_(input) {}

    void Begin(std::uint64_t size) {
        rest_ = size;
        sum_ = 0;
    }
    std::uint64_t Rest() const { return rest_; }
    std::uint64_t Position() const { return position_; }
    std::uint16_t Sum() const { return sum_; }
    bool Ok() const { return ok_; }
    void Fail() { ok_ = false; }
    bool AtEnd() { return at_ == filled_ && !Fill(); }

    std::uint64_t Number(std::size_t size) {
        std::uint64_t value = 0;
        std::size_t shift = 0;
        Take(size, [&](std::string_view bytes) {
            for (char c : bytes) value |= std::uint64_t{static_cast<unsigned char>(c)} << shift, shift += 8;
        });
        return value;
    }
    std::uint32_t U32() { return static_cast<std::uint32_t>(Number(4)); }

    // Of longer texts the beginning.
    std::string Text(std::uint64_t size) {
        std::string text;
        Take(size, [&](std::string_view bytes) {
            text += bytes.substr(0, kMaxText - std::min(kMaxText, text.size()));
        });
        return text;
    }
    void Skip(std::uint64_t size) {
        Take(size, [](std::string_view) {});
    }

private:
    template <class Taker>
    void Take(std::uint64_t size, Taker take) {
        if (size > rest_) Fail();
        while (ok_ && size > 0) {
            if (at_ == filled_ && !Fill()) return Fail();
            const std::size_t count = static_cast<std::size_t>(std::min<std::uint64_t>(size, filled_ - at_));
            const std::string_view bytes(buffer_.data() + at_, count);
            for (char c : bytes) sum_ = static_cast<std::uint16_t>(sum_ + static_cast<unsigned char>(c));
            take(bytes);
            at_ += count;
            position_ += count;
            size -= count;
            rest_ -= count;
        }
    }
    bool Fill() {
        const Result<std::size_t> read = input_.Read(buffer_.data(), buffer_.size());
        at_ = 0;
        filled_ = read ? *read : 0;
        return filled_ > 0;
    }

    InputStream& input_;
    std::array<char, 65536> buffer_;
    std::size_t at_ = 0, filled_ = 0;
    std::uint64_t rest_ = 0, position_ = 0;
    std::uint16_t sum_ = 0;
    bool ok_ = true;
};

std::optional<std::chrono::sys_seconds> TimeOfFileTime(std::uint64_t value) {
    constexpr std::int64_t kSecondsTo1970 = 11'644'473'600;
    if (value == 0) return std::nullopt;
    return std::chrono::sys_seconds(
        std::chrono::seconds(static_cast<std::int64_t>(value / 10'000'000) - kSecondsTo1970));
}

class TnefDecoder {
public:
    TnefDecoder(const BodyRef& whole, InputStream& stream) : whole_(SeekableBody(whole)), input_(stream) {}

    std::vector<Ref<TAttach>> Run(std::size_t maxFiles) {
        input_.Begin(6);
        if (input_.U32() != kSignature) return {};
        input_.Number(2);
        bool isIntact = input_.Ok();
        while (isIntact && !input_.AtEnd() && files_.size() < maxFiles) isIntact = ReadAttribute();
        // After damage, a file without data is not known to be empty.
        if (files_.size() < maxFiles && (isIntact || file_.data)) Finish();
        return std::move(files_);
    }

private:
    // What is known of one file so far.
    struct File {
        std::string name;
        bool hasWideName = false;
        std::string type;
        std::optional<std::chrono::sys_seconds> created, modified;
        BodyRef data;
        bool isEmbedded = false;
    };

    bool ReadAttribute() {
        input_.Begin(9);
        const std::uint64_t level = input_.Number(1);
        const std::uint32_t id = input_.U32();
        const std::uint32_t size = input_.U32();
        input_.Begin(size);
        if (level == 2 && id == NewAttachment) Finish();
        const File before = file_;
        if (level == 2)
            ReadFileAttribute(id);
        else if (id == OemCodePage)
            charset_ = FindCharsetByCodePage(input_.U32());
        input_.Skip(input_.Rest());
        const std::uint16_t sum = input_.Sum();
        input_.Begin(2);
        if (input_.Number(2) == sum && input_.Ok()) return true;
        file_ = before; // nothing of a damaged attribute counts
        return false;
    }

    void ReadFileAttribute(std::uint32_t id) {
        const std::uint64_t size = input_.Rest();
        switch (id) {
            case Title:
            case TransportName:
                TakeName(input_.Text(size), false);
                break;
            case Created:
                file_.created = ReadDate();
                break;
            case Modified:
                file_.modified = ReadDate();
                break;
            case Data:
                if (size > 0 && !hasData_) {
                    file_.data = BodyWithin(whole_, input_.Position(), size);
                    hasData_ = true;
                }
                break;
            case Properties:
                ReadProperties();
                break;
        }
    }

    std::optional<std::chrono::sys_seconds> ReadDate() {
        std::array<int, 6> field{}; // year, month, day, hour, minute, second
        for (int& value : field) value = static_cast<int>(input_.Number(2));
        const std::chrono::year_month_day date{std::chrono::year(field[0]),
                                               std::chrono::month(static_cast<unsigned>(field[1])),
                                               std::chrono::day(static_cast<unsigned>(field[2]))};
        if (!date.ok()) return std::nullopt;
        return std::chrono::sys_days(date) + std::chrono::hours(field[3]) + std::chrono::minutes(field[4]) +
               std::chrono::seconds(field[5]);
    }

    void ReadProperties() {
        for (std::uint32_t count = input_.U32(); count > 0 && input_.Ok() && input_.Rest() > 0; --count) {
            const std::uint32_t tag = input_.U32();
            const std::uint32_t type = tag & 0xEFFF;
            const bool isMultiple = (tag & 0x1000) != 0;
            std::uint32_t id = tag >> 16;
            if (id >= 0x8000) id = ReadName();
            switch (type) {
                case 0x0000:
                case Object:
                case String8:
                case String16:
                case Bytes:
                    for (std::uint32_t values = input_.U32(), i = 0; i < values && input_.Ok(); ++i)
                        ReadValue(i == 0 ? id : 0, type);
                    break;
                case 0x0001:
                    break;
                case 0x0002:
                case 0x0003:
                case 0x0004:
                case 0x000A:
                case 0x000B:
                    input_.Skip(std::uint64_t{isMultiple ? input_.U32() : 1} * 4);
                    break;
                case 0x0005:
                case 0x0006:
                case 0x0007:
                case 0x0014:
                case 0x0040:
                    if (isMultiple)
                        input_.Skip(std::uint64_t{input_.U32()} * 8);
                    else
                        TakeTime(id, input_.Number(8));
                    break;
                case 0x0048:
                    input_.Skip(std::uint64_t{isMultiple ? input_.U32() : 1} * 16);
                    break;
                default: // its length is unknown, and so is where the next one begins
                    return;
            }
        }
    }

    // Of a property that has a name and no number of its own.
    std::uint32_t ReadName() {
        input_.Skip(16);
        if (input_.U32() == 0) return input_.U32() & 0xFFFF;
        SkipPadded(input_.U32());
        return 0;
    }
    void SkipPadded(std::uint64_t size) { input_.Skip((size + 3) / 4 * 4); }

    void ReadValue(std::uint32_t id, std::uint32_t type) {
        const std::uint64_t size = input_.U32();
        const std::uint64_t padding = (size + 3) / 4 * 4 - size;
        const bool isWide = type == String16;
        switch (id) {
            case DisplayName:
            case ShortName:
            case LongName:
                TakeName(input_.Text(size), isWide);
                break;
            case MimeType:
                file_.type = ToLowerAscii(Trim(ToText(input_.Text(size), isWide)));
                break;
            case DataObject:
                if (type == Object)
                    file_.isEmbedded = true;
                else if (size > 0 && !hasData_ && size <= input_.Rest())
                    file_.data = BodyWithin(whole_, input_.Position(), size);
                input_.Skip(size);
                break;
            default:
                input_.Skip(size);
                break;
        }
        input_.Skip(std::min(padding, input_.Rest()));
    }

    void TakeTime(std::uint32_t id, std::uint64_t value) {
        if (id == CreationTime) file_.created = TimeOfFileTime(value);
        if (id == ModificationTime) file_.modified = TimeOfFileTime(value);
    }

    std::string ToText(std::string_view bytes, bool isWide) const {
        std::string text =
            isWide ? Utf8OfUtf16Bytes(bytes, false) : (charset_ ? *charset_ : DefaultCharset()).Decode(bytes);
        return text.substr(0, text.find('\0'));
    }

    // The longest name is the most complete, and a Unicode name is preferred.
    void TakeName(std::string_view bytes, bool isWide) {
        const std::string name(Trim(ToText(bytes, isWide)));
        if (name.empty() || (file_.hasWideName && !isWide)) return;
        if (isWide != file_.hasWideName || name.size() > file_.name.size()) file_.name = name;
        file_.hasWideName = isWide;
    }

    void Finish() {
        const File file = std::exchange(file_, {});
        hasData_ = false;
        if ((!file.data && file.name.empty()) || file.isEmbedded) return;
        Ref<TAttach> attachment = MakeRef<TAttach>(file.data ? file.data : BodyOfBytes({}), Origin::Received);
        attachment->fileName = file.name;
        attachment->created = file.created;
        attachment->modified = file.modified;
        attachment->contentType =
            file.type.find('/') == std::string::npos ? ContentTypeOfFileName(file.name) : file.type;
        files_.push_back(std::move(attachment));
    }

    const BodyRef whole_;
    TnefInput input_;
    const Charset* charset_ = nullptr;
    File file_;
    bool hasData_ = false; // as an attribute, which counts before one among the properties
    std::vector<Ref<TAttach>> files_;
};

}

std::vector<Ref<TAttach>> FilesInTnef(const BodyRef& tnef, std::size_t maxFiles) {
    if (!tnef || maxFiles == 0) return {};
    const Result<std::unique_ptr<InputStream>> input = tnef->Open();
    if (!input) return {};
    return std::make_unique<TnefDecoder>(tnef, **input)->Run(maxFiles);
}

bool IsTnef(const TAttach& part) {
    return part.contentType == "application/ms-tnef" || part.contentType == "application/vnd.ms-tnef" ||
           (part.contentType == kUnknownContentType && EqualNoCase(part.fileName, "winmail.dat"));
}

}
