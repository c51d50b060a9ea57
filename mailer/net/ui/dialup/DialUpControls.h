#pragma once

#include <QStringList>
#include <array>
#include <functional>

#include "net/dialup/DialUpSettings.h"
#include "net/ui/dialup/TextNames.h"
#include "ui/pages/Rows.h"

namespace mailer {
class SettingsPage;
}

// The dial-up controls that the account properties and the network settings share.
namespace mailer::dialup {

// Returns the names of the system's entries. It waits for NetworkManager, if that is installed.
QStringList EntryNames();

// Returns the rows `before`, which end with the radio buttons "rbLAN" and "rbDUN", the dial-up rows and
// `after`.
template <std::size_t kBefore, std::size_t kAfter = 0>
constexpr auto WithDialUpRows(const std::array<PageRow, kBefore>& before, const DialUpProperties& p,
                              const std::array<PageRow, kAfter>& after = {}) {
    using namespace rows;
    const std::array own{
        Plain(PageRow::Combo, "lDUN", NamedText::DialEntry),
        SameLine(Button("bMoreDial", NamedText::DialMore)),
        Check("cbAutoDisconnect", NamedText::DialAutoDisconnect, p.hangsUp),
        Check("cbUseExistingDUN", NamedText::DialUseExisting, p.usesExisting),
        Check("cbNoAutoDial", NamedText::DialNoAutoDial, p.neverDialsByItself),
        Number("eDialHold", NamedText::DialPause, p.redialDelay, {1, 86'400}, NamedText::DialSeconds),
        Number("eRetries", NamedText::DialRetries, p.redials, {0, 100'000}),
    };
    return [&]<std::size_t... b, std::size_t... o, std::size_t... a>(
               std::index_sequence<b...>, std::index_sequence<o...>, std::index_sequence<a...>) {
        return std::array{before[b]..., Under("rbDUN", own[o])..., after[a]...};
    }(std::make_index_sequence<kBefore>(), std::make_index_sequence<own.size()>(),
           std::make_index_sequence<kAfter>());
}

// Sets up those rows of a filled page. The returned function copies the entry into the bag and returns
// whether dial-up is chosen. The bag must outlive the page.
std::function<bool()> SetUpDialUpRows(SettingsPage& page, TDataContainer& bag,
                                      const DialUpProperties& properties, bool usesDialUp,
                                      const crypto::SecretBox& secrets);

}
