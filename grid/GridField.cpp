#include "grid/GridField.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>

CGridField::CGridField(QWidget* editor)
    : m_line(qobject_cast<QLineEdit*>(editor)), m_lines(qobject_cast<QPlainTextEdit*>(editor))
{
    if (const auto* list = qobject_cast<QComboBox*>(editor))
        m_line = list->lineEdit();
}

QString CGridField::GetText() const { return m_line ? m_line->text() : m_lines->toPlainText(); }

void CGridField::SetText(const QString& text) const
{
    m_line ? m_line->setText(text) : m_lines->setPlainText(text);
    m_line ? m_line->selectAll() : m_lines->selectAll();
}

void CGridField::OnChange(QObject* receiver, const std::function<void()>& work) const
{
    if (m_line)
        QObject::connect(m_line, &QLineEdit::textChanged, receiver, work);
    else
        QObject::connect(m_lines, &QPlainTextEdit::textChanged, receiver, work);
}

CGridField::CSelection CGridField::GetSelection() const
{
    if (m_line)
        return { m_line->hasSelectedText() ? m_line->selectionStart() : m_line->cursorPosition(),
                 m_line->selectionLength() };
    const QTextCursor caret = m_lines->textCursor();
    return { caret.selectionStart(), caret.selectionEnd() - caret.selectionStart() };
}

void CGridField::Select(CSelection selection) const
{
    if (m_line) {
        m_line->setCursorPosition(selection.start);
        m_line->setSelection(selection.start, selection.length);
        return;
    }
    QTextCursor caret = m_lines->textCursor();
    caret.setPosition(selection.start);
    caret.setPosition(selection.start + selection.length, QTextCursor::KeepAnchor);
    m_lines->setTextCursor(caret);
}

void CGridField::ReplaceSelection(const QString& text) const
{
    if (m_line ? m_line->isReadOnly() : m_lines->isReadOnly())
        return;
    m_line ? m_line->insert(text) : m_lines->insertPlainText(text);
}

void CGridField::PutCaretAt(const QPoint& point) const
{
    Select(
        { m_line ? m_line->cursorPositionAt(point) : m_lines->cursorForPosition(point).position(),
          0 });
}

bool CGridField::CanMoveCaret(int key) const
{
    if (key == Qt::Key_Up || key == Qt::Key_Down)
        return m_lines && m_lines->textCursor().movePosition(key == Qt::Key_Up ? QTextCursor::Up
                                                                               : QTextCursor::Down);
    const QString text = GetText();
    const auto [start, length] = GetSelection();
    const bool isBackwards = (key == Qt::Key_Left) != text.isRightToLeft();
    return length || (isBackwards ? start > 0 : start < text.size());
}

int CGridField::GetTextHeight() const
{
    if (m_line)
        return m_line->fontMetrics().lineSpacing();
    const int lines = int(m_lines->document()->size().height()); // wrapped lines count too
    return lines * m_lines->fontMetrics().lineSpacing();
}
