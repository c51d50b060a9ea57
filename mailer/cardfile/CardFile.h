#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "cardfile/ListData.h"
#include "message/content/SecureParts.h"
#include "store/config/ConfigItems.h"

namespace mailer {
struct MakerHelp;
class TUser;
}

namespace mailer::cardfile {

inline constexpr std::string_view kFormFileName = "form.sbf", kFormContentType = "application/x-cardfile";

// Parses optional spaces, a sign, digits with an optional point, and an optional exponent.
std::optional<double> ParseNumber(std::string_view text);

// Describes one field of a form, or a value that is submitted without a field.
struct TCardFileParam {
    enum class Type { None, Text, FileName, Numeric };

    std::string name;
    Type type = Type::None;
    bool isMandatory = false;
    bool hasMinimum = false, hasMaximum = false;
    std::string minimum = {}, maximum = {};
    std::string defaultValue = {}, defaultTemplate = {};
    bool isExternal = false; // Its value comes from a variable of the account.
    std::string externalName = {};

    // A cross-link loads the initial value from a stored variable, or saves the submitted value to one.
    bool hasCrossLink = false, hasOwnScope = false, loads = false, saves = false;
    std::string scope = {}, loadFrom = {}, saveTo = {}; // An empty variable name stands for `name`.

    bool isCalculated = false, hasDecimals = false;
    std::string expression = {}, decimals = {};

    bool operator==(const TCardFileParam&) const = default;
};

// The numbers are stored in links.
enum class OutputType { Rfc1866 = 0, Xml = 1, Html = 2 };
enum class AttachForm { DefaultNo, DefaultYes, Always, Never };

struct Protection {
    bool smime = false, openPgp = false, sign = false, encrypt = false;

    bool IsWanted() const { return sign || encrypt; }
    bool operator==(const Protection&) const = default;
};

// The properties of a TCardFileLink, the configuration's entry for one form.
namespace LinkProperty {
inline constexpr Property<std::string> Issuer{2, "Issuer"};
inline constexpr Property<bool> Signed{4, "Signed"}, Encrypted{5, "Encrypted"};
inline constexpr Property<std::int32_t> Output{6, "Output"};
inline constexpr Property<bool> InternalOnly{7, "InternalOnly"}, ReadOnly{8, "ReadOnly"};
inline constexpr Property<std::string> Text{9, "Text"};
// The user wrote the form, or has allowed it to use private data. A form cannot claim this for itself.
inline constexpr Property<bool> Trusted{10, "Trusted"};
}

// An HTML form with the description of its fields and of the message that it produces. Its stored form is a
// MIME message of the type "multipart/x-cardfile".
struct TCardFile {
    static constexpr std::size_t kMaxBytes = 64 << 20;

    std::string name, issuer;
    std::string readers; // The addresses to which the form itself is distributed.
    // UTF-8, unless it declares a character set of its own; see DeclaresCharset.
    std::string rawHtml;
    std::vector<TCardFileParam> parameters; // Sorted by name, ignoring case.
    std::string charset;
    Protection protection; // Of the form itself.
    bool isReadOnly = false;

    Protection outputProtection;
    OutputType outputType = OutputType::Rfc1866;
    AttachForm attachForm = AttachForm::DefaultNo;
    bool hasMimeOutput = false, usesTemplate = false, confirmsReceipt = false;
    bool isInternalOnly = false; // Submitting saves variables and creates no message.
    std::string templateText;
    std::vector<std::string> allowedRecipients;
    bool editsRecipients = false;

    std::string variableScope;
    std::string lists;     // See ParseListKeys.
    std::string listsData; // See DecodeTransferText.

    // Replaces the parameters and sorts them.
    void SetParameters(std::vector<TCardFileParam> all);
    // Ignores case. Returns null if there is no such parameter.
    const TCardFileParam* FindParameter(std::string_view parameterName) const;

    std::string WritePlainMessage() const;
    // Returns the message, signed and encrypted as `protection` says. It is never returned unprotected
    // instead. The engines may take long and ask for passwords.
    Result<std::string> RenderText(const TUser& account, const MakerHelp& engines,
                                   std::stop_token stop = {}) const;
    // `text` is the message of this form. The link's read-only and trust flags are left alone.
    void CopyToLink(TDataContainer& link, std::string text) const;

    bool operator==(const TCardFile&) const = default;
};

struct LoadedCardFile {
    TCardFile card;
    std::vector<Ref<TMailSecurityObject>> signatures;
};

// Reads an untrusted card-file message. Of a signed one, only the signed parts are read. Fails if it is no
// card file, or is protected and cannot be opened. `decoder` and `account` may be null.
Result<LoadedCardFile> LoadCardFile(std::string rawMessage, SecurePartDecoder* decoder = nullptr,
                                    TUser* account = nullptr);

// Whether an HTML text has a META element with a character set.
bool DeclaresCharset(std::string_view rawHtml);

}
