#pragma once

#include <QWidget>
#include <exception>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

// One row of a command table: the command's id, the member function that carries it out, and optionally the
// one that decides whether it is enabled. `run` reads the command's value from the property.
template <class Owner>
struct Command {
    NameId id;
    void (Owner::*run)(TProperty& property);
    bool (Owner::*isEnabled)(NameId command) const = nullptr;
};

// Logs an exception that ended a command and shows its text.
void ReportCommandFailure(const std::string& command, const std::exception& exception);

// Connects the command table of a window or a feature to a collection:
//
//     static constexpr Command<Notepad> kCommands[] = {
//         {"Save"_id, &Notepad::Save, &Notepad::IsModified},
//         {"Exit"_id, &Notepad::Quit},
//     };
//     CommandRunner<Notepad> runner_{*this, *collection_, kCommands};
//
// While a command runs, which may open a dialog, no other command of the table starts. A command may destroy
// its owner and this object.
template <class Owner>
class CommandRunner final : public IPropertyClient {
public:
    CommandRunner(Owner& owner, TPropertyCollection& collection, std::span<const Command<Owner>> commands)
        : owner_(owner), collection_(&collection), commands_(commands) {
        collection.AddClient(this);
    }
    ~CommandRunner() override {
        if (collection_) collection_->RemoveClient(this);
    }
    CommandRunner(const CommandRunner&) = delete;

    // Suppresses commands while the owner publishes values of its own.
    class Quiet {
    public:
        explicit Quiet(CommandRunner& runner) : busy_(runner.busy_), before_(std::exchange(*busy_, true)) {}
        Quiet(const Quiet&) = delete;
        ~Quiet() { *busy_ = before_; }

    private:
        const std::shared_ptr<bool> busy_;
        const bool before_;
    };

    // Enables or disables each command that has an `isEnabled` function.
    void UpdateEnabled() {
        for (const Command<Owner>& command : commands_)
            if (collection_ && command.isEnabled)
                collection_->SetEnabled({command.id}, (owner_.*command.isEnabled)(command.id));
    }

    void PropertyChanged(TProperty& property, NameId) override {
        if (*busy_) return;
        for (const Command<Owner>& command : commands_) {
            if (command.id != property.Id()) continue;
            const std::string name = collection_->Manager().Names().NameOf(property.Id());
            const Quiet running(*this);
            try {
                (owner_.*command.run)(property);
            } catch (const std::exception& exception) {
                ReportCommandFailure(name, exception);
            }
            return;
        }
    }
    void CollectionDestroyed(TPropertyCollection&) override { collection_ = nullptr; }
    std::vector<NameId> HandledCommands() const override {
        std::vector<NameId> ids;
        for (const Command<Owner>& command : commands_) ids.push_back(command.id);
        return ids;
    }

private:
    Owner& owner_;
    TPropertyCollection* collection_;
    const std::span<const Command<Owner>> commands_;
    const std::shared_ptr<bool> busy_ = std::make_shared<bool>(false); // shared, so that it outlives this
};

}
