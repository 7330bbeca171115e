#include "tools/EditTextCtl.h"

#include "engine/layout/drawing/NotateDC.h"
#include "platform/graphics/Typeface.h"
#include "settings/Style.h"
#include "view/BVView.h"

#include <QAbstractTextDocumentLayout>
#include <QMimeData>
#include <QTextBlock>
#include <QTextLayout>
#include <QWheelEvent>

#include <cmath>

static constexpr QRgb Edge = qRgb(128, 128, 255);
static constexpr QRgb PaperInTheDark = qRgb(0xE3, 0xE1, 0xDC);
static constexpr int RoomForCaret = 3; // pixels

CEditTextCtl::CEditTextCtl(CBVView& view, Typing typing)
    : QTextEdit(view.viewport()), CWnd(this), m_view(view), m_typing(std::move(typing))
{
    setAcceptRichText(false);
    setLineWrapMode(NoWrap);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFrameStyle(QFrame::Box | QFrame::Plain);
    document()->setDocumentMargin(0);

    const QColor paper = IsDark(m_view.palette()) ? QColor(PaperInTheDark) : QColor(Qt::white);
    const COLORREF text = m_view.GetScore()->GetMeasuringDC().GetFlagColor(NE::CNotation::Selected);
    QPalette colours = palette();
    colours.setColor(QPalette::Base, paper);
    colours.setColor(QPalette::Window, paper);
    colours.setColor(QPalette::WindowText, QColor(Edge));
    colours.setColor(QPalette::Text, QColor(text & 0xFF, text >> 8 & 0xFF, text >> 16 & 0xFF));
    setPalette(colours);

    const int lines = 1 + int(std::count(m_typing.text.begin(), m_typing.text.end(), '\n'));
    SetText(m_typing.text + std::string(std::max(0, m_typing.line + 1 - lines), '\n'));
    const QTextBlock line = document()->findBlockByNumber(m_typing.line);
    QTextCursor caret(line);
    caret.movePosition(QTextCursor::EndOfBlock);
    setTextCursor(caret);

    connect(document()->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &CEditTextCtl::FitToText);
    m_view.installEventFilter(this);
    m_view.viewport()->installEventFilter(this);
    FitToText();
    show();
    setFocus();
}

void CEditTextCtl::EndEditing()
{
    m_ended = true;
    m_view.removeEventFilter(this);
    m_view.viewport()->removeEventFilter(this);
    hide();
    deleteLater();
}

// -- The text ---------------------------------------------------------------------------------

std::string CEditTextCtl::GetText() const { return toPlainText().toStdString(); }

void CEditTextCtl::SetText(const std::string& text) { setPlainText(QString::fromStdString(text)); }

void CEditTextCtl::InsertText(const std::string& text)
{
    insertPlainText(QString::fromStdString(text));
}

int CEditTextCtl::GetCaretLine() const { return textCursor().blockNumber(); }

std::string CEditTextCtl::GetLineToCaret() const
{
    const QTextCursor caret = textCursor();
    return caret.block().text().left(caret.positionInBlock()).toStdString();
}

std::string CEditTextCtl::TakeLineFromCaret()
{
    QTextCursor rest = textCursor();
    rest.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
    const std::string text = rest.selectedText().toStdString();
    rest.removeSelectedText();
    return text;
}

void CEditTextCtl::insertFromMimeData(const QMimeData* source)
{
    QString text = source->text();
    if (!m_typing.severalLines)
        text = text.simplified();
    insertPlainText(text);
}

// -- On the page ------------------------------------------------------------------------------

static QFont OnScreen(const CFont& font, double pixelsPerUnit, int dotsPerInch)
{
    constexpr double PointsPerInch = 72;
    const CTypeface& face = font.Typeface();
    QFont shown(face.SystemFamily() ? QString::fromStdString(*face.SystemFamily()) : QString());
    shown.setPointSizeF(std::max(1.0, font.EmSize() * pixelsPerUnit * PointsPerInch / dotsPerInch));
    shown.setBold(face.bold);
    shown.setItalic(face.italic);
    shown.setHintingPreference(QFont::PreferNoHinting); // as wide as on the page
    return shown;
}

void CEditTextCtl::FitToText()
{
    if (m_ended || std::exchange(m_fitting, true))
        return;
    if (const auto look = m_typing.look()) {
        constexpr int Long = 10000;
        const double scale = (m_view.ToWindow({ Long, 0 }) - m_view.ToWindow({ 0, 0 })).x() / Long;
        const QFont font = OnScreen(look->font, scale, logicalDpiY());
        if (font != document()->defaultFont()) {
            setFont(font);
            document()->setDefaultFont(font);
        }
        const Qt::Alignment lines = look->anchor == Middle ? Qt::AlignHCenter : Qt::AlignLeft;
        if (QTextOption option = document()->defaultTextOption(); option.alignment() != lines) {
            option.setAlignment(lines);
            document()->setDefaultTextOption(option);
        }
        const int margin = int(std::lround(m_typing.frame * scale));
        setViewportMargins(margin, margin, margin, margin);
        QRect place = GetPlace(*look).adjusted(-margin, -margin, margin, margin);
        // A page that has no room yet above its first staff gets it with the text.
        place.moveTop(std::max(place.top(), int(m_view.ToWindow({ 0, 0 }).y())));
        setGeometry(place);
    } else {
        QMetaObject::invokeMethod(
            this, [this] { m_ended ? void() : m_typing.finish(); }, Qt::QueuedConnection);
    }
    m_fitting = false;
}

// Where the first line stands as it will on the page. There is room for one more letter.
QRect CEditTextCtl::GetPlace(const Look& look) const
{
    const QPointF baseline = m_view.ToWindow(look.baseline);
    const QTextBlock first = document()->begin();
    const double ascent =
        first.layout()->lineCount() ? first.layout()->lineAt(0).ascent() : fontMetrics().ascent();
    const double text = document()->idealWidth();
    const int width = int(std::ceil(text)) + fontMetrics().horizontalAdvance('i') + RoomForCaret;
    const int height = int(std::ceil(document()->size().height()));
    const double left = baseline.x() - width * look.anchor;
    const int edge = frameWidth();
    return QRect(int(std::lround(left)), int(std::lround(baseline.y() - ascent)), width, height)
        .adjusted(-edge, -edge, edge, edge);
}

// -- Keys and mouse ---------------------------------------------------------------------------

bool CEditTextCtl::OnKeyDown(const CKeyMessage& message)
{
    if (m_typing.key && m_typing.key(message))
        return true;
    if (message.key == VK_RETURN && message.control) {
        if (m_typing.severalLines)
            insertPlainText("\n");
        return true;
    }
    if (message.key == VK_ESCAPE || message.key == VK_RETURN) {
        m_typing.finish();
        return true;
    }
    return message.key == VK_TAB;
}

void CEditTextCtl::wheelEvent(QWheelEvent* event) { event->ignore(); }

bool CEditTextCtl::eventFilter(QObject* object, QEvent* event)
{
    const bool onPage = object == m_view.viewport();
    if (onPage && event->type() == QEvent::MouseButtonPress) {
        m_typing.finish();
        // The click goes on. One with the right button only wanted that.
        return static_cast<QMouseEvent*>(event)->button() == Qt::RightButton;
    }
    if (onPage && event->type() == QEvent::Paint)
        QMetaObject::invokeMethod(this, &CEditTextCtl::FitToText, Qt::QueuedConnection);
    else if (object == &m_view && event->type() == QEvent::FocusIn)
        QMetaObject::invokeMethod(
            this, [this] { m_ended ? void() : setFocus(); }, Qt::QueuedConnection);
    return QTextEdit::eventFilter(object, event);
}
