#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "message/content/MsgContent.h"
#include "message/text/Url.h"
#include "store/folders/MailStore.h"

// What columns, filters, templates and links ask of loaded messages.
namespace mailer {

// All values of a header field, decoded, joined by the separator. Besides fields by their own names it knows
// what people call some of them: "Reply", "Mailer"; a missing References is the In-Reply-To.
std::string GetHeaderValues(const TMsgContent& content, std::string_view name,
                            std::string_view separator = ", ");

// The "msgid:" link of a stored message. The folder is looked up in the store: main thread.
TURLMsgID MakeMessageLink(const TMsgContent& content, const MailStore& store);
// The message that a link names: by its number in the folder when that is still the same message, otherwise
// by its id. NotFound when there is none. Main thread.
Result<Ref<TMailMessage>> FindMessageByLink(const TURLMsgID& link, const MailStore& store);

// Returns the card for a "kvaddr:" link. Pass addrbook::VCardOfLink to get the whole contact.
using VCardFinder = std::function<Result<std::string>(const TURLAddrBook&)>;

// What a link leads to, as an attachment: the message, the file, the address card; for all others a shortcut
// to it. Only for links that the user chose to attach or drag out: a link in a received message must not come
// here. Main thread.
Result<Ref<TAttach>> ContentOfURL(const TURLContainer& url, const MailStore& store,
                                  const VCardFinder& findVCard = &TURLAddrBook::GetVCard);

}
