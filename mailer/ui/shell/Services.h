#pragma once

#include <filesystem>

#include "ui/shell/Interfaces.h"
#include "ui/shell/Notifier.h"

namespace mailer {

namespace crypto {
class SecretBox;
}
namespace platform {
class Clock;
class RequestQueue;
}
class ConnectionCentre;
class FeatureList;
class FolderJobs;
class MailActions;
class MailStore;
class MainWindow;
class Selection;
class Settings;
class StoredFiles;
class TaskExecutor;
class TConfigDB;
class TemporaryCopies;
class TGUIController;
class TTagManager;
class TUser;
class UserPrompts;
struct StartOptions;
class Workplace;

// What the program provides to its features. Everything here outlives every feature. Include the header of
// whatever you use.
struct Services {
    const StartOptions& options;
    const std::filesystem::path& dataFolder;
    StoredFiles& files;
    const crypto::SecretBox& secrets;
    const platform::Clock& clock;
    platform::RequestQueue& mainQueue;
    UserPrompts& prompts;

    Workplace& workplace;
    Settings& settings; // saved automatically shortly after a change
    TConfigDB& config;
    TTagManager& tags;
    MailStore& store;
    TemporaryCopies* copies; // null if no private folder could be created

    TaskExecutor& executor;
    ConnectionCentre& connections;
    MailActions& actions;
    FolderJobs& jobs;

    TGUIController& controller;
    MainWindow& window;
    Selection& selection;
    FeatureList& features;

    Interfaces interfaces = {};
    // The user has confirmed that this account is to be deleted. Features stop using it.
    Notifier<TUser&> accountRemoving = {};
    // A network job was added, made progress or ended.
    Notifier<> connectionsChanged = {};
    // A value in `settings` has changed.
    Notifier<> settingsChanged = {};
};

}
