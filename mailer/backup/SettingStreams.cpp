#include "backup/SettingStreams.h"

#include <algorithm>

#include "backup/archive/BlockStream.h"
#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "store/config/Settings.h"

namespace mailer::backup {
namespace {

constexpr std::uint32_t kHotKeyCommands[] = {1000, 1001, 1002, 1003, 1005, 1006, 1007, 1008, 1009, 1010};
constexpr std::uint32_t kEndOfSettings = 0x7FFFFFFF, kFirstOldTag = 3, kLastOldTag = 11;

enum class Form { Byte, Number, Text, FourBytes, CountedByte };
struct SettingTag {
    std::uint32_t tag;
    Form form;
    std::uint32_t setting;
    TDataContainer::Value (*get)(const Settings&);
};
template <SettingName name>
constexpr SettingTag TagOf(std::uint32_t tag, Form form) {
    return {tag, form, kSetting<name>.number,
            [](const Settings& settings) { return TDataContainer::Value(settings.Get<name>()); }};
}
constexpr SettingTag kTags[] = {TagOf<"Editor/Autospell">(0, Form::Byte),
                                TagOf<"Editor/SpellCheckComplete">(1, Form::Byte),
                                TagOf<"Editor/Languages">(29, Form::Text),
                                TagOf<"Editor/SmartWrapQuotes">(12, Form::Byte),
                                TagOf<"Editor/ReplyHtml">(10, Form::Byte),
                                TagOf<"Editor/Options">(13, Form::FourBytes),
                                TagOf<"Editor/Left margin">(14, Form::Number),
                                TagOf<"Editor/Autosave">(15, Form::Number),
                                TagOf<"Editor/Quote Position">(16, Form::Number),
                                TagOf<"Editor/Font">(17, Form::Text),
                                TagOf<"Editor/Font Size">(18, Form::Number),
                                TagOf<"Editor/Font Charset">(19, Form::Number),
                                TagOf<"Editor/Format">(20, Form::Number),
                                TagOf<"Editor/ShiftF2">(21, Form::Number),
                                TagOf<"Editor/F2">(22, Form::Number),
                                TagOf<"Editor/CtrlEnter">(23, Form::Number),
                                TagOf<"Editor/HTMLReplayBoxWidth">(24, Form::Number),
                                TagOf<"Editor/HTMLReplayBoxColor">(25, Form::Number),
                                TagOf<"Editor/Empty Subject Warning">(26, Form::CountedByte),
                                TagOf<"Editor/HTMLTool">(27, Form::CountedByte),
                                TagOf<"Editor/SaveHtmlWithDefFont">(28, Form::CountedByte)};

// Numbers are groups of seven bits, the most significant first. All but the last have the high bit set.
void PutNumber(std::string& bytes, std::uint32_t number) {
    for (int shift = 28; shift > 0; shift -= 7)
        if (number >> shift) bytes += char(0x80 | number >> shift);
    bytes += char(number & 0x7F);
}

std::uint32_t TakeNumber(ByteReader& in) {
    std::uint32_t number = 0;
    for (int count = 0; count < 5; ++count) {
        const std::uint8_t byte = in.U8();
        number = number << 7 | (byte & 0x7F);
        if (byte < 0x80) return number;
    }
    in.Fail();
    return 0;
}

void PutCounted(std::string& bytes, std::string_view text) {
    PutNumber(bytes, static_cast<std::uint32_t>(text.size()));
    bytes += text;
}

TDataContainer::Value TakeValue(ByteReader& in, Form form) {
    if (form == Form::Byte) return in.U8() != 0;
    if (form == Form::Number) return static_cast<std::int32_t>(TakeNumber(in));
    const std::string bytes(in.Bytes(TakeNumber(in)));
    if (form == Form::Text) return TextOfBytes(bytes);
    if (bytes.size() != (form == Form::FourBytes ? 4 : 1)) in.Fail();
    if (form == Form::FourBytes) return Binary{bytes};
    return bytes[0] != 0;
}

}

std::string WriteHotKeys(const Settings& settings) {
    std::string bytes;
    PutNumber(bytes, std::size(kHotKeyCommands));
    for (const std::uint32_t command : kHotKeyCommands) {
        PutNumber(bytes, command);
        PutNumber(bytes, std::max(0, settings.Get<"Hotkeys/%d">(int(command))));
    }
    return bytes;
}

Status ReadHotKeys(std::string_view bytes, Settings& settings) {
    ByteReader in(bytes);
    TDataContainer values;
    for (std::uint32_t count = TakeNumber(in); count > 0 && in.Ok(); --count) {
        const std::uint32_t command = TakeNumber(in);
        const std::int32_t key = TakeNumber(in) & 0xFFFF;
        if (std::ranges::count(kHotKeyCommands, command))
            values.SetValue(kSetting<"Hotkeys/%d">.number + command, key ? key : -1);
    }
    if (!in.Ok()) return ArchiveDamaged();
    settings.Apply(values);
    return {};
}

std::string WriteEditorSettings(const Settings& settings) {
    TDataContainer values;
    std::string bytes;
    for (const auto& [tag, form, setting, get] : kTags) {
        values.SetValue(setting, get(settings));
        PutNumber(bytes, tag);
        switch (form) {
            case Form::Byte:
                bytes += char(values.GetBoolean(setting));
                break;
            case Form::Number:
                PutNumber(bytes, static_cast<std::uint32_t>(values.GetInteger(setting)));
                break;
            case Form::Text:
                PutCounted(bytes, values.GetText(setting));
                break;
            case Form::FourBytes:
                PutCounted(bytes, values.GetBinary(setting).append(4, '\0').substr(0, 4));
                break;
            case Form::CountedByte:
                PutCounted(bytes, std::string(1, char(values.GetBoolean(setting))));
        }
    }
    PutNumber(bytes, kEndOfSettings);
    PutNumber(bytes, 1);
    return bytes;
}

Status ReadEditorSettings(std::string_view bytes, Settings& settings) {
    ByteReader in(bytes);
    TDataContainer values;
    for (std::uint32_t tag; (tag = TakeNumber(in)) != kEndOfSettings && in.Ok();) {
        if (const auto row = std::ranges::find(kTags, tag, &SettingTag::tag); row != std::end(kTags))
            values.SetValue(row->setting, TakeValue(in, row->form));
        else
            tag >= kFirstOldTag&& tag <= kLastOldTag ? in.Skip(1) : in.Fail();
    }
    if (!in.Ok()) return ArchiveDamaged();
    // Archives of earlier versions say 0 although the user has never switched automatic saving off.
    if (const auto autosave = kSetting<"Editor/Autosave">.number; values.GetInteger(autosave) == 0)
        values.Remove(autosave);
    settings.Apply(values);
    return {};
}

}
