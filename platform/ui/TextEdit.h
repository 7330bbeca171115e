#pragma once
#include <QMimeData>
#include <QPlainTextEdit>

// A text field for several lines. Use it instead of Qt's own, which crashes on pasting an empty
// clipboard.
class CTextEdit : public QPlainTextEdit
{
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    void insertFromMimeData(const QMimeData* source) override
    {
        if (source && !source->text().isEmpty())
            QPlainTextEdit::insertFromMimeData(source);
    }
};
