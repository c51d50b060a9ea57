#include <gtest/gtest.h>

#include "organizer/Reminders.h"

namespace mailer {
namespace {

using Strings = std::vector<std::string>;

TEST(Reminders, SayWhenInPlainWords) {
    Strings captions;
    for (const TMessageReminder& reminder : DefaultReminders()) captions.push_back(reminder.GetCaption());
    EXPECT_EQ(captions, (Strings{"Tomorrow", "Next week", "Next month", "Next week, reminding every 1 day",
                                 "Next month, reminding every 1 week"}));
}

}
}
