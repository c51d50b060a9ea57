#pragma once

namespace mailer {

// Lets the user type a date or a time into every such field of the program as into a text field. Qt ignores
// digits where the clicked part is full or all parts are selected, and takes a typed separator for another
// step after it has moved to the next part by itself. Call it after the application has been created.
void WatchDateFields();

}
