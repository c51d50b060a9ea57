#pragma once

#include <QPointer>
#include <QWidget>
#include <exception>
#include <vector>

#include "core/Log.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

// A command of a window's collection and the member function that carries it out. It reads the value that
// came with the command from the property.
template <class Window>
struct Command {
    NameId id;
    void (Window::*run)(TProperty& property);
};

// Runs a window's commands from its one table:
//
//     static constexpr Command<MainWindow> kCommands[] = {
//         {"AccountNew"_id, &MainWindow::NewAccount},
//         {"Exit"_id, &MainWindow::Quit},
//     };
//     CommandRunner<MainWindow> runner_{*this, *collection_, kCommands};
//
// While a command runs, no other one of the window starts: it may have opened a dialog. An exception ends
// with the command and is shown.
template <class Window>
class CommandRunner final : public IPropertyClient {
public:
    template <std::size_t N>
    CommandRunner(Window& window, TPropertyCollection& collection, const Command<Window> (&commands)[N])
        : window_(window), collection_(&collection), commands_(commands), count_(N) {
        collection.AddClient(this);
    }
    ~CommandRunner() override {
        if (collection_) collection_->RemoveClient(this);
    }
    CommandRunner(const CommandRunner&) = delete;

    // For values that the window itself publishes: nothing runs until the guard is gone.
    class Quiet {
    public:
        explicit Quiet(CommandRunner& runner) : runner_(runner), before_(runner.isBusy_) {
            runner.isBusy_ = true;
        }
        ~Quiet() { runner_.isBusy_ = before_; }

    private:
        CommandRunner& runner_;
        const bool before_;
    };

    void PropertyChanged(TProperty& property, NameId) override {
        if (isBusy_) return;
        for (std::size_t i = 0; i < count_; ++i) {
            if (commands_[i].id != property.Id()) continue;
            const std::string name = collection_->Manager().Names().NameOf(property.Id());
            const QPointer<QWidget> alive(
                &window_); // the command may close the window, and this object with it
            isBusy_ = true;
            try {
                (window_.*commands_[i].run)(property);
            } catch (const std::exception& exception) {
                LogError("Commands", name, &exception);
                if (alive && *exception.what())
                    ShowMessage(alive, QString::fromStdString(exception.what()), PromptIcon::Error);
            }
            if (alive) isBusy_ = false;
            return;
        }
    }
    void CollectionDestroyed(TPropertyCollection&) override { collection_ = nullptr; }

private:
    Window& window_;
    TPropertyCollection* collection_;
    const Command<Window>* commands_;
    const std::size_t count_;
    bool isBusy_ = false;
};

// The ids of a table, for CheckCommands().
template <class Window, std::size_t N>
std::vector<NameId> IdsOf(const Command<Window> (&commands)[N]) {
    std::vector<NameId> ids;
    for (const Command<Window>& command : commands) ids.push_back(command.id);
    return ids;
}

}
