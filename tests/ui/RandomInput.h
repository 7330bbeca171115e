#pragma once
#include "grid/GridCellText.h"
#include "grid/GridWnd.h"
#include "platform/ui/MessageBox.h"

#include <QApplication>
#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QScreen>

#include <random>

// Presses keys and the mouse on a table as somebody would who does not look. After each step it tells what
// went wrong: an entry that was lost, rows that no longer hold what they held, or a picture that is old.
class CRandomInput
{
public:
    CRandomInput(CGridWnd& grid, unsigned seed) : m_grid(grid), m_random(seed)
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
    bool IsPictureNew();

    CGridWnd& m_grid;
    std::mt19937 m_random;
    long m_count = 0, m_entries = 0;
    bool m_isPressed = false, m_cancelled = false;
    QPoint m_at;
    QWidget* m_pressed = nullptr;
};

// A line in which something is typed. The others are left by choosing.
inline QWidget* CRandomInput::FindField() const
{
    for (QWidget* field : m_grid.viewport()->findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        if (field->isVisibleTo(m_grid.viewport()) &&
            (qobject_cast<QLineEdit*>(field) || qobject_cast<QPlainTextEdit*>(field)))
            return field;
    }
    return nullptr;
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
    QWidget* target = popup                  ? popup->focusWidget() ? popup->focusWidget() : popup
                      : m_grid.focusWidget() ? m_grid.focusWidget()
                                             : &m_grid;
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
        m_pressed = Any<QWidget*>({ m_grid.viewport(), m_grid.viewport(), m_grid.viewport(),
                                    m_grid.horizontalHeader()->viewport(),
                                    m_grid.verticalHeader()->viewport() });
        m_at = { Below(m_pressed->width()), Below(m_pressed->height()) };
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
    if (m_isPressed || QApplication::activePopupWidget() ||
        m_grid.viewport()->findChild<QWidget*>())
        return true; // it moves by itself
    const QImage shown = m_grid.screen()->grabWindow(m_grid.winId()).toImage();
    const QImage fresh = m_grid.grab().toImage().convertToFormat(shown.format());
    return shown.size() != fresh.size() || shown == fresh;
}

inline std::string CRandomInput::Step()
{
    constexpr int BetweenPictures = 50, BetweenHashes = 20;
    ++m_count;
    const QWidget* field = FindField();
    const QPersistentModelIndex edited = m_grid.currentIndex();
    const std::string typed = field ? GetText(*field) : "";
    const bool usesMouse = m_isPressed || Below(3) == 0;
    const bool isReordered = usesMouse && !m_grid.viewport()->findChild<QWidget*>() &&
                             m_grid.GetRowCount() < 1000 && m_count % BetweenHashes == 0;
    const std::size_t before = isReordered ? HashCells() : 0;
    m_cancelled = false;
    usesMouse ? UseMouse() : PressKey();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QApplication::processEvents();
    // In a column without width it is still open.
    if (field && !FindField() && !m_cancelled && edited.isValid() &&
        m_grid.columnWidth(edited.column())) {
        const CGridStyle style = m_grid.ComposeCellStyle(edited.row() + 1, edited.column() + 1);
        ++m_entries;
        if (style.value.value_or("") != GetKeptText(style, typed) && GetEditedText(style) != typed)
            return "the entry \"" + typed + "\" was lost, the cell has \"" +
                   style.value.value_or("") + '"';
    }
    if (isReordered && m_pressed != m_grid.viewport() && HashCells() != before)
        return "the cells of a row came apart";
    if (m_count % BetweenPictures == 0 && !IsPictureNew())
        return "the picture is old";
    return {};
}
