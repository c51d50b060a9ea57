#include "ui/widgets/ColorGroupLook.h"

#include <QFontMetrics>
#include <algorithm>

#include "ui/base/Colors.h"
#include "ui/widgets/ChoiceButtons.h"

namespace mailer {
namespace {

constexpr int kMaxFontPercent = 1000;

}

QFont FontOfGroup(const TColorGroup& group, const QFont& base, bool unread) {
    const FontChoice choice{
        .name = group.useCustomFont ? QString::fromStdString(group.customFontName) : QString(),
        .style = group.GetFontStyle(unread ? RowState::Unread : RowState::Normal)};
    QFont font = choice.AppliedTo(base);
    if (const int percent = std::min(group.GetFontPercent(), kMaxFontPercent); percent != 100)
        font.setPointSizeF(QFontInfo(base).pointSizeF() * percent / 100);
    return font;
}

int GetTextHeight(const TColorGroup& group, const QFont& base) {
    return QFontMetrics(FontOfGroup(group, base, false)).height();
}

void ApplyColorGroup(const TColorGroup& group, bool unread, const QFont& base, TreeLook& look) {
    const RowState plain = unread ? RowState::Unread : RowState::Normal;
    const RowState active = unread ? RowState::SelectedUnread : RowState::Selected;
    const RowState inactive = unread ? RowState::InactiveUnread : RowState::Inactive;
    const RowState selected = look.states & xdsFocusOn ? active : inactive;
    look.color = ColorOfStored(group.GetFontColor(plain));
    look.background = ColorOfStored(group.GetBackColor(plain));
    look.selectedColor = ColorOfStored(group.GetFontColor(selected));
    look.selectedBackground = ColorOfStored(group.GetBackColor(selected));
    look.font = FontOfGroup(group, base, unread);
}

}
