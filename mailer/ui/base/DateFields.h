#pragma once

#include <QString>

namespace mailer {

// Lets the user type a date or a time into every such field of the program as into a text field. Qt ignores
// digits where the clicked part is full or all parts are selected, and takes a typed separator for another
// step after it has moved to the next part by itself. Where the field shows a whole year, two typed digits
// become one. Call it after the application has been created.
void WatchDateFields();

// Returns the region's short date format with a whole year, for all date fields. A field that shows only two
// digits takes "2027" for 2020.
QString WholeYearDateFormat();

}
