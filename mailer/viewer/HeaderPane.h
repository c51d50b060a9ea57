#pragma once

#include <QImage>
#include <QWidget>
#include <functional>
#include <vector>

#include "ui/headergrid/HeaderField.h"
#include "viewer/PlaceSettings.h"
#include "viewer/ViewerEnvironment.h"

class QHBoxLayout;
class QLabel;
class QMenu;
class QToolButton;

namespace mailer {
class TXTHeaderViewerItems;
}

namespace mailer::viewer {

// Returns the rows for these header names, which are separated by ":", in the order of the configuration.
std::vector<TXHeaderField> HeaderRowsOf(const TMsgContent& content, const Services& services,
                                        std::string_view names);

// The block above a message: who signed it, the header grid, and beside that the buttons for blocked
// pictures, attachments and security, the part's size and the sender's picture. It hides itself when it has
// nothing to show.
class HeaderPane final : public QWidget {
public:
    explicit HeaderPane(TMsgViewFrame& frame);

    TXTHeaderViewerItems& Grid() const { return *grid_; }

    // Each of these takes what it shows from the frame.
    void ShowMessage();
    void ShowFields();
    void ShowPart(std::uint64_t size);
    void BuildSecurityPane();
    void RefreshPictureButton();

protected:
    void changeEvent(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void UpdateVisible();
    void FillHeaderGrid();
    void ShowDate();
    void FitControls();
    void ColorDate();
    void FindSenderPicture();
    void ShowSenderPicture(const QImage& picture);
    void FillPictureMenu();
    void ShowSecurityLine(const std::vector<Ref<TMailSecurityObject>>& objects);
    bool IsDraftElsewhere() const;
    void ClickSecurity();

    TMsgViewFrame& frame_;
    ViewerEnvironment& environment_;
    TXTHeaderViewerItems* const grid_;
    QToolButton *const pictures_, *const attachments_, *const security_, *const photo_;
    QHBoxLayout *const line_, *const nextLine_; // The second one holds what has no space in the first.
    QLabel *const date_, *const size_, *const securityLine_;
    QMenu *const pictureMenu_, *const securityMenu_;
    int revision_ = 0; // of the message, so that a late sender picture is dropped
    EventWatcher picturesWatcher_;
};

}
