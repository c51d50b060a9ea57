#pragma once

#include <span>
#include <string>
#include <string_view>

#include "message/charsets/HeaderText.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer {

// Writes the header of a message, so that the strictest server takes it: lines of 76 characters where the
// text can be broken and never more than 998 bytes, ASCII unless the account wants plain 8-bit text, and
// nothing in a value that could begin another field.
//
//     HeaderWriter header;
//     header.Addresses("To", recipients);
//     header.Text("Subject", subject);
//     output.Write(header.Take() + "\r\n" + body);
class HeaderWriter {
public:
    explicit HeaderWriter(const Charset& charset = Utf8Charset(),
                          HeaderEncoding mode = HeaderEncoding::Automatic)
        : charset_(charset), mode_(mode) {}

    // Text for people.
    void Text(std::string_view name, std::string_view text);
    // Names and comments are encoded where they must be. Writes nothing for an empty list.
    void Addresses(std::string_view name, const TRFCAddressList& list);
    void Date(std::string_view name, const HeaderDate& date) { Raw(name, FormatRFCDate(date)); }
    // A value in header form: ids, a type, a field taken over from another message.
    void Raw(std::string_view name, std::string_view value);

    struct Parameter {
        std::string_view name, text;
    };
    // Content-Type, Content-Disposition. Parameters without text are left out.
    void Content(std::string_view name, std::string_view value, std::span<const Parameter> parameters);

    // Everything written so far, each line with its CR LF; the empty line behind a header is not there.
    std::string Take() { return std::move(header_); }

private:
    std::string Encoded(std::string_view text, HeaderUse use, std::size_t column) const;

    const Charset& charset_;
    HeaderEncoding mode_;
    std::string header_;
};

// One field, "Name: value", on as many lines as it needs, with the last CR LF. Line ends that were in it go.
std::string FoldHeader(std::string_view field);
// A field of another message as it was received; on other lines only when one is too long for servers.
std::string TakeOverField(std::string_view rawField);

// "----------" and random digits: no text holds it by chance.
std::string MakeMimeBoundary();

}
