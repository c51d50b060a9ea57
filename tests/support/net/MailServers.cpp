#include "support/net/MailServers.h"

#include <unistd.h>

#include <chrono>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <utility>

#include "core/Ascii.h"
#include "support/net/DovecotBase.h"

namespace mailer::net::testing {

namespace {

using namespace std::chrono_literals;

const char kDovecot[] = R"(
protocols = pop3 imap
ssl = yes
auth_mechanisms = plain login cram-md5 apop
2.3 mail_location = maildir:@FOLDER@/mail
2.3 passdb {
2.3   driver = passwd-file
2.3   args = scheme=plain @FOLDER@/users
2.3 }
2.3 userdb {
2.3   driver = static
2.3   args = uid=@UID@ gid=@GID@ home=@FOLDER@/home
2.3 }
2.4 mail_driver = maildir
2.4 mail_path = @FOLDER@/mail
2.4 passdb passwd-file {
2.4   passwd_file_path = @FOLDER@/users
2.4 }
2.4 userdb static {
2.4   fields {
2.4     uid = @UID@
2.4     gid = @GID@
2.4     home = @FOLDER@/home
2.4   }
2.4 }
service pop3-login {
  chroot =
  inet_listener pop3 {
    port = @POP3@
  }
  inet_listener pop3s {
    port = @POP3S@
  }
}
service imap-login {
  chroot =
  inet_listener imap {
    port = @IMAP@
  }
  inet_listener imaps {
    port = @IMAPS@
  }
}
)";

const char kExim[] = R"(
exim_user = @USER@
exim_group = @GROUP@
keep_environment =
primary_hostname = mail.test
spool_directory = @FOLDER@/spool
log_file_path = @FOLDER@/exim-%s.log
pid_file_path = @FOLDER@/exim.pid
local_interfaces = 127.0.0.1
daemon_smtp_ports = @SMTP@ : @SMTPS@
tls_on_connect_ports = @SMTPS@
tls_advertise_hosts = *
tls_certificate = @FOLDER@/server.crt
tls_privatekey = @FOLDER@/server.key
dsn_advertise_hosts = *
message_size_limit = 1M
recipients_max = 20
smtp_accept_queue_per_connection = 0
never_users =
host_lookup =
rfc1413_hosts =
acl_smtp_rcpt = check_recipient
acl_smtp_data = accept
begin acl
check_recipient:
  deny message = There is nobody of that name
    local_parts = unknown
  accept local_parts = sink
  accept authenticated = *
  deny message = Please log in
begin routers
sink:
  driver = redirect
  local_parts = sink
  data = :blackhole:
everybody:
  driver = accept
  transport = mailbox
begin transports
mailbox:
  driver = appendfile
  maildir_format
  directory = @FOLDER@/mail
  envelope_to_add
  return_path_add
  user = @USER@
  group = @GROUP@
begin authenticators
plain:
  driver = plaintext
  public_name = PLAIN
  server_condition = ${if and {{eq{$auth2}{ann}}{eq{$auth3}{correct horse}}}}
  server_set_id = $auth2
cram:
  driver = cram_md5
  public_name = CRAM-MD5
  server_secret = ${if eq{$auth1}{ann}{correct horse}fail}
  server_set_id = $auth1
)";

}

MailServers::MailServers(Ids ids) : ids_(ids), folder_(MakeServerFolder()) {
    // Between choosing a port and taking it, somebody else may have it.
    for (int tries = 1;; ++tries) {
        try {
            Launch();
            return;
        } catch (const std::runtime_error&) {
            StopAll();
            if (tries == 3) throw;
        }
    }
}

MailServers::~MailServers() { StopAll(); }

void MailServers::Launch() {
    for (std::uint16_t* port :
         {&ports_.pop3, &ports_.pop3s, &ports_.imap, &ports_.imaps, &ports_.smtp, &ports_.smtps})
        *port = FreePort();
    std::filesystem::create_directory(folder_);
    for (const char* name : {"run", "home", "spool", "mail", "mail/new", "mail/cur", "mail/tmp"})
        std::filesystem::create_directory(folder_ / name);
    const Identity identity = authority_.Issue({kHost, "127.0.0.1"});
    WriteFile("server.crt", identity.certificate);
    WriteFile("server.key", identity.key);
    WriteFile("users", std::string(kUser) + ":{PLAIN}" + kPassword + "\n");
    const char* const numbers = "2.3 pop3_uidl_format = %u\n2.4 pop3_uidl_format = %{uid}\n";
    WriteFile("dovecot.conf",
              DovecotConfiguration(std::string(kDovecot) + (ids_ == Ids::Numbers ? numbers : "")));
    WriteFile("exim.conf", kExim);
    GiveToServerAccount(folder_);
    using Command = std::vector<std::string>;
    dovecot_.emplace("dovecot", Command{"/usr/sbin/dovecot", "-F", "-c", folder_ / "dovecot.conf"},
                     folder_ / "output.log");
    exim_.emplace("exim", Command{"/usr/sbin/exim4", "-C", folder_ / "exim.conf", "-bdf"},
                  folder_ / "output.log");
    dovecot_->WaitForPort(ports_.pop3);
    exim_->WaitForPort(ports_.smtp);
}

void MailServers::StopAll() {
    exim_.reset();
    dovecot_.reset();
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

void MailServers::WriteFile(const std::string& name, std::string_view text) const {
    std::string filled = FillServerConfiguration(std::string(text), folder_);
    const std::pair<const char*, std::string> values[] = {
        {"@POP3@", std::to_string(ports_.pop3)}, {"@POP3S@", std::to_string(ports_.pop3s)},
        {"@IMAP@", std::to_string(ports_.imap)}, {"@IMAPS@", std::to_string(ports_.imaps)},
        {"@SMTP@", std::to_string(ports_.smtp)}, {"@SMTPS@", std::to_string(ports_.smtps)},
    };
    for (const auto& [place, value] : values) filled = ReplaceAll(std::move(filled), place, value);
    std::ofstream(folder_ / name, std::ios::binary) << filled;
}

void MailServers::Deliver(std::string_view message) {
    if (ids_ == Ids::Numbers && GetMailFiles().empty())
        for (const std::filesystem::path mailbox = folder_ / "mail";
             const std::string name : {"dovecot-uidlist", "dovecot.index", "dovecot.index.log",
                                       "dovecot.index.log.2", "dovecot.index.cache"})
            std::filesystem::remove(mailbox / name);
    const std::string name = std::to_string(1'700'000'000 + ++delivered_) + ".test";
    std::ofstream(folder_ / "mail/tmp" / name, std::ios::binary) << message;
    GiveToServerAccount(folder_ / "mail/tmp" / name);
    std::filesystem::rename(folder_ / "mail/tmp" / name, folder_ / "mail/new" / name);
}

std::vector<std::filesystem::path> MailServers::GetMailFiles() const {
    std::vector<std::filesystem::path> files;
    for (const char* name : {"mail/new", "mail/cur"})
        for (const auto& entry : std::filesystem::directory_iterator(folder_ / name))
            files.push_back(entry.path());
    return files;
}

bool MailServers::WaitForMessages(std::size_t count) const {
    for (int tries = 0; tries < 1200; ++tries, std::this_thread::sleep_for(50ms))
        if (GetMailFiles().size() >= count) return true;
    return false;
}

}
