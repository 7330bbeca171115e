#include "platform/ui/grid/GridCellDelegate.h"

#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QTimer>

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

void CGridCellDelegate::initStyleOption(QStyleOptionViewItem* option,
                                        const QModelIndex& index) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    option->index = index;
    option->widget = &m_grid;
    option->displayAlignment = style.alignment.value_or(Qt::AlignLeft) | Qt::AlignVCenter;
    option->textElideMode = Qt::ElideRight;
    if (style.font) {
        option->font = style.font->resolve(option->font);
        option->fontMetrics = QFontMetrics(option->font);
    }
    if (style.textColor)
        option->palette.setColor(QPalette::Text, *style.textColor);
    if (style.interior)
        option->backgroundBrush = *style.interior;
    if (style.wrapText.value_or(false))
        option->features |= QStyleOptionViewItem::WrapText;
    if (!style.enabled.value_or(true))
        option->state &= ~QStyle::State_Enabled;
    if (style.control == CGridControl::CheckBox) {
        option->features |= QStyleOptionViewItem::HasCheckIndicator;
        option->checkState = style.value == "1" ? Qt::Checked : Qt::Unchecked;
    } else {
        option->features |= QStyleOptionViewItem::HasDisplay;
        option->text = displayText(QString::fromStdString(style.value.value_or("")), QLocale());
    }
}

QColor CGridCellDelegate::GetBackground(const QStyleOptionViewItem& option,
                                        const QModelIndex& index) const
{
    constexpr double Tint = 0.18;
    const QColor highlight = option.palette.color(QPalette::Highlight);
    QColor ground = option.backgroundBrush.style() == Qt::NoBrush
                        ? option.palette.color(QPalette::Base)
                        : option.backgroundBrush.color();
    if (option.state & QStyle::State_Selected)
        ground = Mixed(highlight, ground, 2 * Tint);
    else if (m_grid.m_marksRow && index.row() == m_grid.currentIndex().row())
        ground = Mixed(highlight, ground, Tint);
    return ground;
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

void CGridCellDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                              const QModelIndex& index) const
{
    constexpr double LineStrength = 0.13;
    QStyleOptionViewItem cell = option;
    initStyleOption(&cell, index);
    const QColor ground = GetBackground(cell, index);
    painter->fillRect(option.rect, ground);
    painter->setPen(Mixed(cell.palette.color(QPalette::Text), ground, LineStrength));
    painter->drawLine(option.rect.bottomLeft(), option.rect.bottomRight());

    const bool isCurrent = index == m_grid.currentIndex();
    if (isCurrent && m_grid.hasFocus()) {
        painter->setPen(cell.palette.color(QPalette::Highlight));
        painter->drawRect(option.rect.adjusted(0, 0, -1, -1));
    }
    cell.backgroundBrush = Qt::NoBrush;
    cell.state &= ~(QStyle::State_Selected | QStyle::State_HasFocus | QStyle::State_MouseOver);
    cell.rect.adjust(Padding, 0, -Padding, -1);
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    if (style.control == CGridControl::ComboBox &&
        (isCurrent || (m_grid.m_marksRow && index.row() == m_grid.currentIndex().row())) &&
        !style.readOnly.value_or(false) && style.enabled.value_or(true)) {
        cell.rect.adjust(0, 0, -ArrowWidth + Padding, 0);
        DrawArrow(*painter, cell);
    }
    m_grid.style()->drawControl(QStyle::CE_ItemViewItem, &cell, painter, &m_grid);
}

QSize CGridCellDelegate::sizeHint(const QStyleOptionViewItem& option,
                                  const QModelIndex& index) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    const int arrow = style.control == CGridControl::ComboBox ? ArrowWidth : 0;
    return QStyledItemDelegate::sizeHint(option, index) +
           QSize(2 * Padding + arrow, 2 * RowPadding);
}

// ---- Editing ------------------------------------------------------------------------------------

bool CGridCellDelegate::editorEvent(QEvent* event, QAbstractItemModel* model,
                                    const QStyleOptionViewItem& option, const QModelIndex& index)
{
    QStyleOptionViewItem cell = option;
    cell.rect.adjust(Padding, 0, -Padding, -1); // where the check box is drawn
    return QStyledItemDelegate::editorEvent(event, model, cell, index);
}

QWidget* CGridCellDelegate::createEditor(QWidget* parent, const QStyleOptionViewItem& option,
                                         const QModelIndex& index) const
{
    const int row = index.row() + 1, col = index.column() + 1;
    if (!m_grid.OnStartEditing(row, col))
        return nullptr;
    const CGridStyle style = m_grid.ComposeCellStyle(row, col);
    QWidget* editor;
    if (style.control == CGridControl::ComboBox) {
        auto* choices = new QComboBox(parent);
        if (style.choiceList && *style.choiceList) {
            for (const std::string& choice : (*style.choiceList)())
                choices->addItem(QString::fromStdString(choice));
        }
        QObject::connect(choices, &QComboBox::activated, &m_grid,
                         [grid = &m_grid] { grid->TransferCurrentCell(); });
        QTimer::singleShot(0, choices, [choices] { choices->showPopup(); });
        editor = choices;
    } else {
        auto* line = new QLineEdit(parent);
        if (style.maxLength.value_or(0) > 0)
            line->setMaxLength(*style.maxLength);
        line->setAlignment(style.alignment.value_or(Qt::AlignLeft) | Qt::AlignVCenter);
        line->setTextMargins(Padding - 2, 0, Padding - 2, 0);
        editor = line;
    }
    editor->setAccessibleName(
        m_grid.model()->headerData(index.column(), Qt::Horizontal, Qt::DisplayRole).toString());
    m_grid.m_editor = editor;
    m_grid.m_edited = index;
    return editor;
}

QString CGridCellDelegate::GetText(const QWidget* editor)
{
    if (auto* choices = qobject_cast<const QComboBox*>(editor))
        return choices->currentText();
    return static_cast<const QLineEdit*>(editor)->text();
}

void CGridCellDelegate::setEditorData(QWidget* editor, const QModelIndex& index) const
{
    const QString text = index.data(Qt::EditRole).toString();
    if (editor->property("filled").toBool())
        return; // what is being typed stays when other cells change
    editor->setProperty("filled", true);
    if (auto* choices = qobject_cast<QComboBox*>(editor))
        choices->setCurrentIndex(choices->findText(text));
    else
        static_cast<QLineEdit*>(editor)->setText(text);
}

void CGridCellDelegate::setModelData(QWidget* editor, QAbstractItemModel* model,
                                     const QModelIndex& index) const
{
    const QString text = GetText(editor);
    if (text != index.data(Qt::EditRole).toString())
        model->setData(index, text, Qt::EditRole);
}

void CGridCellDelegate::updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option,
                                             const QModelIndex& index) const
{
    editor->setGeometry(option.rect);
}

// Keys that leave the cell go to the table, as soon as the caret cannot use them.
static bool IsForTable(const QWidget& editor, const QKeyEvent& key)
{
    const auto* line = qobject_cast<const QLineEdit*>(&editor);
    switch (key.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab: return true;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
    case Qt::Key_Up:
    case Qt::Key_Down: return line;
    case Qt::Key_Left:
        return key.modifiers() == Qt::NoModifier &&
               (!line || (!line->cursorPosition() && !line->hasSelectedText()));
    case Qt::Key_Right:
        return key.modifiers() == Qt::NoModifier &&
               (!line ||
                (line->cursorPosition() == line->text().size() && !line->hasSelectedText()));
    default: return false;
    }
}

bool CGridCellDelegate::HandleKey(QWidget& editor, QKeyEvent& event)
{
    if (event.key() == Qt::Key_Escape) {
        m_grid.TransferCurrentCell(false);
    } else if (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter ||
               event.key() == Qt::Key_F2) {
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
