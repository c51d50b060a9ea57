#include "viewer/PlaceSettings.h"

#include <algorithm>

#include "store/config/Settings.h"

namespace mailer::viewer {
namespace {

template <SettingName place, SettingName key>
constexpr auto kKey = [] {
    char text[sizeof place.text + sizeof key.text - 1]{};
    std::ranges::copy(key.View(), std::ranges::copy(place.View(), text).out);
    return SettingName(text);
}();

template <SettingName place, SettingName headerBlock>
PlaceSettings Load(const Settings& settings) {
    const auto action = static_cast<AttachAction>(settings.Get<kKey<place, ".AttachCommand">>());
    const bool isOffered =
        action == AttachAction::Open || action == AttachAction::Print || action == AttachAction::SendTo;
    return {
        .headerNames = settings.Get<place>(),
        .showsHeaders = settings.Get<kKey<place, ".Header">>(),
        .showsHeaderBlock = settings.Get<headerBlock>(),
        .attachViewMode =
            static_cast<AttachViewMode>(std::clamp(settings.Get<kKey<place, ".AttahmentPane">>(), 0, 2)),
        .panePlacement =
            static_cast<PanePlacement>(std::clamp(settings.Get<kKey<place, ".AttPaneAlign">>(), 0, 3)),
        .hasSmallIcons = settings.Get<kKey<place, ".AttSmallImages">>(),
        .showsSize = settings.Get<kKey<place, ".ShowSize">>(),
        .paneSize = settings.Get<kKey<place, ".AttPaneWidth">>(),
        .defaultAction = isOffered ? action : AttachAction::Save,
    };
}

template <SettingName place, SettingName headerBlock>
void Save(Settings& settings, const PlaceSettings& values) {
    settings.Set<place>(values.headerNames);
    settings.Set<kKey<place, ".Header">>(values.showsHeaders);
    settings.Set<headerBlock>(values.showsHeaderBlock);
    settings.Set<kKey<place, ".AttahmentPane">>(static_cast<int>(values.attachViewMode));
    settings.Set<kKey<place, ".AttPaneAlign">>(static_cast<int>(values.panePlacement));
    settings.Set<kKey<place, ".AttSmallImages">>(values.hasSmallIcons);
    settings.Set<kKey<place, ".ShowSize">>(values.showsSize);
    settings.Set<kKey<place, ".AttPaneWidth">>(values.paneSize);
    settings.Set<kKey<place, ".AttachCommand">>(static_cast<int>(values.defaultAction));
}

struct Access {
    PlaceSettings (*load)(const Settings&);
    void (*save)(Settings&, const PlaceSettings&);
};

template <SettingName place, SettingName headerBlock>
constexpr Access kAccess{Load<place, headerBlock>, Save<place, headerBlock>};

// In the order of Place. A dialog has the default layout and stores no other.
constexpr Access kPlaces[] = {
    kAccess<"Headers/MainForm", "Show Kludges">,
    kAccess<"Headers/FolderView", "Viewer/Show Kludges">,
    kAccess<"Headers/Finder", "Finder/Show Kludges">,
    kAccess<"Headers/Inplace", "Viewer/Show Kludges">,
    {[](const Settings&) {
         return PlaceSettings{.headerNames = std::string(kSetting<"Headers/FolderView">.defaultValue)};
     },
     [](Settings&, const PlaceSettings&) {}},
};

}

PlaceSettings LoadPlaceSettings(const Settings& settings, Place place) {
    return kPlaces[static_cast<int>(place)].load(settings);
}

void SavePlaceSettings(Settings& settings, Place place, const PlaceSettings& values) {
    kPlaces[static_cast<int>(place)].save(settings, values);
}

}
