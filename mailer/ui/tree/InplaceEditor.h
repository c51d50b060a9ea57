#pragma once

#include <QString>
#include <functional>

class QLineEdit;
class QWidget;

namespace mailer {

// An editor over one cell of a tree view, made by the column set for that cell. The view owns it and closes
// it: Return and a click elsewhere store, Esc does not.
class TXTInplaceEditor {
public:
    virtual ~TXTInplaceEditor() = default;
    virtual QWidget& Widget() = 0; // a child of the parent given; deleted with this object
    virtual bool IsModified() const = 0;
    // Returns false if the value is refused. The editor then stays open.
    virtual bool CommitEdit() = 0;
};

class TXTInplaceTextEditor : public TXTInplaceEditor {
public:
    // `store` is called only if the text has changed, and returns false to refuse it.
    TXTInplaceTextEditor(QWidget& parent, const QString& text, std::function<bool(const QString&)> store);
    ~TXTInplaceTextEditor() override;
    QWidget& Widget() override;
    bool IsModified() const override;
    bool CommitEdit() override;

private:
    QLineEdit* edit_;
    QString text_;
    std::function<bool(const QString&)> store_;
};

}
