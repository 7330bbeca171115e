#include "grid/GridComboBox.h"

#include "grid/GridCellText.h"
#include "grid/GridDropDown.h"

#include <QPainter>

static constexpr int ArrowWidth = 16;

// The arrow shows only where it can be used next.
void CGridComboBox::Draw(QPainter& painter, const CGridCell& cell) const
{
    constexpr int Size = 9;
    QRect text = cell.GetTextRect();
    if (cell.isCurrent && CanOpen(cell.isReadOnly) && cell.style.enabled.value_or(true)) {
        text.setRight(cell.option.rect.right() - ArrowWidth);
        QStyleOption arrow;
        arrow.palette = cell.option.palette;
        arrow.state = QStyle::State_Enabled;
        arrow.rect =
            QRect(text.right() + (ArrowWidth - Size) / 2, text.center().y() - Size / 2, Size, Size);
        const QWidget* view = cell.option.widget;
        view->style()->drawPrimitive(QStyle::PE_IndicatorArrowDown, &arrow, &painter, view);
    }
    DrawText(painter, cell, text);
}

QSize CGridComboBox::CalcSize(const CGridCell& cell) const
{
    return CGridControl::CalcSize(cell) + QSize(ArrowWidth, 0);
}

std::vector<QRect> CGridComboBox::GetButtons(const CGridCell& cell) const
{
    QRect arrow = cell.option.rect;
    arrow.setLeft(arrow.right() - ArrowWidth - CGridCell::Padding);
    return { arrow };
}

static QWidget* FinishByChoice(CGridDropDown* list, const std::function<void()>& finish)
{
    QObject::connect(list, &QComboBox::activated, list, finish);
    return list;
}

QWidget* CGridComboBox::CreateEditor(QWidget* parent, const CGridCell& cell,
                                     std::function<void()> finish)
{
    return FinishByChoice(new CGridDropDown(parent, GetChoices(cell.style), m_takesAnyText),
                          finish);
}

QString CGridComboBox::GetCurrentText(QWidget& editor) const
{
    const auto& list = static_cast<QComboBox&>(editor);
    return list.currentIndex() < 0 && !m_takesAnyText ? list.placeholderText() : list.currentText();
}

void CGridComboBox::SetCurrentText(QWidget& editor, const QString& text) const
{
    auto& list = static_cast<QComboBox&>(editor);
    if (!m_takesAnyText)
        list.setPlaceholderText(text); // shown and kept when it is none of the choices
    list.setCurrentIndex(list.findText(text));
    CGridControl::SetCurrentText(editor, text);
}

void CGridComboBox::OnOpenedByClick(QWidget& editor, const QPoint&, bool onButton) const
{
    if (onButton && m_takesAnyText) // the other lists open by themselves
        static_cast<QComboBox&>(editor).showPopup();
}

std::optional<std::string> CGridComboBox::ConvertControlText(const CGridStyle& style,
                                                             const std::string& text) const
{
    const auto choice = m_takesAnyText || text.empty() ? text : FindChoiceListItem(style, text);
    return choice ? CGridControl::ConvertControlText(style, *choice) : std::nullopt;
}

// ---- Check lists --------------------------------------------------------------------------------

std::string CGridCheckListComboBox::GetControlText(const CGridStyle& style) const
{
    const std::vector<std::string> choices = GetChoices(style);
    return choices.empty() ? "" : choices.front();
}

QWidget* CGridCheckListComboBox::CreateEditor(QWidget* parent, const CGridCell& cell,
                                              std::function<void()> finish)
{
    std::vector<std::string> choices = GetChoices(cell.style);
    if (!choices.empty())
        choices.erase(choices.begin()); // the caption
    return FinishByChoice(
        new CGridCheckListComboLBox(parent, cell.option.text, choices, cell.isReadOnly), finish);
}

QString CGridCheckListComboBox::GetCurrentText(QWidget& editor) const
{
    return static_cast<CGridCheckListComboLBox&>(editor).GetTicks();
}

void CGridCheckListComboBox::SetCurrentText(QWidget& editor, const QString& text) const
{
    static_cast<CGridCheckListComboLBox&>(editor).SetTicks(text);
}
