#include "templates/ui/MacroMenus.h"

#include <QFileInfo>
#include <span>

#include "message/charsets/CharsetNames.h"
#include "store/config/Settings.h"
#include "templates/ui/PreviewTemplate.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"

namespace mailer::templates {
namespace {

// These are numbers of language texts, each a macro, U+0001 and a description. 0 is a separator.
constexpr int kText[] = {179, 180, 181, 182, 765, 766, 0,   201, 202, 203, 204, 205,
                         206, 207, 208, 209, 210, 211, 212, 0,   762, 763, 773, 774};
constexpr int kSender[] = {186, 187, 188, 189, 190, 191, 214, 215, 0, 195, 196, 197, 198, 199, 200, 217, 218};
constexpr int kRecipient[] = {183, 184, 185, 213, 0, 192, 193, 194, 216};
constexpr int kFields[] = {772, 264, 265, 266, 267, 327, 328, 329};
constexpr int kMiscellaneous[] = {730, 731, 732, 733, 734, 764, 735, 736, 737, 738, 739, 740, 741,
                                  742, 767, 768, 743, 744, 745, 0,   746, 747, 748, 749, 750, 751,
                                  770, 752, 753, 754, 755, 756, 757, 758, 759, 760, 761, 3046};

constexpr std::pair<NameId, std::span<const int>> kMenus[] = {{"TextMacros"_id, kText},
                                                              {"SenderMacros"_id, kSender},
                                                              {"RcptMacros"_id, kRecipient},
                                                              {"DefineMacros"_id, kFields},
                                                              {"MiscMacros"_id, kMiscellaneous}};

constexpr std::pair<NameId, const char*> kFileMacros[] = {
    {"attach"_id, "%ATTACH"}, {"include"_id, "%INCLUDE"}, {"put"_id, "%PUT"}, {"cookie"_id, "%COOKIE"}};

struct FileType {
    QString caption;
    const char* masks;
    std::string charset;
};

std::vector<FileType> GetTextFileTypes() {
    // The DOS code page that goes with each Windows code page.
    constexpr std::pair<std::uint32_t, int> kDosPages[] = {{1250, 852}, {1251, 866}, {1253, 869}, {1254, 857},
                                                           {1255, 862}, {1256, 864}, {1257, 775}};
    const std::uint32_t legacy = LegacyCodePage();
    const auto found = std::ranges::find(kDosPages, legacy, &std::pair<std::uint32_t, int>::first);
    const bool isKnown = found != std::end(kDosPages);
    const std::string windows = isKnown ? std::to_string(legacy) : "1252";
    const std::string dos = std::to_string(isKnown ? found->second : 850);
    constexpr const char* kTexts = "*.txt;*.text";
    return {{Lng(NamedText::TplTextFiles), kTexts, ""},
            {Lng(NamedText::TplTextFilesIn, "Windows-" + windows), kTexts, "windows-" + windows},
            {Lng(NamedText::TplTextFilesIn, "DOS-" + dos), kTexts, "ibm" + dos},
            {Lng(NamedText::TplTextFilesIn, "UTF-8"), "*.txt;*.text;*.utf8", "utf-8"},
            {Lng(NamedText::TplTextFilesUtf16), kTexts, "unicode"},
            {Lng(NamedText::TplAnyFileIn, "Windows-" + windows), "*.*", "windows-" + windows},
            {Lng(NamedText::TplAnyFileIn, "DOS-" + dos), "*.*", "ibm" + dos},
            {Lng(NamedText::TplAnyFileIn, "UTF-8"), "*.*", "utf-8"},
            {Lng(NamedText::TplAnyFileUtf16), "*.*", "unicode"},
            {Lng(NamedText::TplAllFiles), "*.*", ""}};
}

}

std::vector<DynamicItem> GetMacroItems(NameId query) {
    std::vector<DynamicItem> items;
    for (const auto& [id, numbers] : kMenus)
        for (const int number : id == query ? numbers : std::span<const int>()) {
            std::string caption = number ? GetLng(TextId(number)) : "";
            if (const std::size_t mark = caption.find('\1'); mark != caption.npos)
                caption.replace(mark, 1, " (").push_back(')');
            items.push_back({.value = number, .caption = std::move(caption), .isSeparator = number == 0});
        }
    return items;
}

QString GetMacroText(PropertyValue value) {
    constexpr PropertyValue kLastText = 3538;
    return value < 1 || value > kLastText ? QString()
                                          : Lng(TextId(static_cast<int>(value))).section(u'\1', 0, 0);
}

QString MakeFileMacros(const std::string& macro, const QStringList& files, const std::string& charset) {
    QStringList macros;
    for (const QString& file : files) {
        const std::string name = QuoteParameter(file.toStdString());
        macros += QString::fromStdString(
            charset.empty() ? macro + '=' + name : macro + '(' + name + ',' + QuoteParameter(charset) + ')');
    }
    return macros.join("%-\r\n");
}

QString AskForFileMacros(NameId kind, Settings& settings, QWidget* owner) {
    const auto macro = std::ranges::find(kFileMacros, kind, &std::pair<NameId, const char*>::first);
    if (macro == std::end(kFileMacros)) return {};
    const bool attaches = kind == "attach"_id;
    const std::vector<FileType> types = attaches ? std::vector<FileType>() : GetTextFileTypes();
    QStringList filters;
    for (const FileType& type : types) filters << type.caption << type.masks;

    TOpenDialog dialog;
    dialog.title = Lng(NamedText::TplChooseFile);
    dialog.allowMultiSelect = true;
    dialog.filter = filters.join(u'|');
    if (!attaches) dialog.defaultExtension = "txt";
    dialog.initialDir = QString::fromStdString(attaches ? settings.Get<"Last attach path">()
                                                        : settings.Get<"Last save-text path">());
    if (!dialog.Execute(owner)) return {};

    const std::string folder = QFileInfo(dialog.fileName).absolutePath().toStdString();
    attaches ? settings.Set<"Last attach path">(folder) : settings.Set<"Last save-text path">(folder);
    const auto chosen = static_cast<std::size_t>(dialog.filterIndex - 1);
    return MakeFileMacros(macro->second, dialog.files, chosen < types.size() ? types[chosen].charset : "");
}

}
