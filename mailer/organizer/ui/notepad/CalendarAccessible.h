#pragma once

#include "organizer/TaskLists.h"

namespace mailer::organizer {

class TDimCalenar;

// Lets screen readers read the days of every TDimCalenar, each as a child of its own. Calling it again does
// nothing.
void InstallCalendarAccessibility();

// Reports the day that the arrow keys have reached. This costs nothing while no screen reader runs.
void ReportDayToAccessibility(TDimCalenar& calendar);

}
