#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/net/TestAuthority.h"

// For tests alone.
namespace mailer::net::testing {

// A server on loopback that plays conversations written down line by line:
//
//     S: +OK ready           sends the line
//     C: USER ann            expects it; * stands for any text
//     S- half a li           sends the bytes without a line end; \r \n \0 and \\ are understood
//     C- 1000                takes this many bytes, whatever they are
//     TLS                    makes the handshake
//     CUT                    breaks the connection off, as a dead router would
//     CLOSE                  ends it properly
//     SILENCE                says nothing more until the client goes
//
// Blanks before a line and empty lines don't count. After the last line the client has to go without another
// word.
class ScriptedServer {
public:
    // One script for each connection, in the order in which they come.
    explicit ScriptedServer(std::vector<std::string> scripts, Identity identity = {});
    explicit ScriptedServer(std::string_view script, Identity identity = {})
        : ScriptedServer(std::vector<std::string>{std::string(script)}, std::move(identity)) {}
    // Ends whatever is still going on.
    ~ScriptedServer();

    std::uint16_t Port() const;

    // Waits until every script has been played, and says what went otherwise than written; empty when
    // nothing. For use after the client has closed its connections.
    std::string Problem();

private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}
