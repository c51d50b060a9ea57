#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// The switches that are needed before the features start. A switch is present if a parameter begins with it,
// ignoring case. All other parameters are offered to the features.
struct StartOptions {
    std::string instanceSuffix;         // "/REG:name": a program beside the first, with data of its own
    std::chrono::milliseconds delay{0}; // "/DELAY[:ms]"
    std::optional<int> language;        // "/LNG=nn" or "-LNG=nn"
    std::string hashList;               // "/CALCHASH:mask;...;output"
    bool minimised = false;             // "/MIN", "/CHECKALL", "/SENDALL"
    bool exitWhenIdle = false;          // "/EXIT", "/SMARTEXIT", "/TERMINATE", "/CHECKALL", "/SENDALL"
    bool noLogo = false;                // "/NOLOGO"
    bool traceStart = false;            // "/STARTUP_TIMING_LOG"
    bool logResolver = false;           // "/LOGIPRESOLVER"
    bool onlyIPv4 = false;              // "/NO_GETADDRINFO"
    bool pop3ForceTop = false;          // "/POP3FORCETOP"
    bool removeAllPlugins = false;      // "/REMOVE_ALL_PLUGINS"
    bool noTokenWatch = false;          // "/NOIKEYPOLL"
    bool reportJpegErrors = false;      // "/REPORT_JPEG_ERRORS"
    // "/PASSWORD_FD:n": the master password is the first line read from this descriptor, which keeps it out
    // of process listings.
    std::optional<int> passwordDescriptor;

    // The parameters as they are passed to a running instance; "/ACTIVATE" if there are none.
    std::vector<std::string> lines;
};

StartOptions ReadStartOptions(const std::vector<std::string>& parameters);

// Returns whether the parameters exit the program without any work before.
bool OnlyExits(const std::vector<std::string>& lines);

// Returns the interface language number for a locale such as "de_AT.UTF-8", or 41 (English) if the language
// is not supported.
int LanguageNumber(std::string_view systemLanguage);

// Writes a line "name<tab>digest" with the MD5 of every file that the masks match, into the file named last
// in the list. Returns the masks that matched nothing.
std::vector<std::string> WriteHashList(std::string_view list);

}
