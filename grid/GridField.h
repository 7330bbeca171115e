#pragma once
#include <QString>

#include <functional>

class QLineEdit;
class QObject;
class QPlainTextEdit;
class QPoint;
class QWidget;

// The text in the editor of an open cell, whether that is a line, a field of several lines or the line of
// a drop-down list. For any other editor, and for null, the object converts to false.
class CGridField
{
public:
    explicit CGridField(QWidget* editor);
    explicit operator bool() const { return m_line || m_lines; }

    QString GetText() const;
    void SetText(const QString& text) const; // selects all of it
    void OnChange(QObject* receiver, const std::function<void()>& work) const;

    struct CSelection
    {
        int start, length;
    };
    CSelection GetSelection() const;
    void Select(CSelection selection) const;
    void ReplaceSelection(const QString& text) const;
    void PutCaretAt(const QPoint& point) const; // in the editor

    bool HasSeveralLines() const { return m_lines; }
    bool CanMoveCaret(int key) const; // by an arrow key
    int GetTextHeight() const;

private:
    QLineEdit* m_line;
    QPlainTextEdit* m_lines;
};
