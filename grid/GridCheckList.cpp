#include "grid/GridCheckList.h"

#include <QAbstractItemView>
#include <QMouseEvent>
#include <QStandardItemModel>
#include <QStylePainter>
#include <QTimer>

void CGridChoiceList::hidePopup()
{
    const bool wasOpen = view()->isVisible();
    QComboBox::hidePopup();
    if (wasOpen)
        QTimer::singleShot(0, this, [this] { emit activated(currentIndex()); });
}

static constexpr int MostTicks = 64; // one bit each

CGridCheckList::CGridCheckList(QWidget* parent, const std::vector<std::string>& texts)
    : CGridChoiceList(parent)
{
    auto* items = new QStandardItemModel(this);
    for (std::size_t i = 0; i < texts.size(); ++i) {
        const QString text = QString::fromStdString(texts[i]);
        if (i == 0) {
            m_caption = text;
            continue;
        }
        auto* item = new QStandardItem(text);
        if (items->rowCount() < MostTicks)
            item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable);
        else
            item->setFlags(Qt::NoItemFlags);
        item->setCheckState(Qt::Unchecked);
        items->appendRow(item);
    }
    setModel(items);
    view()->installEventFilter(this);
    view()->viewport()->installEventFilter(this);
}

std::string CGridCheckList::GetTicks() const
{
    quint64 ticks = 0;
    for (int i = 0; i < std::min(count(), MostTicks); ++i)
        ticks |= quint64(itemData(i, Qt::CheckStateRole).toInt() == Qt::Checked) << i;
    return ticks ? std::to_string(ticks) : "";
}

void CGridCheckList::SetTicks(const std::string& text)
{
    const quint64 ticks = QString::fromStdString(text).toULongLong();
    for (int i = 0; i < std::min(count(), MostTicks); ++i)
        setItemData(i, ticks >> i & 1 ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
}

void CGridCheckList::Turn(const QModelIndex& index)
{
    if (index.flags() & Qt::ItemIsUserCheckable)
        setItemData(index.row(),
                    itemData(index.row(), Qt::CheckStateRole).toInt() == Qt::Checked ? Qt::Unchecked
                                                                                     : Qt::Checked,
                    Qt::CheckStateRole);
}

bool CGridCheckList::eventFilter(QObject* object, QEvent* event)
{
    if (object == view()->viewport() && event->type() == QEvent::MouseButtonRelease) {
        Turn(view()->indexAt(static_cast<QMouseEvent*>(event)->pos()));
        return true; // else the list would close
    }
    if (object == view() && event->type() == QEvent::KeyPress &&
        static_cast<QKeyEvent*>(event)->key() == Qt::Key_Space) {
        Turn(view()->currentIndex());
        return true;
    }
    return QComboBox::eventFilter(object, event);
}

void CGridCheckList::paintEvent(QPaintEvent*)
{
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    option.currentText = m_caption;
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}
