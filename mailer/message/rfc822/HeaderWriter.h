#pragma once

#include <span>
#include <string>
#include <string_view>

#include "message/charsets/HeaderText.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer {

// Writes header fields that every server accepts. Lines are folded at 76 characters where possible and never
// exceed 998 bytes. The output is ASCII unless the mode allows 8-bit text. No value can start another field.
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

    // Writes unstructured text, encoding it if necessary.
    void Text(std::string_view name, std::string_view text);
    // Writes a list that reads back as the same addresses; a name or comment that would prevent this is left
    // out, and so is an address too long for a line. Raw 8-bit names are read in the writer's charset. An
    // empty list writes nothing.
    void Addresses(std::string_view name, const TRFCAddressList& list);
    void Date(std::string_view name, const HeaderDate& date) { Raw(name, FormatRFCDate(date)); }
    // Writes a value that is already in header form, such as a message id.
    void Raw(std::string_view name, std::string_view value);

    struct Parameter {
        std::string_view name, text;
    };
    // Writes Content-Type or Content-Disposition. Empty parameters are omitted.
    void Content(std::string_view name, std::string_view value, std::span<const Parameter> parameters);

    // Returns and clears the fields written so far. Each line ends in CR LF; no empty line is added.
    std::string Take() { return std::move(header_); }

private:
    std::string Encoded(std::string_view text, HeaderUse use, std::size_t column, HeaderEncoding mode) const;
    TRFCAddressItem EncodeEntry(const TRFCAddressItem& item, HeaderEncoding mode) const;
    std::string FormatEntry(const TRFCAddressItem& item) const;

    const Charset& charset_;
    HeaderEncoding mode_;
    std::string header_;
};

// Refolds one field, "Name: value", and ends it with CR LF.
std::string FoldHeader(std::string_view field);
// Returns a received field unchanged, unless a line is too long for servers or has lost its indentation.
std::string CopyHeaderField(std::string_view rawField);

// Returns "----------" followed by random digits.
std::string MakeMimeBoundary();

}
