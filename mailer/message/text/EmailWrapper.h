#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

namespace mailer {

// Formats one paragraph: joins its words and fills new lines with them. A quote prefix that all lines share
// is kept on every new line. Widths and indents count code points.
class TEmailWrapper {
public:
    enum class Alignment { Left, Right, Centre, Justify };

    // A caret or the end of a selection, which stays with its word. The column counts the code units of the
    // line and may be beyond its end.
    struct Point {
        std::size_t line = 0, column = 0;
        // Fills the new line with spaces up to the point, which keeps a space that was just typed.
        bool pad = false;
        bool operator==(const Point&) const = default;
    };

    std::size_t width = 72;
    // Unset: both indents are the smallest indent of the old lines.
    std::optional<std::size_t> firstIndent = 0;
    std::size_t otherIndent = 0;
    Alignment alignment = Alignment::Left;
    // Puts two spaces after the end of a sentence.
    bool twoBlanks = false;

    // Rewrap moves these to their new positions.
    std::vector<Point> points;

    // Returns whether the lines changed. If not, the points stay as they are.
    bool Rewrap(std::vector<std::string>& lines);
    bool Rewrap(std::vector<std::u16string>& lines);
};

}
