#pragma once

#include <QWidget>
#include <array>
#include <functional>
#include <optional>
#include <string>

#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Entries.h"
#include "core/base/Result.h"
#include "store/accounts/Account.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;
class QTabWidget;
class QTreeWidget;

namespace mailer {
class Settings;
struct Services;
}
namespace mailer::templates {
class TFr_Template;
}

// The parts of the editors for contacts and groups. Each stores only what the user has changed.
namespace mailer::addrbook {

// The page for one template of a contact or group. Its editor is created when it is first needed.
class TemplatePage final : public QWidget {
public:
    // Adds the pages for new messages, replies and forwards.
    static std::array<TemplatePage*, 3> AddAll(Services& services, QTabWidget& book);

    template <class Entry>
    void Load(const Entry& entry) {
        Show(entry.UsesTemplate(kind_), entry.GetTemplate(kind_));
    }
    bool IsUsed() const;
    template <class Entry>
    void StoreText(Entry& entry) const {
        if (const auto text = ChangedText()) entry.SetTemplate(kind_, *text);
    }

protected:
    void showEvent(QShowEvent*) override { UpdateFrame(); }

private:
    TemplatePage(Services& services, TemplateKind kind, const char* checkName, const QString& caption);
    void Show(bool isUsed, std::string text);
    void UpdateFrame();
    std::optional<std::string> ChangedText() const;

    Services& services_;
    const TemplateKind kind_;
    QCheckBox* const used_;
    templates::TFr_Template* frame_ = nullptr;
    std::string text_;
};

// "Always use character set", with the list of character sets.
class CharsetChoice final : public QWidget {
public:
    CharsetChoice();
    void Load(bool isUsed, const std::string& name);
    bool IsUsed() const;
    std::string Name() const;

private:
    QCheckBox* const used_;
    QComboBox* const names_;
};

// The photo with its buttons.
class PhotoBox final : public QWidget {
public:
    explicit PhotoBox(Settings& settings);
    // An error is shown in place of the picture.
    void Load(const Result<std::string>& photo);
    // Returns the new photo, which is empty if it was cleared, or nothing if it is unchanged.
    const std::optional<std::string>& Changed() const { return changed_; }
    Status LoadFile(const QString& path);

private:
    void Show(const std::string& photo);
    void Change();

    Settings& settings_;
    QLabel* const picture_;
    QPushButton* clear_;
    std::optional<std::string> changed_;
};

class CertificateTools;

// The list of a contact's certificates. Changes reach the contact only through Store.
class CertificatesPage final : public QWidget {
public:
    // `form` returns the contact as it is being edited.
    CertificatesPage(Services& services, std::function<TAddressItem()> form);
    // Lists the account's own certificates instead of a contact's.
    void LoadOwn(TUser& account);
    Status StoreOwn() const;
    // A store that cannot be read cannot be changed either.
    void Load(const Result<std::string>& store);
    Status Store(TAddressItem& contact) const;

private:
    std::vector<std::size_t> Selected() const;
    void ShowList();
    void UpdateButtons();
    void Import();
    void Generate();
    void UseToken();
    void Add(const CertificateStore& added);
    void Delete();

    CertificateTools* const tools_; // Without them, certificates can only be listed and deleted.
    const std::function<TAddressItem()> form_;
    Ref<TUser> account_; // may be null
    bool isOwn_ = false;
    QTreeWidget* const list_;
    QLabel* const problem_;
    QPushButton *import_, *view_, *generate_, *resetSigners_, *token_, *request_, *export_, *delete_;
    std::optional<CertificateStore> store_;
    bool isChanged_ = false;
};

}
