#pragma once

#include "net/jobs/ConnectionCentre.h"
#include "ui/tree/TreeColumns.h"

namespace mailer {

// The columns of the connection centre's list. A node's data is the number of a job.
class TXTTaskColumns final : public TXTVColumns {
public:
    enum Column { kTask = 1, kProgress, kMessage, kEstimated, kElapsed, kTransfer, kRate, kEntry };

    TXTTaskColumns(const ConnectionCentre& centre, const platform::Clock& clock)
        : centre_(centre), clock_(clock) {}

    // Returns null if the job is no longer listed.
    ConnectionCentre::Job FindJob(NodeData data) const;
    QString GetColumnText(const TMailConnectionCentreTask& job, int column) const;
    // Returns the width of the two glyphs at the start of a row.
    int GlyphsWidth() const;

    QString GetText(TreeNode, NodeData data, int column) const override;
    QString GetCaption(int column) const override;
    int DefaultWidth(int column) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;

    // These convert the widths from and to their stored form: a count, then one width for each column.
    // The last column is left out if no job needs a dial-up entry.
    void AddColumns(std::string_view stored, bool usesDialUp);
    std::string StoredWidths() const;

private:
    const ConnectionCentre& centre_;
    const platform::Clock& clock_;
};

}
