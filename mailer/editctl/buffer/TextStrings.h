#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "editctl/buffer/GapVector.h"
#include "editctl/buffer/TextPosition.h"

namespace mailer::editctl {

enum class TextStyle : std::uint8_t {
    Text,
    EvenQuote,
    OddQuote,
    EvenPrefix,
    OddPrefix,
    Link,
    Signature,
    HeaderName,
    HeaderValue,
    EvenQuoteLink,
    OddQuoteLink,
    SignatureLink,
};
inline constexpr int kTextStyleCount = 12;

bool IsLinkStyle(TextStyle style);

struct StyleRun {
    TextStyle style = TextStyle::Text;
    int start = 0;
    int length = 0;
    bool operator==(const StyleRun&) const = default;
};

// The part of the text that a line belongs to. Together with the line's own text it decides the styles.
enum class LineKind : std::uint8_t { Plain, Body, Header, Signature };

// The style of a line's prefix (quote prefix or header name) and of the rest.
struct LineStyle {
    TextStyle prefix = TextStyle::Text;
    int prefixLength = 0;
    TextStyle body = TextStyle::Text;
};
LineStyle GetLineStyle(LineKind kind, std::u16string_view line);

// Divides the columns `from` to `to` of a line into runs. The runs are contiguous and none is empty.
std::vector<StyleRun> BuildLineRuns(const LineStyle& style, std::u16string_view line, int from, int to);

// The mark of a misspelled word.
struct TWMESpellWord {
    int start = 0;
    int length = 0;
    bool operator==(const TWMESpellWord&) const = default;
};
using TWMESpellWords = std::vector<TWMESpellWord>;

// The lines of a text, with their spelling marks. There is always at least one line.
class TWTextStrings {
public:
    TWTextStrings() { lines_.Splice(0, 0, 1); }
    virtual ~TWTextStrings() = default;

    int Count() const { return lines_.Size(); }
    // Returns an empty text for a line that does not exist. The view is valid until the next change.
    std::u16string_view Get(int line) const {
        return Exists(line) ? lines_[line].text : std::u16string_view();
    }

    // Replaces a span inside the text. `text` must be normalised and must not refer to these lines.
    TextChange Replace(TextSpan span, std::u16string_view text);

    // Also answers for virtual lines.
    virtual LineKind GetLineKind(int) const { return LineKind::Plain; }
    // Returns the scheme for links on this line that have none.
    virtual std::u16string_view GetLinkPrefix(int) const { return {}; }

    // Marks move with the edits of their line.
    const TWMESpellWords& GetLineSpellWords(int line) const;
    // Returns whether the marks changed.
    bool SetLineSpellWords(int line, TWMESpellWords words);

protected:
    virtual void Replaced(const TextChange&) {}

private:
    struct TWTextLine {
        std::u16string text;
        TWMESpellWords spellWords;
    };

    bool Exists(int line) const { return line >= 0 && line < Count(); }

    GapVector<TWTextLine> lines_;
};

// The lines of a message: quotations, and optionally the header block and the signature, get their own
// styles.
class TWEmailTextStrings final : public TWTextStrings {
public:
    // The header block ends with the first empty line. The signature starts with the last separator.
    void SetDetectHeaders(bool on) { detectHeaders_ = on; }
    void SetDetectSignature(bool on) { detectSignature_ = on; }

    LineKind GetLineKind(int line) const override;
    std::u16string_view GetLinkPrefix(int line) const override;

private:
    static constexpr int kNone = -1;

    void Replaced(const TextChange& change) override;
    int HeaderEnd() const;
    int SignatureStart() const;

    bool detectHeaders_ = false;
    bool detectSignature_ = false;
    // Unset until the next query after a change that may have moved them.
    mutable std::optional<int> headerEnd_, signatureStart_;
};

}
