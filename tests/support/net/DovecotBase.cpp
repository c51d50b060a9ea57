#include "support/net/DovecotBase.h"

#include <fstream>
#include <iterator>
#include <sstream>

#include "support/net/ServerProcess.h"

namespace mailer::net::testing {

namespace {

const char kBase[] = R"(
2.4 dovecot_config_version = 2.4.0
2.4 dovecot_storage_version = 2.4.0
base_dir = @FOLDER@/run
state_dir = @FOLDER@/run
log_path = @FOLDER@/dovecot.log
default_internal_user = @USER@
default_internal_group = @GROUP@
default_login_user = @USER@
listen = 127.0.0.1
2.3 ssl_cert = <@FOLDER@/server.crt
2.3 ssl_key = <@FOLDER@/server.key
2.3 disable_plaintext_auth = no
2.4 ssl_server_cert_file = @FOLDER@/server.crt
2.4 ssl_server_key_file = @FOLDER@/server.key
2.4 auth_allow_cleartext = yes
auth_failure_delay = 0
first_valid_uid = 1
mail_max_userip_connections = 100
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
)";

// The package's own configuration names the version that it is written for; up to 2.3 there was no such line.
bool IsNewDovecot() {
    std::ifstream file(UnpackedServer("dovecot") / "usr/share/dovecot/dovecot.conf");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    return text.find("dovecot_config_version") != std::string::npos;
}

}

std::string DovecotConfiguration(const std::string& own) {
    const std::string version = IsNewDovecot() ? "2.4 " : "2.3 ";
    std::istringstream lines(kBase + own);
    std::string result;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(version))
            line.erase(0, version.size());
        else if (line.starts_with("2."))
            continue;
        result += line + '\n';
    }
    return result;
}

}
