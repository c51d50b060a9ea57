#pragma once

#include <QWidget>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "filters/conditions/Condition.h"
#include "filters/ui/conditions/ValueControls.h"

class QHBoxLayout;
class QVBoxLayout;

// The lines and blocks of TConditionFrame. Internal to this module.
namespace mailer::filters {

class TIFContainer;
class TIFContainerList;

// What all items of one editor share.
struct ConditionEditing {
    Services& services;
    unsigned editors; // the ConditionEditor bit whose kinds are offered
    std::function<void()> changed;
    std::function<void(TIFContainer&)> remove;
    // Called with each control that can take the focus.
    std::function<void(QWidget&)> adopt;
};

// A row of the editor: a connective, the content, and a button that deletes the row.
class TIFContainer : public QWidget {
public:
    Connective GetConnective() const;
    // The first item of a block has no connective, unless that negates it. If other items follow, its place
    // stays empty, so that the columns are aligned.
    void ShowConnective(bool isFirst, bool isOnly);
    TIFContainerList* Block() const { return block_; }

    // Returns the stored form, or nothing if the user has left the item blank. `connective` is a number or
    // empty.
    virtual std::optional<std::string> GetText(const std::string& connective) const = 0;
    // Appends the controls in reading order.
    virtual void CollectControls(std::vector<QWidget*>& controls) const;
    virtual QWidget* GetFirstSelector() const = 0;

protected:
    // `block` is null for the root, which has neither connective nor button.
    TIFContainer(const ConditionEditing& editing, TIFContainerList* block, Connective connective);
    virtual void CollectContent(std::vector<QWidget*>& controls) const = 0;

    const ConditionEditing& editing_;
    QHBoxLayout* const content_;

private:
    TIFContainerList* const block_;
    TJoxStaticText* connective_ = nullptr;
};

class TIFContainerList final : public TIFContainer {
public:
    // An empty group gets one blank line.
    TIFContainerList(const ConditionEditing& editing, TIFContainerList* block, Connective connective,
                     const TMsgComplexFilter& group);

    const std::vector<TIFContainer*>& Items() const { return items_; }
    TIFContainer& AddLine();
    TIFContainer& AddBlock();
    void Remove(TIFContainer& item);

    std::optional<std::string> GetText(const std::string& connective) const override;
    QWidget* GetFirstSelector() const override;

private:
    void CollectContent(std::vector<QWidget*>& controls) const override;
    TIFContainer& Append(TIFContainer* item);
    void ShowConnectives();

    QVBoxLayout* const column_;
    std::vector<TIFContainer*> items_;
};

class TIFContainerLine final : public TIFContainer {
public:
    // Without a condition, the line is a blank one of the first kind.
    TIFContainerLine(const ConditionEditing& editing, TIFContainerList& block, Connective connective,
                     const TBasicMsgFilter* condition);

    std::optional<std::string> GetText(const std::string& connective) const override;
    QWidget* GetFirstSelector() const override { return kinds_; }

private:
    void CollectContent(std::vector<QWidget*>& controls) const override;
    const ConditionKind& Kind() const;
    void BuildControls();
    bool IsBlank() const;

    TJoxStaticText* const kinds_;
    QWidget* valueArea_ = nullptr;
    std::vector<TIFListControl> controls_;
    // The values by field name. They outlive the controls, so switching the kind keeps what was typed.
    std::map<std::string, std::string, std::less<>> values_;
    bool isAsStored_; // A stored line that the user has not touched is kept even if it is blank.
    bool isBuilding_ = false;
};

}
