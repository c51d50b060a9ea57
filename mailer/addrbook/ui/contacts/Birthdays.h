#pragma once

#include <QObject>
#include <QTimer>
#include <chrono>

#include "addrbook/ui/forms/BookContext.h"
#include "core/platform/Thread.h"

namespace mailer::addrbook {

// Returns whether the birthday is celebrated on the day. In other years, that of 29 February is on the 28th.
bool IsBirthdayOn(const TAddressItem& contact, std::chrono::year_month_day day);

// Tells the user once a day whose birthday it is, if the settings ask for that.
class BirthdayCheck final : public QObject {
public:
    explicit BirthdayCheck(BookContext& context);

private:
    void Check();
    void Report(std::int64_t day, const std::vector<Contact>& contacts);

    BookContext& context_;
    std::int64_t startedDay_ = 0;
    QTimer midnight_;
    platform::Thread thread_;
};

}
