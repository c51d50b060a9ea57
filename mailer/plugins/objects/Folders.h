#pragma once

#include "plugins/objects/Environment.h"

namespace mailer::plugins {

// These return null for null.
Held<kvx::IKVXAccount> WrapAccount(Environment& environment, const Ref<TUser>& account);
Held<kvx::IKVXFolder> WrapFolder(Environment& environment, const Ref<FolderHandle>& folder);

// Returns null for an object that is not one of the host's folders.
Ref<FolderHandle> HandleOf(kvx::IUnknown* folder);

// These return the folder that a plug-in names as a target, or null. A folder object of its own is looked up
// by its path.
Ref<FolderHandle> FindTarget(Environment& environment, const Wide* path);
Ref<FolderHandle> FindTarget(Environment& environment, kvx::IKVXFolder* folder);

// Returns the folder of a path, which starts at `account` unless it names one. Returns null if there is none
// and it is not to be, or cannot be, created.
Held<kvx::IKVXFolder> FindFolderForPath(Environment& environment, TUser& account, const Wide* path,
                                        bool create);

}
