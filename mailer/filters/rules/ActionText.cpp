/*
 * Turns an action into its rule text and reads that text back. GetActionText starts with the
 * keyword of the action's type and visits the settings with Writer, which appends words and values
 * parted by spaces; ReadAction makes an action with default settings and visits them with Reader,
 * which overwrites what the text mentions. Both share the word lists, so a word's place in its
 * list ties the text to a bit or an enumerator. The search function works on the written text, not
 * on the settings.
 */
#include <algorithm>

#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "filters/conditions/Escapes.h"
#include "filters/rules/RuleText.h"

namespace mailer::filters {

namespace {

// Option words, in the order of their bits or numbers.
using WordList = std::span<const std::string_view>;
// The index is the bit number in BookSettings::Field: "CC" at index 3 stands for 1 << 3 = 8, which
// is Cc. Moving a word within its list would give stored rules another meaning.
constexpr std::string_view kBookWords[] = {"From", "Reply-To", "TO", "CC", "BCC"};
constexpr std::string_view kMailWords[] = {"Kludges", "NoAttach", "MIME"};
constexpr std::string_view kExportWords[] = {"Kludges",   "OverwriteExist", "IncrementExist", "FmtText",
                                             "FmtRFC822", "FmtUnix",        "FmtRFC1866"};
constexpr std::string_view kStoreWords[] = {"MarkRead",   "DelSource",  "NoAttach",   "Original",
                                            "AutoFolder", "MarkParked", "MarkFlagged"};
constexpr std::string_view kProgramWords[] = {"RunHidden", "Wait", "ImportResult", "AutoFolder", "StdIn"};
// Unlike the option lists, this one and kIfMissingWords are indexed by enumerator, so their order
// must be that of IfExists and IfMissing.
constexpr std::string_view kIfExistsWords[] = {"IncrementName", "OverwriteExist", "IgnoreExist",
                                               "AppendExist"};
constexpr std::string_view kIfMissingWords[] = {"AutoPath", "Parent", "Alt"};
constexpr std::string_view kSoundWords[] = {"SystemSound", "Time",     "Default",  "Exclamation",
                                            "Warning",     "Asterisk", "Question", "Beep"};
constexpr std::string_view kDecryptWords[] = {
    "SkipNoSignature", "StoreDecrypted",   "StoreFolderAutoCreate", "StoreDelOriginal",
    "AllNonDecrypted", "MoveNonDecrypted", "ND_FolderAutoCreate",   "ND_SetUserParam"};
constexpr std::string_view kPriorityWords[] = {"Normal", "High", "Low"};

// Appends the parameters of each class of settings to an action line.
class Writer {
public:
    Writer(std::string_view keyword, SendMode sendMode, const RuleTextContext& context)
        : line(keyword), sendMode_(sendMode), context_(context) {}

    std::string line;

    void operator()(std::monostate) {}
    // Assigns instead of appending: the text of the list takes the place of the keyword that the
    // constructor put in.
    void operator()(const NestedActions& list) { line = GetListText(*list, context_); }
    void operator()(const ColourSettings& s) { Word(std::to_string(s.key)); }
    void operator()(const PrioritySettings& s) { Word(kPriorityWords[static_cast<int>(s.priority)]); }
    void operator()(const PrintSettings& s) {
        // With no template of its own, the action is written with the text of the global one, if
        // the context can supply it. Reader turns that text back into an empty template while it
        // still equals the global one; otherwise the action keeps it as its own.
        const bool isGlobal = s.templateText.empty() && context_.getPrintTemplate;
        Word(EscapeValue(isGlobal ? context_.getPrintTemplate() : s.templateText));
    }
    void operator()(const BookSettings& s) {
        Options(s.fields, kBookWords);
        ValueIfSet("groups", s.groups);
        if (s.complete) Word("complete");
        if (s.groupComplete) Word("groupcomplete");
    }
    void operator()(const MailSettings& s) {
        ValueIfSet("template", s.templateText);
        Options(s.options, kMailWords);
        // The send mode comes from the caller and not from the settings, and Reader passes over
        // this word when it fills MailSettings.
        if (sendMode_ != SendMode::ByAccount) Word(sendMode_ == SendMode::Now ? "send" : "queue");
        ValueIfSet("address", s.address);
    }
    void operator()(const ExportSettings& s) {
        Options(s.options, kExportWords);
        Path("filename", "filenamerelative", s.file);
        ValueIfSet("template", s.templateText);
    }
    void operator()(const StoreSettings& s) {
        Options(s.options, kStoreWords);
        ValueIfSet("template", s.templateText);
        ValueIfSet("folder", s.folder);
    }
    void operator()(const ProgramSettings& s) {
        Options(s.options, kProgramWords);
        ValueIfSet("CmdLine", s.commandLine);
        ValueIfSet("folder", s.folder);
    }
    void operator()(const ExtractSettings& s) {
        Word(kIfExistsWords[static_cast<int>(s.ifExists)]);
        Word(kIfMissingWords[static_cast<int>(s.ifMissing)]);
        Path("dir", "dirRelative", s.directory);
        Path("altDir", "altDirRelative", s.alternative);
    }
    void operator()(const PluginSettings& s) {
        ValueIfSet("name", s.name);
        // Base64 keeps the data free of spaces, at which Reader cuts. The word goes out without
        // EscapeValue, yet TakeValue unescapes it, so UnescapeValue has to leave Base64 text as it
        // is.
        if (Trim(s.name).empty() || s.data.empty()) return;
        Word("data");
        Word(crypto::Base64(s.data));
    }
    void operator()(const SoundSettings& s) {
        // The range has to follow "Time" at once, because Reader takes the next token as its
        // value. So bits 1 and 2 go first, then the range, then the rest: options 131 with 8:00 to
        // 17:30 gives "SystemSound Time 08:00-17:30 Beep".
        constexpr unsigned kBeforeRange = SoundSettings::SystemSound | SoundSettings::OnlyInRange;
        Options(s.options & kBeforeRange, kSoundWords);
        if (s.options & SoundSettings::OnlyInRange) Word(FormatTimeRange(s.range));
        Options(s.options & ~kBeforeRange, kSoundWords);
        ValueIfSet("file", Compact(s.file));
    }
    void operator()(const ParamSettings& s) {
        Value("param", s.name);
        Value("value", s.value);
    }
    void operator()(const MemoSettings& s) { Value("Text", s.templateText); }
    void operator()(const ReminderSettings& s) {
        Value("Reminder", std::to_string(s.index));
        Value("Action", s.linkAction);
    }
    void operator()(const EventSettings& s) { Value("Event", s.event); }
    void operator()(const DecryptSettings& s) {
        using D = DecryptSettings;
        // The options go out in three groups, 1 and 2, then 4 to 32, then 64 and 128, but Reader
        // takes the words in any order. SameFolder has no word: it is the default that stays when
        // neither "replace" nor "otherFolder" is read.
        Options(s.options & (D::RequireSignature | D::StoreDecrypted), kDecryptWords);
        if (s.storeMode == D::StoreMode::Replace) Word("replace");
        if (s.storeMode == D::StoreMode::OtherFolder) Word("otherFolder");
        ValueIfSet("storeFolder", s.folder);
        Options(s.options & (D::AutoFolder | D::DeleteOriginal | D::PlainIsUndecrypted | D::MoveUndecrypted),
                kDecryptWords);
        ValueIfSet("NDStoreFolder", s.undecryptedFolder);
        Options(s.options & (D::AutoUndecryptedFolder | D::SetUserParam), kDecryptWords);
    }
    void operator()(const SignatureSettings& s) {
        Value("file", s.file);
        Value("format", std::to_string(static_cast<int>(s.format)));
    }
    void operator()(const TagSettings& s) { Value("tags", s.tags); }

private:
    void Word(std::string_view word) { line.append(" ").append(word); }
    void Value(std::string_view word, std::string_view value) {
        Word(word);
        Word(EscapeValue(value));
    }
    void ValueIfSet(std::string_view word, std::string_view value) {
        if (!Trim(value).empty()) Value(word, value);
    }
    // Goes through the words rather than the bits, so a bit past the end of the list is not
    // written. Bits 5 with kMailWords gives "Kludges MIME".
    void Options(unsigned bits, WordList words) {
        for (std::size_t bit = 0; bit < words.size(); ++bit)
            if (bits >> bit & 1) Word(words[bit]);
    }
    // A path that would not read back the same, because of the template macros in it, is left alone.
    std::string Compact(const std::string& path) const {
        const std::string compact = context_.macros.Compact(path);
        return context_.macros.Expand(compact).string() == path ? compact : path;
    }
    void Path(std::string_view word, std::string_view relativeWord, const std::string& path) {
        // The full path goes first and the compact one second. Reader depends on this order, since
        // it compares the second value with the path it has already read.
        ValueIfSet(word, path);
        ValueIfSet(relativeWord, Compact(path));
    }

    const SendMode sendMode_;
    const RuleTextContext& context_;
};

// Fills each class of settings from the words of an action line.
class Reader {
public:
    Reader(std::string_view text, const RuleTextContext& context) : rest_(text), context_(context) {}

    void operator()(std::monostate) {}
    void operator()(NestedActions& nested) {
        auto list = std::make_shared<TFilterActionList>();
        ReadListText(*list, rest_, context_);
        nested = std::move(list);
    }
    // Positional drops the text up to the first space. Without a space, find gives npos and npos +
    // 1 is 0, so the whole text is the value: "SetColour 5" and "5" both give 5. What is no number
    // becomes 0.
    void operator()(ColourSettings& s) { s.key = ParseInteger<std::int32_t>(Positional()).value_or(0); }
    void operator()(PrioritySettings& s) {
        word_ = Positional();
        Choice(kPriorityWords, s.priority);
    }
    void operator()(PrintSettings& s) {
        s.templateText = TextOfBytes(UnescapeValue(Positional()));
        if (context_.getPrintTemplate && s.templateText == context_.getPrintTemplate())
            s.templateText.clear();
    }
    void operator()(BookSettings& s) {
        while (Next()) {
            if (Is("ReplyTo")) s.fields |= BookSettings::ReplyTo;
            s.complete |= Is("complete");
            s.groupComplete |= Is("groupcomplete");
            Option(kBookWords, s.fields);
            Value("groups", s.groups);
        }
    }
    void operator()(MailSettings& s) {
        while (Next()) {
            Option(kMailWords, s.options);
            Value("template", s.templateText);
            Value("address", s.address);
        }
    }
    void operator()(ExportSettings& s) {
        while (Next()) {
            Option(kExportWords, s.options);
            Path("filename", "filenamerelative", s.file);
            Value("template", s.templateText);
        }
    }
    void operator()(StoreSettings& s) {
        while (Next()) {
            Option(kStoreWords, s.options);
            Value("template", s.templateText);
            Value("folder", s.folder);
        }
    }
    void operator()(ProgramSettings& s) {
        while (Next()) {
            Option(kProgramWords, s.options);
            Value("CmdLine", s.commandLine);
            Value("folder", s.folder);
        }
    }
    void operator()(ExtractSettings& s) {
        while (Next()) {
            Choice(kIfExistsWords, s.ifExists);
            Choice(kIfMissingWords, s.ifMissing);
            Path("dir", "dirRelative", s.directory);
            Path("altDir", "altDirRelative", s.alternative);
        }
    }
    void operator()(PluginSettings& s) {
        while (Next()) {
            Value("name", s.name);
            if (Is("data")) s.data = crypto::BytesOfBase64(TakeValue()).value_or("");
        }
    }
    void operator()(SoundSettings& s) {
        while (Next()) {
            // Option must come before the check for "Time": TakeValue clears word_, so the
            // OnlyInRange bit would be lost if the range were taken first.
            Option(kSoundWords, s.options);
            if (Is("Time")) s.range = ParseTimeRange(TakeValue());
            Path({}, "file", s.file);
        }
    }
    void operator()(ParamSettings& s) {
        while (Next()) {
            Value("param", s.name);
            Value("value", s.value);
        }
    }
    void operator()(MemoSettings& s) {
        while (Next()) Value("Text", s.templateText);
    }
    void operator()(ReminderSettings& s) {
        while (Next()) {
            if (Is("Reminder")) s.index = ParseInteger<std::int32_t>(TakeValue()).value_or(0);
            if (Is("Action")) s.linkAction = TakeValue();
        }
    }
    void operator()(EventSettings& s) {
        while (Next())
            if (Is("Event")) s.event = TakeValue();
    }
    void operator()(DecryptSettings& s) {
        while (Next()) {
            Option(kDecryptWords, s.options);
            if (Is("replace")) s.storeMode = DecryptSettings::StoreMode::Replace;
            if (Is("otherFolder")) s.storeMode = DecryptSettings::StoreMode::OtherFolder;
            Value("storeFolder", s.folder);
            Value("NDStoreFolder", s.undecryptedFolder);
        }
    }
    void operator()(SignatureSettings& s) {
        while (Next()) {
            Value("file", s.file);
            // Without the word the format stays None; a number is cast as it stands; text that is
            // no number gives 1, which is Signature.
            if (Is("format"))
                s.format = SignatureSettings::Format(ParseInteger<int>(TakeValue()).value_or(1));
        }
    }
    void operator()(TagSettings& s) {
        while (Next()) Value("tags", s.tags);
    }

private:
    // The keyword comes out as the first word and matches none of the words its class looks for.
    // An empty word, from two spaces in a row, does not end the loop while text is left.
    bool Next() {
        word_ = CutToken(rest_, ' ');
        return !word_.empty() || !rest_.empty();
    }
    // An empty word must not match: the empty first word that the sound settings pass to Path
    // would equal a cleared word_ and take a value that is not its own.
    bool Is(std::string_view word) const { return !word.empty() && EqualNoCase(word_, word); }
    // An empty value is written as two spaces in a row; the word after it is not its value.
    std::string TakeValue() {
        // Cleared so that later checks in the same pass of the loop do not act on a word whose
        // value is already taken.
        word_ = {};
        return UnescapeValue(CutToken(rest_, ' '));
    }
    // The only value of the action, after the keyword if there is one.
    std::string_view Positional() const { return Trim(rest_.substr(rest_.find(' ') + 1)); }

    void Value(std::string_view word, std::string& value) {
        if (Is(word)) value = TextOfBytes(TakeValue());
    }
    void Option(WordList words, unsigned& bits) const {
        for (std::size_t bit = 0; bit < words.size(); ++bit)
            if (Is(words[bit])) bits |= 1u << bit;
    }
    template <class Enum>
    void Choice(WordList words, Enum& value) const {
        for (std::size_t i = 0; i < words.size(); ++i)
            if (Is(words[i])) value = static_cast<Enum>(i);
    }
    void Path(std::string_view word, std::string_view relativeWord, std::string& path) {
        Value(word, path);
        if (!Is(relativeWord)) return;
        const std::string relative = TextOfBytes(TakeValue());
        // Equal values mean that Compact had nothing to shorten or left the path alone because of
        // its template macros, so it must not be expanded here. If they differ, the expanded
        // compact form replaces the full path and follows the macro values of this context.
        if (relative != path) path = context_.macros.Expand(relative).string();
    }

    std::string_view rest_, word_;
    const RuleTextContext& context_;
};

}

std::string GetActionText(const TFilterAction& action, SendMode sendMode, const RuleTextContext& context) {
    // A wireless message takes no send mode, so its line has neither "send" nor "queue".
    Writer writer(KindOf(action.type).keyword,
                  action.type == ActionType::SendWireless ? SendMode::ByAccount : sendMode, context);
    std::visit(writer, action.settings);
    return std::move(writer.line);
}

TFilterAction ReadAction(ActionType type, std::string_view text, const RuleTextContext& context) {
    TFilterAction action(type);
    // A bare keyword means default settings. The visit must be skipped then, since Positional
    // would return the keyword itself: "Print" would become the text of the print template.
    if (!EqualNoCase(text, KindOf(type).keyword)) std::visit(Reader(text, context), action.settings);
    return action;
}

bool ActionTextContains(const TFilterAction& action, std::string_view text, const RuleTextContext& context) {
    // ByAccount keeps the words "send" and "queue" for the mode out of the searched text. The
    // whole line is unescaped so that values are searched in their plain form; the keyword and
    // option words can match too.
    const std::string line = UnescapeValue(GetActionText(action, SendMode::ByAccount, context));
    return FoldForSearch(line).find(FoldForSearch(text)) != std::string::npos;
}

TimeRange ParseTimeRange(std::string_view text) {
    // Each call cuts its part off the front of text, so the calls must run in the order of the
    // parts. Values wrap instead of failing: minute 75 becomes 15, hour 24 stays 24 and 25 becomes
    // 0.
    const auto take = [&](char separator, int modulus) {
        return static_cast<int>(ParseInteger<unsigned>(Trim(CutToken(text, separator))).value_or(0) %
                                modulus);
    };
    // Initialisers in braces run from left to right, so the hour is cut before the minute. Without
    // an end the range runs to 24:00: "9:30" gives 9:30 to 24:00, and empty text the whole day.
    TimeRange range{.startHour = take(':', 25), .startMinute = take('-', 60), .endHour = 24};
    if (Trim(text).empty()) return range;
    range.endHour = take(':', 25);
    range.endMinute = take('-', 60);
    return range;
}

// The result has no spaces, so it is a single token in a line and can be written unescaped: 8, 0,
// 17, 30 gives "08:00-17:30".
std::string FormatTimeRange(const TimeRange& range) {
    return FormatPattern("%2.2d:%2.2d-%2.2d:%2.2d",
                         {range.startHour, range.startMinute, range.endHour, range.endMinute});
}

}
