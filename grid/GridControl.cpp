#include "grid/GridControl.h"

#include "grid/GridCellText.h"
#include "grid/GridField.h"

#include <QPainter>
#include <QWidget>

#include <qdrawutil.h>

static QStyle& GetLook(const CGridCell& cell) { return *cell.option.widget->style(); }

// ---- All types ----------------------------------------------------------------------------------

std::string CGridControl::GetControlText(const CGridStyle& style) const
{
    return ::GetControlText(style);
}

void CGridControl::DrawText(QPainter& painter, const CGridCell& cell, const QRect& rect)
{
    QStyleOptionViewItem option = cell.option;
    option.rect = rect;
    if (cell.style.ellipsis == CGridEllipsis::Pounds && !cell.style.wrapText.value_or(false) &&
        option.fontMetrics.horizontalAdvance(option.text) > rect.width()) {
        const int pound = std::max(option.fontMetrics.horizontalAdvance('#'), 1);
        option.text = QString(std::max(rect.width() / pound, 1), '#');
    }
    GetLook(cell).drawControl(QStyle::CE_ItemViewItem, &option, &painter, option.widget);
}

void CGridControl::Draw(QPainter& painter, const CGridCell& cell) const
{
    if (cell.style.picture)
        cell.style.picture->paint(&painter, cell.option.rect, cell.option.displayAlignment);
    else
        DrawText(painter, cell, cell.GetTextRect());
}

QSize CGridControl::CalcSize(const CGridCell& cell) const
{
    if (cell.style.picture) // one that can be drawn in any size needs no room of its own
        return cell.style.picture->availableSizes().value(0, QSize(0, 0));
    QStyleOptionViewItem option = cell.option;
    option.rect = cell.GetTextRect(); // the height of a wrapped text follows from this width
    option.features |= QStyleOptionViewItem::HasDisplay;
    return (GetLook(cell).sizeFromContents(QStyle::CT_ItemViewItem, &option, QSize(),
                                           option.widget) +
            QSize(2 * CGridCell::Padding, 2 * CGridCell::Padding))
        .grownBy(cell.style.GetBorderWidths());
}

QString CGridControl::GetCurrentText(QWidget& editor) const
{
    const CGridField field(&editor);
    return field ? field.GetText() : QString();
}

void CGridControl::SetCurrentText(QWidget& editor, const QString& text) const
{
    if (const CGridField field{ &editor })
        field.SetText(text);
}

void CGridControl::OnOpenedByClick(QWidget& editor, const QPoint& point, bool) const
{
    if (const CGridField field{ &editor })
        field.PutCaretAt(point);
}

std::optional<std::string> CGridControl::ConvertControlText(const CGridStyle& style,
                                                            const std::string& text) const
{
    return GetKeptText(style, text);
}

// ---- Texts and headings -------------------------------------------------------------------------

bool CGridStatic::CanFloatCell(const CGridStyle& style, bool asSource) const
{
    if (style.picture)
        return false;
    const bool isEmpty = style.value.value_or("").empty();
    return asSource ? !isEmpty && !style.wrapText.value_or(false) : isEmpty;
}

void CGridHeader::Draw(QPainter& painter, const CGridCell& cell) const
{
    constexpr int MarkAlpha = 28;
    const QStyleOptionViewItem& option = cell.option;
    if (cell.style.interior) {
        painter.fillRect(option.rect, *cell.style.interior);
    } else if (!cell.isOnPaper) {
        QStyleOptionHeader heading;
        heading.initFrom(option.widget);
        heading.state &= ~(QStyle::State_MouseOver | QStyle::State_HasFocus);
        heading.rect = option.rect;
        heading.position = QStyleOptionHeader::Middle;
        GetLook(cell).drawControl(QStyle::CE_HeaderSection, &heading, &painter, option.widget);
    }
    if (cell.isMarked) {
        QColor shade = option.palette.color(QPalette::ButtonText);
        shade.setAlpha(MarkAlpha);
        painter.fillRect(option.rect, shade);
    }
    if (!cell.isFlat)
        qDrawShadePanel(&painter, option.rect, option.palette, cell.isMarked);
    CGridControl::Draw(painter, cell);
}

// ---- Check boxes --------------------------------------------------------------------------------

static QSize GetBoxSize(const CGridCell& cell)
{
    return { GetLook(cell).pixelMetric(QStyle::PM_IndicatorWidth),
             GetLook(cell).pixelMetric(QStyle::PM_IndicatorHeight) };
}

// The box and its label are aligned together.
static QRect GetBoxRect(const CGridCell& cell)
{
    constexpr int Inset = 3, AroundLabel = 10;
    const QRect room = cell.GetTextRect().adjusted(Inset, 0, -Inset, 0);
    const QSize box = GetBoxSize(cell);
    const QString& label = cell.option.text;
    const int labelWidth =
        label.isEmpty() ? 0 : cell.option.fontMetrics.horizontalAdvance(label) + AroundLabel;
    const QSize both(std::min(box.width() + labelWidth, room.width()), box.height());
    return {
        QStyle::alignedRect(Qt::LeftToRight, cell.option.displayAlignment, both, room).topLeft(),
        box
    };
}

Qt::CheckState CGridCheckBox::GetState(const CGridStyle& style)
{
    return style.value == "1"   ? Qt::Checked
           : style.value == "2" ? Qt::PartiallyChecked
                                : Qt::Unchecked;
}

std::string CGridCheckBox::GetControlText(const CGridStyle& style) const
{
    return style.label.value_or("");
}

void CGridCheckBox::Draw(QPainter& painter, const CGridCell& cell) const
{
    static constexpr QStyle::StateFlag States[] = { QStyle::State_Off, QStyle::State_NoChange,
                                                    QStyle::State_On };
    constexpr int BeforeLabel = 4;
    QStyleOptionViewItem box = cell.option;
    box.rect = GetBoxRect(cell);
    box.state |= States[GetState(cell.style)];
    GetLook(cell).drawPrimitive(QStyle::PE_IndicatorItemViewItemCheck, &box, &painter, box.widget);
    CGridCell label = cell;
    label.option.displayAlignment &= Qt::AlignVertical_Mask;
    QRect rest = cell.GetTextRect();
    rest.setLeft(box.rect.right() + BeforeLabel);
    DrawText(painter, label, rest);
}

QSize CGridCheckBox::CalcSize(const CGridCell& cell) const
{
    return CGridControl::CalcSize(cell) +
           QSize(GetBoxSize(cell).width() + 2 * CGridCell::Padding, 0);
}

std::vector<QRect> CGridCheckBox::GetButtons(const CGridCell& cell) const
{
    constexpr int Around = 4; // a box is small
    return { cell.style.label ? cell.option.rect
                              : GetBoxRect(cell).adjusted(-Around, -Around, Around, Around) };
}

std::optional<std::string> CGridCheckBox::OnClickedButton(const CGridStyle& style, int)
{
    switch (GetState(style)) {
    case Qt::Unchecked: return "1";
    case Qt::Checked: return style.triState.value_or(false) ? "2" : "0";
    default: return "0";
    }
}

// ---- Buttons ------------------------------------------------------------------------------------

void CGridPushbutton::Draw(QPainter& painter, const CGridCell& cell) const
{
    QStyleOptionButton button;
    button.initFrom(cell.option.widget);
    button.palette = cell.option.palette;
    button.state = QStyle::State_Raised | (cell.option.state & QStyle::State_Enabled);
    button.rect = cell.option.rect.adjusted(2, 1, -2, -2);
    button.text = cell.option.text;
    painter.setFont(cell.option.font);
    GetLook(cell).drawControl(QStyle::CE_PushButton, &button, &painter, cell.option.widget);
}
