#include "grid/GridDropDown.h"

#include <QApplication>
#include <QListView>
#include <QMouseEvent>
#include <QRegularExpression>
#include <QScrollBar>
#include <QStylePainter>
#include <QStyledItemDelegate>
#include <QTimer>

#include <algorithm>

CGridDropDown::CGridDropDown(QWidget* parent, const std::vector<std::string>& choices,
                             bool isEditable)
    : QComboBox(parent)
{
    for (const std::string& choice : choices)
        addItem(QString::fromStdString(choice));
    setEditable(isEditable);
    if (isEditable)
        setCompleter(nullptr); // it would turn a typed "1" into "10"
    view()->installEventFilter(this);
    if (!isEditable)
        QTimer::singleShot(0, this, [this] {
            if (isVisible() && !view()->isVisible())
                showPopup();
        });
}

void CGridDropDown::showPopup()
{
    auto& list = *static_cast<QListView*>(view());
    list.setMinimumWidth(list.sizeHintForColumn(0) + 2 * (list.spacing() + list.frameWidth()) +
                         list.verticalScrollBar()->sizeHint().width());
    QComboBox::showPopup();
}

void CGridDropDown::hidePopup()
{
    const bool wasOpen = view()->isVisible();
    QComboBox::hidePopup();
    if (wasOpen && !isEditable())
        QTimer::singleShot(0, this, [this] { emit activated(currentIndex()); });
}

// As it is typed: "Bb -2" for "B♭ −2".
static QString WithoutSigns(const QString& text)
{
    return text.simplified().replace(u'−', '-').replace(u'♭', 'b').replace(u'♯', '#');
}

// Returns the index of the best match, or -1. Best is an entry that starts with the text, then one that
// starts with it after a number ("41 Violin"), then one in which any word starts with it. Of signed numbers
// ("B♭ −2") the whole one is best.
int CGridDropDown::FindEntry(const QString& text, int from) const
{
    const QString typed = QRegularExpression::escape(WithoutSigns(text));
    for (const char* around : { "^%1", "^\\d+\\s+%1", "\\b%1", "\\s%1$", "\\s%1" }) {
        const QRegularExpression pattern(QString(around).arg(typed),
                                         QRegularExpression::CaseInsensitiveOption);
        for (int i = from; i < from + count(); ++i) {
            if (WithoutSigns(itemText(i % count())).contains(pattern))
                return i % count();
        }
    }
    return -1;
}

void CGridDropDown::Search(const QString& letters)
{
    constexpr int PauseMs = 1000; // a longer pause starts a new search
    if (!m_sinceTyped.isValid() || m_sinceTyped.hasExpired(PauseMs))
        m_typed.clear();
    m_sinceTyped.start();
    m_typed += letters;
    if (m_typed.trimmed().isEmpty())
        return;
    const int nothing =
        std::max(findText(""), 0); // of two directions from there, the first is likelier
    int found = FindEntry(m_typed, nothing);
    if (found < 0 &&
        m_typed.count(letters) == m_typed.size()) // the same letter again: the next entry
        found = FindEntry(letters, view()->currentIndex().row() + 1);
    if (found >= 0)
        view()->setCurrentIndex(model()->index(found, 0));
}

static bool IsLetter(const QKeyEvent& key)
{
    return !key.text().isEmpty() && key.text().front().isPrint();
}

// QComboBox would choose an entry by the first letter, before the name is complete.
void CGridDropDown::keyPressEvent(QKeyEvent* event)
{
    if (isEditable() || !IsLetter(*event)) {
        QComboBox::keyPressEvent(event);
        return;
    }
    showPopup();
    Search(event->text());
}

// A letter that several keys make.
void CGridDropDown::inputMethodEvent(QInputMethodEvent* event)
{
    if (isEditable()) {
        QComboBox::inputMethodEvent(event);
        return;
    }
    showPopup();
    Search(event->commitString());
}

bool CGridDropDown::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::InputMethod && object == view()) {
        Search(static_cast<QInputMethodEvent*>(event)->commitString());
        return true;
    }
    if (event->type() != QEvent::KeyPress || object != view())
        return QComboBox::eventFilter(object, event);
    auto& key = *static_cast<QKeyEvent*>(event);
    if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) {
        if (view()->currentIndex().isValid())
            setCurrentIndex(view()->currentIndex().row());
        hidePopup();
        QApplication::sendEvent(this, &key); // the table stores the cell and goes on
        return true;
    }
    if (IsLetter(key))
        Search(key.text());
    return IsLetter(key);
}

// ---- Ticks --------------------------------------------------------------------------------------

static constexpr int MostTicks = 64; // one bit each

CGridCheckListComboLBox::CGridCheckListComboLBox(QWidget* parent, const QString& caption,
                                                 const std::vector<std::string>& choices,
                                                 bool isReadOnly)
    : CGridDropDown(parent, choices, false), m_caption(caption), m_isReadOnly(isReadOnly)
{
    setItemDelegate(new QStyledItemDelegate(this)); // the default delegate draws no check boxes
    view()->viewport()->installEventFilter(this);
}

QString CGridCheckListComboLBox::GetTicks() const
{
    quint64 ticks = 0;
    for (int i = 0; i < std::min(count(), MostTicks); ++i)
        ticks |= quint64(IsTicked(i)) << i;
    return ticks ? QString::number(ticks) : "";
}

void CGridCheckListComboLBox::SetTicks(const QString& text)
{
    const quint64 ticks = text.toULongLong();
    for (int i = 0; i < std::min(count(), MostTicks); ++i)
        Tick(i, ticks >> i & 1);
}

void CGridCheckListComboLBox::Turn(const QModelIndex& index)
{
    if (!m_isReadOnly && index.isValid() && index.row() < MostTicks)
        Tick(index.row(), !IsTicked(index.row()));
}

bool CGridCheckListComboLBox::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::MouseButtonRelease && object == view()->viewport()) {
        Turn(view()->indexAt(static_cast<QMouseEvent*>(event)->pos()));
        return true; // else the list would close
    }
    if (event->type() == QEvent::KeyPress && object == view() &&
        static_cast<QKeyEvent*>(event)->key() == Qt::Key_Space) {
        Turn(view()->currentIndex());
        return true;
    }
    return CGridDropDown::eventFilter(object, event);
}

void CGridCheckListComboLBox::paintEvent(QPaintEvent*)
{
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    option.currentText = m_caption;
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}
