#pragma once

#include <string>
#include <vector>

#include "store/folders/MailFolder.h"

namespace mailer {

// Hundreds of folders as a menu that people can use: by first letters, and a crowded letter in parts that are
// named by their first and last folder ("Ann - Axel").
struct FolderGroup {
    std::string name;
    std::vector<TMailFolder*> folders; // sorted
    std::vector<FolderGroup> parts;    // in place of the folders when they are too many
};

// Names that begin with no letter from A to Z are in a last group of their own.
std::vector<FolderGroup> GroupByLetters(const std::vector<TMailFolder*>& folders);

}
