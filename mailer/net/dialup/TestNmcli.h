#pragma once

#include <filesystem>
#include <fstream>

namespace mailer::dialup {

// For tests: an nmcli with the entry "My:ISP", steered by files beside it. It notes what it does in "calls".
// Dialling fails once for each line of "busy", and needs a password if "locked" exists. Like the real
// one, it then wants every field of the login.
inline void WriteScriptedNmcli(const std::filesystem::path& file) {
    std::ofstream(file) << R"sh(#!/bin/sh
cd "$(dirname "$0")"
case "$*" in
--terse*) : >listed; echo "lo:u0:loopback:lo:activated"; echo "My\\:ISP:u1:pppoe:tty0:$(cat state)";;
--get-values*) echo own;;
*modify*) echo "user $7" >>calls;;
*" up "*)
    given=$(cat); echo "up $(echo "$given" | grep password)" >>calls; echo "$*" >>arguments
    if [ -s busy ]; then sed -i 1d busy; printf "Error: The line is busy\nHint: use journalctl\n" >&2; exit 4; fi
    if [ -e locked ] && [ "$(echo "$given" | grep -cE '^pppoe.(username|service|password):')" != 3 ]
    then echo "not given in 'passwd-file'" >&2; exit 4; fi
    echo activated >state;;
*down*) echo down >>calls; : >state;;
esac
)sh";
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
}

}
