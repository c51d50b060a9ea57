#pragma once

#include "organizer/actions/HandledFiles.h"
#include "organizer/actions/MessageActions.h"

namespace mailer::organizer {

// Each text is stored twice; the one whose name ends in "W" is read first.
namespace FileProperty {
using String = Property<std::string>;
using Boolean = Property<bool>;

inline constexpr String TemplateW{33, "TemplateW"};
inline constexpr String SearchDir{15, "SearchDir"}, SearchDirW{34, "SearchDirW"};
inline constexpr String FileMask{17, "FileMask"}, FileMaskW{36, "FileMaskW"};
inline constexpr String ExcludeMask{19, "ExcludeFileMask"}, ExcludeMaskW{37, "ExcludeFileMaskW"};
inline constexpr String Extension{22, "NameRenameFile"}, ExtensionW{35, "NameRenameFileW"};
inline constexpr String MoveDir{24, "DirMoveFile"}, MoveDirW{38, "DirMoveFileW"};
inline constexpr Boolean SubDir{16, "SubDir"}, CheckExclusive{41, "CheckExclusive"};
inline constexpr Boolean UseFileMask{18, "UseFileMask"}, UseExcludeMask{20, "UseExcludeFileMask"};
inline constexpr Boolean Rename{21, "RenameFile"}, Move{23, "MoveFile"}, Delete{26, "KillFile"};
inline constexpr Boolean AutoCreateDir{25, "AutoCreateDir"}, SeparateFiles{27, "SeparateSendFile"};
inline constexpr Boolean StopIfNone{28, "NotFoundStopNextAction"}, StopIfFound{29, "FoundStopNextAction"};
inline constexpr Boolean Connect{30, "ConnectIfNeed"}, Disconnect{31, "DisconnectAfter"};
inline constexpr Boolean Import{39, "Import"}, DoNothing{42, "DoNothing"};
inline constexpr String ImportFolder{40, "ImportFolder"}; // see TMailFolder::GetIdText

inline constexpr std::pair<String, String> kTextPairs[] = {{SearchDirW, SearchDir},
                                                           {FileMaskW, FileMask},
                                                           {ExcludeMaskW, ExcludeMask},
                                                           {ExtensionW, Extension},
                                                           {MoveDirW, MoveDir}};
}

// Mails or imports the files of a directory, and then moves, renames or deletes them. A file is touched only
// after its message is stored, and one that stays in place is not sent again until it changes.
class TSendFileAction final : public TNewMsgAction {
public:
    using TNewMsgAction::TNewMsgAction;
    ActionKind GetKind() const override { return ActionKind::SendFile; }
    TextId GetCaption() const override { return Text::WatchAndSendFiles; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    Status Execute(ActionRun& run) override;

private:
    Property<std::string> WideTemplate() const override { return FileProperty::TemplateW; }
    Status HandleFiles(const std::filesystem::path& directory, ActionRun& run) const;
    std::vector<FoundFile> FindFiles(const std::filesystem::path& directory, const ActionRun& run) const;
    Status MailFiles(std::span<const FoundFile> files, HandledFiles& handled, const ActionRun& run) const;
    Status ImportFile(const FoundFile& file, HandledFiles& handled, const ActionRun& run) const;
    Status ImportMailbox(const FoundFile& file, const Ref<FolderHandle>& folder, HandledFiles& handled,
                         const ActionRun& run) const;
    std::string GetEnding() const;
    std::filesystem::path GetTargetDirectory(const std::filesystem::path& own) const;
    Status PostProcess(const FoundFile& file) const;
};

}
