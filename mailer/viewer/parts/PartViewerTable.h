#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "html/text/TextToHtml.h"
#include "message/content/ContentLoader.h"
#include "message/content/Integrity.h"
#include "store/config/ConfigItems.h"
#include "viewer/parts/PartViewer.h"

// Decides which viewer shows a part, and reads the part for it. Any thread.
namespace mailer::viewer {

class SmileySets;

// A copy of everything that choosing and preparing depend on.
struct ViewOptions {
    struct Profile {
        std::uint32_t id = 0;
        std::shared_ptr<const TMsgViewerProfile>
            keywords; // names its character sets; null for the generic one
        html::PlainTextLook look;
    };

    std::shared_ptr<SecurePartDecoder> security; // for attached messages; may be null
    bool usesPlainView = true;
    bool usesBrowser = false;
    bool showsHeaderBlock = false;
    bool mayNest = true;                       // Attached messages get a tab.
    std::shared_ptr<const SmileySets> smileys; // null if they are switched off
    std::vector<Profile> profiles{1};          // The first is the generic one.
    std::uint32_t profile = 0;                 // the frame's own
    bool isProfileChosen = false;              // It also overrides the profile of the character set.
    Integrity integrity = Integrity::Checked;  // of the part that the message is attached as
    ContentOptions content;
};

enum class PartControl { Text, Html, Browser, Picture, Message };

// One row of the priority table.
struct PartViewerClass {
    std::string_view name;
    bool (*accepts)(const TAttach& part, const ViewOptions& options);
    PartControl control;
    Status (*prepare)(PreparedPart& prepared, const ViewOptions& options);
    bool showsHeaderBlock = false;
};

// Returns the first class that accepts the part, or null.
const PartViewerClass* FindPartViewerClass(const TAttach& part, const ViewOptions& options);

struct PartTab {
    std::string caption;
    Ref<TAttach> part;
    const PartViewerClass* viewer = nullptr;
    std::string rawHeader = {};                // shown above the text unless it is empty
    Ref<TAttach> calendar = {};                // described above the text unless it is null
    std::vector<Ref<TAttach>> laterTexts = {}; // shown below it
};

// Further parts are offered as attachments only.
inline constexpr std::size_t kMaxTabs = 100;

// Returns the tab of a part, without its header. Its viewer is null if none can show it. The first text
// brings the later pieces that some programs have cut from it.
PartTab TabOf(const TMsgContent& content, const Ref<TAttach>& part, const ViewOptions& options);

std::vector<PartTab> ListTabs(const TMsgContent& content, const ViewOptions& options);
// Reads the tab's part. A failure is returned in PreparedPart::problem.
PreparedPart PreparePart(const PartTab& tab, const ViewOptions& options);

// Returns the worst result of the decryptions that produced the part.
Integrity IntegrityOf(const TAttach& part, const ViewOptions& options);

// Whether the body of the part is still on the server.
bool IsOnServer(const TMsgContent& content, const TAttach& part);

}
