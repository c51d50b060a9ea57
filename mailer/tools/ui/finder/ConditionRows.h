#pragma once

#include <QWidget>
#include <array>
#include <memory>
#include <string>
#include <vector>

class QComboBox;
class QGridLayout;
class QLabel;
class QPushButton;
class QRadioButton;
class QScrollArea;
class QToolButton;

namespace mailer {
class HistoryCombo;
class TInputHistory;
}

namespace mailer::tools {

// The Simple form of a search: rows of part, comparison and text, joined by AND or OR.
class ConditionRows final : public QWidget {
public:
    explicit ConditionRows(std::shared_ptr<TInputHistory> history);

    // Takes a search text that starts with "&" or "|". Without further lines, the usual empty rows appear.
    void SetSearchText(std::string_view searchText);
    std::string GetSearchText() const;
    void AddTextsToHistory();
    void FocusFirstText();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct TFinderConditionBlock {
        QLabel* connector;
        QComboBox *part, *comparison;
        HistoryCombo* text;
        QToolButton* remove;

        std::array<QWidget*, 5> Widgets() const;
    };

    void AddRow(std::string_view line);
    void RemoveRow(std::size_t row, std::size_t focusedColumn);
    void Arrange();

    const std::shared_ptr<TInputHistory> history_;
    QRadioButton *all_, *any_;
    QPushButton* add_;
    QScrollArea* box_;
    QGridLayout* grid_;
    std::vector<TFinderConditionBlock> rows_;
};

}
