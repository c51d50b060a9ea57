#pragma once

class QDialog;
class QDialogButtonBox;
class QLayout;

namespace mailer {

// The look that all questions for a password share: the key's picture beside the texts and fields, and the
// buttons below. The dialog owns what it is given.
void LayOutPasswordDialog(QDialog& dialog, QLayout* content, QDialogButtonBox* buttons);

}
