#include "net/pop3/PopMessage.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "message/rfc822/HeaderFields.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::net {

namespace {

TPopMessage::People PeopleIn(const HeaderFields& fields, std::initializer_list<AddressField> names) {
    struct Entry {
        std::string address, name;
        std::string Text() const { return name.empty() ? address : name + " <" + address + ">"; }
    };
    std::vector<Entry> entries;
    for (const AddressField field : names) {
        for (const TRFCAddressItem& item : fields.Addresses(field)) {
            Entry entry{item.GetAddress(), std::string(Trim(item.GetDisplayName()))};
            if (EqualNoCase(entry.name, entry.address)) entry.name.clear();
            const auto known = std::find_if(entries.begin(), entries.end(), [&](const Entry& other) {
                return other.address == entry.address;
            });
            if (known == entries.end())
                entries.push_back(std::move(entry));
            else if (known->name.empty())
                known->name = std::move(entry.name);
        }
    }
    std::vector<std::string> texts, onlyNames;
    for (const Entry& entry : entries) {
        texts.push_back(entry.Text());
        if (!entry.name.empty()) onlyNames.push_back(entry.name);
    }
    if (onlyNames.empty() && !texts.empty()) onlyNames.push_back(texts.front());
    return {Join(texts, ", "), Join(onlyNames, ", ")};
}

std::string DateText(std::chrono::sys_seconds date, std::chrono::sys_seconds now) {
    const bool today = ToLocal(date).date == ToLocal(now).date;
    return FormatLocalTime(date, today ? DateStyle::None : DateStyle::Long, DateStyle::Short);
}

}

TPopMessage::TPopMessage(int numberThere, const TPopMsgRecord& record, const platform::Clock& clock)
    : number(numberThere), size(record.size), flags(record.flags) {
    HeaderBlock block;
    block.Read(record.header);
    const HeaderFields fields = block.Fields();
    originators = PeopleIn(fields, {AddressField::From, AddressField::Sender, AddressField::ReplyTo});
    recipients = PeopleIn(fields, {AddressField::To, AddressField::Cc, AddressField::Bcc});
    subject = Trim(fields.Subject());
    bareSubject = StripReplyPrefixes(subject);
    messageId = fields.MessageId();
    if (const auto written = fields.Date()) {
        date = written->time;
        dateText = DateText(*date, clock.NowSeconds());
    }
}

}
