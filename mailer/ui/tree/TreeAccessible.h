#pragma once

#include "ui/tree/TreeNodes.h"

// Tree views for screen readers: a tree, table or list whose cells come into being when they are asked for.
namespace mailer {

class TXTreeView;

void InstallTreeAccessibility();

// These cost nothing while no screen reader runs.
void ReportFocusToAccessibility(TXTreeView& view);
void NoteRowIsRead(TXTreeView& view); // all of it, because the view gets the focus
void ReportExpandedToAccessibility(TXTreeView& view, TreeNode node);
void ReportRowsToAccessibility(TXTreeView& view);

}
