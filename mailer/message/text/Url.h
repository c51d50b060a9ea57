#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace mailer {

// A link that this program understands or makes. Its fields are plain text in UTF-8; only the link itself is
// percent-encoded.
class TURLContainer {
public:
    virtual ~TURLContainer() = default;

    // Returns the link in the form that ParseURL accepts.
    virtual std::string GetURL() const = 0;
    // Returns a description of the target for display.
    virtual std::string GetDisplayText() const = 0;

    // Returns the content of an Internet shortcut file (.url).
    std::string GetShortcut() const;
};

// A link that other programs handle, such as http.
class TURLGeneric final : public TURLContainer {
public:
    std::string text;
    std::string GetURL() const override { return text; }
    std::string GetDisplayText() const override { return "URL: " + text; }
};

// A mailto link (RFC 6068). Only the fields below are used; all others, attachments in particular, are
// ignored.
class TURLMailTo final : public TURLContainer {
public:
    std::string to, cc, bcc; // addresses, joined by ", "
    std::string subject;     // on one line
    std::string inReplyTo;   // the id of the message that is answered, with its brackets
    std::string body;        // with "\n"
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
};

// A "msgid:" link to a stored message. Such links are stored, for example in reminders.
class TURLMsgID final : public TURLContainer {
public:
    std::string messageId; // without its brackets
    std::string folder;    // its stored path
    std::int32_t number = -1;
    std::optional<std::int32_t> size, baseIndex; // Hints only; they are not used to find the message.
    std::string from, to, subject;
    std::optional<std::chrono::sys_seconds> date;
    std::string contentId, serverUid, action;
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
};

// mid (RFC 2392): a message, or one part of it.
class TURLMID final : public TURLContainer {
public:
    std::string messageId, contentId;
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
};

// A file link (RFC 8089). The file is read only if the user chose it; see ContentOfURL.
class TURLFile final : public TURLContainer {
public:
    std::filesystem::path path;
    std::string GetURL() const override;
    std::string GetDisplayText() const override { return path.filename().string(); }
};

// "kvaddr:": an entry of an address book.
class TURLAddrBook final : public TURLContainer {
public:
    std::string address, name;
    std::string book, id, group;
    std::string vcard; // The entry itself, if the link includes it.
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
    // Returns the included vCard, or one made from the name and address.
    std::string GetVCard() const;
};

// pop and pops (RFC 2384): a server, and one message there.
class TURLPOPProtocol : public TURLContainer {
public:
    bool isSecure = false; // TLS from the start
    std::string host;
    std::int32_t port = 0; // 0 selects the default port.
    std::string user;
    std::string mechanism; // The login mechanism: "CRAM-MD5", "*" for any, or empty.
    std::string message;
    std::string GetURL() const override;
    std::string GetDisplayText() const override;

protected:
    friend std::unique_ptr<TURLContainer> ParseURL(std::string_view text);
    virtual std::string_view GetScheme() const { return isSecure ? "pops" : "pop"; }
    virtual std::int32_t GetDefaultPort() const { return isSecure ? 995 : 110; }
    virtual std::string GetPath() const;
    virtual void SetPath(std::string_view encoded);
    void ParseServer(std::string_view text);
};

// imap and imaps (RFC 5092).
class TURLImap final : public TURLPOPProtocol {
public:
    std::string mailbox;
    std::string uidValidity, uid, type, section, search;

protected:
    std::string_view GetScheme() const override { return isSecure ? "imaps" : "imap"; }
    std::int32_t GetDefaultPort() const override { return isSecure ? 993 : 143; }
    std::string GetPath() const override;
    void SetPath(std::string_view encoded) override;
};

// Never returns null: an unknown scheme results in a TURLGeneric.
std::unique_ptr<TURLContainer> ParseURL(std::string_view text);

// Percent-encodes the characters that a link cannot contain, and those in `more`.
std::string PercentEncode(std::string_view text, std::string_view more = {});
// Decodes once: "%2541" becomes "%41". A "%" without two hexadecimal digits is kept.
std::string PercentDecode(std::string_view text);

}
