#pragma once

#include <string>

#include "ui/shell/MessageView.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer {
class Settings;
}

namespace mailer::viewer {

using Place = ViewerPlace;

// The numbers of both are stored.
enum class AttachViewMode { Pane, Button, Hidden };
enum class PanePlacement { Left, Right, Top, Bottom };

struct PlaceSettings {
    // With this size, the pane is as large as its content.
    static constexpr int kUnchangedPaneSize = 100;

    std::string headerNames; // separated by ":"
    bool showsHeaders = true;
    bool showsHeaderBlock = false;
    AttachViewMode attachViewMode = AttachViewMode::Pane;
    PanePlacement panePlacement = PanePlacement::Left;
    bool hasSmallIcons = false;
    bool showsSize = false;
    int paneSize = kUnchangedPaneSize;
    AttachAction defaultAction = AttachAction::Save;

    bool operator==(const PlaceSettings&) const = default;
};

PlaceSettings LoadPlaceSettings(const Settings& settings, Place place);
void SavePlaceSettings(Settings& settings, Place place, const PlaceSettings& values);

}
