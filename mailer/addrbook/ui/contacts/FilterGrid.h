#pragma once

#include <QScrollArea>
#include <QStringList>
#include <array>
#include <string>
#include <vector>

class QComboBox;
class QGridLayout;
class QLineEdit;

namespace mailer::addrbook {

// Rows of one free text and two values chosen from lists.
//
// A row is stored as two characters, '0' plus the index of each choice, followed by the text. Alt+Insert
// appends a row, with Ctrl a copy of the current one; Alt+Delete deletes the current row.
class TFilterGrid final : public QScrollArea {
public:
    struct Setup {
        std::array<QString, 3> titles;
        std::array<QStringList, 2> choices;
        bool isFixed = false; // The user can neither edit the texts nor add or delete rows.
    };
    explicit TFilterGrid(Setup setup);

    // There is always at least one row.
    void LoadRows(std::vector<std::string> rows);
    std::vector<std::string> GetRows() const;

private:
    struct Row {
        QLineEdit* text;
        std::array<QComboBox*, 2> choices;
    };

    void AddRow(QGridLayout& grid, std::string stored);
    int CurrentRow() const;
    void Append(bool copiesCurrent);
    void Delete(int row);

    const Setup setup_;
    std::vector<Row> rows_;
};

}
