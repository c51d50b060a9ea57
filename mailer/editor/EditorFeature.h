#pragma once

#include <QObject>
#include <QTimer>
#include <list>
#include <memory>

#include "editor/ComposeCommands.h"
#include "editor/MsgEditor.h"
#include "ui/shell/Feature.h"
#include "ui/shell/MessageId.h"

namespace mailer::editor {

class QuickReplyPanes;
class Responder;
class SendWatcher;

// Each kind has a sound event. From EditExisting on, the message is already stored.
enum class EditorOpenKind { NewMessage, Reply, Forward, Redirect, EditExisting, Confirmation };

// Owns the open editors. It provides MessageEditors, QuickReplies, EditorHooks and itself through
// Services::interfaces.
class EditorFeature final : public QObject, public Feature {
public:
    explicit EditorFeature(Services& services);
    ~EditorFeature() override;

    const EditorContext& Context() const { return context_; }

    struct OpenEditor {
        std::unique_ptr<TMsgEditor> window;
        MessageId repliesTo = {};
    };
    // Returns a new editor that is not shown yet. Fill it, and then call Present.
    OpenEditor& OpenMessageEditor(Draft draft, EditorOpenKind kind);
    // Takes what the editor holds as unmodified, and shows it.
    void Present(TMsgEditor& editor);
    // Includes editors that are finished but not yet deleted.
    const std::list<OpenEditor>& OpenEditorList() const { return editors_; }

    // An editor was created and is still empty. Other features attach their commands here, in objects that
    // are children of the editor.
    Notifier<TMsgEditor&> editorOpened;

    void Begin() override;
    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override;

private:
    std::vector<TMsgEditor*> LiveEditors() const;
    bool HasUnsentQuickReply() const;
    bool AskBeforeExit();
    bool SaveAll(const std::vector<TMsgEditor*>& editors, bool mayAsk);
    void DeleteFinished();

    Services& services_;
    EditorHooks hooks_;
    const std::unique_ptr<SendWatcher> sending_;
    const DraftServices drafts_;
    const EditorContext context_;
    std::list<OpenEditor> editors_;
    const std::unique_ptr<Responder> responder_;
    QTimer deleteTimer_;
    bool isExiting_ = false;
    ComposeCommands commands_;
    std::unique_ptr<QuickReplyPanes> quickReplies_; // null without a viewer
    std::vector<Interfaces::Offer> offers_;
    EventWatcher listWatcher_, accountWatcher_;
};

}
