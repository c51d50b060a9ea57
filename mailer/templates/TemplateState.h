#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/Ascii.h"
#include "message/content/MsgContent.h"
#include "templates/TemplateText.h"

// The values that a caller gives to a template and reads back afterwards.
namespace mailer::templates {

// How the message is to be sent. An unset value leaves the choice to the account.
struct MessageOptions {
    std::optional<bool> sign{}, encrypt{}, useSmime{}, useOpenPgp{};
    std::optional<bool> askReadingConfirmation{}, askReceipt{}, split{};
    int priority = 0;         // -10 low, 0 normal, 10 high
    bool attachVCard = false; // the account's own
    // Cards of contacts, by the names that the template gives.
    std::map<std::string, Ref<TAttach>, LessNoCase> cards{};
    std::string delay{}; // when to send it, as the scheduler reads it
};

// What the new message carries along of the original.
struct OriginalPartOptions {
    bool attachMessage = false, attachHeader = false;
    bool stripAttachments = false; // from the attached message
    std::string fileMasks{};       // attachments to take over: "*.pdf,*.doc"
};

// Set by the macros of an HTML hint page.
struct HintOptions {
    int width = 0, addX = 0, addY = 0;
    std::string leftClick, rightClick;
    bool nearMouse = false, isSmall = false, checkInternalVariable = false;
};

struct TemplateAttachment {
    std::string name;
    std::uint64_t size = 0;
    std::filesystem::path file{}; // set only for a file that a macro has chosen
};

struct TemplateState {
    // The header of the message being made; see TTemplateProcessor::SetHeader.
    std::map<std::string, std::string, LessNoCase> headers;
    // The address lists that the template has set. Their LIST and FILE entries come from its own text.
    std::vector<std::string> enteredRecipients;
    std::vector<TemplateAttachment> attachments;
    std::string charset;
    MessageOptions options;
    OriginalPartOptions originalParts;

    // The messages that macros read; see TTemplateProcessor::SetOriginal. `content` is the one set last.
    Ref<TMsgContent> original, content;
    // Read from the original when it is first needed, unless the caller sets it.
    std::optional<std::string> originalText;
    // What FULLTEXT yields when `originalText` is only a selection.
    std::optional<std::string> fullText;
    bool preferHtmlPart = false; // take the original text from its HTML part
    bool keepRichText = false;   // offer that part to the rich-text hook
    bool rawRichText = false;    // with keepRichText: TEXT yields the part's source

    std::string quoteStyle; // see GetQuotePrefixText
    bool quoteEmptyLines = false, quoteSignature = false, justify = false;

    bool clearEditor = false, isSignature = false, usesAttachmentList = false;
    int editorKind = 0;
    std::string event, pageNumber, totalPages, memo, trackingNumber;
    HintOptions hint;
    // The first error that the result contains instead of a text, such as a missing file.
    std::string problem;
    // Whether ACCOUNT or FOLDER names an account that cannot be used. A caller that reads this can keep the
    // reason out of the result, and finds it in `problem`.
    bool lacksAccount = false, omitsLackOfAccount = false;

    std::map<std::string, TemplateText, LessNoCase> variables;
    // Macros of the caller's own, by name. A value that is not empty hides a built-in macro.
    std::map<std::string, std::string, LessNoCase> overrides;

    // The pattern and subject of the regular-expression macros. They are shared because every level of
    // nesting saves them.
    std::shared_ptr<const std::string> pattern, patternSubject;
};

}
