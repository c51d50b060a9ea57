#include "support/net/ProviderServer.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

namespace mailer::net::testing {

ProviderServer::ProviderServer(const std::string& profile) {
    process_.emplace(std::vector<std::string>{SourceFolder() / "tests/servers/providers.py", profile,
                                              std::to_string(imapPort_), std::to_string(smtpPort_),
                                              std::to_string(controlPort_)},
                     folder_ / "output.log");
    process_->WaitForPort(controlPort_);
}

ProviderServer::~ProviderServer() {
    process_.reset();
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

std::string ProviderServer::Python(const std::string& script) const {
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(controlPort_)};
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int connection = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    bool isRunning = ::connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    for (std::size_t at = 0; isRunning && at < script.size();) {
        const ssize_t sent = ::send(connection, script.data() + at, script.size() - at, MSG_NOSIGNAL);
        isRunning = sent > 0;
        at += static_cast<std::size_t>(sent);
    }
    ::shutdown(connection, SHUT_WR);
    std::string output;
    char block[4096];
    for (ssize_t size; (size = ::read(connection, block, sizeof block)) > 0;)
        output.append(block, static_cast<std::size_t>(size));
    ::close(connection);
    if (!isRunning || output.find("FAILED ") != output.npos)
        throw std::runtime_error("a script for the provider's server: " + output);
    return output;
}

}
