#pragma once
#include "grid/GridCellText.h"
#include "platform/ui/MessageBox.h"
#include "tests/ui/GridSample.h"

#include <QApplication>
#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QScreen>

#include <random>

// Presses keys and the mouse on a table as somebody would who does not look. After each step it tells what
// went wrong: an entry that was lost, rows that no longer hold what they held, a read-only table that
// changed, views that differ from the store or from each other, or a picture that is old.
class CRandomInput
{
public:
    CRandomInput(CGridSampleWindow& window, unsigned seed)
        : m_window(window), m_grid(window.grid), m_random(seed)
    {
        g_messageBoxAnswer = [](const std::string&, int) { return int(IDOK); };
    }
    ~CRandomInput() { g_messageBoxAnswer = nullptr; }

    std::string Step();
    long GetCount() const { return m_count; }
    long GetEntryCount() const { return m_entries; }

private:
    int Below(int count) { return int(m_random() % unsigned(std::max(count, 1))); }
    template <class T, std::size_t N>
    T Any(const T (&things)[N])
    {
        return things[std::size_t(Below(int(N)))];
    }
    Qt::KeyboardModifiers AnyModifiers()
    {
        return Any<Qt::KeyboardModifiers>({ Qt::NoModifier, Qt::NoModifier, Qt::NoModifier,
                                            Qt::ShiftModifier, Qt::ControlModifier,
                                            Qt::ShiftModifier | Qt::ControlModifier });
    }

    QWidget* FindField() const;
    static std::string GetText(const QWidget& field);
    std::size_t HashCells() const;
    void PressKey();
    void UseMouse();
    QPoint ChoosePoint();
    bool IsPictureNew();
    std::string CompareViews() const;

    CGridSampleWindow& m_window;
    CGridWnd& m_grid;
    CGridWnd* m_view = &m_grid; // that is in use
    std::mt19937 m_random;
    long m_count = 0, m_entries = 0;
    bool m_isPressed = false, m_cancelled = false;
    QPoint m_at;
    QWidget* m_pressed = nullptr;
};

// A line in which something is typed. The others are left by choosing.
inline QWidget* CRandomInput::FindField() const
{
    QWidget* field = m_view->GetEditor();
    return qobject_cast<QLineEdit*>(field) || qobject_cast<QPlainTextEdit*>(field) ? field
                                                                                   : nullptr;
}

inline std::string CRandomInput::GetText(const QWidget& field)
{
    const auto* line = qobject_cast<const QLineEdit*>(&field);
    return (line ? line->text() : static_cast<const QPlainTextEdit&>(field).toPlainText())
        .toStdString();
}

// The same for any order of the rows and the columns.
inline std::size_t CRandomInput::HashCells() const
{
    std::size_t all = 0;
    for (int row = 1; row <= m_grid.GetRowCount(); ++row) {
        std::size_t cells = 0;
        for (int col = 1; col <= m_grid.GetColCount(); ++col)
            cells += std::hash<std::string>()(m_grid.GetCellValue(row, col));
        all += cells * cells;
    }
    return all;
}

inline void CRandomInput::PressKey()
{
    static constexpr int Keys[] = { Qt::Key_Up,     Qt::Key_Down,   Qt::Key_Left,
                                    Qt::Key_Right,  Qt::Key_Tab,    Qt::Key_Return,
                                    Qt::Key_F2,     Qt::Key_Escape, Qt::Key_PageDown,
                                    Qt::Key_PageUp, Qt::Key_Home,   Qt::Key_End,
                                    Qt::Key_Space,  Qt::Key_Delete, Qt::Key_Backspace };
    static constexpr char Letters[] = "0123456789-.,abcXYZ";
    int key;
    QString text;
    Qt::KeyboardModifiers modifiers;
    if (Below(2)) {
        text = QChar(Letters[std::size_t(Below(int(std::size(Letters)) - 1))]);
        key = text[0].toUpper().unicode();
    } else if (Below(8) == 0) {
        key = Any<int>({ Qt::Key_C, Qt::Key_V, Qt::Key_X, Qt::Key_A });
        modifiers = Qt::ControlModifier;
    } else {
        key = Any(Keys);
        modifiers = AnyModifiers();
        text = key == Qt::Key_Space ? " " : "";
    }
    QWidget* popup = QApplication::activePopupWidget();
    QWidget* target = popup                 ? popup->focusWidget() ? popup->focusWidget() : popup
                      : m_view->GetEditor() ? m_view->GetEditor()
                                            : m_view;
    m_cancelled = key == Qt::Key_Escape;
    for (const auto type : { QEvent::KeyPress, QEvent::KeyRelease }) {
        QKeyEvent event(type, key, modifiers, text);
        QPointer<QWidget> still = target;
        if (still)
            QApplication::sendEvent(target, &event);
        if (!still)
            return;
    }
}

// Edges are narrow, so every third point is on one.
inline QPoint CRandomInput::ChoosePoint()
{
    const QPoint point(Below(m_pressed->width()), Below(m_pressed->height()));
    const QModelIndex cell = m_view->indexAt(point);
    if (Below(3) || !cell.isValid())
        return point;
    const QPoint corner = m_view->visualRect(cell).bottomRight() + QPoint(Below(6), Below(6));
    return m_pressed == m_view->verticalHeader()->viewport() ? QPoint(point.x(), corner.y())
                                                             : QPoint(corner.x(), point.y());
}

inline void CRandomInput::UseMouse()
{
    if (QWidget* popup = QApplication::activePopupWidget()) {
        popup->close();
        return;
    }
    const auto send = [this](QEvent::Type type, Qt::KeyboardModifiers modifiers) {
        const bool isMove = type == QEvent::MouseMove;
        const bool isUp = type == QEvent::MouseButtonRelease;
        QMouseEvent event(type, m_at, m_pressed->mapToGlobal(m_at),
                          isMove ? Qt::NoButton : Qt::LeftButton,
                          isUp ? Qt::NoButton : Qt::LeftButton, modifiers);
        QApplication::sendEvent(m_pressed, &event);
    };
    if (!m_isPressed) {
        if (!m_pressed || Below(3)) { // else once more at the same place, as one does to move a row
            m_pressed = Any<QWidget*>({ m_view->viewport(), m_view->viewport(),
                                        m_view->horizontalHeader()->viewport(),
                                        m_view->verticalHeader()->viewport() });
            m_at = ChoosePoint();
        }
        if (!m_pressed->isVisible())
            return;
        QWidget* field = m_pressed->childAt(m_at);
        if (field) // it keeps the click to itself
            return;
        m_isPressed = true;
        const bool isDouble = Below(12) == 0;
        send(isDouble ? QEvent::MouseButtonDblClick : QEvent::MouseButtonPress, AnyModifiers());
    } else if (Below(3) == 0) {
        constexpr int Outside = 40;
        m_at = { Below(m_pressed->width() + 2 * Outside) - Outside,
                 Below(m_pressed->height() + 2 * Outside) - Outside };
        send(QEvent::MouseMove, Qt::NoModifier);
    } else {
        m_isPressed = false;
        send(QEvent::MouseButtonRelease, Qt::NoModifier);
    }
}

// What is on the screen is what would be drawn now.
inline bool CRandomInput::IsPictureNew()
{
    QApplication::processEvents();
    if (m_isPressed || QApplication::activePopupWidget() || m_view->GetEditor())
        return true; // it moves by itself
    const QRect tables = m_grid.parentWidget()->geometry();
    const QImage shown = m_grid.screen()->grabWindow(m_window.winId()).toImage().copy(tables);
    const QImage fresh = m_window.grab(tables).toImage().convertToFormat(shown.format());
    return shown.size() != fresh.size() || shown == fresh;
}

// Both views have the sizes and the selection of the table, and show what is stored.
inline std::string CRandomInput::CompareViews() const
{
    const CGridWnd& second = m_window.second;
    if (m_grid.model()->rowCount() != m_grid.GetRowCount() ||
        second.CopySelectedRanges() != m_grid.CopySelectedRanges())
        return "the views have other rows or another selection";
    for (int row = std::max(m_view->GetTopRow(), CGridSample::Headings + 1);
         row <= std::min(m_view->GetLastVisibleRow(), m_grid.GetRowCount()); ++row) {
        for (int col = 1; col <= m_grid.GetColCount(); ++col) {
            if (second.GetRowHeight(row) != m_grid.GetRowHeight(row) ||
                second.GetColWidth(col) != m_grid.GetColWidth(col))
                return "the views have other sizes";
            CGridStyle stored = m_grid.ComposeCellStyle(row, col);
            if (const auto value = m_grid.GetData().FetchStyle(row, col).value)
                stored.value = value;
            const CGridControl& type =
                m_grid.GetRegisteredControl(stored.control.value_or(CGridControlId::Edit));
            if (m_view->model()->index(row - 1, col - 1).data().toString().toStdString() !=
                type.GetControlText(stored))
                return "a cell shows something else than is stored";
        }
    }
    return {};
}

inline std::string CRandomInput::Step()
{
    constexpr int BetweenPictures = 50, BetweenCommands = 25, MostHashedRows = 1000;
    ++m_count;
    const QWidget* field = FindField();
    const bool wasOpen = m_view->GetEditor(), wasReadOnly = m_grid.IsReadOnly();
    if (!m_isPressed && !wasOpen && Below(BetweenCommands) == 0) {
        const QList<QAction*> commands = m_window.actions();
        commands[wasReadOnly && Below(2) ? commands.size() - 1 : Below(int(commands.size()))]
            ->trigger();
        m_view = m_window.second.isVisible() && Below(2) ? &m_window.second : &m_grid;
        m_view->setFocus();
        m_pressed = nullptr;
        return CompareViews();
    }
    const QPersistentModelIndex edited = m_view->currentIndex();
    const std::string typed = field ? GetText(*field) : "";
    const bool usesMouse = m_isPressed || Below(2) == 0;
    const bool isHashed =
        m_grid.GetRowCount() < MostHashedRows && (wasReadOnly || (usesMouse && !wasOpen));
    const std::size_t before = isHashed ? HashCells() : 0;
    const auto countSorts = [this] {
        return m_window.grid.reached["sort rows"] + m_window.grid.reached["sort columns"];
    };
    const long sortsBefore = countSorts();
    m_cancelled = false;
    usesMouse ? UseMouse() : PressKey();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QApplication::processEvents();
    if (field && !FindField() && !m_cancelled && edited.isValid() && countSorts() == sortsBefore) {
        const CGridStyle style = m_grid.ComposeCellStyle(edited.row() + 1, edited.column() + 1);
        ++m_entries;
        if (style.value.value_or("") != GetKeptText(style, typed) && GetEditedText(style) != typed)
            return "the entry \"" + typed + "\" was lost, the cell has \"" +
                   style.value.value_or("") + '"';
    }
    if (isHashed && (wasReadOnly || m_pressed != m_view->viewport()) && HashCells() != before)
        return wasReadOnly ? "the read-only table changed" : "the cells of a row came apart";
    if (m_count % BetweenPictures)
        return {};
    return IsPictureNew() ? CompareViews() : "the picture is old";
}
