#pragma once

#include <string>
#include <string_view>

namespace mailer {

// True for "-- " and the forms that OpenPGP and HTML editors make of it.
bool IsSignatureSeparator(std::string_view line);

// Replaces the signature at the end of a plain text. The separator is added unless `signature` starts with
// one; an empty signature only removes the old one.
void AppendSignature(std::string& text, std::string_view signature);

// Returns a plain signature as an ADDRESS element that starts with a separator line.
std::string SignatureToHtml(std::string_view signature);

}
