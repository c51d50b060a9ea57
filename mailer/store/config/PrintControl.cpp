#include "store/config/PrintControl.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "store/config/TextNames.h"

namespace mailer {
namespace {

namespace P = PrintProperty;

constexpr std::string_view kPrintSection = "Print";
constexpr std::int32_t kAlignBits = 0x7F;
constexpr const Property<double>* kMargins[] = {&P::MarginTop, &P::MarginBottom, &P::MarginLeft,
                                                &P::MarginRight};
// The remaining keys, in the order of the file.
constexpr auto kKeys =
    PropertyTable(P::Template, P::DefFont, P::DefPre, P::DefSize, P::DefStyle, P::DefColor, P::QuoteFont,
                  P::QuoteSize, P::QuoteStyle, P::QuoteColor, P::LinkColor, P::Units, P::Numbers,
                  P::PgNumOnTop, P::PgNumUseTemplate, P::PgNumAlign, P::PgNumTemplate, P::PgNumFont,
                  P::PgNumSize, P::PgNumStyle, P::PgNumColor, P::ViewerProfile);

bool IsEscaped(const PropertyInfo& key) {
    return key.number == P::Template.number || key.number == P::PgNumTemplate.number;
}

// The file may have been written in a locale with a decimal comma.
std::optional<double> ParseMargin(std::string text) {
    std::ranges::replace(text, ',', '.');
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    const bool isNumber = error == std::errc() && end == text.data() + text.size() && std::isfinite(value);
    return isNumber ? std::optional(value) : std::nullopt;
}

std::string FormatMargin(double value) {
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), value).ptr};
}

}

TMsgPrintControl::TMsgPrintControl() { Set(P::PgNumTemplate, GetLng(Text::AgenumberOfOtalpages)); }

TMsgPrintControl TMsgPrintControl::OfFolder(const TDataContainer& folder) {
    TMsgPrintControl settings;
    settings.CopyRangeFrom(folder, kFirstProperty, kLastProperty, 0);
    return settings;
}

std::string TMsgPrintControl::GetTemplate() const {
    const std::string text = TextOfBytes(Get(HasProperty(P::Template.number) ? P::Template : P::OldTemplate));
    return Trim(text).empty() ? GetLng(Text::DefaultPrintTemplate) : text;
}

void TMsgPrintControl::SetTemplate(const std::string& text) {
    Set(P::Template, text);
    Set(P::OldTemplate, text);
}

void TMsgPrintControl::LoadFromFile(const TBigIniFile& file) {
    for (const Property<double>* margin : kMargins)
        if (const std::optional<double> value = ParseMargin(file.ReadString(kPrintSection, margin->name)))
            Set(*margin, *value);
    for (const PropertyInfo& key : kKeys) {
        if (!file.Has(kPrintSection, key.name)) continue;
        if (key.kind == PropertyKind::Boolean) {
            SetValue(key.number, file.ReadBool(kPrintSection, key.name));
        } else if (key.kind == PropertyKind::Integer) {
            SetValue(key.number,
                     static_cast<std::int32_t>(file.ReadInteger(kPrintSection, key.name, key.defaultNumber)));
        } else {
            const std::string text = file.ReadString(kPrintSection, key.name);
            SetValue(key.number, IsEscaped(key) ? TextOfBytes(UnescapeBytes(text)) : text);
        }
    }
}

Status TMsgPrintControl::SaveToFile(TBigIniFile& file) const {
    TMsgPrintControl written = *this;
    written.Set(P::Template, GetTemplate());
    written.Set(P::PgNumAlign, Get(P::PgNumAlign) & kAlignBits);
    for (const Property<double>* margin : kMargins)
        file.WriteString(kPrintSection, margin->name, FormatMargin(Get(*margin)));
    for (const PropertyInfo& key : kKeys) {
        const bool isSet = written.HasProperty(key.number);
        if (key.kind == PropertyKind::Boolean) {
            file.WriteBool(kPrintSection, key.name, written.GetBoolean(key.number));
        } else if (key.kind == PropertyKind::Integer) {
            file.WriteInteger(kPrintSection, key.name,
                              isSet ? written.GetInteger(key.number) : key.defaultNumber);
        } else {
            const std::string text = isSet ? written.GetText(key.number) : std::string(key.defaultText);
            file.WriteString(kPrintSection, key.name, IsEscaped(key) ? EscapeIniBytes(text) : text);
        }
    }
    return file.Store();
}

GlobalPrintSettings::GlobalPrintSettings(StoredFiles& files, const std::filesystem::path& dataFolder)
    : files_(files), path_(dataFolder / DataFiles::Print.Name(files.Enciphered())) {}

TMsgPrintControl GlobalPrintSettings::Get() {
    const std::scoped_lock lock(mutex_);
    if (!settings_) settings_.emplace().LoadFromFile(TBigIniFile(files_, path_));
    return *settings_;
}

Status GlobalPrintSettings::Set(const TMsgPrintControl& settings) {
    const std::scoped_lock lock(mutex_);
    settings_ = settings;
    TBigIniFile file(files_, path_);
    return settings.SaveToFile(file);
}

Status GlobalPrintSettings::Restore(std::string_view fileText) {
    const std::scoped_lock lock(mutex_);
    const Status replaced = files_.Replace(path_, fileText);
    if (replaced) settings_.reset();
    return replaced;
}

}
