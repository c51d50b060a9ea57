#pragma once

#include <array>

#include "core/DataFiles.h"

namespace mailer {

// Everything that an account keeps in its folder beside the message bases.
inline constexpr std::array kAccountFiles{DataFiles::AccountSettings,      DataFiles::AccountVariables,
                                          DataFiles::AccountLists,         DataFiles::AccountLog,
                                          DataFiles::AccountDeleteList,    DataFiles::AccountRetrievedList,
                                          DataFiles::AccountFilters,       DataFiles::AccountFolders,
                                          DataFiles::AccountFoldersBackup, DataFiles::AccountQuickTemplates,
                                          DataFiles::AccountProtocol,      DataFiles::AccountKnownIds,
                                          DataFiles::AccountCard,          DataFiles::AccountCertificates,
                                          DataFiles::AccountAssociations,  DataFiles::AccountCapabilities,
                                          DataFiles::AccountHistories};

}
