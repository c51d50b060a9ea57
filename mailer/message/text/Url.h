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

    // The link as text; ParseURL takes it.
    virtual std::string GetURL() const = 0;
    // What it leads to, for people.
    virtual std::string GetDisplayText() const = 0;

    // As the content of an Internet shortcut file (.url).
    std::string GetShortcut() const;
};

// A link that is left to others, http and the like.
class TURLGeneric final : public TURLContainer {
public:
    std::string text;
    std::string GetURL() const override { return text; }
    std::string GetDisplayText() const override { return "URL: " + text; }
};

// mailto (RFC 6068). A link fills in whom a new message goes to, its subject and its text, and nothing else:
// any other field in it is passed over, an attached file first of all.
class TURLMailTo final : public TURLContainer {
public:
    std::string to, cc, bcc; // addresses, joined by ", "
    std::string subject;     // on one line
    std::string body;        // with "\n"
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
};

// "msgid:": a stored message; the id finds it also when it was moved. Such links are stored, with reminders
// for example.
class TURLMsgID final : public TURLContainer {
public:
    std::string messageId; // without its brackets
    std::string folder;    // its stored path
    std::int32_t number = -1;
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

// file (RFC 8089). Only what the user chose is ever read; see ContentOfURL.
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
    std::string vcard; // the entry itself, where the link brings it along
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
    // The entry that it brings, or one made of name and address.
    std::string GetVCard() const;
};

// pop and pops (RFC 2384): a server, and one message there.
class TURLPOPProtocol : public TURLContainer {
public:
    bool isSecure = false; // TLS from the start
    std::string host;
    std::int32_t port = 0; // 0: the usual one
    std::string user;
    std::string mechanism; // of the log-in, "CRAM-MD5"; "*" for any, empty when none is given
    std::string message;
    std::string GetURL() const override;
    std::string GetDisplayText() const override;
    std::int32_t GetPort() const { return port ? port : GetDefaultPort(); }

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
    std::string uidValidity, uid, section, search;

protected:
    std::string_view GetScheme() const override { return isSecure ? "imaps" : "imap"; }
    std::int32_t GetDefaultPort() const override { return isSecure ? 993 : 143; }
    std::string GetPath() const override;
    void SetPath(std::string_view encoded) override;
};

// Never null and never fails: what is no link known here is a TURLGeneric.
std::unique_ptr<TURLContainer> ParseURL(std::string_view text);

// What can't stand in a link, and the characters in `more`, as "%20".
std::string PercentEncode(std::string_view text, std::string_view more = {});
// Once: "%2541" is "%41". A "%" without two digits stays.
std::string PercentDecode(std::string_view text);

}
