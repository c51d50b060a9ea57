#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string_view>

#include "core/DataContainer.h"
#include "core/base/Result.h"

namespace mailer {

class StoredFiles;
class TBigIniFile;

// The names are the keys of the settings file. Margins are in inches, styles are FontStyle bits.
namespace PrintProperty {
inline constexpr std::int32_t kInches = 0, kMillimetres = 1;
inline constexpr std::int32_t kAlignCentre = 0, kAlignLeft = 3, kAlignRight = 4;
inline constexpr std::int32_t kCurrentProfile = -1;
inline constexpr std::string_view kDefaultFont = "Courier New";

inline constexpr Property<std::int32_t> Units{701, "Units", kMillimetres}; // in which margins are shown
inline constexpr Property<std::int32_t> DefColor{702, "DefColor"};
inline constexpr Property<std::string> DefFont{703, "DefFont", kDefaultFont};
inline constexpr Property<std::string> DefPre{704, "DefPre", kDefaultFont};
inline constexpr Property<std::int32_t> DefSize{705, "DefSize", 10};
inline constexpr Property<std::int32_t> DefStyle{706, "DefStyle"};
inline constexpr Property<std::int32_t> LinkColor{707, "LinkColor", 0xFF0000};
inline constexpr Property<double> MarginBottom{708, "MarginBottom", 1};
inline constexpr Property<double> MarginLeft{709, "MarginLeft", 1};
inline constexpr Property<double> MarginRight{710, "MarginRight", 1};
inline constexpr Property<double> MarginTop{711, "MarginTop", 1};
inline constexpr Property<std::int32_t> PgNumAlign{712, "PgNumAlign"};
inline constexpr Property<bool> Numbers{713, "Numbers"};
inline constexpr Property<std::int32_t> PgNumColor{714, "PgNumColor"};
inline constexpr Property<std::string> PgNumFont{715, "PgNumFont", kDefaultFont};
inline constexpr Property<bool> PgNumOnTop{716, "PgNumOnTop"};
inline constexpr Property<std::int32_t> PgNumSize{717, "PgNumSize", 8};
inline constexpr Property<std::int32_t> PgNumStyle{718, "PgNumStyle"};
inline constexpr Property<std::string> PgNumTemplate{719, "PgNumTemplate"};
inline constexpr Property<bool> PgNumUseTemplate{720, "PgNumUseTemplate"};
inline constexpr Property<std::int32_t> QuoteColor{721, "QuoteColor", 128};
inline constexpr Property<std::string> QuoteFont{722, "QuoteFont", kDefaultFont};
inline constexpr Property<std::int32_t> QuoteSize{723, "QuoteSize", 9};
inline constexpr Property<std::int32_t> QuoteStyle{724, "QuoteStyle", 1};
inline constexpr Property<std::string> OldTemplate{725, "OldTemplate"};
inline constexpr Property<std::string> Template{726, "Template"};
inline constexpr Property<std::int32_t> ViewerProfile{727, "ViewerProfile"};
}

// How messages are printed: the properties of PrintProperty.
class TMsgPrintControl : public TDataContainer {
public:
    static constexpr std::uint32_t kFirstProperty = 701, kLastProperty = 727;

    TMsgPrintControl();
    // Takes the print properties that a folder has. The others keep their defaults.
    static TMsgPrintControl OfFolder(const TDataContainer& folder);
    void CopyTo(TDataContainer& folder) const {
        folder.CopyRangeFrom(*this, kFirstProperty, kLastProperty, 0);
    }

    // A blank template stands for the default one.
    std::string GetTemplate() const;
    void SetTemplate(const std::string& text);

    // A missing key leaves its value alone.
    void LoadFromFile(const TBigIniFile& file);
    Status SaveToFile(TBigIniFile& file) const;
};

// The program-wide print settings, which are read on first use. Find them through Services::interfaces. Safe
// from any thread.
class GlobalPrintSettings {
public:
    GlobalPrintSettings(StoredFiles& files, const std::filesystem::path& dataFolder);

    TMsgPrintControl Get();
    // The settings apply even if they cannot be written.
    Status Set(const TMsgPrintControl& settings);
    // Replaces the file by one from a backup.
    Status Restore(std::string_view fileText);

private:
    StoredFiles& files_;
    const std::filesystem::path path_;
    std::mutex mutex_; // guards the settings and their file
    std::optional<TMsgPrintControl> settings_;
};

}
