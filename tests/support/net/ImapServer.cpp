#include "support/net/ImapServer.h"

#include <fstream>
#include <stdexcept>
#include <utility>

#include "core/Ascii.h"
#include "core/platform/Process.h"
#include "support/net/DovecotBase.h"

namespace mailer::net::testing {

namespace {

const char kDovecot[] = R"(
protocols = imap
default_vsz_limit = 2G
auth_mechanisms = plain cram-md5
mail_fsync = never
2.3 mail_location = maildir:@FOLDER@/mail:LAYOUT=@LAYOUT@
2.4 mail_driver = maildir
2.4 mail_path = @FOLDER@/mail
2.4 mailbox_list_layout = @LAYOUT@
namespace inbox {
  separator = /
  inbox = yes
  mailbox "Gesendete Objekte" {
    special_use = \Sent
  }
  mailbox Papierkorb {
    special_use = \Trash
  }
}
2.3 passdb {
2.3   driver = static
2.3   args = password=secret
2.3 }
2.3 userdb {
2.3   driver = static
2.3   args = uid=@UID@ gid=@GID@ home=@FOLDER@/conf
2.3 }
2.4 passdb static {
2.4   password = secret
2.4 }
2.4 userdb static {
2.4   fields {
2.4     uid = @UID@
2.4     gid = @GID@
2.4     home = @FOLDER@/conf
2.4   }
2.4 }
service imap-login {
  chroot =
  inet_listener imap {
    port = @PORT@
  }
  inet_listener imaps {
    port = 0
  }
}
)";

const char kCyrus[] = R"(
configdirectory: @FOLDER@/conf
defaultpartition: default
partition-default: @FOLDER@/mail
cyrus_user: @USER@
cyrus_group: @GROUP@
servername: localhost
allowplaintext: yes
allowstarttls: yes
delete_mode: immediate
sasl_pwcheck_method: auxprop
sasl_sasldb_path: @FOLDER@/conf/sasldb
sasl_mech_list: PLAIN CRAM-MD5
failedloginpause: 0
autocreate_quota: 0
unixhierarchysep: no
imapidlepoll: 1
maxmessagesize: 1000000000
skiplist_unsafe: yes
idlesocket: @FOLDER@/conf/socket/idle
tls_server_cert: @FOLDER@/server.crt
tls_server_key: @FOLDER@/server.key
)";

const char kCyrusServices[] = R"(
START {
  recover cmd="/usr/lib/cyrus/bin/ctl_cyrusdb -C @FOLDER@/imapd.conf -r"
}
SERVICES {
  imap cmd="/usr/lib/cyrus/bin/imapd -C @FOLDER@/imapd.conf" listen="127.0.0.1:@PORT@" proto="tcp4"
}
)";

const char kCyrusStart[] = R"(
echo secret | /usr/sbin/saslpasswd2 -p -c -f @FOLDER@/conf/sasldb -u localhost ann
export CYRUS_USER=@USER@
# It signals its whole process group when it ends.
exec setsid /usr/lib/cyrus/bin/master -C @FOLDER@/imapd.conf -M @FOLDER@/cyrus.conf -p @FOLDER@/run/pid
)";

}

ImapServer::ImapServer(std::string name, bool hasOtherNames)
    : name_(std::move(name)), hasOtherNames_(hasOtherNames), folder_(MakeServerFolder()) {
    for (const char* below :
         {"run", "conf/db", "conf/socket", "conf/proc", "conf/lock", "mail/cur", "mail/new", "mail/tmp"})
        std::filesystem::create_directories(folder_ / below);
    const Identity identity = authority_.Issue({kHost, "127.0.0.1"});
    Write("server.crt", identity.certificate);
    Write("server.key", identity.key);
    // Another process may take the port between choosing and binding it.
    for (int tries = 1;; ++tries) {
        try {
            Launch();
            return;
        } catch (const std::runtime_error&) {
            if (tries == 3) throw;
        }
    }
}

ImapServer::~ImapServer() {
    process_.reset();
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

void ImapServer::Launch() {
    port_ = FreePort();
    Write("dovecot.conf",
          DovecotConfiguration(ReplaceAll(kDovecot, "@LAYOUT@", hasOtherNames_ ? "maildir++" : "fs")));
    Write("imapd.conf", kCyrus + std::string("altnamespace: ") + (hasOtherNames_ ? "no\n" : "yes\n"));
    Write("cyrus.conf", kCyrusServices);
    Write("cyrus.sh", kCyrusStart);
    GiveToServerAccount(folder_);
    using Command = std::vector<std::string>;
    process_.emplace(name_,
                     name_ == "cyrus" ? Command{"/bin/sh", folder_ / "cyrus.sh"}
                                      : Command{"/usr/sbin/dovecot", "-F", "-c", folder_ / "dovecot.conf"},
                     folder_ / "output.log");
    process_->WaitForPort(port_);
}

void ImapServer::Write(const std::string& name, std::string text) const {
    std::ofstream(folder_ / name, std::ios::binary)
        << FillServerConfiguration(ReplaceAll(std::move(text), "@PORT@", std::to_string(port_)), folder_);
}

std::string ImapServer::Python(const std::string& script) const {
    // A "python3" from PATH may be a slow wrapper.
    const auto run = platform::RunProcess(
        "/usr/bin/python3",
        {SourceFolder() / "tests/support/net/imap_client.py", std::to_string(port_), kUser, kPassword},
        {.input = script, .limit = std::chrono::minutes(3)});
    if (!run || run->exitCode != 0) throw std::runtime_error(run ? run->errors : run.error().text);
    return run->output;
}

}
