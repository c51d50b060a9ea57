#pragma once

#include <QString>
#include <cstdint>

namespace mailer {

// What one row of a header grid shows.
struct TXHeaderField {
    QString name;    // the header's name, such as "Reply-To"; compared without regard to case
    QString caption; // shown literally
    QString text = {};
    QString note = {};       // shown after the text, but no part of it; only in read-only grids
    std::int32_t kind = -1;  // the kind of the header's description, for the owner's use
    bool isAddrList = false; // Lines break between addresses, and the viewer makes them links.
    bool scroll = false;     // The row is in the lower part of the grid, which scrolls if it gets long.
    bool visible = true;
    bool isPassedByTab = false; // Tab and Enter go on to the next field; Shift+Tab and the arrow keys don't.
};

}
