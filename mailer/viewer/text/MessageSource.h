#pragma once

#include <array>
#include <string>
#include <vector>

#include "html/parser/Colors.h"
#include "message/rfc822/Message.h"

namespace mailer::viewer {

// In the order in which the settings store them.
enum class SourceColor {
    Background,
    Header,
    HeaderText,
    PlainText,
    MimeHeader,
    MimeHeaderText,
    MimeComment,
    BoundaryOdd,
    BoundaryEven,
};
using SourceColors = std::array<html::Color, 9>;

// Returns a message's source as a page with coloured headers and boundaries, for printing.
std::string SourceToHtml(std::string rawMessage, const SourceColors& colors);

// Writes the message without these parts, each of which must belong to a multipart. All other bytes stay.
Status WriteWithoutParts(const TRFCMessage& message, const std::vector<TRFCMessagePart>& parts,
                         OutputStream& output);

}
