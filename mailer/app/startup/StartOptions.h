#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// What must be known before anything else exists. A switch is present when a parameter begins with it, in any
// letter case; everything else on the command line is work for the running program.
struct StartOptions {
    std::string instanceSuffix;         // "/REG:name": a program beside the first, with data of its own
    std::chrono::milliseconds delay{0}; // "/DELAY[:ms]"
    std::optional<int> language;        // "/LNG=nn" or "-LNG=nn"
    std::string hashList;               // "/CALCHASH:mask;...;output"
    bool minimised = false;             // "/MIN", "/CHECKALL", "/SENDALL"
    bool exitWhenIdle = false;          // "/CHECKALL", "/SENDALL"
    bool noLogo = false;                // "/NOLOGO"
    bool traceStart = false;            // "/STARTUP_TIMING_LOG"
    bool logResolver = false;           // "/LOGIPRESOLVER"
    bool pop3ForceTop = false;          // "/POP3FORCETOP"
    bool removeAllPlugins = false;      // "/REMOVE_ALL_PLUGINS"
    // "/PASSWORD_FD:n": the master password is the first line that this descriptor gives. So scripts hand it
    // over where no list of processes shows it.
    std::optional<int> passwordDescriptor;

    // The parameters as a running program gets them, one line each; "/ACTIVATE" when there are none.
    std::vector<std::string> lines;
};

StartOptions ReadStartOptions(const std::vector<std::string>& parameters);

// The number of the interface language for a system language such as "de_AT.UTF-8"; 41, English, for any that
// the program doesn't speak.
int LanguageNumber(std::string_view systemLanguage);

// Writes the MD5 of every file that the masks match into the last name of the list: a line "name<tab>digest"
// each. Gives the masks that matched nothing.
std::vector<std::string> WriteHashList(std::string_view list);

}
