#include "grid/GridCellDelegate.h"

#include "grid/GridCellText.h"
#include "grid/GridCheckList.h"
#include "platform/ui/TextEdit.h"

#include <QApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QTimer>

#include <qdrawutil.h>

static constexpr int Padding = 5; // left and right of a text, beside what the toolkit leaves
static constexpr int RowPadding = 5;
static constexpr int ArrowWidth = 16;

// ---- Drawing ------------------------------------------------------------------------------------

static QColor Mixed(const QColor& colour, const QColor& ground, double strength)
{
    const auto mix = [strength](int a, int b) { return int(b + (a - b) * strength); };
    return { mix(colour.red(), ground.red()), mix(colour.green(), ground.green()),
             mix(colour.blue(), ground.blue()) };
}

static bool IsBelow0(const CGridStyle& style)
{
    const auto number = ParseGridNumber(style.value.value_or(""));
    return number && number->value < 0;
}

static bool IsDropDown(const CGridStyle& style)
{
    return style.control == CGridControl::ComboBox || style.control == CGridControl::ComboEdit ||
           style.control == CGridControl::CheckList;
}

QStyleOptionViewItem CGridCellDelegate::MakeOption(const QRect& rect, const CGridStyle& style) const
{
    QStyleOptionViewItem option;
    m_grid.initViewItemOption(&option);
    option.rect = rect;
    const Qt::Alignment alignment = style.alignment.value_or(Qt::AlignLeft);
    option.displayAlignment =
        alignment | (alignment & Qt::AlignVertical_Mask ? Qt::Alignment() : Qt::AlignVCenter);
    const CGridEllipsis ellipsis = style.ellipsis.value_or(CGridEllipsis::Dots);
    option.textElideMode = ellipsis == CGridEllipsis::Dots ? Qt::ElideRight : Qt::ElideNone;
    if (style.font) {
        QFont font = *style.font;
        if (font.resolveMask() & QFont::SizeResolved && font.pointSizeF() > 0)
            font.setPointSizeF(font.pointSizeF() * m_grid.GetProperties().zoom / 100);
        option.font = font.resolve(option.font);
        option.fontMetrics = QFontMetrics(option.font);
    }
    if (style.textColor)
        option.palette.setColor(QPalette::Text, *style.textColor);
    if (style.negativeColor && IsBelow0(style))
        option.palette.setColor(QPalette::Text, *style.negativeColor);
    if (style.wrapText.value_or(false))
        option.features |= QStyleOptionViewItem::WrapText;
    option.state.setFlag(QStyle::State_Enabled, style.enabled.value_or(true) && m_grid.isEnabled());
    option.state &= ~(QStyle::State_Selected | QStyle::State_HasFocus | QStyle::State_MouseOver);
    if (style.control == CGridControl::CheckBox) {
        option.features |= QStyleOptionViewItem::HasCheckIndicator;
        option.checkState = style.value == "1"   ? Qt::Checked
                            : style.value == "2" ? Qt::PartiallyChecked
                                                 : Qt::Unchecked;
    }
    option.text = QString::fromStdString(GetShownText(style));
    if (!style.allowEnter.value_or(false))
        option.text.replace('\n', ' ');
    else
        option.text.replace('\n', QChar::LineSeparator);
    if (!option.text.isEmpty())
        option.features |= QStyleOptionViewItem::HasDisplay;
    if (option.text.isRightToLeft() && style.control != CGridControl::CheckBox)
        option.direction = Qt::RightToLeft; // as the field has it that edits the cell
    return option;
}

QColor CGridCellDelegate::GetTint(const QModelIndex& index, const QColor& ground) const
{
    constexpr double Tint = 0.18;
    const QColor highlight = m_grid.palette().color(QPalette::Highlight);
    const CGridProperties& properties = m_grid.GetProperties();
    const QModelIndex current = m_grid.currentIndex();
    if (m_grid.selectionModel()->isSelected(index))
        return Mixed(highlight, ground, 2 * Tint);
    if ((properties.markCurrentRow && index.row() == current.row()) ||
        (properties.markCurrentCol && index.column() == current.column()))
        return Mixed(highlight, ground, Tint);
    return ground;
}

void CGridCellDelegate::DrawBorders(QPainter& painter, const QRect& rect,
                                    const CGridStyle& style) const
{
    const auto draw = [&](const std::optional<QPen>& pen, QPoint from, QPoint to, QPoint inwards) {
        if (!pen)
            return;
        const int half = pen->width() / 2; // so that all of it is inside
        painter.setPen(*pen);
        painter.drawLine(from + inwards * half, to + inwards * half);
    };
    if (style.borders) {
        draw(style.borders->left, rect.topLeft(), rect.bottomLeft(), { 1, 0 });
        draw(style.borders->right, rect.topRight(), rect.bottomRight(), { -1, 0 });
        draw(style.borders->top, rect.topLeft(), rect.topRight(), { 0, 1 });
        draw(style.borders->bottom, rect.bottomLeft(), rect.bottomRight(), { 0, -1 });
    }
    const CGridFrame frame = style.frame.value_or(CGridFrame::None);
    if (frame != CGridFrame::None)
        qDrawShadePanel(&painter, rect, m_grid.palette(), frame == CGridFrame::Inset);
}

void CGridCellDelegate::DrawGround(QPainter& painter, const QRect& rect, const QModelIndex& index,
                                   const CGridStyle& style, bool runsOn) const
{
    constexpr double LineStrength = 0.13;
    if (style.control == CGridControl::Header)
        return;
    const CGridProperties& properties = m_grid.GetProperties();
    const QBrush interior = style.interior.value_or(m_grid.palette().brush(QPalette::Base));
    const QColor ground = GetTint(index, interior.color());
    painter.fillRect(rect, interior.style() == Qt::SolidPattern ? QBrush(ground) : interior);
    painter.setPen(properties.gridLines.value_or(
        Mixed(m_grid.palette().color(QPalette::Text), ground, LineStrength)));
    if (properties.horizontalLines)
        painter.drawLine(rect.bottomLeft(), rect.bottomRight());
    if (properties.verticalLines && !runsOn)
        painter.drawLine(rect.topRight(), rect.bottomRight());
    DrawBorders(painter, rect, style);
    if (index != m_grid.currentIndex() || !m_grid.hasFocus() || m_grid.IsList() ||
        properties.currentCell == CGridProperties::NoBorder)
        return;
    const int width = properties.currentCell == CGridProperties::ThickBorder ? 2 : 1;
    painter.setPen(m_grid.palette().color(QPalette::Highlight));
    for (int i = 0; i < width; ++i)
        painter.drawRect(rect.adjusted(i, i, -1 - i, -1 - i));
}

static void DrawArrow(QPainter& painter, const QStyleOptionViewItem& cell)
{
    QStyleOption arrow;
    arrow.palette = cell.palette;
    arrow.state = QStyle::State_Enabled;
    constexpr int Size = 9;
    arrow.rect = QRect(cell.rect.right() + (ArrowWidth - Size) / 2,
                       cell.rect.center().y() - Size / 2, Size, Size);
    cell.widget->style()->drawPrimitive(QStyle::PE_IndicatorArrowDown, &arrow, &painter,
                                        cell.widget);
}

void CGridCellDelegate::DrawHeading(QPainter& painter, const QRect& rect,
                                    const CGridStyle& style) const
{
    const QStyleOptionViewItem cell = MakeOption(rect, style);
    QStyleOptionHeader heading;
    heading.initFrom(&m_grid);
    heading.rect = rect;
    heading.text = cell.text;
    heading.textAlignment = cell.displayAlignment;
    painter.save();
    painter.setFont(cell.font);
    m_grid.style()->drawControl(QStyle::CE_HeaderSection, &heading, &painter,
                                m_grid.horizontalHeader());
    heading.rect.adjust(Padding, 0, -Padding, 0);
    painter.setPen(cell.palette.color(QPalette::ButtonText));
    painter.drawText(heading.rect, int(heading.textAlignment), heading.text);
    painter.restore();
}

void CGridCellDelegate::DrawButton(QPainter& painter, const QRect& rect,
                                   const CGridStyle& style) const
{
    const QStyleOptionViewItem cell = MakeOption(rect, style);
    QStyleOptionButton button;
    button.initFrom(&m_grid);
    button.state = QStyle::State_Raised | (cell.state & QStyle::State_Enabled);
    button.rect = rect.adjusted(2, 1, -2, -2);
    button.text = cell.text;
    m_grid.style()->drawControl(QStyle::CE_PushButton, &button, &painter, &m_grid);
}

// The arrow shows only where it can be used next.
bool CGridCellDelegate::HasArrow(const QModelIndex& index, const CGridStyle& style) const
{
    const QModelIndex current = m_grid.currentIndex();
    return IsDropDown(style) && !style.readOnly.value_or(false) && style.enabled.value_or(true) &&
           (index == current ||
            (m_grid.GetProperties().markCurrentRow && index.row() == current.row()));
}

static QString MakePounds(const QFontMetrics& metrics, int width)
{
    return QString(std::max(width / std::max(metrics.horizontalAdvance('#'), 1), 1), '#');
}

void CGridCellDelegate::DrawContent(QPainter& painter, const QRect& rect, const QModelIndex& index,
                                    const CGridStyle& style) const
{
    if (style.control == CGridControl::Header) {
        DrawHeading(painter, rect, style);
        return;
    }
    if (style.control == CGridControl::Button) {
        DrawButton(painter, rect, style);
        return;
    }
    QStyleOptionViewItem cell = MakeOption(rect.adjusted(Padding, 0, -Padding, -1), style);
    if (style.picture) {
        style.picture->paint(&painter, rect, cell.displayAlignment);
        return;
    }
    if (HasArrow(index, style)) {
        cell.rect.adjust(0, 0, -ArrowWidth + Padding, 0);
        DrawArrow(painter, cell);
    }
    if (style.ellipsis == CGridEllipsis::Pounds &&
        cell.fontMetrics.horizontalAdvance(cell.text) > cell.rect.width())
        cell.text = MakePounds(cell.fontMetrics, cell.rect.width());
    m_grid.style()->drawControl(QStyle::CE_ItemViewItem, &cell, &painter, &m_grid);
}

void CGridCellDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                              const QModelIndex& index) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    DrawGround(*painter, option.rect, index, style, false);
    DrawContent(*painter, option.rect, index, style);
}

// ---- Sizes --------------------------------------------------------------------------------------

bool CGridCellDelegate::IsFloatingText(const CGridStyle& style)
{
    const CGridControl control = style.control.value_or(CGridControl::Edit);
    return (control == CGridControl::Edit || control == CGridControl::Static) &&
           !style.wrapText.value_or(false) && !style.picture &&
           !(style.alignment.value_or(Qt::AlignLeft) & (Qt::AlignRight | Qt::AlignHCenter)) &&
           !style.value.value_or("").empty();
}

int CGridCellDelegate::GetTextWidth(const CGridStyle& style) const
{
    const QStyleOptionViewItem cell = MakeOption({}, style);
    const int margin = m_grid.style()->pixelMetric(QStyle::PM_FocusFrameHMargin) + 1;
    return cell.fontMetrics.horizontalAdvance(cell.text) + 2 * (Padding + margin) + 1;
}

QRect CGridCellDelegate::GetCheckRect(const QRect& rect, const CGridStyle& style) const
{
    if (style.label)
        return rect;
    constexpr int Around = 4; // a box is small
    const QStyleOptionViewItem cell = MakeOption(rect.adjusted(Padding, 0, -Padding, -1), style);
    return m_grid.style()
        ->subElementRect(QStyle::SE_ItemViewItemCheckIndicator, &cell, &m_grid)
        .adjusted(-Around, -Around, Around, Around);
}

QSize CGridCellDelegate::sizeHint(const QStyleOptionViewItem& option,
                                  const QModelIndex& index) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    QStyleOptionViewItem cell = MakeOption(option.rect, style);
    if (style.wrapText.value_or(false)) // the height follows from the width that the column has
        cell.rect = m_grid.visualRect(index).adjusted(Padding, 0, -Padding, 0);
    const QSize content =
        m_grid.style()->sizeFromContents(QStyle::CT_ItemViewItem, &cell, QSize(), &m_grid);
    return content + QSize(2 * Padding + (IsDropDown(style) ? ArrowWidth : 0), 2 * RowPadding);
}

// ---- Editing ------------------------------------------------------------------------------------

static void Fill(QComboBox& field, const CGridStyle& style)
{
    for (const std::string& choice : GetChoices(style))
        field.addItem(QString::fromStdString(choice));
    field.setEditable(style.control == CGridControl::ComboEdit);
    if (style.control == CGridControl::ComboEdit && style.maxLength.value_or(0) > 0)
        field.lineEdit()->setMaxLength(*style.maxLength);
}

static QWidget* MakeField(QWidget* parent, const CGridStyle& style)
{
    if (style.control == CGridControl::CheckList)
        return new CGridCheckList(parent, GetChoices(style));
    if (IsDropDown(style)) {
        auto* choices = style.control == CGridControl::ComboEdit ? new QComboBox(parent)
                                                                 : new CGridChoiceList(parent);
        Fill(*choices, style);
        return choices;
    }
    if (style.allowEnter.value_or(false)) {
        auto* text = new CTextEdit(parent);
        text->setFrameShape(QFrame::NoFrame);
        text->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        text->setTabChangesFocus(true);
        return text;
    }
    auto* line = new QLineEdit(parent);
    if (style.maxLength.value_or(0) > 0)
        line->setMaxLength(*style.maxLength);
    line->setAlignment(style.alignment.value_or(Qt::AlignLeft) | Qt::AlignVCenter);
    line->setTextMargins(Padding - 2, 0, Padding - 2, 0);
    return line;
}

// Where a click opens the list at once, beside a text that can also be typed.
bool CGridCellDelegate::IsOnArrow(const QModelIndex& index, const QPoint& point) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    return IsDropDown(style) && point.x() > m_grid.visualRect(index).right() - ArrowWidth - Padding;
}

QWidget* CGridCellDelegate::createEditor(QWidget* parent, const QStyleOptionViewItem&,
                                         const QModelIndex& index) const
{
    const int row = index.row() + 1, col = index.column() + 1;
    if (!m_grid.m_table.OnStartEditing(row, col))
        return nullptr;
    const CGridStyle style = m_grid.ComposeCellStyle(row, col);
    QWidget* editor = MakeField(parent, style);
    if (auto* choices = qobject_cast<QComboBox*>(editor)) {
        QObject::connect(choices, &QComboBox::activated, &m_grid,
                         [grid = &m_grid] { grid->TransferCurrentCell(); });
        if (style.control != CGridControl::ComboEdit)
            QTimer::singleShot(0, choices, [choices] {
                if (!choices->view()->isVisible())
                    choices->showPopup();
            });
    }
    if (style.autoSize.value_or(false)) {
        const auto grow = [grid = &m_grid] { grid->GrowWithText(); };
        if (auto* text = qobject_cast<QPlainTextEdit*>(editor))
            QObject::connect(text, &QPlainTextEdit::textChanged, &m_grid, grow);
        else if (auto* line = qobject_cast<QLineEdit*>(editor))
            QObject::connect(line, &QLineEdit::textChanged, &m_grid, grow);
    }
    editor->setFont(MakeOption({}, style).font);
    editor->setAccessibleName(
        m_grid.model()->headerData(index.column(), Qt::Horizontal, Qt::DisplayRole).toString());
    m_grid.m_editor = editor;
    m_grid.m_edited = index;
    return editor;
}

QString CGridCellDelegate::GetText(const QWidget* editor)
{
    if (auto* list = dynamic_cast<const CGridCheckList*>(editor))
        return QString::fromStdString(list->GetTicks());
    if (auto* choices = qobject_cast<const QComboBox*>(editor))
        return choices->currentIndex() < 0 && !choices->isEditable() ? choices->placeholderText()
                                                                     : choices->currentText();
    if (auto* text = qobject_cast<const QPlainTextEdit*>(editor))
        return text->toPlainText();
    return static_cast<const QLineEdit*>(editor)->text();
}

void CGridCellDelegate::setEditorData(QWidget* editor, const QModelIndex& index) const
{
    const QString text = index.data(Qt::EditRole).toString();
    if (editor->property("filled").toBool())
        return; // what is being typed stays when other cells change
    editor->setProperty("filled", true);
    if (auto* list = dynamic_cast<CGridCheckList*>(editor)) {
        list->SetTicks(text.toStdString());
    } else if (auto* choices = qobject_cast<QComboBox*>(editor)) {
        choices->setPlaceholderText(text); // shown and kept when it is none of the choices
        choices->setCurrentIndex(choices->findText(text));
        if (choices->isEditable()) {
            choices->setEditText(text);
            choices->lineEdit()->selectAll(); // what is typed replaces it
        }
    } else if (auto* lines = qobject_cast<QPlainTextEdit*>(editor)) {
        lines->setPlainText(text);
        lines->selectAll();
    } else {
        static_cast<QLineEdit*>(editor)->setText(text);
    }
}

void CGridCellDelegate::setModelData(QWidget* editor, QAbstractItemModel* model,
                                     const QModelIndex& index) const
{
    const QString text = GetText(editor);
    if (text != index.data(Qt::EditRole).toString())
        model->setData(index, text, Qt::EditRole);
}

void CGridCellDelegate::updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option,
                                             const QModelIndex&) const
{
    editor->setGeometry(option.rect);
}

struct CCaret
{
    bool atStart, atEnd, inFirstLine, inLastLine;
};

static CCaret GetCaret(const QWidget& editor)
{
    const auto* choices = qobject_cast<const QComboBox*>(&editor);
    const auto* line = choices ? choices->lineEdit() : qobject_cast<const QLineEdit*>(&editor);
    if (line) {
        const bool free = !line->hasSelectedText();
        return { free && !line->cursorPosition(),
                 free && line->cursorPosition() == line->text().size(), true, true };
    }
    if (const auto* text = qobject_cast<const QPlainTextEdit*>(&editor)) {
        const QTextCursor caret = text->textCursor();
        const bool free = !caret.hasSelection();
        return { free && caret.atStart(), free && caret.atEnd(), !caret.blockNumber(),
                 caret.blockNumber() == text->blockCount() - 1 };
    }
    return { true, true, false, false }; // up and down choose
}

// Keys that leave the cell go to the table, as soon as the caret cannot use them.
static bool IsForTable(const QWidget& editor, const QKeyEvent& key)
{
    const CCaret caret = GetCaret(editor);
    const bool isPlain = !(key.modifiers() & ~Qt::KeypadModifier);
    const bool opensList = key.modifiers() & Qt::AltModifier;
    switch (key.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab: return true;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown: return !qobject_cast<const QComboBox*>(&editor);
    case Qt::Key_Up: return !opensList && caret.inFirstLine;
    case Qt::Key_Down: return !opensList && caret.inLastLine;
    case Qt::Key_Left: return isPlain && caret.atStart;
    case Qt::Key_Right: return isPlain && caret.atEnd;
    default: return false;
    }
}

bool CGridCellDelegate::HandleKey(QWidget& editor, QKeyEvent& event)
{
    const bool isEnter = event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
    if (isEnter && qobject_cast<QPlainTextEdit*>(&editor))
        return false; // a new line
    auto* list = dynamic_cast<CGridChoiceList*>(&editor);
    if (list && !event.text().isEmpty() && event.text().front().isPrint()) {
        list->showPopup(); // there all that is typed is looked for; else the first letter would choose
        QApplication::sendEvent(list->view(), &event);
        return true;
    }
    if (event.key() == Qt::Key_Escape) {
        m_grid.TransferCurrentCell(false);
    } else if (isEnter || event.key() == Qt::Key_F2) {
        m_grid.TransferCurrentCell();
    } else if (IsForTable(editor, event)) {
        if (m_grid.TransferCurrentCell())
            QApplication::sendEvent(&m_grid, &event);
    } else {
        return false;
    }
    return true;
}

// Lists that drop down are windows of their own, but still belong to their field.
static bool BelongsTo(const QWidget* widget, const QWidget& owner)
{
    while (widget && widget != &owner)
        widget = widget->parentWidget();
    return widget;
}

bool CGridCellDelegate::eventFilter(QObject* object, QEvent* event)
{
    auto* editor = qobject_cast<QWidget*>(object);
    if (!editor || editor != m_grid.m_editor)
        return false;
    switch (event->type()) {
    case QEvent::ShortcutOverride: // else the window's own Esc comes first
        if (static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape)
            event->accept();
        return false;
    case QEvent::KeyPress: return HandleKey(*editor, *static_cast<QKeyEvent*>(event));
    case QEvent::FocusOut: {
        const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
        const QWidget* now = QApplication::focusWidget();
        const bool stays = reason == Qt::PopupFocusReason || reason == Qt::MenuBarFocusReason ||
                           reason == Qt::ActiveWindowFocusReason;
        if (!stays && now && !BelongsTo(now, m_grid))
            m_grid.OnEditorLeft();
        return false;
    }
    default: return false;
    }
}
