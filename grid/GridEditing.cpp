#include "grid/GridCellText.h"
#include "grid/GridField.h"
#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"
#include "platform/ui/MessageBox.h"

#include <QScopedValueRollback>

#include <cstdlib>
#include <utility>

// ---- The current cell ---------------------------------------------------------------------------

std::optional<CGridWnd::CCell> CGridWnd::GetCurrentCell() const
{
    const QModelIndex index = currentIndex();
    return index.isValid() && !m_isPrinting
               ? std::optional(CCell{ index.row() + 1, index.column() + 1 })
               : std::nullopt;
}

bool CGridWnd::MoveCurrentCell(int row, int col)
{
    m_table.OnTestGridDimension(row, col);
    return GoTo(IndexOf(row, col), false);
}

// Every move of the current cell goes this way, so that the hooks can refuse it.
bool CGridWnd::GoTo(const QModelIndex& wanted, bool keepSelection)
{
    const CGridCellRange block =
        ExpandToCovered(CGridCellRange::Cell(wanted.row() + 1, wanted.column() + 1));
    const int row = block.top, col = block.left;
    if (!(m_model->flags(IndexOf(row, col)) & Qt::ItemIsEnabled) || !TransferCurrentCell())
        return false;
    const CCell old = GetCurrentCell().value_or(CCell{ 0, 0 });
    const bool arrives = old != CCell{ row, col };
    if (arrives && ((old.row && !m_table.CanChangeCurrentCell(false, row, col, old.row, old.col)) ||
                    !m_table.CanChangeCurrentCell(true, row, col, old.row, old.col) ||
                    (old.row && !m_table.OnLeftCell(old.row, old.col, row, col))))
        return false;
    {
        const QScopedValueRollback extending(m_isExtending, keepSelection);
        setCurrentIndex(IndexOf(row, col));
    }
    if (!arrives && !keepSelection)
        SelectCurrentCell();
    if (arrives && !keepSelection && GetParam().activationFlags & CGridParam::OnArrival)
        OpenCurrentCell();
    return true;
}

void CGridWnd::currentChanged(const QModelIndex& current, const QModelIndex& previous)
{
    QTableView::currentChanged(current, previous);
    if (!m_isExtending)
        SelectCurrentCell();
    UpdateAll(); // QTableView knows neither the marked headings nor where frozen cells are
    if (!current.isValid())
        return;
    m_lastCell = { current.row() + 1, current.column() + 1 };
    if (!hasAutoScroll())
        return; // the loop below has moved this view along with another one
    for (CGridWnd* view : m_shared->views) {
        if (!GetParam().keepCurrentCell || view == this || !view->TransferCurrentCell())
            continue;
        const QScopedValueRollback keeping(view->m_isExtending, true);
        view->setAutoScroll(false);
        view->setCurrentIndex(current);
        view->setAutoScroll(true);
    }
    m_table.OnCurrentCellChanged(current.row() + 1, current.column() + 1);
}

// ---- Opening a cell -----------------------------------------------------------------------------

// A read-only cell opens to be read, so an empty one stays closed.
bool CGridWnd::CanOpen(const CGridStyle& style) const
{
    const bool isReadOnly = IsProtected(style);
    return style.enabled.value_or(true) && GetControl(style).CanOpen(isReadOnly) &&
           !(isReadOnly && GetShownText(style).empty());
}

bool CGridWnd::edit(const QModelIndex& index, EditTrigger trigger, QEvent* event)
{
    const bool isTyped = trigger == AnyKeyPressed && index.isValid();
    return !(isTyped && IsProtected(ComposeCellStyle(index.row() + 1, index.column() + 1))) &&
           QTableView::edit(index, trigger, event);
}

bool CGridWnd::OpenCurrentCell()
{
    if (!m_editor && m_model->flags(currentIndex()) & Qt::ItemIsEditable)
        edit(currentIndex(), AllEditTriggers, nullptr);
    return m_editor;
}

CGridStyle CGridWnd::GetEditedStyle() const
{
    return ComposeCellStyle(m_edited.row() + 1, m_edited.column() + 1);
}

QWidget* CGridWnd::CreateEditor(QWidget* parent, const QModelIndex& index)
{
    const int row = index.row() + 1, col = index.column() + 1;
    const bool isHidden = visualRect(index).isEmpty(); // the user would type without seeing it
    if (isHidden || !m_table.OnStartEditing(row, col))
        return nullptr;
    scrollTo(index);
    const CGridCell cell = MakeCell(row, col);
    const auto registered =
        m_shared->controls.find(cell.style.control.value_or(CGridControlId::Edit));
    m_editorControl = registered == m_shared->controls.end()
                          ? m_shared->controls.at(CGridControlId::Edit)
                          : registered->second;
    // A list reports its choice after a delay. If another cell is open by then, that cell stays open.
    const auto opened = std::make_shared<QPointer<QWidget>>();
    QWidget* editor = m_editorControl->CreateEditor(parent, cell, [this, opened] {
        if (*opened == m_editor)
            TransferCurrentCell();
    });
    if (!editor)
        return nullptr;
    editor->setFont(cell.option.font);
    QPalette colors = editor->palette();
    if (cell.style.interior)
        colors.setBrush(QPalette::Base, *cell.style.interior);
    if (cell.style.textColor)
        colors.setColor(QPalette::Text, *cell.style.textColor);
    editor->setPalette(colors);
    editor->setCursor(editor->cursor().shape() == Qt::IBeamCursor ? Qt::IBeamCursor
                                                                  : Qt::ArrowCursor);
    editor->setLayoutDirection(cell.option.direction);
    editor->setAccessibleName(QString::fromStdString(GetCellText(0, col)));
    if (const CGridField field{ editor })
        field.OnChange(this, [this] { OnTextEdited(); });
    m_editor = *opened = editor;
    m_edited = index;
    m_storedText.reset();
    return editor;
}

// Puts the cell's value into the editor. Typed text is replaced only when that value has changed.
void CGridWnd::FillEditor()
{
    if (!m_editor)
        return;
    const CGridStyle style = GetEditedStyle();
    const QString text = QString::fromStdString(GetParam().plainStoredValues && !style.keptChoice
                                                    ? style.value.value_or("")
                                                    : GetEditedText(style));
    if (m_storedText == text)
        return;
    const QScopedValueRollback filling(m_isFilling, true);
    m_editorControl->SetCurrentText(*m_editor, text);
    m_storedText = m_acceptedText = text;
    m_isModified = false;
    PlaceEditor();
}

// The editor covers all cells that its text runs over. Its part behind frozen cells is masked.
void CGridWnd::PlaceEditor()
{
    if (!m_editor || !m_edited.isValid())
        return;
    const int row = m_edited.row() + 1, col = m_edited.column() + 1;
    m_editor->setGeometry(CalcRangeRect(GetCellRangeRowCol(row, col)) -
                          GetEditedStyle().GetBorderWidths());
    const int top = row <= GetFrozenRows() ? 0 : m_rowHeader->GetFrozenLength();
    const int left = col <= GetFrozenCols() ? 0 : m_colHeader->GetFrozenLength();
    const QRect room = viewport()->rect().adjusted(left, top, 0, 0);
    const QRect shown = room.intersected(m_editor->geometry()).translated(-m_editor->pos());
    if (shown == m_editor->rect() || (!top && !left))
        m_editor->clearMask();
    else
        m_editor->setMask(shown.isEmpty() ? QRect(-1, -1, 1, 1) : shown);
}

// A block of cells that begins among the frozen ones scrolls only in part, which an open field can't.
void CGridWnd::CloseTornCell()
{
    if (!m_editor)
        return;
    const CGridCellRange cells = GetCellRangeRowCol(m_edited.row() + 1, m_edited.column() + 1);
    const int rows = GetFrozenRows(), cols = GetFrozenCols();
    if ((cells.top <= rows && rows < cells.bottom) || (cells.left <= cols && cols < cells.right))
        OnEditorLeft();
}

// ---- Typing -------------------------------------------------------------------------------------

namespace {

// An edit of a text: between `head` and `tail`, one piece took the place of another.
struct CTextChange
{
    CTextChange(const QString& oldText, const QString& newText)
    {
        const std::u32string before = oldText.toStdU32String(), after = newText.toStdU32String();
        const auto [oldStart, newStart] =
            std::mismatch(before.begin(), before.end(), after.begin(), after.end());
        const auto [oldEnd, newEnd] =
            std::mismatch(before.rbegin(), std::reverse_iterator(oldStart), after.rbegin(),
                          std::reverse_iterator(newStart));
        head.assign(before.begin(), oldStart);
        removed.assign(oldStart, oldEnd.base());
        inserted.assign(newStart, newEnd.base());
        tail.assign(oldEnd.base(), before.end());
    }

    std::u32string head, removed, inserted, tail;
};

QString ToQt(const std::u32string& text) { return QString::fromStdU32String(text); }

}

// Cuts the inserted text to the cell's maximum length, and removes it if the cell type refuses it.
// Returns whether the editor's text has changed.
bool CGridWnd::FilterText()
{
    const CGridField field(m_editor);
    CTextChange change(m_acceptedText, field.GetText());
    const std::size_t most = std::size_t(std::max(GetEditedStyle().maxLength.value_or(0), 0));
    const std::size_t others = change.head.size() + change.tail.size();
    const bool inserts = !change.inserted.empty();
    if (most)
        change.inserted = change.inserted.substr(0, most - std::min(most, others));
    const QString result = ToQt(change.head + change.inserted + change.tail);
    const bool isRefused = !change.inserted.empty() &&
                           !m_editorControl->ValidateInsertion(ToQt(change.inserted).toStdString(),
                                                               result.toStdString());
    const QScopedValueRollback filling(m_isFilling, true);
    if (isRefused || (inserts && change.inserted.empty())) {
        field.SetText(m_acceptedText);
        field.Select({ int(ToQt(change.head).size()), int(ToQt(change.removed).size()) });
        if (isRefused)
            m_editorControl->OnInvalidKeyPressed(result.toStdString());
        return false;
    }
    if (result != field.GetText()) {
        field.SetText(result);
        field.Select({ int(ToQt(change.head + change.inserted).size()), 0 });
    }
    return std::exchange(m_acceptedText, result) != result;
}

void CGridWnd::OnTextEdited()
{
    if (!CGridField(m_editor) || m_isFilling || !FilterText())
        return;
    if (GetEditedStyle().autoSize.value_or(false))
        GrowWithText();
    if (m_shared->floats) {
        PlaceEditor();
        viewport()->update();
    }
    if (!std::exchange(m_isModified, true))
        m_table.OnModifyCell(m_edited.row() + 1, m_edited.column() + 1);
}

// The row grows when the text has several lines, else the column.
void CGridWnd::GrowWithText()
{
    constexpr int Margin = 16;
    const CGridField field(m_editor);
    const bool ofRows = field.HasSeveralLines();
    const int missing =
        Margin +
        (ofRows ? field.GetTextHeight() - m_editor->height()
                : m_editor->fontMetrics().horizontalAdvance(field.GetText()) - m_editor->width());
    const int line = 1 + (ofRows ? m_edited.row() : m_edited.column());
    if (missing <= 0)
        return;
    SetSize(ofRows, line, line, GetHeader(ofRows).GetSize(line) + missing);
    PlaceEditor();
}

void CGridWnd::DeleteCurrentCell()
{
    const CCell cell = GetCurrentCell().value();
    const CGridStyle style = ComposeCellStyle(cell.row, cell.col);
    const bool isText =
        style.control != CGridControlId::ComboBox && style.control != CGridControlId::CheckList;
    if (GetParam().leaveDeleteToGrid || !isText || IsProtected(style) || !CanOpen(style) ||
        !m_table.OnDeleteCell(cell.row, cell.col) || !OpenCurrentCell())
        return;
    m_editorControl->SetCurrentText(*m_editor, {});
}

// ---- Storing ------------------------------------------------------------------------------------

static std::string FormatLimit(double limit) { return QString::number(limit).toStdString(); }

static std::string DescribeLimits(const CGridStyle& style)
{
    if (!style.validWarning.value_or("").empty())
        return *style.validWarning;
    if (!style.validMax)
        return "Enter a number that is at least " + FormatLimit(*style.validMin) + ".";
    if (!style.validMin)
        return "Enter a number that is at most " + FormatLimit(*style.validMax) + ".";
    return "Enter a number from " + FormatLimit(*style.validMin) + " to " +
           FormatLimit(*style.validMax) + ".";
}

std::optional<std::string> CGridWnd::FindFault(int row, int col, const std::string& edited) const
{
    const CGridStyle style = ComposeCellStyle(row, col);
    const auto value = GetControl(style).ConvertControlText(style, edited);
    if (!value || (!edited.empty() && !GetControl(style).ValidateString(edited)))
        return "This cell cannot hold \"" + edited + "\".";
    const double number = std::atof(value->c_str());
    if (!value->empty() && ((style.validMin && !(number >= *style.validMin)) ||
                            (style.validMax && !(number <= *style.validMax))))
        return DescribeLimits(style);
    return m_table.OnValidateCell(row, col, *value);
}

// The caller has validated the text. Other cells may depend on this one, so all are redrawn.
bool CGridWnd::StoreEntry(int row, int col, const std::string& edited)
{
    const CGridStyle style = ComposeCellStyle(row, col);
    m_shared->data->Recalc(); // so that an error below comes from this entry
    const bool isStored = m_table.StoreCellStyle(
        row, col, { .value = GetControl(style).ConvertControlText(style, edited) },
        CGridStyle::Override);
    if (isStored) {
        m_shared->data->RecalcRange(CGridCellRange::Cell(row, col));
        m_shared->data->SetRecalcSwitch(false);
    }
    Redraw();
    return isStored;
}

// Without a text, the cell was left as it was.
bool CGridWnd::FinishEdit(int row, int col, const std::optional<std::string>& edited)
{
    const bool isFinished =
        (!edited || StoreEntry(row, col, *edited)) && m_table.OnCellEditFinished(row, col);
    if (const auto error = edited ? GetData().GetCalcErrorText() : std::nullopt)
        AfxMessageBox(*error);
    return isFinished;
}

// Stores a text that was not typed into an open cell.
bool CGridWnd::Enter(int row, int col, const std::string& text)
{
    if (!m_table.OnStartEditing(row, col))
        return false;
    if (const auto fault = FindFault(row, col, text)) {
        AfxMessageBox(*fault);
        return false;
    }
    m_table.OnModifyCell(row, col);
    return FinishEdit(row, col, text);
}

void CGridWnd::PressButton(int row, int col, int button)
{
    const CGridStyle style = ComposeCellStyle(row, col);
    if (IsProtected(style) || !style.enabled.value_or(true))
        return;
    const auto value = GetControl(style).OnClickedButton(style, button);
    if (!value || Enter(row, col, *value))
        m_table.OnCellMouseNotify(row, col);
}

// Offers an event to the type of the current cell, and stores what it makes of the text.
bool CGridWnd::AskCurrentCell(const CAsk& ask)
{
    const auto current = GetCurrentCell();
    if (!current || m_editor || visualRect(currentIndex()).isEmpty())
        return false;
    const CGridCell cell = MakeCell(current->row, current->col);
    const std::string before = GetEditedText(cell.style);
    std::string text = before;
    if (!ask(GetControl(cell.style), cell, text))
        return false;
    scrollTo(currentIndex());
    if (text != before && !cell.isReadOnly)
        Enter(cell.row, cell.col, text);
    return true;
}

// The editor is closed before the store and the hooks are called. So they may change the table, and an
// exception of theirs leaves no cell half open. If they refuse the text, the cell is opened with it again.
bool CGridWnd::TransferCurrentCell(bool store)
{
    if (!m_editor || m_isWarning)
        return !m_editor;
    const int row = m_edited.row() + 1, col = m_edited.column() + 1;
    if (!store) {
        if (!m_table.OnCancelEditing(row, col))
            return false;
        closeEditor(m_editor, QAbstractItemDelegate::NoHint);
        m_table.OnCanceledEditing(row, col);
        return true;
    }
    const QString text = m_editorControl->GetCurrentText(*m_editor);
    const bool isChanged = text != m_storedText && !IsProtected(GetEditedStyle());
    if (const auto fault = isChanged ? FindFault(row, col, text.toStdString()) : std::nullopt) {
        // The message box takes the focus, which must not make the cell validate its text again.
        const QScopedValueRollback warning(m_isWarning, true);
        AfxMessageBox(*fault);
        if (m_editor) {
            scrollTo(m_edited);
            m_editor->setFocus();
        }
        return false;
    }
    const QPersistentModelIndex cell = m_edited;
    closeEditor(m_editor, QAbstractItemDelegate::NoHint);
    if (isChanged && !m_isModified)
        m_table.OnModifyCell(row, col);
    if (FinishEdit(row, col, isChanged ? std::optional(text.toStdString()) : std::nullopt))
        return true;
    if (edit(cell, AllEditTriggers, nullptr) && m_editorControl->GetCurrentText(*m_editor) != text)
        m_editorControl->SetCurrentText(*m_editor, text);
    return false;
}

bool CGridWnd::StoreOpenCells()
{
    return std::all_of(m_shared->views.begin(), m_shared->views.end(),
                       [](CGridWnd* view) { return view->TransferCurrentCell(); });
}

// The toolkit calls this when it moves the current cell by itself.
void CGridWnd::commitData(QWidget* editor)
{
    if (editor == m_editor)
        TransferCurrentCell();
}

void CGridWnd::closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint)
{
    if (!editor || editor != m_editor)
        return; // it is closed already
    m_editor = nullptr;
    QTableView::closeEditor(editor, hint);
    viewport()->update();
}

// An invalid text stays in its open cell, and no message is shown yet, because a message box would
// swallow a click on Cancel. The user reads the message on OK or on the next move.
void CGridWnd::OnEditorLeft()
{
    const QString text = m_editorControl->GetCurrentText(*m_editor);
    if (text == m_storedText ||
        !FindFault(m_edited.row() + 1, m_edited.column() + 1, text.toStdString()))
        TransferCurrentCell();
}
