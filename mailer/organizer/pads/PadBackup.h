#pragma once

#include <vector>

#include "organizer/pads/Pads.h"
#include "store/config/BackupSources.h"

// The pads as entries of a backup: "NAME.INDEX.SMARTJOX".
namespace mailer::organizer {

bool IsPadEntry(std::string_view name);
// A pad that cannot be read yields an entry with a problem.
std::vector<BackupEntry> SavePads(PadSettings& settings);
// Appends the entry's lines that the pad of the same name lacks. Without such a pad, it makes an enciphered
// one in the data folder.
Status RestorePad(PadSettings& settings, StoredFiles& files, const BackupEntry& entry);

}
