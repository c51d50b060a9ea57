#pragma once

#include <QComboBox>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/TextId.h"

namespace mailer {
struct Services;
}

// The controls of one line of the condition editor.
namespace mailer::filters {

// A choice among a few words. Space selects the next one and Shift+Space the previous one; Alt+Down,
// Ctrl+Down and Ctrl+Enter open the list.
class TJoxStaticText final : public QComboBox {
public:
    TJoxStaticText();
    void AddTexts(std::initializer_list<TextId> texts);
    QSize minimumSizeHint() const override;

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
};

// One item of a condition kind's layout text: `name:kind` or `name:kind:"parameter"`.
struct LayoutItem {
    std::string name, kind; // in lower case
    std::string parameter;
};
std::vector<LayoutItem> ParseConditionLayout(std::string_view layout);

// A control together with the conversion between it and the text of its field.
struct TIFListControl {
    QWidget* widget = nullptr; // null for an unknown kind
    // Both are unset for a label.
    std::function<void(const std::string&)> setValue = {};
    std::function<std::string()> getValue = {};
    bool stretches = false;
};

struct ValueContext {
    Services& services;
    std::function<void()> changed;    // also called by setValue
    std::function<bool()> wantsLines; // whether Enter starts a new line in a text field
};
TIFListControl CreateValueControl(const LayoutItem& item, const ValueContext& context);

}
