#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "store/folders/MailFolder.h"

namespace mailer {

// A folder outside the tree that gives messages a base of their own while they are open, such as messages
// attached to another one. It can be found by its number, and actions work on it as on any local folder.
//
// Its files are enciphered like all mail and are deleted with the last reference. Main thread. Release it
// before its account is removed (see TUser::GetRemovalToken) and before the store is destroyed.
class TTmpMailFolder final : public TMailFolder {
public:
    // It takes its settings, such as templates and identity, from `source` if that is given.
    static Result<std::shared_ptr<TTmpMailFolder>> Create(MailStore& store, TUser& account,
                                                          std::string_view name,
                                                          const TMailFolder* source = nullptr);
    // Deletes what temporary folders of a crashed run have left behind.
    static void RemoveLeftovers(const std::filesystem::path& dataFolder);
    ~TTmpMailFolder() override;

    bool IsTemporary() const override { return true; }
    bool PropagatesCounters() const override { return false; }

private:
    explicit TTmpMailFolder(MailStore& store) : store_(store) {}

    MailStore& store_;
};

}
