#pragma once

#include <QDialog>
#include <string>
#include <vector>

#include "viewer/downloads/PictureRules.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPushButton;
class QTreeWidget;

namespace mailer::viewer {

QString CaptionOf(TImgDlRule::Source source);
QString CaptionOf(TImgDlRule::Condition condition);

// Edits one rule for remote pictures, and shows how it judges some addresses. A rule without text is refused.
class TfmDownloadRule final : public QDialog {
public:
    TfmDownloadRule(const TImgDlRule& rule, const std::vector<std::string>& examples, QWidget* owner);

    TImgDlRule GetRule() const;
    void done(int result) override;

private:
    void SourceChanged();
    void Judge();

    const TImgDlRule original_;
    int urlCondition_; // kept while another source is chosen
    QComboBox *source_, *condition_, *allow_;
    QLineEdit* text_;
    QCheckBox *enabled_, *showsExamples_;
    QTreeWidget* examples_;
    QPushButton* ok_;
};

}
