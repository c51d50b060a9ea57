#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "message/content/Attachment.h"
#include "secure/Context.h"

namespace mailer::pgp {

// One status line of gpg: the keyword, followed by its arguments.
struct StatusLine {
    std::vector<std::string> words;

    bool Is(std::string_view keyword) const { return (*this)[0] == keyword; }
    // Returns an empty text for a missing word.
    std::string operator[](std::size_t index) const { return index < words.size() ? words[index] : ""; }
    // Returns the rest of the line from this word on, unescaped.
    std::string TextFrom(std::size_t index) const;
};

struct GpgReport {
    int exitCode = 0;
    std::vector<StatusLine> lines;
    std::string log; // Its diagnostics. They may be shown, but never believed.

    const StatusLine* Find(std::string_view keyword) const;
    std::size_t Count(std::string_view keyword) const;
};

struct GpgCall {
    static constexpr const char* kSecondInput = "5"; // the descriptor of `second`

    std::vector<std::string> arguments;
    BodyRef input = {}, second = {};
    std::uint64_t maxOutput = std::uint64_t{1} << 30;
    // gpg is killed if it neither reads nor writes for this long. Its diagnostics do not count.
    std::chrono::milliseconds patience = std::chrono::seconds(30);
    // Gets the status lines so far. Returning nothing cancels the run.
    std::function<std::optional<std::string>(const GpgReport&, std::stop_token)> askPassphrase = {};
    std::stop_token stop = {};
};

// Runs gpg without a shell and without network access, on the user's own GnuPG home. Thread-safe.
class GpgRunner {
public:
    explicit GpgRunner(secure::SecurePrompts& prompts) : prompts_(prompts) {}

    // Returns the chosen program, or else the first gpg in the PATH. The error tells the user that it is
    // missing.
    static Result<std::filesystem::path> FindProgram();
    // Chooses the program for the whole process; an empty path stands for the search.
    static void ChooseProgram(std::filesystem::path program);

    // An error means that gpg did not run to its end. The output may hold anything unless the report shows
    // success.
    Result<GpgReport> Run(const GpgCall& call, OutputStream& output) const;
    // Cancels all runs, also later ones.
    void Abort() { abort_.request_stop(); }

private:
    secure::SecurePrompts& prompts_;
    std::stop_source abort_;
};

// Replaces gpg's escapes, which are `prefix` and two hexadecimal digits.
std::string Unescape(std::string_view text, std::string_view prefix);

}
