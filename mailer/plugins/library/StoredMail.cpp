/*
 * Loads stored messages, has delete actions made on the main queue, and turns the outcome of an
 * action into a Status.
 */
#include "plugins/library/StoredMail.h"

#include "core/Texts.h"
#include "plugins/library/TextNames.h"
#include "store/folders/MailStore.h"

namespace mailer::plugins {

Result<TRFCMessage> ReadStoredMessage(FolderHandle& folder, MessageNumber number) {
    FolderBase base = folder.OpenBase();
    // If the record cannot be read or the fetch brings nothing, there is no early return. FindBody
    // below then supplies the error.
    if (const auto record = base->GetRecord(number); record && !record->Complete())
        folder.FetchBodies({&number, 1});
    const Result<StoredBody> body = base->FindBody(number);
    if (!body) return body.error();
    return ParseRFCMessage(body->file, body->offset, body->size);
}

MailActions::Action MakeDeleteAction(MailStore& store, MailActions& actions, const Ref<FolderHandle>& folder,
                                     std::vector<MessageNumber> numbers, MailActions::DeleteHow how,
                                     bool evenParked) {
    // Folder and numbers are copied into the call, store and actions are referred to. The folder
    // is looked up by number inside it, so the TMailFolder pointer stays within the main queue's
    // call.
    const auto make = [=, &store, &actions]() -> MailActions::Action {
        TMailFolder* found = store.FindFolderByNumber(folder->FolderNumber());
        return found ? actions.CreateMsgDeleteAction(*found, numbers, how, evenParked).ValueOr({}) : nullptr;
    };
    return store.Context().mainQueue.Call(make).value_or(nullptr);
}

Status RunAction(const MailActions::Action& action, std::stop_token stop) {
    if (!action) return Error(GetLng(NamedText::FolderRefusesChange));
    const ActionResult& result = action->ExecuteAndWait(stop);
    return result.AllDone() ? Status() : Error(result.FirstProblem());
}

}
