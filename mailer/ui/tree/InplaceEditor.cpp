#include "ui/tree/InplaceEditor.h"

#include <QLineEdit>

namespace mailer {

TXTInplaceTextEditor::TXTInplaceTextEditor(QWidget& parent, const QString& text,
                                           std::function<bool(const QString&)> store)
    : edit_(new QLineEdit(text, &parent)), text_(text), store_(std::move(store)) {
    edit_->setObjectName("cellEditor");
    edit_->selectAll();
}

// Deleted later: an editor may close while it handles a key.
TXTInplaceTextEditor::~TXTInplaceTextEditor() {
    edit_->hide();
    edit_->deleteLater();
}

QWidget& TXTInplaceTextEditor::Widget() { return *edit_; }

bool TXTInplaceTextEditor::IsModified() const { return edit_->text() != text_; }

bool TXTInplaceTextEditor::CommitEdit() {
    if (!IsModified()) return true;
    if (!store_(edit_->text())) return false;
    text_ = edit_->text();
    return true;
}

}
