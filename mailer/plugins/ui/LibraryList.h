#pragma once

#include <QStringList>
#include <filesystem>
#include <vector>

#include "settings/preferences/ItemList.h"

// What the pages for plug-ins and for virus checkers share.
namespace mailer::plugins {

// The columns are name, version, status, optionally the scope, and the path.
preferences::ItemList* MakeLibraryList(const char* name, bool showsScope);

struct LibraryRow {
    std::string name, version;
    bool isReady = false;
    std::string problem; // why it cannot be loaded
    std::filesystem::path path;
    std::string scope = {};
};
void ShowLibraries(preferences::ItemList& list, const std::vector<LibraryRow>& rows, int selected);

// Greys the list while its libraries are not loaded, and shows why.
void ShowAsLoading(preferences::ItemList& list);

// Asks for libraries, and returns the full paths of those that exist.
std::vector<std::filesystem::path> ChooseLibraries(QWidget* owner, TextId title, TextId filter,
                                                   const std::filesystem::path& start);

// Returns the plug-in or checker of the list that has this file loaded, or null.
template <class List>
typename List::value_type FindLoaded(const List& list, const std::filesystem::path& file) {
    for (const auto& each : list)
        if (std::error_code ignored;
            each->GetProblem().empty() && std::filesystem::equivalent(each->GetPath(), file, ignored))
            return each;
    return nullptr;
}

// Shows a plain or HTML text in a modal window.
void ShowTextWindow(QWidget* owner, const QString& title, const QString& text, bool isHtml);

}
