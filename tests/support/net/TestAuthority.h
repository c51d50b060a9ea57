#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "core/platform/File.h"

// For tests alone.
namespace mailer::net::testing {

// A server's certificate with its key, PEM.
struct Identity {
    std::string certificate;
    std::string key;
};

// A certificate authority that lives as long as the test.
class TestAuthority {
public:
    TestAuthority();
    ~TestAuthority();

    // What a client has to trust, PEM.
    const std::filesystem::path& File() const { return file_; }

    // For host names and addresses ("localhost", "*.example.org", "127.0.0.1"); valid from yesterday on.
    Identity Issue(const std::vector<std::string>& hosts,
                   std::chrono::hours validFor = std::chrono::hours(24), const char* digest = "SHA256") const;

    // Its own certificate, DER.
    std::string Der() const;

private:
    struct Keys;
    platform::PrivateFolder folder_;
    std::filesystem::path file_;
    std::unique_ptr<Keys> keys_;
};

}
