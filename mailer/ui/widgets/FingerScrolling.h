#pragma once

namespace mailer {

// Makes a finger on a touch screen scroll lists and texts. Otherwise it would act as a mouse with its button
// held: it would drag messages, folders and selected text to wherever it stops.
void ScrollByFinger();

}
