#include "grid/GridCellDelegate.h"

#include "grid/GridField.h"

#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QPainter>

#include <qdrawutil.h>

// ---- Drawing ------------------------------------------------------------------------------------

static QColor Thinned(QColor colour, float strength)
{
    colour.setAlphaF(strength);
    return colour;
}

static bool IsBelow0(const CGridStyle& style)
{
    return ReadStoredNumber(style.value.value_or("")).value_or(0) < 0;
}

QStyleOptionViewItem CGridCellDelegate::MakeOption(const CGridStyle& style) const
{
    QStyleOptionViewItem option;
    m_grid.initViewItemOption(&option);
    option.widget = &m_grid;
    if (m_grid.m_isPrinting)
        option.palette = QPalette(Qt::white);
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
    // The painter enlarges everything for the paper. Sizes in points would be enlarged twice.
    if (m_grid.m_isPrinting) {
        option.font.setPixelSize(QFontInfo(option.font).pixelSize());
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
    option.text = QString::fromStdString(m_grid.GetShownText(style));
    if (!style.allowEnter.value_or(false))
        option.text.replace('\n', ' ');
    else
        option.text.replace('\n', QChar::LineSeparator);
    if (!option.text.isEmpty())
        option.features |= QStyleOptionViewItem::HasDisplay;
    if (style.rightToLeft.value_or(option.text.isRightToLeft()))
        option.direction = Qt::RightToLeft;
    return option;
}

bool CGridCellDelegate::FramesCurrentCell() const
{
    const CGridParam::Framing framing = m_grid.GetParam().frameCurrentCell;
    return !m_grid.IsList() &&
           m_grid.GetProperties().GetCurrentCellFrame() != CGridProperties::NoBorder &&
           (framing == CGridParam::Always ||
            (framing == CGridParam::WithFocus && m_grid.hasFocus()));
}

// Among the selected cells, the current one has its frame and no tint.
std::optional<QColor> CGridCellDelegate::GetTint(const CGridCell& cell) const
{
    constexpr float Tint = 0.18f;
    if (cell.isOnPaper)
        return {};
    const QColor highlight = m_grid.palette().color(QPalette::Highlight);
    const QModelIndex index = m_grid.IndexOf(cell.row, cell.col);
    if (m_grid.selectionModel()->isSelected(index) &&
        !(index == m_grid.currentIndex() && FramesCurrentCell()))
        return Thinned(highlight, 2 * Tint);
    if (m_grid.GetProperties().tintCurrentRow && cell.row == m_grid.currentIndex().row() + 1)
        return Thinned(highlight, Tint);
    return {};
}

void CGridCellDelegate::DrawBorders(QPainter& painter, const CGridCell& cell) const
{
    const QRect& rect = cell.option.rect;
    const CGridStyle& style = cell.style;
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
        qDrawShadePanel(&painter, rect, cell.option.palette, frame == CGridFrame::Inset);
}

// The line lies inside the cells. On paper it is as wide as a pixel of the screen without zoom.
void CGridCellDelegate::DrawGridLine(QPainter& painter, const QRect& cells, Qt::Edge edge,
                                     const std::optional<QColor>& ownColor) const
{
    constexpr float LineStrength = 0.13f;
    const CGridProperties& properties = m_grid.GetProperties();
    const bool isOnPaper = m_grid.m_isPrinting;
    const QColor text = isOnPaper ? Qt::black : m_grid.palette().color(QPalette::Text);
    const QColor usual =
        properties.ColorAt(CGridProperties::GridLines).value_or(Thinned(text, LineStrength));
    const QColor color =
        isOnPaper && properties.print.blackAndWhite ? text : ownColor.value_or(usual);
    const double width = isOnPaper ? m_grid.m_fontZoom / 100.0 : 1, half = width / 2;
    painter.setPen(QPen(color, width, m_grid.GetParam().gridLineStyle));
    const QRectF middles = isOnPaper ? QRectF(cells).adjusted(half, half, -half, -half)
                                     : QRectF(cells.topLeft(), cells.bottomRight());
    switch (edge) {
    case Qt::TopEdge: painter.drawLine(middles.topLeft(), middles.topRight()); break;
    case Qt::LeftEdge: painter.drawLine(middles.topLeft(), middles.bottomLeft()); break;
    case Qt::RightEdge: painter.drawLine(middles.topRight(), middles.bottomRight()); break;
    case Qt::BottomEdge: painter.drawLine(middles.bottomLeft(), middles.bottomRight()); break;
    }
}

void CGridCellDelegate::DrawGround(QPainter& painter, const CGridCell& cell, bool runsOn) const
{
    const QRect& rect = cell.option.rect;
    if (cell.style.interior || !(cell.isOnPaper || m_grid.GetParam().transparentBackground))
        painter.fillRect(rect, cell.style.interior.value_or(cell.option.palette.base()));
    if (const auto tint = GetTint(cell))
        painter.fillRect(rect, *tint);
    const CGridProperties& properties = m_grid.GetProperties();
    const CGridPrintSettings& print = properties.print;
    if (cell.isOnPaper ? print.horizontalLines : properties.horizontalLines)
        DrawGridLine(painter, rect, Qt::BottomEdge);
    if ((cell.isOnPaper ? print.verticalLines : properties.verticalLines) && !runsOn)
        DrawGridLine(painter, rect, Qt::RightEdge);
}

void CGridCellDelegate::DrawContent(QPainter& painter, const CGridCell& cell) const
{
    painter.save();
    painter.setClipRect(cell.option.rect, Qt::IntersectClip);
    m_grid.m_table.DrawItem(painter, cell);
    DrawBorders(painter, cell);
    painter.restore();
}

void CGridCellDelegate::DrawCurrentCellFrame(QPainter& painter, const QRect& rect) const
{
    using enum CGridProperties::Frame;
    if (!FramesCurrentCell())
        return;
    const CGridProperties::Frame frame = m_grid.GetProperties().GetCurrentCellFrame();
    const int width = frame == InvertThick || frame == ThickBorder ? 2 : 1;
    const bool inverts = frame == InvertThin || frame == InvertThick;
    painter.save();
    if (inverts)
        painter.setCompositionMode(QPainter::CompositionMode_Difference);
    for (const QRect& strip : QRegion(rect) - rect.adjusted(width, width, -width, -width))
        painter.fillRect(strip, inverts ? Qt::white : m_grid.palette().color(QPalette::Highlight));
    painter.restore();
}

QSize CGridCellDelegate::sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const
{
    const CGridCell cell = m_grid.MakeCell(index.row() + 1, index.column() + 1);
    return m_grid.GetControl(cell.style).CalcSize(cell);
}

// ---- Editing ------------------------------------------------------------------------------------

// Keys that leave the cell go to the table, as soon as the caret cannot use them.
static bool IsForTable(QWidget& editor, const QKeyEvent& event)
{
    const CGridField field(&editor);
    const bool isPlain = !(event.modifiers() & ~Qt::KeypadModifier);
    const bool opensList = event.modifiers() & Qt::AltModifier;
    switch (const int key = event.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab: return true;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown: return !qobject_cast<const QComboBox*>(&editor);
    case Qt::Key_Up:
    case Qt::Key_Down: return field && !opensList && !field.CanMoveCaret(key);
    case Qt::Key_Left:
    case Qt::Key_Right: return isPlain && !(field && field.CanMoveCaret(key));
    default: return false;
    }
}

bool CGridCellDelegate::HandleKey(QWidget& editor, QKeyEvent& event)
{
    const int key = event.key();
    if (key < Qt::Key_Shift || key > Qt::Key_ScrollLock) // else it is held for the mouse
        m_grid.scrollTo(m_grid.m_edited);
    if (key == Qt::Key_Return || key == Qt::Key_Enter) {
        if (CGridField(&editor).HasSeveralLines() &&
            m_grid.GetEditedStyle().allowEnter.value_or(false))
            CGridField(&editor).ReplaceSelection("\n");
        else if (!(event.modifiers() & ~Qt::KeypadModifier) && m_grid.TransferCurrentCell())
            m_grid.MoveOnAfterEnter();
    } else if (key == Qt::Key_Escape || key == Qt::Key_F2) {
        m_grid.TransferCurrentCell(key == Qt::Key_F2);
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
    case QEvent::InputMethod: // a letter that several keys make
        m_grid.scrollTo(m_grid.m_edited);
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
