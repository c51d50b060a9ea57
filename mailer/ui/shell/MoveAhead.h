#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "store/accounts/CopiesAhead.h"

class QWidget;

namespace mailer {

class MailStore;
struct Services;
class TMailFolder;
class TUser;

// Returns the message bases that must be copied if the folder moves below another parent, and its own
// messages to a directory that the user has chosen. An empty path is the usual place.
std::vector<CopiesAhead::Move> BasesToMove(const TMailFolder& folder, const TMailFolder& newParent,
                                           const std::filesystem::path& chosen);
// The same, with the attachments, if an account moves to another directory.
std::vector<CopiesAhead::Move> FilesToMove(MailStore& store, const TUser& account,
                                           const std::filesystem::path& newHome);

// Makes the copies that a move to another disk needs, so that the main thread does not have to. A progress
// window belongs to the dialog `owner`, which is disabled meanwhile. `done` is called with the copies, which
// must live until the files have been moved, unless the user cancels or the copying fails. Returns false,
// without calling it, if the files are small.
bool CopyAhead(Services& services, QWidget* owner, const std::vector<CopiesAhead::Move>& moves,
               std::function<void(std::shared_ptr<CopiesAhead>)> done);

}
