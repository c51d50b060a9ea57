// The servers of large providers, which need no request to the network.

#include <algorithm>
#include <array>

#include "settings/ServerInfo.h"

namespace mailer {

namespace {

// Each value is a single bit, so traits can be combined with | and tested one by one with &. For
// example, kAppPassword | kFilesSent is 12, and 12 & kStartTls is 0.
enum Trait : unsigned {
    kStartTls = 1,    // The SMTP server expects STARTTLS on port 587.
    kShortLogin = 2,  // The login is the part before the "@".
    kAppPassword = 4, // The usual password is refused.
    kFilesSent = 8,   // The SMTP server puts a copy of each message into Sent.
};

// The rows of the table fill these fields by position, so a new field belongs at the end, or every
// row must change with it.
struct Provider {
    std::string_view domains; // Separated by spaces.
    // Host names without a port or scheme. An empty name means that the table has no server for
    // that protocol, as with POP3 for icloud.com.
    std::string_view imap, pop3, smtp;
    // A row without traits means no STARTTLS, the whole address as login, no app password and no
    // copy filed by the server.
    unsigned traits = 0;
};

// FindKnownServers takes the first row that lists the domain, so a domain should stand in one row
// only. Long domain lists are split into adjacent literals, which the language joins without a
// separator; the space before the closing quote keeps two domains from merging into one word.
constexpr Provider kProviders[] = {
    {"gmail.com googlemail.com", "imap.gmail.com", "pop.gmail.com", "smtp.gmail.com",
     kAppPassword | kFilesSent},
    {"outlook.com outlook.de outlook.fr outlook.it outlook.es hotmail.com hotmail.co.uk hotmail.de "
     "hotmail.fr "
     "hotmail.it hotmail.es live.com live.co.uk live.de live.fr live.it live.nl msn.com",
     "outlook.office365.com", "outlook.office365.com", "smtp-mail.outlook.com", kStartTls | kFilesSent},
    {"yahoo.com yahoo.co.uk yahoo.de yahoo.fr yahoo.it yahoo.es yahoo.ca yahoo.co.in yahoo.com.br "
     "yahoo.com.au "
     "ymail.com rocketmail.com myyahoo.com",
     "imap.mail.yahoo.com", "pop.mail.yahoo.com", "smtp.mail.yahoo.com", kAppPassword | kFilesSent},
    {"aol.com aim.com", "imap.aol.com", "pop.aol.com", "smtp.aol.com", kAppPassword | kFilesSent},
    {"icloud.com me.com mac.com", "imap.mail.me.com", "", "smtp.mail.me.com",
     kStartTls | kAppPassword | kFilesSent},
    {"att.net sbcglobal.net bellsouth.net ameritech.net pacbell.net", "imap.mail.att.net", "inbound.att.net",
     "smtp.mail.att.net", kAppPassword | kFilesSent},
    {"gmx.de gmx.net gmx.at gmx.ch gmx.eu", "imap.gmx.net", "pop.gmx.net", "mail.gmx.net"},
    {"gmx.com gmx.us gmx.co.uk gmx.fr", "imap.gmx.com", "pop.gmx.com", "mail.gmx.com"},
    {"mail.com email.com usa.com", "imap.mail.com", "pop.mail.com", "smtp.mail.com"},
    {"web.de", "imap.web.de", "pop3.web.de", "smtp.web.de", kStartTls},
    {"t-online.de magenta.de", "secureimap.t-online.de", "securepop.t-online.de", "securesmtp.t-online.de"},
    {"freenet.de", "mx.freenet.de", "mx.freenet.de", "mx.freenet.de", kStartTls},
    {"posteo.de posteo.net posteo.org posteo.eu posteo.at posteo.ch", "posteo.de", "posteo.de", "posteo.de"},
    {"mailbox.org", "imap.mailbox.org", "pop3.mailbox.org", "smtp.mailbox.org"},
    {"a1.net aon.at", "securemail.a1.net", "securemail.a1.net", "securemail.a1.net"},
    {"bluewin.ch", "imaps.bluewin.ch", "pop3s.bluewin.ch", "smtpauths.bluewin.ch"},
    {"fastmail.com fastmail.fm", "imap.fastmail.com", "pop.fastmail.com", "smtp.fastmail.com", kAppPassword},
    {"zohomail.com zoho.com", "imap.zoho.com", "pop.zoho.com", "smtp.zoho.com", kFilesSent},
    {"zohomail.eu", "imap.zoho.eu", "pop.zoho.eu", "smtp.zoho.eu", kFilesSent},
    {"hushmail.com", "imap.hushmail.com", "pop.hushmail.com", "smtp.hushmail.com"},
    {"runbox.com", "mail.runbox.com", "mail.runbox.com", "mail.runbox.com"},
    {"mailfence.com", "imap.mailfence.com", "pop.mailfence.com", "smtp.mailfence.com"},
    {"riseup.net", "mail.riseup.net", "mail.riseup.net", "mail.riseup.net", kShortLogin},
    {"yandex.com", "imap.yandex.com", "pop.yandex.com", "smtp.yandex.com", kAppPassword | kFilesSent},
    {"yandex.ru yandex.by yandex.kz ya.ru", "imap.yandex.ru", "pop.yandex.ru", "smtp.yandex.ru",
     kAppPassword | kFilesSent},
    {"mail.ru inbox.ru list.ru bk.ru internet.ru", "imap.mail.ru", "pop.mail.ru", "smtp.mail.ru",
     kAppPassword | kFilesSent},
    {"rambler.ru lenta.ru autorambler.ru myrambler.ru ro.ru", "imap.rambler.ru", "pop.rambler.ru",
     "smtp.rambler.ru"},
    {"ukr.net", "imap.ukr.net", "pop3.ukr.net", "smtp.ukr.net", kAppPassword},
    {"i.ua", "imap.i.ua", "pop3.i.ua", "smtp.i.ua"},
    {"abv.bg", "imap.abv.bg", "pop3.abv.bg", "smtp.abv.bg"},
    {"wp.pl", "imap.wp.pl", "pop3.wp.pl", "smtp.wp.pl"},
    {"o2.pl tlen.pl go2.pl", "poczta.o2.pl", "poczta.o2.pl", "poczta.o2.pl"},
    {"onet.pl op.pl vp.pl onet.eu poczta.onet.pl", "imap.poczta.onet.pl", "pop3.poczta.onet.pl",
     "smtp.poczta.onet.pl"},
    {"interia.pl interia.eu poczta.fm", "poczta.interia.pl", "poczta.interia.pl", "poczta.interia.pl"},
    {"seznam.cz email.cz post.cz spoluzaci.cz", "imap.seznam.cz", "pop3.seznam.cz", "smtp.seznam.cz"},
    {"orange.fr wanadoo.fr", "imap.orange.fr", "pop.orange.fr", "smtp.orange.fr"},
    {"free.fr", "imap.free.fr", "pop.free.fr", "smtp.free.fr", kShortLogin},
    {"laposte.net", "imap.laposte.net", "pop.laposte.net", "smtp.laposte.net", kShortLogin},
    {"sfr.fr neuf.fr", "imap.sfr.fr", "pop.sfr.fr", "smtp.sfr.fr"},
    {"libero.it", "imapmail.libero.it", "popmail.libero.it", "smtp.libero.it"},
    {"virgilio.it", "in.virgilio.it", "in.virgilio.it", "out.virgilio.it"},
    {"tiscali.it", "imap.tiscali.it", "pop.tiscali.it", "smtp.tiscali.it"},
    {"btinternet.com", "mail.btinternet.com", "mail.btinternet.com", "mail.btinternet.com"},
    {"virginmedia.com", "imap.virginmedia.com", "pop3.virginmedia.com", "smtp.virginmedia.com"},
    {"qq.com foxmail.com", "imap.qq.com", "pop.qq.com", "smtp.qq.com", kAppPassword},
    {"163.com", "imap.163.com", "pop.163.com", "smtp.163.com", kAppPassword},
    {"126.com", "imap.126.com", "pop.126.com", "smtp.126.com", kAppPassword},
    {"bigpond.com bigpond.net.au", "imap.telstra.com", "pop.telstra.com", "smtp.telstra.com"},
};

// Providers give other servers of theirs names in the same domain.
std::string_view ServerDomain(std::string_view host) {
    // Cuts off the first label: "imap.gmail.com" becomes "gmail.com", and "imap.mail.yahoo.com"
    // becomes "mail.yahoo.com".
    const std::size_t dot = host.find('.');
    const std::string_view domain = dot == host.npos ? std::string_view() : host.substr(dot + 1);
    // If the remainder has no dot, it is a bare top-level domain or empty, and the full host is
    // kept. So "posteo.de" stays as it is instead of becoming "de", which would match unrelated
    // servers.
    return domain.find('.') == domain.npos ? host : domain;
}

}

// Tells whether the provider itself puts sent messages into Sent, judged by the account's two
// server names rather than by its address. Servers that belong to no row of the table give false.
bool FilesSentMail(std::string_view smtpServer, std::string_view mailServer) {
    const auto has = [](const Provider& provider, std::string_view server) {
        // The IMAP and SMTP hosts are both compared because a provider may use different domains
        // for them: outlook.office365.com yields "office365.com", but smtp-mail.outlook.com yields
        // "outlook.com".
        return std::ranges::any_of(std::array{provider.imap, provider.smtp}, [&](std::string_view host) {
            // Without the test for an empty host, a missing table entry would equal an empty
            // server name.
            return !host.empty() && EqualNoCase(ServerDomain(host), ServerDomain(server));
        });
    };
    // Both servers must match the same row. smtp.gmail.com with imap.gmail.com gives true, but
    // smtp.gmail.com with imap.gmx.net gives false, because no single row covers both.
    return std::ranges::any_of(kProviders, [&](const Provider& provider) {
        return (provider.traits & kFilesSent) != 0 && has(provider, Trim(smtpServer)) &&
               has(provider, Trim(mailServer));
    });
}

// Returns the settings as text made by WriteServerInfo, or nullopt if the table doesn't list the
// domain. The comparison ignores case but needs the whole domain: "GMAIL.COM" is found,
// "mail.gmail.com" is not.
std::optional<std::string> FindKnownServers(std::string_view domain) {
    // The inner loop works on a copy of the domain list and takes one word off the front per
    // round, so it ends when the copy is empty and the table stays unchanged. For "googlemail.com"
    // the first row matches in its second round. The result is written for the domain that was
    // asked for, not for the first one in the row.
    for (const Provider& provider : kProviders)
        for (std::string_view rest = provider.domains; !rest.empty();)
            if (EqualNoCase(CutToken(rest, ' '), domain))
                return WriteServerInfo(domain, {.imap = {std::string(provider.imap)},
                                                .pop3 = {std::string(provider.pop3)},
                                                .smtp = {.host = std::string(provider.smtp),
                                                         .startTls = (provider.traits & kStartTls) != 0},
                                                .loginIsAddress = !(provider.traits & kShortLogin),
                                                .needsAppPassword = (provider.traits & kAppPassword) != 0});
    // An unlisted domain isn't an error; the caller learns only that the table has no answer.
    return std::nullopt;
}

}
