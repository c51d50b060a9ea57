#pragma once

// For tests of secure mail: other people's programs and keys.

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <string>

#include "core/Ascii.h"
#include "core/platform/Process.h"
#include "support/TestData.h"

namespace mailer {

inline std::string Mixed(const std::string& first, const std::string& second) {
    return "Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\n" + first + "\r\n--m\r\n" + second +
           "\r\n--m--\r\n";
}

// A folder in which shell commands run. While it exists, the program under test has the empty GnuPG home
// "own", and the command "peer" is gpg with another one.
class SecurePeers {
public:
    SecurePeers() {
        Run("mkdir -m 700 own other; echo s2k-count 65536 | tee own/gpg-agent.conf > other/gpg-agent.conf");
        ::setenv("GNUPGHOME", Path("own").c_str(), 1);
    }
    ~SecurePeers() {
        Run("gpgconf --homedir $PWD/own --kill all; gpgconf --homedir $PWD/other --kill all");
        ::setenv("PATH", path_.c_str(), 1);
        ::unsetenv("GNUPGHOME");
    }

    std::filesystem::path Path(std::string_view name) const { return folder_ / name; }
    void Write(std::string_view name, std::string_view bytes) const {
        std::ofstream(Path(name), std::ios::binary) << bytes;
    }

    platform::ProcessResult Try(const std::string& script, std::string_view input = {}) const {
        platform::ProcessOptions options;
        options.input = input;
        const std::string start =
            "set -e -o pipefail; PATH=$2; cd \"$1\"\n"
            "own() { gpg --homedir $PWD/own --batch --yes --pinentry-mode loopback \"$@\"; }\n"
            "peer() { own --utf8-strings --homedir $PWD/other --trust-model always --passphrase '' \"$@\"; "
            "}\n";
        return platform::RunProcess("/bin/bash", {"-c", start + script, "-", folder_.Path(), path_}, options)
            .ValueOr({-1, {}, {}});
    }
    // Returns the output of a script that must succeed.
    std::string Run(const std::string& script, std::string_view input = {}) const {
        const platform::ProcessResult result = Try(script, input);
        EXPECT_EQ(result.exitCode, 0) << script << "\n" << result.errors;
        return result.output;
    }

    // Gives the peer a key, and writes its public part to NAME.asc.
    void MakePeerKey(const std::string& name, const std::string& address,
                     const std::string& options = {}) const {
        Run("peer " + options + " --quick-generate-key '" + name + " <" + address +
            ">' future-default default " + (options.empty() ? "never" : "1d") +
            "; peer -a --export '=" + name + " <" + address + ">' > " + name + ".asc");
    }
    // Writes NAME.key and NAME.pem, issued by the authority ca.pem.
    void MakeCertificate(const std::string& name, const std::string& address,
                         const std::string& usage = "emailProtection") const {
        Run("[ -e ca.pem ] || openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj "
            "/CN=Authority -keyout ca.key -out ca.pem\n"
            "openssl req -x509 -CA ca.pem -CAkey ca.key -newkey rsa:2048 -nodes -subj /CN=" +
            name + " -keyout " + name + ".key -out " + name +
            ".pem -addext basicConstraints=CA:FALSE -addext extendedKeyUsage=" + usage +
            " -addext subjectAltName=email:" + address);
    }
    // Puts a script in the place of gpg for the program under test. An empty one leaves it without any.
    void ReplaceGpg(const std::string& script) const {
        Run("mkdir -p bin; rm -f bin/gpg");
        if (!script.empty())
            Run("cat > bin/gpg; chmod +x bin/gpg", "#!/bin/bash\nPATH=" + path_ + "\n" + script + "\n");
        ::setenv("PATH", Path("bin").c_str(), 1);
    }

    static std::string Crlf(std::string_view text) { return Join(SplitLines(text), "\r\n") + "\r\n"; }
    static std::string PgpSigned(const std::string& entity, const std::string& signature) {
        return "Content-Type: multipart/signed; protocol=\"application/pgp-signature\"; "
               "boundary=s\r\n\r\n--s\r\n" +
               entity + "\r\n--s\r\nContent-Type: application/pgp-signature\r\n\r\n" + Crlf(signature) +
               "--s--\r\n";
    }
    static std::string PgpEncrypted(const std::string& armour) {
        return "Content-Type: multipart/encrypted; protocol=\"application/pgp-encrypted\"; "
               "boundary=e\r\n\r\n--e\r\n"
               "Content-Type: application/pgp-encrypted\r\n\r\nVersion: 1\r\n--e\r\n"
               "Content-Type: application/octet-stream\r\n\r\n" +
               Crlf(armour) + "--e--\r\n";
    }

private:
    const TestFolder folder_;
    const std::string path_ = std::getenv("PATH");
};

}
