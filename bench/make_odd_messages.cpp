// Writes messages as careful, careless and ancient programs make them, to compare readers of mail on:
//     make_odd_messages FOLDER COUNT [SEED]
// The same seed gives the same messages. The names of the files go to standard output.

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

using namespace std::string_view_literals;

constexpr std::string_view kSubjects[] = {
    "Plain words"sv,
    "=?utf-8?Q?Gr=C3=BC=C3=9Fe_aus_K=C3=B6ln?="sv,
    "=?UTF-8?B?0J/RgNC40LLQtdGC?= =?UTF-8?B?LCDQvNC40YA=?="sv,
    "=?utf-8?B?w?= =?utf-8?Q?=C3?= =?utf-8?Q?=A9t=C3=A9?="sv, // a character cut in two
    "=?iso-8859-1?Q?a?= b =?iso-8859-1?Q?c=E9?="sv,
    "=?koi8-r?B?8NLJ18XU?="sv,
    "=?iso-2022-jp?B?GyRCRnxLXBsoQg==?="sv,
    "=?gb2312?B?xOO6ww==?="sv,
    "=?windows-1251?Q?=CF=F0=E8=E2=E5=F2?= and more"sv,
    "Raw UTF-8: Grüße"sv,
    "Raw Latin-1: Gr\xFC\xDF"sv,
    "=?utf-8?q?lower_case=3f?="sv,
    "=?utf-8*de?Q?With_a_language?="sv,
    "=?utf-8?Q?never ended"sv,
    "=?nowhere-1?Q?unknown_set?="sv,
    "a long one that goes on\n and on\n\tover some lines"sv,
    ""sv,
    "Re: [list] =?utf-8?Q?glued?=to the next"sv,
};

constexpr std::string_view kAddresses[] = {
    "ann@example.org"sv,
    "Ann Example <ann@example.org>"sv,
    "\"Example, Ann\" <ann@example.org>"sv,
    "ann@example.org (Ann Example)"sv,
    "=?utf-8?Q?J=C3=BCrgen?= <j@example.org>, Bob <bob@example.org>"sv,
    "=?utf-8?B?TMO2d2UsIEFubg==?= <loewe@example.org>"sv,
    "<bare@example.org>"sv,
    "Friends: a@example.org, Bea <b@example.org>;"sv,
    "undisclosed-recipients:;"sv,
    "J. Q. Public <jqp@example.org>"sv,
    "\"Quoted \\\"inner\\\" name\" <q@example.org>"sv,
    "Jürgen <j@example.org>"sv,
    "one@example.org,\n two@example.org,\n\tThree <three@example.org>"sv,
    "x@[192.168.0.1]"sv,
    "\"odd local\"@example.org"sv,
    "Somebody"sv,
};

constexpr std::string_view kDates[] = {
    "Tue, 01 Nov 2005 10:11:12 +0300"sv, "1 Nov 2005 10:11:12 GMT"sv,
    "Tue, 1 Nov 05 10:11 EST"sv,         "Tue, 1 Nov 2005 10:11:12 -0800 (PST)"sv,
    "Tue Nov  1 10:11:12 2005"sv,        "Fri, 31 Dec 1999 23:59:59 +0000"sv,
    "Wed, 5 Jun 2041 08:00:00 +0200"sv,  "not a date"sv,
};

constexpr std::string_view kNames[] = {
    "name=plain.txt"sv,
    "name=\"two words.txt\""sv,
    "name=\"=?utf-8?Q?L=C3=B6we.txt?=\""sv,
    "name*=utf-8''L%C3%B6we.txt"sv,
    "name*=iso-8859-1'de'L%F6we.txt"sv,
    "name*0=\"a long \"; name*1=\"name.txt\""sv,
    "name*0*=utf-8''L%C3%B6; name*1*=we.txt"sv,
    "name=\"semi;colon.txt\""sv,
    "name=Grüße.txt"sv,
};

constexpr std::string_view kTexts[] = {
    "Hello,\n\nsome words.\n"sv,
    "One line without an end"sv,
    ""sv,
    "\n\nempty lines around\n\n"sv,
    "-- \nsignature\n--\n--- not a boundary\n"sv,
    "Grüße aus Köln\n"sv,
    "trailing blanks   \nand tabs\t\n"sv,
    "a = b, c == d, =3D =zz\n"sv,
};

class Writer {
public:
    explicit Writer(unsigned seed) : random_(seed) {}

    std::string Message() {
        std::string text = MessageText(0);
        if (Chance(50)) text = mailer::ReplaceAll(text, "\n", "\r\n");
        return text;
    }

private:
    std::size_t Number(std::size_t below) { return random_() % below; }
    bool Chance(std::size_t percent) { return Number(100) < percent; }
    template <std::size_t N>
    std::string Pick(const std::string_view (&choices)[N]) {
        return std::string(choices[Number(N)]);
    }

    std::string MessageText(int depth) {
        std::string header = "From: " + Pick(kAddresses) + "\nTo: " + Pick(kAddresses) + '\n';
        if (Chance(30)) header += "CC: " + Pick(kAddresses) + '\n';
        header += "Subject: " + Pick(kSubjects) + "\nDate: " + Pick(kDates) + '\n';
        if (Chance(80)) header += "Message-ID: <" + std::to_string(random_()) + "@example.org>\n";
        if (Chance(20)) header += "X-Folded:\n " + std::string(Number(500), 'x') + '\n';
        return header + "MIME-Version: 1.0\n" + Part(depth);
    }

    // The Content fields, the empty line and the body.
    std::string Part(int depth) {
        const int kind = static_cast<int>(Number(10));
        if (depth < 5 && kind < (depth < 3 ? 3 : 1)) return Multipart(depth);
        if (depth < 5 && kind == 5) return "Content-Type: message/rfc822\n\n" + MessageText(depth + 1);
        return Leaf();
    }

    std::string Multipart(int depth) {
        constexpr std::string_view subtypes[] = {"mixed"sv, "alternative"sv, "related"sv, "signed"sv,
                                                 "x-own"sv};
        const std::string boundary = (Chance(20) ? "=_b " : "b") + std::to_string(Number(3) + 10 * depth);
        std::string text = "Content-Type: multipart/" + Pick(subtypes) + ";" + (Chance(50) ? "\n\t" : " ") +
                           "boundary=\"" + boundary + "\"\n\n";
        if (Chance(30)) text += "This is a message in several parts.\n";
        for (std::size_t i = 1 + Number(4); i > 0; --i)
            text += "--" + boundary + (Chance(10) ? "  \n" : "\n") + Part(depth + 1) + '\n';
        if (Chance(90)) text += "--" + boundary + "--\n";
        if (Chance(20)) text += "\nepilogue\n";
        return text;
    }

    std::string Leaf() {
        constexpr std::string_view types[] = {"text/plain; charset=utf-8"sv,
                                              "text/html; charset=\"iso-8859-1\""sv,
                                              "TEXT/PLAIN; charset=US-ASCII"sv,
                                              "application/octet-stream"sv,
                                              "image/png"sv,
                                              "text/plain; format=flowed"sv,
                                              "text/plain;\n charset=\"koi8-r\""sv,
                                              "application/pdf"sv};
        std::string header;
        if (Chance(90)) {
            header = "Content-Type: " + Pick(types);
            if (Chance(40)) header += "; " + Pick(kNames);
            header += '\n';
        }
        if (Chance(40)) {
            header += Chance(70) ? "Content-Disposition: attachment" : "Content-Disposition: INLINE";
            if (Chance(60)) header += ";\n file" + Pick(kNames);
            header += '\n';
        }
        if (Chance(20)) header += "Content-ID: <part" + std::to_string(Number(100)) + "@example.org>\n";
        switch (Number(5)) {
            case 0:
                return header + "Content-Transfer-Encoding: base64\n\n" + Base64Text();
            case 1:
                return header + "Content-Transfer-Encoding: BASE64 \n\n" + Base64Text();
            case 2:
                return header + "Content-Transfer-Encoding: quoted-printable\n\n" + QuotedText();
            case 3:
                return header + "Content-Transfer-Encoding: 8bit\n\n" + Pick(kTexts);
            default:
                return header + '\n' + Pick(kTexts);
        }
    }

    std::string Base64Text() {
        std::string bytes(Number(Chance(5) ? 200'000 : 300), '\0');
        for (char& c : bytes) c = static_cast<char>(random_());
        const std::string digits = mailer::crypto::Base64(bytes);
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
    Writer writer(count > 3 ? static_cast<unsigned>(std::atoi(arguments[3])) : 1);
    for (int i = 0; i < std::atoi(arguments[2]); ++i) {
        const std::filesystem::path path = folder / (std::to_string(i) + ".eml");
        std::ofstream(path, std::ios::binary) << writer.Message();
        std::cout << path.string() << '\n';
    }
}
