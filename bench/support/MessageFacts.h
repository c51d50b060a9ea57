/*
 * Holds what a reader found in a message as plain strings and numbers, and writes it as JSON text
 * built by hand. Messages nest: a part that is itself a message points to facts of its own, and
 * JsonMembers follows these pointers recursively. The strings reach the output through JsonText,
 * which makes them fit to stand between quotes, so a new text member has to take the same way.
 */
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/Unicode.h"

// What programs that compare readers of mail say about a message.
namespace mailer::bench {

// Declared ahead because the two types refer to each other: a message holds its parts, and a part
// may point to a message.
struct MessageFacts;

struct Person {
    std::string name, address;
    bool operator==(const Person&) const = default;
};

struct PartFacts {
    std::string type, charset, name, disposition, contentId;
    std::uint64_t size = 0;
    std::string sha256;
    // Null for other parts. Copies of a part share the nested message.
    std::shared_ptr<MessageFacts> message; // of an attached message
};

struct MessageFacts {
    std::string subject;
    std::vector<Person> from, to, cc;
    std::string date; // empty when there is none
    std::string messageId;
    std::vector<PartFacts> parts;
};

inline std::string JsonText(std::string_view text) {
    std::string json = "\"";
    for (const char c : CleanUtf8(text)) {
        if (c == '"' || c == '\\') {
            json += '\\';
            json += c;
        } else if (static_cast<unsigned char>(c) < 32 || c == 127) {
            char code[8];
            std::snprintf(code, sizeof code, "\\u%04x", static_cast<unsigned char>(c));
            json += code;
        } else {
            json += c;
        }
    }
    return json + '"';
}

inline std::string JsonPeople(const std::vector<Person>& people) {
    std::string json = "[";
    // Once a person has been added, the text is longer than its opening bracket, so its length
    // tells whether a comma is due.
    for (const Person& person : people)
        json += std::string(json.size() > 1 ? "," : "") + "{\"name\":" + JsonText(person.name) +
                ",\"address\":" + JsonText(person.address) + "}";
    return json + "]";
}

// The members of a message's object, without the braces around them.
inline std::string JsonMembers(const MessageFacts& facts) {
    std::string json = "\"subject\":" + JsonText(facts.subject) + ",\"from\":" + JsonPeople(facts.from) +
                       ",\"to\":" + JsonPeople(facts.to) + ",\"cc\":" + JsonPeople(facts.cc) +
                       ",\"date\":" + (facts.date.empty() ? "null" : JsonText(facts.date)) +
                       ",\"messageId\":" + JsonText(facts.messageId) + ",\"parts\":[";
    bool first = true;
    for (const PartFacts& part : facts.parts) {
        json += std::string(first ? "" : ",") + "{\"type\":" + JsonText(part.type) +
                ",\"charset\":" + JsonText(part.charset) + ",\"name\":" + JsonText(part.name) +
                ",\"disposition\":" + JsonText(part.disposition) +
                ",\"contentId\":" + JsonText(part.contentId) + ",\"size\":" + std::to_string(part.size) +
                ",\"sha256\":" + JsonText(part.sha256);
        // Other parts lack this member altogether, rather than having a null.
        if (part.message) json += ",\"message\":{" + JsonMembers(*part.message) + "}";
        json += "}";
        first = false;
    }
    return json + "]";
}

}
