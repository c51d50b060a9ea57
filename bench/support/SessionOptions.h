/*
 * Sorts the command line into options with values and plain words, and reads the master key while
 * it does so. A program constructs the options, asks Problem(), and goes on only if that returns
 * null. ApplyTo() then copies the options into an account, and relies on the kind of security
 * having been checked.
 */
#pragma once

#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <vector>

#include "core/Ascii.h"
#include "crypto/EncipheredFile.h"
#include "store/accounts/Account.h"

namespace mailer {

// The command line of the programs that talk to a mail server.
struct SessionOptions {
    static constexpr const char* kHelp =
        "Options:\n"
        "  --key-file FILE        the 32 bytes of the master key\n"
        "  --data FOLDER          the data folder\n"
        "  --host NAME            the server (localhost)\n"
        "  --port N               its port (that of the protocol and security)\n"
        "  --security KIND        tls (usual), starttls or plain\n"
        "  --authority FILE       trusted authorities, PEM, in place of the system's\n"
        "  --user NAME            the log-in; without it nothing is sent that needs one\n"
        "  --password-file FILE   the first line is the password\n";

    SessionOptions(int argc, char** argv) {
        for (int i = 1; i < argc; ++i) {
            const std::string word = argv[i];
            // An option takes the next word as its value, even one that begins with dashes. With
            // "--port 143 list", the port is "143" and "list" is a plain word. --help and an
            // option at the very end get an empty value, and a repeated option keeps its last one.
            if (word.starts_with("--"))
                values[word] = word != "--help" && i + 1 < argc ? argv[++i] : "";
            else
                words.push_back(word);
        }
        // Without the option, the name is empty, the file does not open and FromBytes gets no
        // bytes. Problem() reports the null key later.
        std::ifstream keyFile(values["--key-file"], std::ios::binary);
        key = crypto::MasterKey::FromBytes(std::string(std::istreambuf_iterator<char>(keyFile), {}));
    }

    // Returns what is wrong with the command line, or null.
    const char* Problem() {
        if (!key) return "--key-file must name a file of 32 bytes; --help says the rest";
        if (values["--data"].empty() || words.empty())
            return "a data folder and a command are needed; --help says the rest";
        // An empty value, as from a --security at the end of the line, is refused here too.
        return kSecurity.contains(values["--security"]) ? nullptr : "--security is tls, starttls or plain";
    }

    // The account's properties for one kind of server.
    struct Server {
        // These are references, so the properties must outlive this object.
        const Property<std::string>& host;
        const Property<std::int32_t>&security, &port, &tlsPort;
    };
    // Call it only after Problem() has returned null: at() throws for an unknown kind of security.
    void ApplyTo(TUser& account, const Server& server) {
        const std::string& security = values["--security"];
        account.Set(server.host, values["--host"]);
        account.Set(server.security, kSecurity.at(security));
        // Without a readable number the account keeps the port it has. TLS has a port property of
        // its own, while starttls and plain share the other.
        if (const auto port = ParseInteger<std::int32_t>(values["--port"]))
            account.Set(security == "tls" ? server.tlsPort : server.port, *port);
        account.Set(AccountProperty::PlainLoginAllowed, security == "plain");
        account.SetUserName(values["--user"]);
        // Only the first line counts, without its line feed. If the file can't be read or is
        // empty, the password isn't set.
        std::ifstream file(values["--password-file"]);
        if (std::string password; std::getline(file, password)) account.SetPassword(password);
    }

    // These defaults are in place before the constructor's body runs, so the command line
    // overwrites them.
    std::map<std::string, std::string> values{{"--host", "localhost"}, {"--security", "tls"}};
    std::vector<std::string> words; // The command and its arguments.
    std::shared_ptr<const crypto::MasterKey> key;

private:
    static inline const std::map<std::string, std::int32_t> kSecurity{
        {"plain", 0}, {"starttls", 1}, {"tls", 2}};
};

}
