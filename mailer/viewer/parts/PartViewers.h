#pragma once

#include <QIcon>
#include <QPalette>
#include <memory>

#include "viewer/parts/PartViewerTable.h"

namespace mailer {
class Settings;
class TConfigDB;
}

namespace mailer::html {
class TViewerCss;
struct ViewStyle;
}

// The built-in part viewers. Main thread only.
namespace mailer::viewer {

class PictureCanvas;

std::unique_ptr<TMsgPartViewer> CreatePlainTextViewer(PartViewerHost& host);
// Shows HTML, and whatever was converted to it, with the program's own renderer.
std::unique_ptr<TMsgPartViewer> CreateHtmlViewer(PartViewerHost& host, const Settings& settings,
                                                 const TConfigDB& config);

// Shows pictures, and the icon of any part that cannot be shown together with the reason.
class TMsgGraphicViewer final : public TMsgPartViewer {
public:
    explicit TMsgGraphicViewer(PartViewerHost& host);
    ~TMsgGraphicViewer() override;

    QWidget& GetView() override;
    void LoadPart(PreparedPart prepared) override;
    void ClearView() override;
    void CopyToClipboard() override;
    void SetNaturalSize(bool isNatural);

private:
    const std::unique_ptr<PictureCanvas> canvas_;
};

// Returns the fonts and colours that the profile with this storage id gives a document.
html::ViewStyle GetDocumentStyle(const Settings& settings, const TConfigDB& config, std::uint32_t profile);
// Gives the view's next document the fonts and colours of the profile with this storage id.
void ApplyViewerProfile(html::TViewerCss& view, const Settings& settings, const TConfigDB& config,
                        std::uint32_t profile);

// Returns the generic profile followed by the named ones.
std::vector<ViewOptions::Profile> CopyProfiles(const Settings& settings, const TConfigDB& config,
                                               const QPalette& palette);

// Returns the icon of the part's file type. The content is not examined.
QIcon GetAttachmentIcon(const TAttach& part);

}
