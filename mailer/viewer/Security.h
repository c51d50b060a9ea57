#pragma once

#include <QIcon>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "message/content/ContentLoader.h"

class QMenu;

namespace mailer::viewer {

class TMsgViewFrame;

// How the S/MIME and OpenPGP engines take part in showing a message. One feature offers this for all engines
// through Services::interfaces. Each member may be unset.
struct SecurityEngines {
    // Opens signed and encrypted MIME parts while a message loads, on a worker thread.
    std::shared_ptr<SecurePartDecoder> decoder;
    // Adds the commands of one object to the security button's menu, on the main thread. The button is shown
    // only if the menu has entries. A click runs the only entry or the menu's default action. The commands
    // use TMsgViewFrame::Decrypt and AcceptDecryptedData.
    std::function<void(const Ref<TMailSecurityObject>& object, TMsgViewFrame& frame, QMenu& menu)>
        addMenuItems;
};

// Returns the names of the glyphs that stand for the combined state: the background, then the overlays.
std::vector<std::string_view> SecurityGlyphsOf(const std::vector<Ref<TMailSecurityObject>>& objects);
QIcon SecurityIconOf(const std::vector<Ref<TMailSecurityObject>>& objects);

struct DecryptedData {
    std::shared_ptr<const ByteFile> bytes;
    std::string name;
    // It must report IsEncrypted(), and decides how much is shown; see message/content/Integrity.h.
    Ref<TMailSecurityObject> security;
};

// Returns the parts of a MIME entity, one text part for plain text, or no part for any other data. `charset`
// is that of plain text and may be null. Any thread.
Result<Ref<TMsgContent>> ContentOfDecrypted(const DecryptedData& data, const Charset* charset,
                                            const TMsgContentLoader& loader);

}
