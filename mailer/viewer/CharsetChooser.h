#pragma once

namespace mailer::viewer {

class TMsgViewFrame;

// Runs the dialog "Browse Character Sets", which shows the frame's message in each highlighted one. OK keeps
// and stores the choice; Cancel restores the previous character set.
void BrowseCharsets(TMsgViewFrame& frame);

}
