#pragma once

#include <QObject>

#include "pgp/PgpProtector.h"
#include "ui/controls/CommandTable.h"

namespace mailer::editor {
class TMsgEditor;
}

namespace mailer::pgp {

// The OpenPGP commands of one message editor, which owns this object.
class InlineCommands final : public QObject {
public:
    InlineCommands(editor::TMsgEditor& editor, Gpg& gpg, PgpProtector& protector);

private:
    static const Command<InlineCommands> kCommands[];
    void ApplyInlinePgp(TProperty& command);
    void ShowKeys(TProperty&);
    void ShowSettings(TProperty&);
    bool HasSelection(NameId) const;
    bool HasReadableFiles() const;

    editor::TMsgEditor& editor_;
    Gpg& gpg_;
    PgpProtector& protector_;
    CommandRunner<InlineCommands> runner_;
};

}
