#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "message/content/MsgContent.h"
#include "message/text/Url.h"
#include "store/folders/MailStore.h"

// Functions on loaded messages for columns, filters, templates and links.
namespace mailer {

// Returns all values of a header field, decoded and joined. It also accepts the aliases "Reply" and "Mailer".
// In-Reply-To replaces a missing References.
std::string GetHeaderValues(const TMsgContent& content, std::string_view name,
                            std::string_view separator = ", ");

// Returns the "msgid:" link of a stored message. Main thread only.
TURLMsgID MakeMessageLink(const TMsgContent& content, const MailStore& store);
// Finds the message by its number if that still has the link's id, otherwise by the id. Returns NotFound if
// there is none. Main thread only.
Result<Ref<TMailMessage>> FindMessageByLink(const TURLMsgID& link, const MailStore& store);

// Returns the card for a "kvaddr:" link. Pass addrbook::VCardOfLink to get the whole contact.
using VCardFinder = std::function<Result<std::string>(const TURLAddrBook&)>;

// Returns the target of a link as an attachment: a message, a file, a vCard, or otherwise a shortcut file.
// Pass only links that the user chose to attach or drag, never one from a received message. Main thread only.
Result<Ref<TAttach>> ContentOfURL(const TURLContainer& url, const MailStore& store,
                                  const VCardFinder& findVCard = &TURLAddrBook::GetVCard);

}
