#pragma once

#include <QObject>
#include <string>

#include "ui/controls/CommandTable.h"
#include "viewer/ViewFrame.h"

namespace mailer::viewer {

// Carries out the commands of one frame, and those of its message list that concern the shown message.
class ViewerCommands final : public QObject, private IDynamicItemProvider {
public:
    explicit ViewerCommands(TMsgViewFrame& frame);
    ~ViewerCommands() override;

    // Brings the values and states of the commands up to date.
    void Publish();
    void PublishSelection();
    // Notes the link under the pointer, or in the selection, for the commands of the text's popup menu.
    void RememberLink();

private:
    using Runner = CommandRunner<ViewerCommands>;
    static const Command<ViewerCommands> kCommands[], kListCommands[];

    std::vector<DynamicItem> Items(NameId query) override;
    void PublishLayout();
    void PublishAttachments();
    void PublishPictures();
    void PrepareHeaderPopup();

    bool HasMessage(NameId) const { return bool(frame_.Content()); }
    bool HasSelection(NameId) const;
    bool CanFind(NameId) const;
    bool CanZoom(NameId) const;

    void ChangeLayout(TProperty& property);
    void ChooseHeaderItems(TProperty& items);
    void SetSwitch(TProperty& property);

    void OnSelectedAttachments(TProperty& command);
    void OnAllAttachments(TProperty& command);
    void OnAttachedObject(TProperty& command);

    void ChooseProfile(TProperty& profile) {
        frame_.ChooseProfile(static_cast<std::uint32_t>(profile.GetInt()));
    }
    void ChooseCharset(TProperty& charset);
    void CharsetAction(TProperty& command);
    void MoreCharsets(TProperty&);
    bool MayEditPreferences(NameId command) const;
    void EditPreferences(TProperty& command);
    void DetectCharset();
    void Zoom(TProperty& command);
    void ShowSource(TProperty&);

    void CopyLink(TProperty&);
    void OpenLink(TProperty& command);
    void AddressAction(TProperty& command);
    void CopyHeaderText(TProperty&);
    void TextAction(TProperty& command);
    void SelectedTextAction(TProperty& command);
    void ShowQrCode(TProperty& command);
    void WriteSelectionToFile();
    void Find(TProperty& command);

    void PictureAction(TProperty& command);
    void FitPicture(TProperty&) { PublishPictures(); }
    void DownloadCommand(TProperty& command);
    void ShowDownloadManager(TProperty&);

    TMsgViewFrame& frame_;
    Services& services_;
    TPropertyCollection &commands_, &listCommands_;
    std::string link_, headerLink_;
    Runner runner_, listRunner_;
    EventWatcher picturesWatcher_;
};

}
