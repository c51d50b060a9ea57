#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "message/maker/MessageMaker.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {
class FolderHandle;
class MailActions;
class MailStore;
}
namespace mailer::addrbook {
class AddressBooks;
}

namespace mailer::templates {

class JoinedMessageScanner;
class TMacroParams;
class TTemplateProcessor;

// What templates and automatic messages use of the rest of the program. Features fill in their members at
// start-up; afterwards it is only read, from any thread, and it outlives every processor. A macro whose
// member is unset yields nothing.
//
// Folders and quick templates are looked up through the store's main queue. A thread that expands templates
// must therefore not hold anything that the main thread waits for.
struct TemplateHelp {
    MakerHelp maker; // has the clock and the settings
    MailStore* store = nullptr;
    MailActions* actions = nullptr; // null: automatic messages can be stored only in local folders
    addrbook::AddressBooks* books = nullptr;

    // These are called on the main thread.
    std::function<std::string()> getClipboard{};
    std::function<void(const std::string&)> setClipboard{};
    // Whether the user has declared a header field to be a list of addresses.
    std::function<bool(std::string_view name)> isAddressHeader{};
    std::function<Ref<TUser>()> getShownAccount{}; // may return null
    // Sends one message of the account's Outbox.
    std::function<void(TUser& account, MessageNumber number)> sendNow{};
    std::function<void(FolderHandle& folder, MessageNumber number)> openEditor{};

    // These are called on the thread that expands the template.
    std::function<std::string(std::string_view userId)> exportPgpKey{};
    std::function<std::optional<std::string>(std::string_view fileName)> readHintPage{};
    struct ImageDownloads {
        int rule = 0; // 1 to 4
        int undecidedImages = 0;
        std::string folder;
    };
    std::function<ImageDownloads()> getImageDownloads{};
    // Called for names that no context knows. The name is in upper case. Returns nothing if no plug-in has
    // it.
    std::function<std::optional<std::string>(std::string_view name, TMacroParams&, TTemplateProcessor&)>
        expandPluginMacro{};
    JoinedMessageScanner* virusScanner = nullptr;
};

}
