#include "app/SplashWnd.h"

#include "app/BVApp.h"
#include "app/BackgroundMusic.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScreen>
#include <QTimer>

namespace {

constexpr const char* FontNotice =
    "The music font is made from Emmentaler, \u00A9 1996-2017 The LilyPond authors, under the SIL "
    "Open Font "
    "License 1.1. Its text is installed as share/doc/solvio/OFL.txt.";

// The program's name and version over a line of music.
class CSplashWnd : public QWidget
{
public:
    explicit CSplashWnd(bool isAbout)
        : QWidget(DefaultDialogParent(), Qt::SplashScreen), m_isAbout(isAbout)
    {
        setAttribute(Qt::WA_DeleteOnClose);
        setAttribute(Qt::WA_ShowWithoutActivating);
        setFixedSize(520, isAbout ? 350 : 300);
        move(parentWidget()->screen()->geometry().center() - rect().center());
        qApp->installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::KeyPress && event->type() != QEvent::MouseButtonPress)
            return false;
        qApp->removeEventFilter(this);
        close();
        return m_isAbout; // at the start the user may be at work already
    }

    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), palette().color(QPalette::Base));
        DrawBackgroundMusic(painter, palette(), { 30, 70 }, 10, width());
        painter.setPen(palette().color(QPalette::Text));
        QFont name = font();
        name.setPointSize(22);
        name.setBold(true);
        painter.setFont(name);
        constexpr int Left = 40, Foot = 205, LineHeight = 26;
        painter.drawText(Left, Foot, "Brevanto Solvio");
        painter.setFont(font());
        painter.drawText(Left, Foot + LineHeight,
                         "Version " + QCoreApplication::applicationVersion());
        painter.drawText(Left, Foot + 2 * LineHeight,
                         "See, hear, practise and print the music of MIDI files");
        painter.setPen(palette().color(QPalette::PlaceholderText));
        if (m_isAbout)
            painter.drawText(
                QRect(QPoint(Left, Foot + 5 * LineHeight / 2), QPoint(width() - Left, height())),
                Qt::TextWordWrap, FontNotice);
        painter.setBrush(Qt::NoBrush);
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
    }

    const bool m_isAbout;
};

}

void ShowSplash(int milliseconds)
{
    auto* splash = new CSplashWnd(!milliseconds);
    splash->show();
    if (milliseconds)
        QTimer::singleShot(milliseconds, splash, &QWidget::close);
}

static const CCommands commands = {
    { .name = "About",
      .text = "&About Brevanto Solvio",
      .status = "The program's version",
      .run = [] { ShowSplash(0); } },
};