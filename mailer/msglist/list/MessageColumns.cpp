/*
 * Fills the cells of the message list. For a node and a column it asks the model for the row,
 * reads the message behind it through the cache in Load, and returns text, hint, look or height,
 * or paints the cell itself; a group row gets one caption instead of separate cells. Widths take
 * another path: SetViewColumns records the stored ones, FitWidths derives from them what the
 * present view can show, and GetViewColumns hands the stored ones back. Redisplay must run before
 * the first painting and after a change of font or settings, because it sets the tag font and
 * drops the measured dates, formats, messages and colour groups.
 */
#include "msglist/list/MessageColumns.h"

#include <QPainter>
#include <QStyle>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "msglist/list/TextNames.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "store/config/Tags.h"
#include "store/folders/FetchRegistry.h"
#include "store/folders/MailFolder.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/InterfaceLanguage.h"
#include "ui/base/Lng.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/ColorGroupLook.h"

namespace mailer::msglist {
namespace {

// Load empties its whole cache once it holds more than this many messages, so a long scroll cannot
// make it grow without end.
constexpr std::size_t kMaxLoaded = 500;
constexpr int kGlyphSize = 16, kGlyphColumnWidth = 24, kMinCountWidth = 10, kTagGap = 2;
constexpr double kPartialOpacity = 96.0 / 255, kSortColumnTint = 0.05;

// An unknown column counts as one with text, so callers that got true here may use the result of
// FindColumnInfo without a check.
bool IsGlyphColumn(int column) {
    const ColumnInfo* info = FindColumnInfo(column);
    return info && !info->glyph.empty();
}
// Size is among them, so code that treats Size in its own way has to test for it first, as
// DefaultWidth and NarrowWidth do.
bool IsNumberColumn(int column) {
    return column == ColumnKind::Size || column == ColumnKind::Total || column == ColumnKind::Unread;
}

// Where there is no space for the default widths, these give way first.
constexpr int kShrinkingOrder[] = {
    ColumnKind::Total,    ColumnKind::Unread, ColumnKind::Modified, ColumnKind::Created,
    ColumnKind::Received, ColumnKind::To,     ColumnKind::From,     ColumnKind::Subject,
};
// Where that is not enough, these are left out before the subject becomes too short to read.
constexpr int kHidingOrder[] = {ColumnKind::Modified, ColumnKind::Created, ColumnKind::Size,
                                ColumnKind::Unread,   ColumnKind::Total,   ColumnKind::To};
// In a folder of sent messages, the sender is always the user.
constexpr int kHidingOrderOfSent[] = {ColumnKind::Modified, ColumnKind::Created, ColumnKind::Size,
                                      ColumnKind::Unread,   ColumnKind::Total,   ColumnKind::From};
// In a still narrower list, a subject of this width is more important than anything but the status and the
// sender or recipient, and than the widths that the user has set.
constexpr int kLeastSubjectChars = 24;

// A subject or name may contain line breaks and tabs; simplified() turns each run of white space
// into one space and trims the ends, so that the text fits a row of one line.
QString OneLine(std::string_view text) {
    return QString::fromUtf8(text.data(), std::ssize(text)).simplified();
}
QString CountOrNothing(int count) { return count == 0 ? QString() : CountText(count); }

// An expanded message speaks for itself alone. Otherwise the count of the row decides, so a
// collapsed thread whose first message is read still looks unread while a reply in it is not.
bool LooksUnread(const ListRows::Row& row, TXTVDrawStates states) {
    return row.entry && states & xdsExpanded ? row.entry->IsUnread() : row.unread > 0;
}

}

TMsgListColumns::TMsgListColumns(const TXTMessages& model, Services& services)
    : model_(model), services_(services) {}

// The order matters: FitWidths measures dates, so the formats and measured widths have to be gone
// before it runs. The stored widths in fitted_ are kept, since they are the only record of what
// the user has set.
void TMsgListColumns::Redisplay() {
    using Tags = TConfigTagColors;
    const Tags& tags = services_.config.Single<Tags>();
    const FontChoice own{QString::fromStdString(tags.Get(Tags::kFont)), tags.Get(Tags::kFontSize),
                         std::uint8_t(tags.Get(Tags::kFontStyle))};
    tagFont_ = tags.Get(Tags::kOwnFont) ? own.AppliedTo(View()->font()) : View()->font();
    dateFormat_.reset();
    dayFormat_.reset();
    dateWidth_ = dayWidth_ = 0;
    loaded_.clear();
    groups_.clear();
    // Without this, FitWidths would return at once when neither the width nor the depth of the
    // view has changed, although the font may have.
    fittedTo_ = {};
    FitWidths();
}

// Each pass starts again from the stored widths, not from those shown now, so columns that were
// narrowed or left out come back when the window grows. Width is then taken in stages: default
// columns shrink, some of them are left out, resized columns shrink, further columns are left out,
// and last the subject itself gives way.
void TMsgListColumns::FitWidths() {
    // Only a tree is indented.
    const TXTVNodes& nodes = View()->Nodes();
    const TMailFolder* folder = model_.Holder() ? model_.Holder()->GetFolder() : nullptr;
    const bool isSent =
        isOutbox_ || (folder && !folder->IsRoot() && folder->GetStandardFolder() == StandardFolder::Sent);
    std::pair available(View()->viewport()->width(), nodes.AnyChildren() ? nodes.GetMaxShownLevel() : 0);
    // Depth 0 becomes -1 and depth 3 becomes -4. The result is below zero for sent messages and
    // not for others, so a change between the two kinds of folder is noticed even at the same
    // width and depth.
    if (isSent) available.second = -1 - available.second; // The widths differ there.
    // Stores the new measure and compares the old one with it in one step. It has to stay ahead of
    // BeginLayoutUpdate, or the early return would leave the update open.
    if (std::exchange(fittedTo_, available) == available) return;
    const int subject = FindColumn(ColumnKind::Subject);
    const int leastSubject = kLeastSubjectChars * View()->fontMetrics().averageCharWidth();
    std::vector<int> positions, resized; // of columns with the default width, and with one set by the user
    BeginLayoutUpdate();
    for (int position = 0; position < Count(); ++position) {
        const int kind = GetColumnKey(position);
        auto& [stored, shown] = fitted_[kind];
        // The width differs from the one that the last pass left behind, so it was changed since
        // then, and the present width becomes the stored one.
        if (shown != GetWidth(position)) stored = GetWidth(position);
        // The layout default is a mark for "as wide as the content needs" and not a width to show.
        // It stays in fitted_ as it is, while DefaultWidth gives the pixels for the present font.
        const bool isDefault = stored == DefaultLayoutWidth(kind);
        SetWidth(position, isDefault ? DefaultWidth(kind) : stored);
        // A column stored with width 0 is hidden and enters neither list, so no later stage
        // touches it.
        if (isDefault || stored > 0) (isDefault ? positions : resized).push_back(position);
    }
    // The stored width may be small because the subject was stretched when the user changed it.
    if (GetWidth(subject) > 0 && View()->DisplayWidth(subject) < leastSubject)
        SetWidth(subject, leastSubject);
    // Above zero, this is the number of pixels by which the columns are wider than the view; zero
    // or less means that they fit. Each stage below keeps it up to date as it takes width away.
    int excess = -View()->viewport()->width();
    for (int position = 0; position < Count(); ++position) excess += View()->DisplayWidth(position);
    // Takes width from the columns in turn, down to NarrowWidth, until the excess is no more than
    // allowed. Kinds missing from kShrinkingOrder come last, since the search for them yields its
    // end. With an excess of 30, where To can give 20 and From can give 40, To loses 20 and From
    // 10.
    const auto shrink = [&](std::vector<int>& columns, int allowed) {
        std::ranges::stable_sort(columns, {}, [this](int position) {
            return std::ranges::find(kShrinkingOrder, GetColumnKey(position)) - std::begin(kShrinkingOrder);
        });
        for (const int position : columns) {
            const int kind = GetColumnKey(position);
            // Zero or less where the column is already as narrow as NarrowWidth or narrower. Such
            // a column is passed over, as taking a negative slack would widen it.
            const int slack = GetWidth(position) - NarrowWidth(kind);
            if (excess <= allowed || slack <= 0) continue;
            // A date either has its time or not. What this frees goes to the subject.
            const int taken = IsDateColumn(kind) ? slack : std::min(slack, excess - allowed);
            SetWidth(position, GetWidth(position) - taken);
            excess -= taken;
        }
    };
    shrink(positions, 0);
    // Only the shown width becomes 0. The stored one stays in fitted_, so the column returns in a
    // later pass that has the space.
    const auto leaveOut = [&](int position) {
        excess -= GetWidth(position);
        SetWidth(position, 0);
    };
    for (const int kind : isSent ? kHidingOrderOfSent : kHidingOrder) {
        // The search covers only columns of default width, so one that the user has resized is not
        // left out at this stage.
        const auto position =
            std::ranges::find(positions, kind, [this](int each) { return GetColumnKey(each); });
        if (excess <= 0 || position == positions.end()) continue;
        // Sort keys can be negative, hence the absolute value. A column by which the list is
        // sorted stays, so that the order of the rows can still be understood.
        const auto isSorted = [kind](int key) { return std::abs(key) == kind; };
        if (std::ranges::any_of(model_.Shape().sortKeys, isSorted)) continue;
        leaveOut(*position);
    }
    if (GetWidth(subject) > 0) {
        // What the subject can give before it falls below its least readable width. With a subject
        // of 300 and a least width of 168 this is 132, so an excess of 150 makes the resized
        // columns give up only 18.
        const int spare = std::max(GetWidth(subject) - leastSubject, 0);
        // The subject is treated on its own at the end. If it were shrunk here as well, spare
        // would no longer be true.
        std::erase(resized, subject);
        shrink(resized, spare);
        positions.insert(positions.end(), resized.begin(), resized.end());
        const auto importance = [this](int position) {
            return FindColumnInfo(GetColumnKey(position))->importance;
        };
        // Sorted from the greatest number down, and the loop leaves out from the front, so a
        // greater importance value means that a column goes sooner. Columns left out earlier have
        // width 0 by now, and passing them again changes nothing.
        std::ranges::stable_sort(positions, std::greater(), importance);
        for (const int position : positions) {
            const int kind = GetColumnKey(position);
            const bool isNeeded = kind == ColumnKind::Subject || kind == ColumnKind::Status ||
                                  kind == (isSent ? ColumnKind::To : ColumnKind::From);
            if (excess > spare && !isNeeded) leaveOut(position);
        }
        // The subject pays for the rest but keeps half its width or the least readable width,
        // whichever is smaller. At width 300, excess 200 and least width 168 it gets max(100,
        // min(150, 168)) = 150; the remaining 50 pixels stay beyond the edge of the view.
        if (excess > 0)
            SetWidth(subject,
                     std::max(GetWidth(subject) - excess, std::min(GetWidth(subject) / 2, leastSubject)));
    }
    // Read back after all stages, so that the next pass and GetViewColumns can tell a change by
    // the user from the work of this method.
    for (int position = 0; position < Count(); ++position)
        fitted_[GetColumnKey(position)].second = GetWidth(position);
    EndLayoutUpdate();
}

// Replaces all columns. Both the stored and the shown width are recorded at once, or FitWidths
// would take the width of a default column for one that the user has set and stop adapting it.
void TMsgListColumns::SetViewColumns(const std::vector<ViewColumn>& columns) {
    BeginLayoutUpdate();
    RemoveColumns();
    fitted_.clear();
    for (const ViewColumn& column : columns) {
        const int shown =
            column.width == DefaultLayoutWidth(column.kind) ? DefaultWidth(column.kind) : column.width;
        AddColumn(column.kind, shown);
        // Takes the width from the column just added and not from the variable, so the later
        // comparison is with what the column really has.
        fitted_[column.kind] = {column.width, GetWidth(Count() - 1)};
    }
    SetStretchedColumn(ColumnKind::Subject, ColumnKind::From);
    // Makes the next call do its work even if the view has kept its size. The update that it opens
    // lies within the one opened above.
    fittedTo_ = {};
    FitWidths();
    EndLayoutUpdate();
}

// Gives the widths to be stored. A column stored with 120 and left out for lack of space still
// yields 120, and a default column yields the layout default and not its pixels. Only a width that
// differs from the last fitted one is returned as it is.
std::vector<ViewColumn> TMsgListColumns::GetViewColumns() const {
    std::vector<ViewColumn> columns;
    for (int position = 0; position < Count(); ++position) {
        const auto fitted = fitted_.find(GetColumnKey(position));
        const bool isUntouched = fitted != fitted_.end() && fitted->second.second == GetWidth(position);
        columns.push_back({GetColumnKey(position), isUntouched ? fitted->second.first : GetWidth(position)});
    }
    return columns;
}

// Measures sample content in the present font: a date with its time, a size of seven digits, or a
// number of average letters. The caption is the lower limit, except for glyph columns, whose width
// is fixed.
int TMsgListColumns::DefaultWidth(int column) const {
    if (IsGlyphColumn(column)) return kGlyphColumnWidth;
    const auto lettersWide = [this](int count) { return View()->fontMetrics().averageCharWidth() * count; };
    const int content = IsDateColumn(column)            ? WidestDate(false)
                        : column == ColumnKind::Size    ? WidthForText(CountText(8'888'888))
                        : IsNumberColumn(column)        ? WidthForCount()
                        : column == ColumnKind::Subject ? lettersWide(36)
                                                        : lettersWide(15);
    return std::max(content, WidthForCaption(column));
}

// The width of a column that has its default width while the window is too narrow for all of them.
int TMsgListColumns::NarrowWidth(int column) const {
    // FitWidths uses these limits for resized columns too. Size has no narrower form, because a
    // cut number would mislead, and a date falls back to the width without its time.
    const int letterWidth = View()->fontMetrics().averageCharWidth();
    if (IsGlyphColumn(column)) return kGlyphColumnWidth;
    if (IsDateColumn(column)) return WidestDate(true);
    if (column == ColumnKind::Size) return DefaultWidth(column);
    if (IsNumberColumn(column)) return std::max(WidthForText(CountText(8888)), WidthForCaption(column));
    return letterWidth * (column == ColumnKind::Subject ? 28 : column == ColumnKind::From ? 14 : 9);
}

int TMsgListColumns::WidestDate(bool isNarrow) const {
    // The samples lie 30 days apart, 330 days from first to last, so month names of different
    // length are measured where the format writes them.
    constexpr std::uint32_t kFirst = 1'642'890'480, kMonth = 30 * 86'400; // two digits in every field
    // Measured once for each form and kept. Zero means not yet measured, so a change of font or
    // format has no effect here until Redisplay sets both widths back to 0.
    int& width = isNarrow ? dayWidth_ : dateWidth_;
    if (width > 0) return width;
    for (int month = 0; month < 12; ++month)
        width = std::max(width, WidthForText(DateText(kFirst + month * kMonth, isNarrow)));
    return width;
}

// Looks at the actual width, so a date loses its time both when FitWidths has narrowed the column
// and when the user has.
bool TMsgListColumns::IsNarrowDate(int column) const {
    return IsDateColumn(column) && GetWidth(FindColumn(column)) < WidestDate(false);
}

int TMsgListColumns::FixedWidth(int column) const { return IsGlyphColumn(column) ? kGlyphColumnWidth : -1; }

// The glyph takes the first 24 pixels and the rest decides. If the sample word is 40 pixels wide,
// the column shows the icon alone below 34 pixels, the count from 34 to 63, and the names from 64.
AttachmentDisplay TMsgListColumns::GetAttachmentDisplay() const {
    const int room = GetWidth(FindColumn(ColumnKind::Attachments)) - kGlyphColumnWidth;
    const int namesWidth =
        std::max(kGlyphSize, View()->fontMetrics().horizontalAdvance(QStringLiteral("FooBar")));
    return room >= namesWidth       ? AttachmentDisplay::Names
           : room >= kMinCountWidth ? AttachmentDisplay::Count
                                    : AttachmentDisplay::Icon;
}

QString TMsgListColumns::GetCaption(int column) const {
    const ColumnInfo* info = FindColumnInfo(column);
    return info && info->caption ? Lng(info->caption) : QString();
}

QIcon TMsgListColumns::GetCaptionGlyph(int column) const {
    if (!IsGlyphColumn(column)) return {};
    // The Outbox has its own header glyph here because parked messages are drafts there. DrawCell
    // also uses this glyph, in a faint form, for empty cells.
    return Glyph(column == ColumnKind::Parked && isOutbox_ ? "mlvHdrDraft" : FindColumnInfo(column)->glyph,
                 GlyphTone::Grey);
}

Qt::Alignment TMsgListColumns::GetCaptionAlignment(int column) const {
    return IsNumberColumn(column) ? Qt::AlignTrailing : Qt::AlignLeading;
}

// The reference is good only until the next call, which may empty the cache. Callers therefore
// take what they need from one message before they ask for another.
const TMsgListColumns::Loaded& TMsgListColumns::Load(const ListEntry& entry) const {
    if (loaded_.size() > kMaxLoaded) loaded_.clear();
    Loaded& loaded = loaded_[entry.Key()];
    // Compares addresses and not contents: when the model has a new entry object under the same
    // key, the message is read again and its colour group worked out anew.
    if (loaded.entry.get() == &entry) return loaded;
    loaded.entry = Ref(&entry);
    if (const Ref<FolderHandle> folder = services_.store.FindHandle(entry.Folder())) {
        const auto read = folder->OpenBase()->GetMessage(entry.number);
        if (read)
            loaded.message = *read;
        else
            loaded.entry = {}; // Try again the next time: its disk may be back.
    }
    // Callers use the message without a check, so there has to be one. After a failed read, a
    // message from an earlier read stays in use; otherwise an empty one stands in and gives empty
    // texts.
    if (!loaded.message) loaded.message = MakeRef<TMailMessage>();
    // The group depends on the tags in the message as well as on the colour of the entry, so it
    // can only be found after the reading.
    loaded.colourGroup =
        services_.tags.GetMessageColorGroup(loaded.message->Get(MessageField::Tags), entry.colour);
    return loaded;
}

// Each key is looked up once and then kept until Redisplay, so changed colour groups show only
// after that. References stay good while other keys are added, as a std::map does not move its
// elements.
const TColorGroup& TMsgListColumns::GroupFor(std::uint32_t key) const {
    const auto [group, isNew] = groups_.try_emplace(key);
    if (isNew) group->second = services_.store.ColorGroups().ColorGroupFor(key);
    return group->second;
}

// A narrow date has no time, unless it is today's and the time stands for it.
QString TMsgListColumns::DateText(std::uint32_t time, bool isNarrow) const {
    // Zero stands for a missing date and gives an empty cell.
    if (time == 0) return {};
    if (!dateFormat_) {
        // A copy, because the flag for the format without time must not reach the settings of the
        // program. The format with time has to be made before that flag is set.
        TDataContainer settings = services_.settings.Copy();
        dateFormat_.emplace(settings, InterfaceLanguage());
        settings.Set(kSetting<"DTDontShowTime">, true);
        dayFormat_.emplace(settings, InterfaceLanguage());
    }
    const auto now = services_.clock.NowSeconds();
    const QString text = QString::fromStdString(dateFormat_->Format(TimeOf(time), now));
    if (!isNarrow) return text;
    const QString day = QString::fromStdString(dayFormat_->Format(TimeOf(time), now));
    // The shorter text wins, and on equal length the one with the time. If the full text has 16
    // characters and the day alone 10, the day is shown; if the full text is just a time of 5
    // characters, that is kept.
    return day.size() < text.size() ? day : text;
}

// Only a date group knows its caption by itself. The others take it from the first message below
// them, which may have to be read for this, and give an empty text if there is none.
QString TMsgListColumns::GroupCaption(TreeNode node, const ListRows::Row& row) const {
    if (row.kind == ListRows::Kind::DateGroup) return Lng(DateGroups::Caption(row.dateGroup));
    const ListEntry* first = model_.FirstEntryAt(node);
    if (!first) return {};
    const TMailMessage& message = *Load(*first).message;
    const Threading threading = model_.Shape().threading;
    return OneLine(threading == Threading::Sender      ? message.SenderName()
                   : threading == Threading::Recipient ? message.RecipientNames()
                                                       : message.SortSubject());
}

QString TMsgListColumns::GetText(TreeNode node, NodeData, int column) const {
    const std::optional<ListRows::Row> row = model_.RowAt(node);
    if (!row) return {};
    if (row->entry) return MessageText(*row, column, IsNarrowDate(column));
    // DrawGroupRow paints the caption across the row, so just the first column reports it and the
    // others stay empty.
    return column == GetColumnKey(0) ? GroupCaption(node, *row) : QString();
}

// The texts of glyph columns are for screen readers.
QString TMsgListColumns::MessageText(const ListRows::Row& row, int column, bool isNarrowDate) const {
    const ListEntry& entry = *row.entry;
    const Loaded& loaded = Load(entry);
    const TMailMessage& message = *loaded.message;
    switch (column) {
        case ColumnKind::Status: {
            // Read or unread comes first in every case, so the text is never empty; the other
            // states follow only where they apply.
            QStringList states{Lng(entry.IsUnread() ? Text::UnreadLowerCase : Text::Read)};
            for (const auto& [isShown, state] :
                 {std::pair<bool, TextId>{entry.Is(MessageFlag::Damaged), NamedText::ListDamaged},
                  {entry.Is(MessageFlag::Replied), NamedText::ListReplied},
                  {entry.Is(MessageFlag::Forwarded), NamedText::ListForwarded},
                  {entry.Is(MessageFlag::Signed), NamedText::ListSigned},
                  {entry.priority > 0, NamedText::ListHighPriority},
                  {entry.priority < 0, NamedText::ListLowPriority}})
                if (isShown) states << Lng(state);
            return states.join(QStringLiteral(", "));
        }
        case ColumnKind::From:
            return OneLine(message.SenderName());
        case ColumnKind::To:
            return OneLine(message.RecipientNames());
        case ColumnKind::Subject:
            return OneLine(message.Subject());
        case ColumnKind::Created:
            return DateText(entry.created, isNarrowDate);
        case ColumnKind::Received:
            return DateText(entry.received, isNarrowDate);
        case ColumnKind::Modified:
            return DateText(entry.modified, isNarrowDate);
        case ColumnKind::Parked:
            // Being postponed goes before being parked, in the same order as in GetCellLook, so
            // that text and glyph agree. Outside an Outbox the delay is not mentioned.
            if (entry.Is(MessageFlag::Delayed) && IsInOutbox(entry)) return Lng(Text::PostponedSending);
            return entry.Is(MessageFlag::Parked) ? Lng(NamedText::ListKept) : QString();
        case ColumnKind::Flag:
            return entry.Is(MessageFlag::Flagged) ? Lng(Text::FlaggedLowerCase) : QString();
        case ColumnKind::Priority:
            if (entry.priority == 0) return {};
            return Lng(entry.priority > 0 ? NamedText::ListHighPriority : NamedText::ListLowPriority);
        case ColumnKind::Attachments: {
            if (!entry.HasAttachments()) return {};
            const auto names = SplitLines(message.Get(MessageField::AttachmentNames));
            // The number is returned only while the column shows numbers. With the icon alone the
            // names are returned, which lets the hint tell what the cell has no space for.
            return GetAttachmentDisplay() == AttachmentDisplay::Count
                       ? CountOrNothing(static_cast<int>(names.size()))
                       : OneLine(Join(names, ", "));
        }
        case ColumnKind::Size:
            return CountText(entry.size);
        case ColumnKind::Total:
            return CountOrNothing(row.total);
        case ColumnKind::Unread:
            return CountOrNothing(row.unread);
        case ColumnKind::Folder: {
            const TMailFolder* folder = services_.store.FindFolderByNumber(entry.Folder());
            return folder ? OneLine(folder->GetDisplayPath()) : QString();
        }
        case ColumnKind::ColourGroup: {
            const TColorGroup& group = GroupFor(loaded.colourGroup);
            // The default group has no text, and GetHint relies on this to leave out its label.
            return group.handle == TColorGroup::kDefaultHandle ? QString() : OneLine(group.GetCaption());
        }
        case ColumnKind::Memo:
            return OneLine(message.Memo());
        case ColumnKind::MessageId:
            return OneLine(message.Get(MessageField::MessageId));
        case ColumnKind::FromAddress:
            return OneLine(WithReadableDomains(message.Get(MessageField::SenderAddress)));
        case ColumnKind::ToAddress:
            return OneLine(WithReadableDomains(message.Get(MessageField::RecipientAddresses)));
        case ColumnKind::Tags:
            return OneLine(message.Get(MessageField::Tags));
        default:
            return {};
    }
}

// The status glyph describes the whole message. Other cells show their own text if it is cut.
QString TMsgListColumns::GetHint(TreeNode node, NodeData, int column) const {
    const std::optional<ListRows::Row> row = model_.RowAt(node);
    if (!row || !row->entry || !(IsGlyphColumn(column) || IsNarrowDate(column))) return {};
    // MessageText is called without its last argument, so the hint for a narrow date has the time
    // that the cell leaves out.
    if (column != ColumnKind::Status) return MessageText(*row, column);
    QStringList parts;
    for (const auto& [label, shown] : {std::pair<TextId, int>{Text::MessageFrom, ColumnKind::From},
                                       {Text::GroupedByTo, ColumnKind::To},
                                       {Text::GroupedBySubject, ColumnKind::Subject},
                                       {Text::GroupedByCreated, ColumnKind::Created},
                                       {Text::GroupedByReceived, ColumnKind::Received}})
        parts << Lng(label) << MessageText(*row, shown);
    parts << MessageText(*row, ColumnKind::Flag);
    if (const QString group = MessageText(*row, ColumnKind::ColourGroup); !group.isEmpty())
        parts << Lng(Text::ColourGroupLowerCase) << group;
    parts << MessageText(*row, ColumnKind::Status);
    // Empty texts would otherwise leave double spaces in the joined hint, for instance where a
    // message has no flag.
    parts.removeAll(QString());
    return parts.join(u' ');
}

void TMsgListColumns::GetRowLook(TreeNode node, NodeData, TreeLook& look) const {
    const std::optional<ListRows::Row> row = model_.RowAt(node);
    if (!row) return;
    if (!row->entry) {
        look.bold = row->unread > 0;
        return;
    }
    ApplyColorGroup(GroupFor(Load(*row->entry).colourGroup), LooksUnread(*row, look.states), View()->font(),
                    look);
    // Set after ApplyColorGroup, so the deleted state alone decides and not the colour group.
    look.strikeOut = row->entry->Is(MessageFlag::Deleted);
}

// Group rows are 4 pixels higher than plain text. A message row has to hold the text in the font
// of its colour group and, if there is a column for tags, a tag with a gap above and below.
int TMsgListColumns::GetRowHeight(TreeNode node, NodeData) const {
    constexpr int kGroupExtra = 4;
    const ListEntry* entry = model_.EntryAt(node);
    if (!entry) return FontRowHeight() + kGroupExtra;
    const int tags = FindColumn(ColumnKind::Tags) < 0 ? 0 : QFontMetrics(tagFont_).height() + 2 * kTagGap;
    const TColorGroup& group = GroupFor(Load(*entry).colourGroup);
    if (!group.useCustomFont && group.GetFontPercent() == 100) return std::max(FontRowHeight(), tags);
    // Below zero for a smaller font, which makes the row lower, though not below the height of a
    // glyph. With text of 20 pixels instead of 16, a row of 22 becomes 26.
    const int extra = GetTextHeight(group, View()->font()) - View()->fontMetrics().height();
    return std::max({kGlyphSize, FontRowHeight() + extra, tags});
}

QIcon TMsgListColumns::StatusGlyph(const ListEntry& entry) const {
    // Damage hides every other state, so it is answered before the cache is used.
    if (entry.Is(MessageFlag::Damaged)) return Glyph("dialog_warning");
    const auto* fetches = services_.interfaces.Find<FetchRegistry>();
    const bool isFetching = fetches && fetches->IsMessageFetching(entry.Folder(), entry.number);
    const bool isUnread = entry.IsUnread();
    // An unread message that is just being fetched is not treated as partial, since its glyph
    // already shows the fetching.
    const bool isPartial = entry.Is(MessageFlag::Incomplete) && !(isUnread && isFetching);
    const bool isSigned = entry.Is(MessageFlag::Signed), isReplied = entry.Is(MessageFlag::Replied),
               isForwarded = entry.Is(MessageFlag::Forwarded);
    unsigned state = 0;
    // Packs the states into eight bits as the key of the cache, the first one highest: unread and
    // replied gives 128 + 8 = 136. Whatever changes the picture must be part of this key, or a
    // glyph made for another state would be shown.
    for (const bool bit : {isUnread, isFetching, isPartial, isSigned, isReplied, isForwarded,
                           entry.priority > 0, entry.priority < 0})
        state = state << 1 | bit;
    // A reference into the map, so the assignments below also fill the cache. A null icon means
    // that this state has not been drawn yet.
    QIcon& glyph = statusGlyphs_[state];
    if (!glyph.isNull()) return glyph;

    const char* const level = entry.priority > 0 ? "mlvHigh" : entry.priority < 0 ? "mlvLow" : "mlvNormal";
    // While an unread message is being fetched, one glyph serves for all priorities. A read
    // message keeps its open envelope and gets the arrow as an overlay instead.
    glyph = !isUnread
                ? Glyph(level + std::string("Open"), GlyphTone::Grey)
                : Glyph(isFetching ? "mlvNormalIMAP" : level + std::string("Envelope"), GlyphTone::Accent);
    std::vector<GlyphOverlay> overlays;
    const auto overlay = [&](bool isShown, const char* name, Qt::Corner corner) {
        if (isShown) overlays.push_back({Glyph(name, GlyphTone::Grey), corner});
    };
    overlay(isSigned, "mlvSigned", Qt::TopRightCorner);
    overlay(isReplied, "mlvReply", Qt::BottomLeftCorner);
    overlay(isForwarded, "mlvForward", Qt::BottomRightCorner);
    overlay(isFetching && !isUnread, "msgArrowLoad", Qt::TopLeftCorner);
    const bool isPale = isPartial && !isUnread; // The mark of an unread message must stay visible.
    if (isPale || !overlays.empty()) glyph = GlyphWithOverlays(glyph, overlays, isPale ? kPartialOpacity : 1);
    return glyph;
}

void TMsgListColumns::GetCellLook(TreeNode node, NodeData, int column, TreeLook& look) const {
    const std::optional<ListRows::Row> row = model_.RowAt(node);
    if (!row || !row->entry) return;
    const ListEntry& entry = *row->entry;
    if (IsNumberColumn(column)) look.alignment = Qt::AlignTrailing;
    if (column == ColumnKind::Folder) look.elide = Qt::ElideMiddle;
    if (column == ColumnKind::Status) look.glyph = StatusGlyph(entry);
    if (column == ColumnKind::Flag && entry.Is(MessageFlag::Flagged))
        look.glyph = Glyph("mlvFlag", GlyphTone::Warm);
    if (column == ColumnKind::Attachments && entry.HasAttachments())
        look.glyph = Glyph("mlvAttach", GlyphTone::Grey);
    if (column == ColumnKind::Priority && entry.priority != 0)
        look.glyph = Glyph(entry.priority > 0 ? "mlvHighPriority" : "mlvLowPriority", GlyphTone::Grey);
    // The flags are tested first, so that the folder is looked up only when its answer matters. A
    // delayed message outside an Outbox gets no glyph unless it is also parked.
    if (column == ColumnKind::Parked && entry.Is(MessageFlag::Parked | MessageFlag::Delayed)) {
        const bool isQueued = IsInOutbox(entry);
        if (isQueued && entry.Is(MessageFlag::Delayed))
            look.glyph = Glyph("mlvDelayed", GlyphTone::Grey);
        else if (entry.Is(MessageFlag::Parked))
            look.glyph = Glyph(isQueued ? "mlvDraft" : "mlvPark", GlyphTone::Grey);
    }
}

// Asks the folder of the message itself and not isOutbox_, which describes the whole list. A
// folder that cannot be found counts as no Outbox.
bool TMsgListColumns::IsInOutbox(const ListEntry& entry) const {
    const Ref<FolderHandle> folder = services_.store.FindHandle(entry.Folder());
    return folder && folder->IsOutbox();
}

void TMsgListColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    const std::optional<ListRows::Row> row = model_.RowAt(cell.node);
    if (!row) return;
    if (!row->entry) return DrawGroupRow(painter, cell, *row);
    // The tint is painted first so that the content lies on top of it. Selected rows go without
    // it, as it would alter their highlight.
    if (cell.columnId == std::abs(PrimarySortKey()) && !(cell.states & xdsSelected)) {
        QColor tint = View()->palette().color(QPalette::Active, QPalette::Highlight);
        tint.setAlphaF(kSortColumnTint);
        painter.fillRect(cell.rect, tint);
    }
    if (cell.columnId == ColumnKind::Tags) return DrawTags(painter, cell, *row->entry);
    const bool hasText =
        cell.columnId == ColumnKind::Attachments && GetAttachmentDisplay() != AttachmentDisplay::Icon;
    if (!IsGlyphColumn(cell.columnId)) return TXTVColumns::DrawCell(painter, cell);
    // The cell is constant, so a glyph that is shown only for the moment goes into a copy of its
    // look.
    TreeLook look = cell.look;
    // A faint glyph shows what a click on the empty cell would set. In every row it would be clutter.
    const bool isSwitch = cell.columnId == ColumnKind::Flag || cell.columnId == ColumnKind::Parked;
    if (isSwitch && cell.look.glyph.isNull() && cell.states & (xdsHotTrack | xdsFocused))
        look.glyph = GlyphWithOverlays(GetCaptionGlyph(cell.columnId), {}, kPartialOpacity);
    if (look.glyph.isNull()) return;

    // A cell as narrow as this gets the glyph centred and no text.
    TreeCell glyphOnly{cell.node, cell.data, cell.columnId, cell.rect, cell.states, cell.color, look};
    // Aligned by the layout direction: with text, the glyph stands at the leading edge, which is
    // the right one in right-to-left languages. The width is limited to that of the cell, so a
    // narrow cell is not overdrawn.
    glyphOnly.rect =
        QStyle::alignedRect(View()->layoutDirection(), hasText ? Qt::AlignLeading : Qt::AlignHCenter,
                            {std::min(cell.rect.width(), kGlyphColumnWidth), cell.rect.height()}, cell.rect);
    TXTVColumns::DrawCell(painter, glyphOnly);
    if (!hasText) return;
    // The space beside the glyph, mirrored in the same way, so that glyph and text do not overlap
    // in either direction.
    const QRect room = QStyle::visualRect(View()->layoutDirection(), cell.rect,
                                          cell.rect.adjusted(kGlyphColumnWidth, 0, 0, 0));
    painter.setPen(cell.color);
    painter.drawText(
        room, Qt::AlignVCenter | Qt::TextSingleLine,
        painter.fontMetrics().elidedText(MessageText(*row, cell.columnId), Qt::ElideRight, room.width()));
}

void TMsgListColumns::DrawGroupRow(QPainter& painter, const TreeCell& cell, const ListRows::Row& row) const {
    // Limited to the part in view, so that caption and counter stay visible while a wide list is
    // scrolled sideways.
    const QRect visible = cell.rect.intersected(View()->viewport()->rect());
    const QString counter = row.unread > 0 ? Lng(Text::TwoCountsInBrackets, row.unread, row.total)
                                           : Lng(Text::OneCountInBrackets, row.total);
    const QRect room = visible.adjusted(kCellMargin, 0, -kCellMargin, 0);
    // The counter keeps its full width and the caption is cut to what remains, since the number is
    // of no use if part of it is missing.
    const int captionWidth = room.width() - painter.fontMetrics().horizontalAdvance(counter) - kCellMargin;
    painter.setPen(cell.color);
    painter.drawText(room, Qt::AlignVCenter | Qt::AlignTrailing, counter);
    painter.drawText(
        room, Qt::AlignVCenter | Qt::AlignLeading | Qt::TextSingleLine,
        painter.fontMetrics().elidedText(GroupCaption(cell.node, row), Qt::ElideRight, captionWidth));
    const int thickness = row.kind == ListRows::Kind::DateGroup ? 2 : 1;
    // QRect::bottom() is the last row of pixels inside the rectangle. With bottom 19 and thickness
    // 2 the line starts at 18 and covers 18 and 19, thus staying within the row.
    painter.fillRect(room.left(), room.bottom() + 1 - thickness, room.width(), thickness,
                     GetThemeColour(ThemeColour::ItemBorder, View()->palette()));
}

void TMsgListColumns::DrawTags(QPainter& painter, const TreeCell& cell, const ListEntry& entry) const {
    constexpr int kPadding = 4, kRadius = 3;
    // Font, pen, brush and smoothing are changed below, and the same painter goes on to other
    // cells, so its state is put back at the end.
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setFont(tagFont_);
    const QFontMetrics metrics = painter.fontMetrics();
    // Tags are laid out from left to right here, whatever the language, and each is mirrored only
    // when it is drawn. The height is limited to the cell, as a larger tag font could exceed it.
    QRect chip(cell.rect.left() + kTagGap, 0, 0, std::min(metrics.height() + kTagGap, cell.rect.height()));
    chip.moveTop(cell.rect.top() + (cell.rect.height() - chip.height()) / 2);
    std::size_t place = 0;
    for (const std::string& name : SplitTagNames(Load(entry).message->Get(MessageField::Tags))) {
        // The space for the caption without its padding. In a cell from 100 to 219 the first tag
        // starts at 102 and has 219 - 102 - 8 = 109 pixels. When not even one average letter fits,
        // the remaining tags are left out.
        const int room = cell.rect.right() - chip.left() - 2 * kPadding;
        if (room < metrics.averageCharWidth()) break;
        const QString caption = metrics.elidedText(OneLine(name), Qt::ElideRight, room);
        chip.setWidth(metrics.horizontalAdvance(caption) + 2 * kPadding);
        const QRect shown = QStyle::visualRect(View()->layoutDirection(), cell.rect, chip);
        const TagColors colors = services_.tags.GetTagColors(services_.tags.GetTagNumber(name), place++);
        const QColor background = ColorOfStored(colors.background), text = ColorOfStored(colors.text);
        painter.setPen(Qt::NoPen);
        // A tag without a valid background is drawn as text alone, and one without a valid text
        // colour takes that of the row, so it stays readable on a selected row too.
        painter.setBrush(background.isValid() ? background : Qt::transparent);
        painter.drawRoundedRect(shown, kRadius, kRadius);
        painter.setPen(text.isValid() ? text : cell.color);
        painter.drawText(shown, Qt::AlignCenter, caption);
        // QRect::right() is the last pixel inside, hence the 1 before the gap. A tag from 102 with
        // a caption of 40 is 48 wide and ends at 149, so the next starts at 152.
        chip.moveLeft(chip.right() + 1 + kTagGap);
    }
    painter.restore();
}

}
