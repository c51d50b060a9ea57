/*
 * Turns the settings of an action into one line of text and back, and makes actions through
 * registered factories. Writing runs from ToStored to GetPropertiesText, which quotes values that
 * would break the format. Reading runs from Create through CreateActionByKind to
 * SetPropertiesText, which finds and unquotes each value by the same quoting rules. The two
 * directions must therefore change together, or settings already stored can no longer be read
 * back.
 */
#include "organizer/TimeAction.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer::organizer {

namespace {

bool IsControl(char c) { return static_cast<unsigned char>(c) < ' '; }

// Returns the position of the semicolon that ends a value, or the size of the text.
std::size_t FindValueEnd(std::string_view text) {
    // In "a;b";C:1 the semicolon between the quotes is passed over and the result is 5. Inside
    // quotes, the character after a backslash is skipped too, so an escaped quote does not end the
    // quoting.
    bool isQuoted = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '"') isQuoted = !isQuoted;
        if (text[at] == ';' && !isQuoted) return at;
        if (text[at] == '\\' && isQuoted) ++at;
    }
    return text.size();
}

TDataContainer::Value EmptyValue(PropertyKind kind) {
    switch (kind) {
        case PropertyKind::Integer:
            return std::int32_t{};
        case PropertyKind::Integer64:
            return std::int64_t{};
        case PropertyKind::Boolean:
            return false;
        case PropertyKind::Binary:
            return Binary{};
        case PropertyKind::Float:
            return 0.0;
        default:
            return std::string();
    }
}

}

StoredAction StoredAction::FromLine(std::string_view line) {
    // CutToken also removes the kind from the line, so this must come before the rest is copied.
    // "2,A:x,y" gives kind 2 and the properties "A:x,y".
    const auto kind = ParseInteger<std::int32_t>(Trim(CutToken(line, ',')));
    return {ActionKind(kind.value_or(-1)), std::string(line)};
}

std::string StoredAction::ToLine() const { return std::to_string(std::int32_t(kind)) + "," + properties; }

bool FollowAccountName(std::string& name, std::string_view oldPath, std::string_view newPath) {
    // With the name Home, a change from \\Home to \\Work gives Work. A deleted account has an
    // empty new path and leaves the name as it is.
    if (name.empty() || newPath.empty() || !EqualNoCase(oldPath, "\\\\" + name)) return false;
    name = newPath.substr(2);
    return true;
}

std::string QuoteActionValue(std::string_view value) {
    if (!value.starts_with(' ') && !value.ends_with(' ') && value.find_first_of("\";\\") == value.npos &&
        std::ranges::none_of(value, IsControl))
        return std::string(value);
    std::string quoted = "\"";
    for (const char c : value) {
        // A control character is written as a backslash and its hex code, a tab as \09. These
        // codes are below 0x20 and so begin with 0 or 1, which lets UnquoteActionValue tell them
        // from an escaped quote or backslash.
        if (c == '"' || c == '\\' || IsControl(c)) quoted += '\\';
        quoted += IsControl(c) ? HexOfBytes({&c, 1}) : std::string(1, c);
    }
    return quoted + '"';
}

std::string UnquoteActionValue(std::string_view text) {
    text = Trim(text);
    if (!text.starts_with('"')) return std::string(text);
    // The minimum keeps the length from wrapping below zero: a lone quote gives an empty value.
    text = text.substr(1, text.size() - std::min<std::size_t>(2, text.size()));
    std::string value;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '\\' || at + 1 == text.size())
            value += text[at];
        else if (!IsDigit(text[++at]))
            value += text[at];
        else
            value += char(ParseInteger<unsigned>(text.substr(at++, 2), 16).value_or('?'));
    }
    return value;
}

std::string TTimeAction::GetPropertiesText() const {
    std::string text;
    for (const PropertyInfo& row : GetPropertyTable()) {
        if (!text.empty()) text += ';';
        text.append(row.name).append(":") += QuoteActionValue(GetText(row.number));
    }
    return text;
}

void TTimeAction::SetPropertiesText(std::string_view text) {
    for (std::size_t colon; (colon = text.find(':')) != text.npos;) {
        std::string_view name = text.substr(0, colon);
        // Text without a colon between two values is dropped: after A in "A:1;junk;B:2", the name
        // is what follows the last semicolon, B. Without a semicolon, npos + 1 wraps to 0 and the
        // whole piece is the name.
        name = Trim(name.substr(name.rfind(';') + 1));
        text.remove_prefix(colon + 1);
        const std::size_t end = FindValueEnd(text);
        const std::string value = UnquoteActionValue(text.substr(0, end));
        text.remove_prefix(end);
        for (const PropertyInfo& row : GetPropertyTable()) {
            if (!EqualNoCase(row.name, name)) continue;
            SetValue(row.number, EmptyValue(row.kind));
            SetFromText(row.number, row.kind == PropertyKind::Text ? TextOfBytes(value) : value);
        }
    }
}

void ActionClasses::Register(Factory factory) {
    // The factory is run once just to learn the kind, so it must work at registration and must not
    // return null.
    const ActionKind kind = factory()->GetKind();
    factories_.emplace_back(kind, std::move(factory));
}

std::vector<ActionKind> ActionClasses::Kinds() const {
    using enum ActionKind;
    std::vector<ActionKind> kinds;
    // This list sets the menu order. A registered kind that is absent here, such as AnalyzeMsgs,
    // is not offered but can still be created.
    for (const ActionKind kind : {AppStart, Zero, CheckMail, NewMsg, ReplyMsg, OpenLink, SendFile,
                                  Maintenance, Refilter, Backup, SendMsgs})
        if (std::ranges::any_of(factories_, [kind](const auto& entry) { return entry.first == kind; }))
            kinds.push_back(kind);
    return kinds;
}

std::unique_ptr<TTimeAction> ActionClasses::CreateActionByKind(ActionKind kind) const {
    // If a kind was registered twice, the first factory wins.
    for (const auto& [itsKind, factory] : factories_)
        if (itsKind == kind) return factory();
    return nullptr;
}

std::unique_ptr<TTimeAction> ActionClasses::Create(const StoredAction& stored) const {
    std::unique_ptr<TTimeAction> action = CreateActionByKind(stored.kind);
    if (action) action->SetPropertiesText(stored.properties);
    return action;
}

}
