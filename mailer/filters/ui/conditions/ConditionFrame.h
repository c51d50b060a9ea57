#pragma once

#include <QPointer>
#include <QWidget>
#include <memory>
#include <optional>
#include <string>

#include "filters/conditions/ConditionKinds.h"

class QScrollArea;

namespace mailer {
struct Services;
}

namespace mailer::filters {

struct ConditionEditing;
class TIFContainer;
class TIFContainerList;

// The embeddable editor of a condition: lines that read as sentences, grouped in nested blocks. It starts
// with one blank line.
class TConditionFrame final : public QWidget {
    Q_OBJECT
public:
    // `editors` is the ConditionEditor bit whose kinds of condition are offered.
    TConditionFrame(Services& services, unsigned editors, QWidget* parent = nullptr);
    ~TConditionFrame() override;

    // Takes effect with the next SetConditionText.
    void SetRootContext(unsigned editors);
    // Afterwards the frame counts as not modified.
    void SetConditionText(const std::string& text);
    // Returns text for TMsgComplexFilter::Parse. Lines and blocks that the user left blank are left out, so
    // the result may be an empty group, which matches every message.
    std::string GetConditionText() const;
    bool IsModified() const { return isModified_; }
    void SetModified(bool modified) { isModified_ = modified; }

    // These act on the line that has the focus, or had it last.
    void AddCondition() { AddItem(false); }
    void AddBlock() { AddItem(true); }
    void DeleteCondition();

signals:
    // The user has changed anything.
    void Changed();
    // The user has added or deleted an item with the frame's own buttons, menu or keys.
    void Restructured(const std::string& textBefore);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override; // of the lines' controls
    QSize sizeHint() const override;

private:
    void AddItem(bool asBlock);
    void Delete(TIFContainer& item);
    void Restructure(const std::function<void()>& change);
    void NoteChange();
    void SetTabOrders();

    const std::unique_ptr<ConditionEditing> editing_;
    QScrollArea* const scrollBox_;
    TIFContainerList* root_ = nullptr;
    QPointer<TIFContainer> current_;
    std::vector<QWidget*> buttons_;
    bool isModified_ = false;
};

// Runs the dialog of the message list's advanced display filter. Returns nothing if the user cancels.
std::optional<std::string> EditDisplayFilter(Services& services, QWidget* owner,
                                             const std::string& condition);

}
