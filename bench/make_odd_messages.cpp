// Writes messages like those of correct, careless and very old programs, to compare mail parsers:
//     make_odd_messages FOLDER COUNT [SEED]
// The same seed gives the same messages. Prints the names of the files.

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>
#include <span>
#include <string>
#include <string_view>

#include "core/Ascii.h"
#include "crypto/Hash.h"

namespace {

// Correct subjects stand beside broken ones, such as an encoded word without its end, an unknown
// character set or words glued together. A line break inside an entry must be followed by a blank
// or tab, or the rest would no longer belong to the field.
constexpr std::string_view kSubjects[] = {
    "Plain words",
    "=?utf-8?Q?Gr=C3=BC=C3=9Fe_aus_K=C3=B6ln?=",
    "=?UTF-8?B?0J/RgNC40LLQtdGC?= =?UTF-8?B?LCDQvNC40YA=?=",
    "=?utf-8?B?w?= =?utf-8?Q?=C3?= =?utf-8?Q?=A9t=C3=A9?=", // a character cut in two
    "=?iso-8859-1?Q?a?= b =?iso-8859-1?Q?c=E9?=",
    "=?koi8-r?B?8NLJ18XU?=",
    "=?iso-2022-jp?B?GyRCRnxLXBsoQg==?=",
    "=?gb2312?B?xOO6ww==?=",
    "=?windows-1251?Q?=CF=F0=E8=E2=E5=F2?= and more",
    "Raw UTF-8: Grüße",
    "Raw Latin-1: Gr\xFC\xDF",
    "=?utf-8?q?lower_case=3f?=",
    "=?utf-8*de?Q?With_a_language?=",
    "=?utf-8?Q?never ended",
    "=?nowhere-1?Q?unknown_set?=",
    "a long one that goes on\n and on\n\tover some lines",
    "",
    "Re: [list] =?utf-8?Q?glued?=to the next",
    "\"=?utf-8?Q?in_quotes?=\"",
    "=?utf-8?Q?two?==?utf-8?Q?_at_once?=",
    "=?utf-8?Q?blanks in it=C3=A9?=",
    "=?utf-8?B?w6k?= unpadded",
    "=?UTF-8?Q?=F0=9F=98=80_emoji?=",
};

// Used for From, To and CC alike, so an entry may be a list, a group or no address at all.
constexpr std::string_view kAddresses[] = {
    "ann@example.org",
    "Ann Example <ann@example.org>",
    "\"Example, Ann\" <ann@example.org>",
    "ann@example.org (Ann Example)",
    "=?utf-8?Q?J=C3=BCrgen?= <j@example.org>, Bob <bob@example.org>",
    "=?utf-8?B?TMO2d2UsIEFubg==?= <loewe@example.org>",
    "<bare@example.org>",
    "Friends: a@example.org, Bea <b@example.org>;",
    "undisclosed-recipients:;",
    "J. Q. Public <jqp@example.org>",
    "\"Quoted \\\"inner\\\" name\" <q@example.org>",
    "Jürgen <j@example.org>",
    "one@example.org,\n two@example.org,\n\tThree <three@example.org>",
    "x@[192.168.0.1]",
    "\"odd local\"@example.org",
    "Somebody",
    "\"=?utf-8?Q?J=C3=BCrgen?=\" <j@example.org>",
    "Ann<ann@example.org>",
    "'Ann' <ann@example.org>",
    "ann@example.org <ann@example.org>",
    "Ann (at work) Example <ann@example.org> (the second)",
    "<@relay.example.org:ann@example.org>",
    "Ann Example ann@example.org",
    "Ann <ann@example.org>, , Bob <bob@example.org>,",
    "ann@example.org; bob@example.org",
    "Ann, Example <ann@example.org>",
    "Ann <ann @ example . org>",
    "Ann <ann@example.org",
    "=?utf-8?Q?Ann?= =?utf-8?Q?_Example?= <ann@example.org>",
    "ANN@EXAMPLE.ORG",
};

// Besides the usual form there are two-digit years, named zones, a missing zone, other orders of
// the fields and one text that is no date.
constexpr std::string_view kDates[] = {
    "Tue, 01 Nov 2005 10:11:12 +0300", "1 Nov 2005 10:11:12 GMT",
    "Tue, 1 Nov 05 10:11 EST",         "Tue, 1 Nov 2005 10:11:12 -0800 (PST)",
    "Tue Nov  1 10:11:12 2005",        "Fri, 31 Dec 1999 23:59:59 +0000",
    "Wed, 5 Jun 2041 08:00:00 +0200",  "not a date",
    "Tue, 1 Nov 2005 10:11:12",        "Tue, 1 Nov 2005 10:11:12 +03:00",
    "Tue,1 Nov 2005 10:11:12+0300",    "Tuesday, 01-Nov-05 10:11:12 GMT",
    "2005-11-01 10:11:12 +0000",       "Tue, 1 Nov 2005 9:01:02 -0330",
    "Thu, 01 Jan 1970 00:00:00 +0000",

};

// Follows "Content-Type: " directly. Entries may bring parameters of their own, and Leaf() may
// append a name after them.
constexpr std::string_view kTypes[] = {
    "text/plain; charset=utf-8",
    "text/html; charset=\"iso-8859-1\"",
    "TEXT/PLAIN; charset=US-ASCII",
    "application/octet-stream",
    "image/png",
    "text/plain; format=flowed",
    "text/plain;\n charset=\"koi8-r\"",
    "application/pdf",
    "text/plain;; charset=utf-8",
    "text/plain; charset = utf-8",
    "text/plain (words); charset=utf-8",
    "text",
    "Text / Html",
    "text/plain charset=utf-8",
    "text/x-a.b+c; Charset='utf-8'",
};

// Each entry must begin with "name", because Leaf() also puts "file" before it: "name=plain.txt"
// becomes "filename=plain.txt". In an entry with two parameters only the first changes, so
// "name=first.txt; name=second.txt" gives a filename and a name.
constexpr std::string_view kNames[] = {
    "name=plain.txt",
    "name=\"two words.txt\"",
    "name=\"=?utf-8?Q?L=C3=B6we.txt?=\"",
    "name*=utf-8''L%C3%B6we.txt",
    "name*=iso-8859-1'de'L%F6we.txt",
    "name*0=\"a long \"; name*1=\"name.txt\"",
    "name*0*=utf-8''L%C3%B6; name*1*=we.txt",
    "name=\"semi;colon.txt\"",
    "name=Grüße.txt",
    "name = \"blanks.txt\"",
    "name=first.txt; name=second.txt",
    "name=\"C:\\dir\\file.txt\"",
    "name=\"a\\\"b.txt\"",
    "name=old.txt; name*=utf-8''n%C3%A9w.txt",
    "name==?utf-8?B?TMO2d2UudHh0?=",
    "name=\"=?utf-8?Q?L=C3=B6?= =?utf-8?Q?we.txt?=\"",
    "name=unquoted words.txt",
};

// Includes an empty body, one without a final line end, and lines that begin with dashes but are
// no boundary.
constexpr std::string_view kTexts[] = {
    "Hello,\n\nsome words.\n",
    "One line without an end",
    "",
    "\n\nempty lines around\n\n",
    "-- \nsignature\n--\n--- not a boundary\n",
    "Grüße aus Köln\n",
    "trailing blanks   \nand tabs\t\n",
    "a = b, c == d, =3D =zz\n",
};

// Makes one message after another from a single random sequence. Each choice uses up numbers, so
// adding or removing one, or changing the length of a table, changes what the same seed gives from
// there on.
class Writer {
public:
    explicit Writer(unsigned seed) : random_(seed) {}

    std::string Message() {
        std::string text = MessageText(0);
        // Line ends are changed in the finished text, nested parts included. The methods below can
        // therefore write a bare "\n", and no message mixes the two kinds.
        if (Chance(50)) text = mailer::ReplaceAll(text, "\n", "\r\n");
        return text;
    }

private:
    // Gives 0 to below - 1; below must not be 0. The plain remainder gives the same number with
    // any standard library, which std::uniform_int_distribution does not promise.
    std::size_t Number(std::size_t below) { return random_() % below; }
    // Chance(30) is true for the numbers 0 to 29 out of 0 to 99.
    bool Chance(std::size_t percent) { return Number(100) < percent; }
    template <std::size_t N>
    std::string Pick(const std::string_view (&choices)[N]) {
        return std::string(choices[Number(N)]);
    }

    // Writes a header and leaves it open: Part() adds the Content fields and the empty line that
    // ends it. The depth is passed on so that a message within a message counts toward the limit
    // there.
    std::string MessageText(int depth) {
        std::string header = "From: " + Pick(kAddresses) + "\nTo: " + Pick(kAddresses) + '\n';
        if (Chance(30)) header += "CC: " + Pick(kAddresses) + '\n';
        header += "Subject: " + Pick(kSubjects) + "\nDate: " + Pick(kDates) + '\n';
        if (Chance(80)) header += "Message-ID: <" + std::to_string(random_()) + "@example.org>\n";
        // The length is 0 to 499; with 0 the folded line holds nothing but its blank.
        if (Chance(20)) header += "X-Folded:\n " + std::string(Number(500), 'x') + '\n';
        return header + "MIME-Version: 1.0\n" + Part(depth);
    }

    // The Content fields, the empty line and the body.
    std::string Part(int depth) {
        // Limits the nesting. Three of ten parts are multipart at depths 0 to 2, and one of ten at
        // 3 and 4. Kind 5 wraps a whole message one level deeper. From depth 5 on each part is a
        // leaf, so the recursion ends.
        const int kind = static_cast<int>(Number(10));
        if (depth < 5 && kind < (depth < 3 ? 3 : 1)) return Multipart(depth);
        if (depth < 5 && kind == 5) return "Content-Type: message/rfc822\n\n" + MessageText(depth + 1);
        return Leaf();
    }

    std::string Multipart(int depth) {
        constexpr std::string_view subtypes[] = {"mixed", "alternative", "related", "signed", "x-own"};
        // The depth keeps the numbers of nested levels apart: 0 to 2 at depth 0, 10 to 12 at depth
        // 1. Yet "b1" is the beginning of "b10", so a parser that compares only the start of a
        // line confuses the two. The form with a blank in it is valid only in quotes, which are
        // written around each boundary.
        const std::string boundary = (Chance(20) ? "=_b " : "b") + std::to_string(Number(3) + 10 * depth);
        std::string text = "Content-Type: multipart/" + Pick(subtypes) + ";" + (Chance(50) ? "\n\t" : " ") +
                           "boundary=\"" + boundary + "\"\n\n";
        if (Chance(30)) text += "This is a message in several parts.\n";
        // Writes one to four parts. The line break after a part belongs to the boundary line that
        // follows, by the rules of MIME, and not to the content of the part.
        for (std::size_t i = 1 + Number(4); i > 0; --i)
            text += "--" + boundary + (Chance(10) ? "  \n" : "\n") + Part(depth + 1) + '\n';
        // One in ten is left without its closing line, so the parser must end it at the outer
        // boundary or the end of the text.
        if (Chance(90)) text += "--" + boundary + "--\n";
        if (Chance(20)) text += "\nepilogue\n";
        return text;
    }

    std::string Leaf() {
        std::string header;
        // A part may lack the type altogether, and then it has no name there either.
        if (Chance(90)) {
            header = "Content-Type: " + Pick(kTypes);
            if (Chance(40)) header += "; " + Pick(kNames);
            header += '\n';
        }
        // Chosen independently of the type, so a part can have different names in the two fields,
        // or a name in just one of them.
        if (Chance(40)) {
            header += Chance(70) ? "Content-Disposition: attachment" : "Content-Disposition: INLINE";
            if (Chance(60)) header += ";\n file" + Pick(kNames);
            header += '\n';
        }
        if (Chance(20)) header += "Content-ID: <part" + std::to_string(Number(100)) + "@example.org>\n";
        // Seven equally likely cases, the last of them without an encoding field. Cases 1 and 4
        // name base64 in odd ways, in capitals with a blank after it and in quotes, over the same
        // kind of body as case 0.
        switch (Number(7)) {
            case 0:
                return header + "Content-Transfer-Encoding: base64\n\n" + Base64Text();
            case 1:
                return header + "Content-Transfer-Encoding: BASE64 \n\n" + Base64Text();
            case 2:
                return header + "Content-Transfer-Encoding: quoted-printable\n\n" + QuotedText();
            case 3:
                return header + "Content-Transfer-Encoding: 8bit\n\n" + Pick(kTexts);
            case 4:
                return header + "Content-Transfer-Encoding: \"base64\"\n\n" + Base64Text();
            case 5:
                return header +
                       "Content-Transfer-Encoding: x-uuencode\n\nbegin 644 a.txt\n%:&5L;&\\\n`\nend\n";
            default:
                return header + '\n' + Pick(kTexts);
        }
    }

    std::string Base64Text() {
        // Usually up to 299 bytes, but up to 199,999 in one of twenty. With 0 bytes the body is
        // empty.
        std::string bytes(Number(Chance(5) ? 200'000 : 300), '\0');
        for (char& c : bytes) c = static_cast<char>(random_());
        const std::string digits = mailer::crypto::Base64(bytes);
        // Mostly the usual 76 digits a line, otherwise 1 to 200. Such a length can cut a group of
        // four: 8 digits at 5 a line become 5 and 3.
        const std::size_t line = Chance(80) ? 76 : 1 + Number(200);
        std::string text;
        for (std::size_t at = 0; at < digits.size(); at += line) text += digits.substr(at, line) + '\n';
        return text;
    }

    std::string QuotedText() {
        std::string text;
        for (const char c : Pick(kTexts) + Pick(kTexts))
            if (static_cast<unsigned char>(c) >= 128 || c == '=')
                text += '=' + mailer::HexOfBytes({&c, 1});
            else
                text += c;
        // Added after the loop, so that its "=" stays a soft line break and is not encoded;
        // decoded it reads "soft break".
        return text + (Chance(30) ? "soft =\nbreak\n" : "");
    }

    std::mt19937 random_;
};

}

int main(int count, char** arguments) {
    if (count < 3) {
        std::cerr << "make_odd_messages FOLDER COUNT [SEED]\n";
        return 2;
    }
    const std::filesystem::path folder = arguments[1];
    std::filesystem::create_directories(folder);
    // Without a seed it is 1; a word that is no number counts as 0. One writer makes all messages,
    // so a larger COUNT with the same seed leaves the earlier ones as they were.
    Writer writer(count > 3 ? static_cast<unsigned>(std::atoi(arguments[3])) : 1);
    for (int i = 0; i < std::atoi(arguments[2]); ++i) {
        const std::filesystem::path path = folder / (std::to_string(i) + ".eml");
        // Binary mode keeps the chosen line ends. The temporary stream closes before the name is
        // printed, so a program reading the names finds finished files.
        std::ofstream(path, std::ios::binary) << writer.Message();
        std::cout << path.string() << '\n';
    }
}
