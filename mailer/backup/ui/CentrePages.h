#pragma once

#include <QElapsedTimer>
#include <QWidget>

#include "backup/BackupThread.h"
#include "backup/ui/Controls.h"

class QCheckBox;
class QPlainTextEdit;
class QRadioButton;
class QTreeWidget;

namespace mailer {
struct Services;
class TJoxGauge;
class TXTVCheckListBox;
}

// The pages of the maintenance centre.
namespace mailer::backup {

// Returns the books in the order in which they are offered: those of certificate authorities come last.
std::vector<addrbook::BookPtr> OfferedBooks(Services& services);

// The check boxes for what a job includes.
class OptionBoxes final : public QWidget {
public:
    enum class Use { Backup, Restore, Sync };
    OptionBoxes(Services& services, Use use);

    unsigned Options() const;
    bool ChoosesFolders() const;
    const std::vector<addrbook::BookPtr>& Books() const { return books_; }
    // Greys out the others.
    void Offer(unsigned options);

private:
    void ShowBooks();

    std::vector<std::pair<QCheckBox*, unsigned>> boxes_;
    QCheckBox* choosesFolders_ = nullptr;
    QLabel* bookNames_ = nullptr;
    std::vector<addrbook::BookPtr> books_;
};

// The choice between a standard backup and an update, with their files.
class MethodBox final : public QWidget {
public:
    MethodBox(Settings& settings, const QString& standardCaption);

    QRadioButton *standard, *update;
    QLineEdit *file, *base;

private:
    QString proposal_; // the name that choosing the base has put into `file`
};

class RestorePage final : public QWidget {
public:
    explicit RestorePage(Services& services);

    const std::vector<Archive>& Archives() const { return archives_; }
    // Returns false, after telling the user, if the file cannot be opened.
    bool AddArchive(const std::filesystem::path& path);
    void ChooseArchives();

    OptionBoxes* options;

private:
    void RemoveArchive();
    void Update();

    Services& services_;
    QTreeWidget* list_;
    QPushButton* remove_;
    std::vector<Archive> archives_;
};

class SelectionPage final : public QWidget {
public:
    SelectionPage();

    // The accounts are given by their keys.
    void Fill(std::vector<std::string> accounts, const std::function<bool(const std::string&)>& isChecked);
    const std::vector<std::string>& Offered() const { return accounts_; }
    std::vector<std::string> Checked() const;

    QLabel* note;
    PasswordBox* password;

private:
    TXTVCheckListBox* list_;
    std::vector<std::string> accounts_;
};

class ProgressPage final : public QWidget {
public:
    ProgressPage();

    // The free space of both places is shown while the job runs.
    void Begin(const QString& title, std::filesystem::path target, std::filesystem::path workFolder);
    void Show(const TProgressMsg& progress);
    void ShowResult(const QString& title, const JobResult& result);

    QLabel* heading;

private:
    QLabel *message_, *step_;
    TJoxGauge* meter_;
    QPlainTextEdit* report_;
    QWidget* disks_;
    struct Disk {
        std::filesystem::path path;
        QLabel *size, *free;
    } places_[2];
    QElapsedTimer sinceDisks_;
};

// Opens an archive for restoring and asks for its password if it has one.
// Returns an empty text if the user cancels.
std::string AskMasterPassword(QWidget* owner, const std::string& text);
Result<Archive> OpenArchive(const std::filesystem::path& path, QWidget* owner);

}
