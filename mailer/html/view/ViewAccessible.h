#pragma once

namespace mailer::html {

// Lets screen readers read the text of every TCssViewer. Calling it again does nothing.
void InstallViewAccessibility();

}
