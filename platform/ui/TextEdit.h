#pragma once
#include <QMimeData>
#include <QPlainTextEdit>

// A field for several lines. The toolkit's own ends the program when it pastes an empty clipboard.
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
