#pragma once

#include "html/css/CssTag.h"

namespace mailer::html {

// Computes the styles of elements and owns them.
class Cascade {
public:
    // Sets `kind`, the two styles and `declaredInBox` from the element's declarations, its tag's defaults and
    // its parent, which must already be styled.
    void ApplyStyles(TCssTag& element);

    // Set this for a document that follows today's rules. In others, a table does not inherit the font size.
    bool isStandard = false;

private:
    TStyleCollection<TTextStyleInfo> textStyles_;
    TStyleCollection<TBoxStyleInfo> boxStyles_;
};

}
