#pragma once

namespace mailer {

class SettingsPage;

// Puts a value into a Number row that is 0 when its check box is ticked, because a limit of 0 limits nothing.
void ProposeLimit(SettingsPage& page, const char* check, const char* number, int proposal);

}
