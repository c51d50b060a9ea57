#pragma once

namespace mailer::net::testing {

// The start of every Dovecot configuration: all files in one folder, loopback only, no root and no delays.
// FillServerConfiguration replaces the placeholders.
inline constexpr char kDovecotBase[] = R"(
base_dir = @FOLDER@/run
state_dir = @FOLDER@/run
log_path = @FOLDER@/dovecot.log
default_internal_user = @USER@
default_internal_group = @GROUP@
default_login_user = @USER@
listen = 127.0.0.1
ssl_cert = <@FOLDER@/server.crt
ssl_key = <@FOLDER@/server.key
disable_plaintext_auth = no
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

}
