#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/net/TestAuthority.h"

namespace mailer::net::testing {

// A test server on loopback that follows a script:
//
//     S: +OK ready           sends the line
//     C: USER ann            expects the line from the client; * matches any text
//     S- half a li           sends the bytes without a line end; \\ \r \n and \0 are escapes
//     C- 1000                reads this number of bytes
//     TLS                    performs the handshake
//     ALERT                  reports a TLS error and closes the connection
//     CUT                    resets the connection
//     CLOSE                  closes the connection
//     SILENCE                sends nothing until the client closes the connection
//
// Leading spaces and empty lines are ignored. After the last line, the client must close the connection
// without sending anything else.
class ScriptedServer {
public:
    // Each script is for one connection, in the order in which the client opens them.
    // With small buffers, a client that does not read while it sends blocks, and its test fails.
    explicit ScriptedServer(std::vector<std::string> scripts, Identity identity = {},
                            int bufferSize = 64 * 1024);
    explicit ScriptedServer(std::string_view script, Identity identity = {})
        : ScriptedServer(std::vector<std::string>{std::string(script)}, std::move(identity)) {}
    // Closes all connections.
    ~ScriptedServer();

    std::uint16_t Port() const;

    // Waits for the end of all scripts, and returns the first difference from them, or an empty string. Call
    // it after the client has closed its connections.
    std::string Problem();

private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}
