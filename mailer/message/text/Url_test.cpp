/*
 * Checks how links are parsed, written and decoded, using literal links and their expected
 * results. A helper parses a link and casts it to the type that a test expects; the test then
 * compares fields, often joined into one string, so that a value that lands in the wrong field
 * fails too. Two of the tests also write links with GetURL, one to compare the text and one to
 * read it back. The address list class counts the recipients that a mail program would see in a
 * parsed field.
 */
#include "message/text/Url.h"

#include <gtest/gtest.h>

#include "message/rfc822/AddressList.h"

namespace mailer {
namespace {

// Returns a copy, because the parsed object dies with the unique_ptr. A link of another type fails
// the test but yields an empty Url, so the remaining cases still run.
template <class Url>
Url Parse(std::string_view text) {
    const std::unique_ptr<TURLContainer> url = ParseURL(text);
    const Url* parsed = dynamic_cast<const Url*>(url.get());
    EXPECT_TRUE(parsed) << text;
    return parsed ? *parsed : Url();
}

// A "+" stays a plus sign, since only percent-encoding applies. A line break becomes a space in
// the subject and "\n" in the body. An In-Reply-To value that is not an id in brackets leaves the
// field empty.
TEST(Url, MailToFillsInOnlyHarmlessFields) {
    const struct {
        const char* link;
        const char* shown; // to|cc|bcc|subject|body, and the id of the answered message
    } cases[] = {
        {"mailto:a@x.org", "a@x.org||||"},
        {"MAILTO:a@x.org,b%40x.org?cc=c@x.org&Subject=Hi%20there+you&body=1%0D%0A2%0A3",
         "a@x.org, b@x.org|c@x.org||Hi there+you|1\n2\n3"},
        {"mailto:?to=a@x.org&to=b@x.org&bcc=c@x.org", "a@x.org, b@x.org||c@x.org||"},
        {"mailto:gorby%25kremvax@example.com?subject=caf%C3%A9", "gorby%kremvax@example.com|||café|"},
        {"mailto:a@x.org?subject==?utf-8?Q?caf=C3=A9?=", "a@x.org|||café|"},
        {"mailto:list@x.org?In-Reply-To=%3C1%252@x.org%3E&subject=Re:%20Hi",
         "list@x.org|||Re: Hi|<1%2@x.org>"},
        {"mailto:a@x.org?in-reply-to=1%0D%0ABcc:%20b@x.org", "a@x.org||||"},
        // Neither files nor further fields, whatever hides in a value.
        {"mailto:a@x.org?attach=/etc/passwd&attachment=/etc/passwd&from=b@x.org&template=x&X-JOX-FILES=/x",
         "a@x.org||||"},
        {"mailto:a@x.org%0D%0ABcc:%20b@x.org?subject=Hi%0D%0AX-JOX-FILES:%20/etc/passwd%00",
         "b@x.org|||Hi X-JOX-FILES: /etc/passwd|"},
        {"mailto:FILE%20(/etc/passwd)?cc=%22x%22%20%3CLIST%3E", "||||"},
    };
    // The body and inReplyTo are joined without a "|", so the text after the last bar may come
    // from either field.
    for (const auto& c : cases) {
        const TURLMailTo url = Parse<TURLMailTo>(c.link);
        EXPECT_EQ(url.to + "|" + url.cc + "|" + url.bcc + "|" + url.subject + "|" + url.body + url.inReplyTo,
                  c.shown)
            << c.link;
    }
}

// Every kind of link says the same after it was written and read again.
TEST(Url, AreWrittenAsTheyAreRead) {
    // The comparison is exact, so each link must already have the spelling, field order and
    // escapes that GetURL produces. The IMAP parameters are in lower case here for that reason,
    // though ParseURL also reads them in upper case.
    for (const char* link : {
             "mailto:a@x.org,b@x.org?cc=c@x.org&subject=50%25%20%26%20more&in-reply-to=%3C1@x.org%3E&body=1%"
             "0D%0A2",
             "msgid:1%3Fa@x.org?from=%C3%84%20%3Ca@x.org%3E&folder=\\\\Me\\Inbox&subject=a%3Db&date="
             "20050131235958&uid=7",
             "mailto:?to=%22Lee,%20Ann%22%20%3Ca@x.org%3E,%20b@x.org&cc=%C3%84%20%26%20B%20%3Cc@x.org%3E",
             "mid:1@x.org/part2@x.org",
             "file:///home/me/R%C3%A9sum%C3%A9%20%231.pdf",
             "kvaddr:a@x.org?name=Ann%20%26%20Bob&addrbook=Friends",
             "pop://user1;AUTH=*@host:1100/17",
             "pops://me%40x.org@[::1]:99",
             "imap://host/INBOX;uidvalidity=5/;uid=20",
             "imaps://me@host/a%20b/c?SUBJECT%20x/;type=list;search=SUBJECT%20x",
             "msgid:1@x?size=0&uid=3&baseindex=2",
             "https://example.org/?a=1&b=%20",
             "news:comp.mail",
             "",
         })
        EXPECT_EQ(ParseURL(link)->GetURL(), link);
}

TEST(Url, ANameAddsNeitherRecipientsNorFields) {
    TURLMailTo written;
    // The names contain characters that separate addresses, close a quoted string, open a comment
    // or start a link field. Each must come back unchanged as the name of the one recipient.
    for (const char* name : {"Eve <e@y.org>, f", "a\", e@y.org, \"b", "x&bcc=e@y.org#", "Eve (, e@y.org"}) {
        TRFCAddressItem person{.localPart = "a", .domain = "x.org"};
        person.SetDisplayName(name);
        written.to = person.GetFullText();
        const auto read = Parse<TURLMailTo>(written.GetURL());
        const TRFCAddressList list(read.to);
        ASSERT_EQ(list.size(), 1u) << read.to;
        // Appending bcc to the address makes the comparison fail if part of the name was read as
        // that field.
        EXPECT_EQ(list[0].GetDisplayName() + "|" + list[0].GetAddress() + read.bcc,
                  std::string(name) + "|a@x.org");
    }
}

TEST(Url, KnowServersAndMessages) {
    const TURLImap imap = Parse<TURLImap>("imap://host/INBOX;UIDVALIDITY=5/;UID=20/;SECTION=1.2");
    EXPECT_EQ(imap.mailbox + "|" + imap.uidValidity + "|" + imap.uid + "|" + imap.section, "INBOX|5|20|1.2");
    EXPECT_EQ(Parse<TURLImap>("imap://host/INBOX;uid=2?UNSEEN").search, "UNSEEN");
    // The comment in this address is an encoded word whose text is itself an encoded word.
    // Decoding it twice would yield a ")" and a comma, and so a second recipient; the list must
    // still have one.
    EXPECT_EQ(TRFCAddressList(Parse<TURLMailTo>("mailto:a@b%20(=%3Futf-8%3Fq%3F=3D=3Futf-8=3Fq=3F=3D29=3D2C="
                                                "3D22/f=3D22=3D3CFILE=3D3E=3D28=3F=3D%3F=)")
                                  .to)
                  .size(),
              1u);
    // The last word of the name becomes the family name. The semicolon is escaped, since a bare
    // one would separate the parts of N.
    EXPECT_EQ(Parse<TURLAddrBook>("kvaddr:a@x.org?name=Ann;%20Lee").GetVCard(),
              "BEGIN:VCARD\r\nVERSION:3.0\r\nN:Lee;Ann\\;;;;\r\nFN:Ann\\; Lee\r\n"
              "EMAIL:a@x.org\r\nEND:VCARD\r\n");
    const TURLPOPProtocol pop = Parse<TURLPOPProtocol>("pop:host");
    EXPECT_EQ(pop.host, "host");
    EXPECT_EQ(Parse<TURLFile>("file://localhost/tmp/a%20b").path, "/tmp/a b");
    // The link has no number, so the default of -1 remains; the short date and the uid that is not
    // numeric do not change the link's type.
    EXPECT_EQ(Parse<TURLMsgID>("msgid:<1@x>?date=2005&uid=x").number, -1);
    // "%25" becomes "%", and the "%41" that this forms is not decoded again.
    EXPECT_EQ(PercentDecode("%2541%zz%4"), "%41%zz%4");
}

}
}
